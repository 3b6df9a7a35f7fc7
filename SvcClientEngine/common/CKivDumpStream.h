#pragma once

#include <map>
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
    // The file of that name, also when others came in between. Null: can't be written, which isn't tried again.
    CKivDataDumpFile* Open(std::string_view name);
    void EndPicture();  // or unit
    void Close();       // the next picture begins anew

private:
    KivDataDumpFlag m_flag;
    Limit m_limit;
    std::map<std::string, std::unique_ptr<CKivDataDumpFile>> m_files;
    CKivDataDumpFile* m_last = nullptr;  // no other is open
    uint32_t m_pictures = 0;
    std::optional<uint64_t> m_opened;  // ms
};

}  // namespace torva
