/*
 * Looks up faults by whole word in one string, whose blanks around every word keep a name from
 * matching within a longer one.
 */
#include "HostFaults.h"

#include <cstdlib>

HostFaults::HostFaults(uint32_t launch) {
    const char* const words = std::getenv("KIV_ZMLHOST");
    if (words) m_words = std::string(" ") + words + " ";
    if (launch > 1 && Has("first")) m_words.clear();
}

int64_t HostFaults::GetNumber(const char* word, int64_t otherwise) const {
    const std::string name = std::string(" ") + word;
    const size_t place = m_words.find(name + " ");
    if (place != std::string::npos) return otherwise;
    const size_t with_number = m_words.find(name + "=");
    if (with_number == std::string::npos) return -1;
    // Base 0 also reads hexadecimal; the blank behind a number ends it.
    return std::strtoll(&m_words[with_number + name.size() + 1], nullptr, 0);
}
