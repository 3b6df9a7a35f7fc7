#include "CHostLog.h"

#include <algorithm>
#include <cstring>

void CHostLog::Write(int32_t level, const std::string& text) {
    constexpr uint32_t kWait = 100;  // ms
    std::string line(reinterpret_cast<const char*>(&level), sizeof(level));
    line += text;
    std::lock_guard lock(m_lock);
    for (size_t place = 0; place < line.size();) {
        const size_t length = std::min(line.size() - place, ipc::LogChunk::kCapacity);
        const bool written = m_chunks.write(
            [&](ipc::LogChunk& chunk) {
                chunk.flags = (place == 0 ? ipc::LogChunk::kFirst : 0u) |
                              (place + length == line.size() ? ipc::LogChunk::kLast : 0u);
                chunk.length = static_cast<uint32_t>(length);
                std::memcpy(chunk.data, &line[place], length);
            },
            kWait);
        if (!written) return;
        place += length;
    }
}
