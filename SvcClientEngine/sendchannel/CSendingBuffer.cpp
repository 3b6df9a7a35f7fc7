#include "CSendingBuffer.h"

#include <algorithm>

#include "KivLog.h"
#include "KivSourceTag.h"
#include "KoTime.h"

namespace torva {
namespace {

// Between the two nothing changes, so that a line near either doesn't make the share flicker.
constexpr uint32_t kNormalShareBelow = 4000000;  // bit/s
constexpr uint32_t kHighFidelityAbove = 6000000;
constexpr uint32_t kMaxLevel = 7;

}  // namespace

void CSendingBuffer::UpdateShare(uint32_t used, uint32_t level, int32_t source_type) {
    const uint64_t now = KivNowMs();
    const bool full = level > 1;
    m_used = used;
    const std::lock_guard lock(m_mutex);
    if (m_congested == full) return;
    if (full) {
        m_full_since = now;
    } else {
        m_longest_full = std::max(m_longest_full, static_cast<uint32_t>(now - m_full_since));
        m_full_since = 0;
    }
    m_congested = full;
    KivLogThis(
        3, "CKivVideoSourceChannel::UpdateSendingBufferStatus sending buffer status changed,bFullOld=", !full,
        ",bFullNew=", full, ",uUsedLen=", used, ",KeepMs=", now - m_changed, ",", KivSourceTag(source_type));
    m_changed = now;
}

std::optional<uint32_t> CSendingBuffer::UpdateStream(uint32_t used, uint32_t capacity, uint32_t stream) {
    m_used = used;
    if (stream >= m_streams.size()) return {};
    const uint64_t now = KivNowMs();
    const std::lock_guard lock(m_mutex);
    const float ratio = capacity != 0 ? static_cast<float>(used) / static_cast<float>(capacity) : 0;
    m_ratios[stream] = ratio;
    auto& [level, raised] = m_streams[stream];
    const uint32_t before = level;
    if (ratio >= 0.5f && now - raised > 2500) {
        level = std::min(level + 1, kMaxLevel);
        raised = now;
    } else if (ratio <= 0.1f && now - raised > 5000) {
        level -= level > 0;
    }
    return level != before ? std::optional(level) : std::nullopt;
}

CSendingBuffer::Ratios CSendingBuffer::GetRatios() {
    const std::lock_guard lock(m_mutex);
    return m_ratios;
}

void CSendingBuffer::Clear() {
    const std::lock_guard lock(m_mutex);
    m_congested = false;
    m_used = 0;
    m_full_since = 0;
    m_longest_full = 0;
}

void CSendingBuffer::BeginSource() {
    Clear();
    const std::lock_guard lock(m_mutex);
    m_streams = {};
}

uint32_t CSendingBuffer::UpdateLongestFull(int32_t source_type) {
    const uint64_t now = KivNowMs();
    const std::lock_guard lock(m_mutex);
    if (now - m_minute > 60000) {
        m_longest_full = 0;
        m_minute = now;
    }
    if (m_full_since != 0 && now - m_full_since > 5000) {
        KivLogEvery(33, 1, "Screen Sharing Sending Buffer is full  time(ms)=", now,
                    ",m_uUsedBufferSize=", m_used.load(), ",[CheckPoint],", KivSourceTag(source_type));
    }
    return m_longest_full;
}

std::optional<bool> CSendingBuffer::SwitchShare(uint32_t bandwidth) {
    if (bandwidth == 0) return {};  // not measured
    if (!m_normal_share && bandwidth < kNormalShareBelow) {
        m_normal_share = true;
        return false;
    }
    if (m_normal_share && bandwidth > kHighFidelityAbove) {
        m_normal_share = false;
        return true;
    }
    return {};
}

}  // namespace torva
