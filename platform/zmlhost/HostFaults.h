#pragma once

#include <cstdint>
#include <string>

// What tests want to go wrong, as words in the environment variable KIV_ZMLHOST, which the engine's child
// inherits. Some have a number:
//   exit          it ends before it has said a word
//   crash=3       it crashes at its third picture, with a report,
//   hang=3        or from then on does nothing any more
//   late=700      its answers come 700 ms later
//   pid=1         it calls itself process 1
//   length=9999   its answers claim to be so long
//   lists         it writes nonsense over the lists of the memory that it answers through
//   text          its texts end too early
//   log=1000      it logs so many long lines with each picture
//   first         the next hosts of this engine do nothing wrong
class HostFaults {
public:
    explicit HostFaults(uint32_t launch);

    bool Has(const char* word) const { return GetNumber(word, 0) >= 0; }
    // `otherwise` for a word without a number, negative for one that isn't there.
    int64_t GetNumber(const char* word, int64_t otherwise) const;

private:
    std::string m_words;  // each between blanks
};
