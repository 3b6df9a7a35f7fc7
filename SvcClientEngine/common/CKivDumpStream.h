#pragma once

#include <string_view>

#include "CKivDataDumpManager.h"

namespace torva {

// One of the streams that are dumped: begins with its first write, and where dumps are limited, ends at its
// own limit, which clears its flag. One thread.
class CKivDumpStream {
public:
    struct Limit {
        uint32_t pictures = 0;  // 0: none
        uint32_t ms = 0;
    };
    CKivDumpStream(KivDataDumpFlag flag, Limit limit) : m_flag(flag), m_limit(limit) {}

    bool IsWanted() const { return CKivDataDumpManager::IsDataDumpFlagSet(m_flag) != 0; }
    CKivDataDumpFile* Open(std::string_view name);  // null: can't be written
    void EndPicture();                              // or unit

private:
    const KivDataDumpFlag m_flag;
    const Limit m_limit;
    std::unique_ptr<CKivDataDumpFile> m_file;
    uint32_t m_pictures = 0;
    uint64_t m_opened = 0;  // ms
};

}  // namespace torva
