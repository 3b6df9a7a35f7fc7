#pragma once

#include <optional>
#include <string>

#include "CKivDataDumpManager.h"

namespace torva {

// One of the streams that are dumped. It begins anew each time its flag is set; where dumps are limited, it
// ends at its own limit, which clears the flag. One thread.
class CKivDumpStream {
public:
    struct Limit {
        uint32_t pictures = 0;  // 0: none
        uint32_t ms = 0;
    };
    CKivDumpStream(KivDataDumpFlag flag, Limit limit) : m_flag(flag), m_limit(limit) {}

    bool IsWanted();
    // The file of that name; another name begins another file. Null: can't be written, which isn't tried again.
    CKivDataDumpFile* Open(std::string_view name);
    void EndPicture();  // or unit
    void Close();       // the next picture opens another file

private:
    KivDataDumpFlag m_flag;
    Limit m_limit;
    std::unique_ptr<CKivDataDumpFile> m_file;
    std::string m_name;
    uint32_t m_pictures = 0;
    std::optional<uint64_t> m_opened;  // ms
};

}  // namespace torva
