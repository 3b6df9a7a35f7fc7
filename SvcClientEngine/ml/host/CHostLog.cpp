#include "CHostLog.h"

#include <algorithm>
#include <cstring>

#include "ostra.h"

namespace torva {

void CHostLog::add(ipc::LogChunk& chunk) {
    constexpr size_t kLongestMessage = 64 * 1024;
    const uint32_t flags = ipc::ReadOnce(chunk.flags);
    const size_t length = std::min<size_t>(ipc::ReadOnce(chunk.length), ipc::LogChunk::kCapacity);
    if (flags & ipc::LogChunk::kFirst) m_message.clear();
    m_message.append(reinterpret_cast<const char*>(chunk.data),
                     std::min(length, kLongestMessage - m_message.size()));
    if ((flags & ipc::LogChunk::kLast) == 0) return;
    write();
    m_message.clear();
}

// A level, then the text.
void CHostLog::write() const {
    int32_t level = 0;
    if (m_message.size() < sizeof(level)) return;
    std::memcpy(&level, m_message.data(), sizeof(level));
    const char* const text = m_message.data() + sizeof(level);
    if (level <= get_external_trace_mask())
        util_adapter_trace(level, "zmlhost", text, static_cast<uint32_t>(std::strlen(text)));
}

}  // namespace torva
