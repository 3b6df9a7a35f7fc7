#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>

#include "KivEncodeParam.h"

namespace torva {

// How full the RTP stack's buffers are, as it reports it, and what follows from that: a shared screen pauses,
// other streams get fewer bits. Also whether the line carries a shared screen in high fidelity.
class CSendingBuffer {
public:
    using Ratios = std::array<float, kMaxEncodeStreams>;

    // A shared screen: nothing more is sent until the buffer has emptied.
    bool IsCongested() const { return m_congested; }
    uint32_t GetUsed() const { return m_used; }
    void UpdateShare(uint32_t used, uint32_t level, int32_t source_type);
    // Other streams: the step from 0 to 7 by which the stream's bitrate is to fall, if it changes.
    std::optional<uint32_t> UpdateStream(uint32_t used, uint32_t capacity, uint32_t stream);
    Ratios GetRatios();
    void Clear();        // sending ends
    void BeginSource();  // at its whole bitrate

    // The longest time (ms) that the buffer was full within the last minute.
    uint32_t UpdateLongestFull(int32_t source_type);

    // Whether to change between normal (false) and high fidelity, if at all.
    std::optional<bool> SwitchShare(uint32_t bandwidth);
    void EndNormalShare() { m_normal_share = false; }

private:
    struct Stream {
        uint32_t level = 0;
        uint64_t raised = 0;  // ms
    };

    std::atomic<bool> m_congested{false};
    std::atomic<uint32_t> m_used{0};
    std::atomic<bool> m_normal_share{false};
    std::mutex m_mutex;  // guards all below
    Ratios m_ratios{};
    std::array<Stream, kMaxEncodeStreams> m_streams;
    uint64_t m_full_since = 0;  // ms; 0: it isn't
    uint64_t m_changed = 0;
    uint32_t m_longest_full = 0;
    uint64_t m_minute = 0;  // when the present minute began
};

}  // namespace torva
