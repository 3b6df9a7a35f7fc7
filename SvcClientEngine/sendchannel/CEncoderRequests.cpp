#include "CEncoderRequests.h"

#include <algorithm>
#include <cstring>

#include "IKivEncoder.h"
#include "KivLog.h"
#include "KoTime.h"

namespace torva {
namespace {

constexpr uint32_t kTimeStampJump = 450090;  // 5 s of 90 kHz
constexpr uint64_t kLongestWaitMs = 500;

// The request comes from a receiver who was at the picture `request` when he missed something. Pictures before
// the last key frame no longer matter, unless that key frame got lost too.
bool ShouldForceKeyFrame(uint32_t request, uint32_t last, uint64_t since_last, int32_t reason) {
    if (request == 0 || last == 0) return true;
    if (request == last) {
        if (since_last > 1000) return true;
        KivLog(2, "CKivVideoSourceChannel::ForceKeyFrame IDR request with same timestamp ignored, delay < ",
               1000, "ms, timestamp = ", request, ", last IDR timestamp = ", last,
               ", time since last = ", since_last, " ms, reason=", reason);
        return false;
    }
    const uint32_t age = last - request;
    if (age >= request - last) return true;
    if (age >= kTimeStampJump) {
        KivLogEvery(30, 0, "CKivVideoSourceChannel::ForceKeyFrame Abnormal timestamp jump detected. RequestTS=",
                    request, ", LastIDRTS=", last, ". Forcing keyframe. reason=", reason);
        return true;
    }
    if (since_last > 5000) return true;
    KivLog(2, "CKivVideoSourceChannel::ForceKeyFrame IDR request with smaller timestamp ignored, delay < ",
           5000, "ms, request timestamp = ", request, ", last IDR timestamp = ", last,
           ", time since last = ", since_last, " ms, reason=", reason);
    return false;
}

}  // namespace

bool CEncoderRequests::ForceKeyFrame(int32_t stream, bool force, uint32_t rtp_time_stamp, int32_t reason) {
    const std::lock_guard lock(m_mutex);
    Stream& state = m_streams[stream];
    if (!ShouldForceKeyFrame(rtp_time_stamp, state.last_rtp_time_stamp, KivNowMs() - state.last_asked,
                             reason)) {
        return false;
    }
    state.wanted.set(reason);
    state.pending = true;
    state.forced |= force;
    return true;
}

void CEncoderRequests::PostRecoveryRequest(const uint8_t* request) {
    Post(Message::kRecoveryRequest, request, 16);
}

void CEncoderRequests::PostMarkFeedback(const uint8_t* feedback) {
    Post(Message::kMarkFeedback, feedback, 12);
}

void CEncoderRequests::PostDataDrop(const KivDataDropInfo& info) {
    const uint32_t words[]{info.frame_idc, info.drop_priority, info.drop_size, info.extra};
    Post(Message::kDataDrop, words, sizeof(words));
}

void CEncoderRequests::Post(Message::Kind kind, const void* data, size_t length) {
    Message message{kind, {}};
    std::memcpy(message.words.data(), data, length);
    const std::lock_guard lock(m_mutex);
    if (m_message_count == m_messages.size()) {
        ++m_first_message;
        --m_message_count;
    }
    m_messages[(m_first_message + m_message_count++) % m_messages.size()] = message;
    m_has_messages = true;
}

void CEncoderRequests::DeliverMessages(IKivEncoder& encoder) {
    while (true) {
        Message message;
        {
            const std::lock_guard lock(m_mutex);
            if (m_message_count == 0) {
                m_has_messages = false;
                return;
            }
            message = m_messages[m_first_message++ % m_messages.size()];
            --m_message_count;
        }
        const auto* bytes = reinterpret_cast<const uint8_t*>(message.words.data());
        switch (message.kind) {
            case Message::kRecoveryRequest:
                encoder.OnLTRRecoveryRequest(bytes);
                break;
            case Message::kMarkFeedback:
                encoder.OnLTRMarkFeedback(bytes);
                break;
            case Message::kDataDrop:
                encoder.NotifyDataDropped(message.words[0], message.words[1], message.words[2],
                                          message.words[3]);
                break;
        }
    }
}

void CEncoderRequests::Take(Stream& stream, uint64_t now) {
    stream.coming = stream.wanted;
    stream.wanted.reset();
    stream.pending = stream.forced = false;
    stream.last_asked = now;
}

bool CEncoderRequests::MayBeginAnew() {
    const uint64_t now = KivNowMs();
    const std::lock_guard lock(m_mutex);
    if (m_begun.any()) {
        if (m_wait_ends == 0) m_wait_ends = now + kLongestWaitMs;
        if (now < m_wait_ends) return false;
    }
    m_begun.reset();
    m_wait_ends = 0;
    return true;
}

void CEncoderRequests::ExpectKeyFrames() {
    const std::lock_guard lock(m_mutex);
    m_begun.reset();
}

CEncoderRequests::Streams CEncoderRequests::TakeKeyFrames(int32_t streams, uint32_t gap_ms) {
    const uint64_t now = KivNowMs();
    Streams due;
    const std::lock_guard lock(m_mutex);
    for (int32_t i = 0; i < streams; ++i) {
        Stream& stream = m_streams[i];
        if (!stream.pending || (!stream.forced && now - stream.last_asked <= gap_ms)) continue;
        Take(stream, now);
        due.set(i);
    }
    return due;
}

CEncoderRequests::Streams CEncoderRequests::TakeAllKeyFrames(int32_t streams) {
    const uint64_t now = KivNowMs();
    Streams all;
    const std::lock_guard lock(m_mutex);
    for (int32_t i = 0; i < streams; ++i) {
        Take(m_streams[i], now);
        all.set(i);
    }
    return all;
}

void CEncoderRequests::OnPictureCoded(int32_t stream, bool key_frame, uint32_t temporal_id,
                                      uint32_t rtp_time_stamp) {
    const std::lock_guard lock(m_mutex);
    if (key_frame) m_streams[stream].last_rtp_time_stamp = rtp_time_stamp;
    if (key_frame || temporal_id == 0) m_begun[stream] = key_frame;
}

void CEncoderRequests::SetReason(int32_t stream, int32_t reason) {
    const std::lock_guard lock(m_mutex);
    m_streams[stream].coming.set(reason);
}

void CEncoderRequests::SetReasons(int32_t streams, int32_t reason) {
    const std::lock_guard lock(m_mutex);
    for (int32_t i = 0; i < streams; ++i) m_streams[i].coming.set(reason);
}

CEncoderRequests::Reasons CEncoderRequests::TakeReasons(int32_t stream) {
    const std::lock_guard lock(m_mutex);
    const std::bitset<kReasons> coming = std::exchange(m_streams[stream].coming, {});
    // What the encoder decided by itself counts alone; requests that it answered all count.
    for (const int32_t reason : {8, 5, 4, 7, 9}) {
        if (coming[reason]) return {std::bitset<kReasons>().set(reason), reason};
    }
    Reasons reasons{coming, KIV_KEY_FRAME_CLIENT};
    for (const int32_t reason : {0, 1, 2, 3, 6, 10}) {
        if (coming[reason]) reasons.told = reason;
    }
    if (coming.none()) reasons.counted.set(KIV_KEY_FRAME_CLIENT);
    return reasons;
}

}  // namespace torva
