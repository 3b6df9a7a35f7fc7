#pragma once

#include <optional>
#include <string_view>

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
    CKivDataDumpFile* Open(std::string_view name);  // null: can't be written, which isn't tried again
    void EndPicture();                              // or unit
    void Close();                                   // the next picture opens another file

private:
    KivDataDumpFlag m_flag;
    Limit m_limit;
    std::unique_ptr<CKivDataDumpFile> m_file;
    uint32_t m_pictures = 0;
    std::optional<uint64_t> m_opened;  // ms
};

}  // namespace torva
