/*
 * Holds reports and key-frame requests from other threads until the encoding thread can hand them
 * to the codec. Reports queue in m_Waiting under m_lock, key-frame requests collect in an atomic
 * bit mask. ApplyTo first forces the key frames and then passes the reports on in the order they
 * came. The codec is called outside the lock, so reporting threads do not wait for it.
 */
#include "CKivH264Feedback.h"

#include <cstring>

namespace torva {

void CKivH264Feedback::Reset() {
    std::lock_guard lock(m_lock);
    m_Waiting.clear();
}

void CKivH264Feedback::DataDropped(uint32_t frame_idc, uint32_t drop_size) {
    const CodecDropNotice notice{0, frame_idc, drop_size};
    Add(ENCODER_OPTION_DATA_DROPPED, &notice, sizeof(notice));
}

// The size must not exceed the 16 bytes of a report's value; a shorter one is followed by zeros.
// With 64 reports waiting, the oldest makes room.
void CKivH264Feedback::Add(int32_t option, const void* value, size_t size) {
    Report report{option, {}};
    std::memcpy(report.value.data(), value, size);
    std::lock_guard lock(m_lock);
    if (m_Waiting.size() == kMaxReports) m_Waiting.erase(m_Waiting.begin());
    m_Waiting.push_back(report);
}

void CKivH264Feedback::ForceKeyFrames(CodecEncoder& codec, const KivEncodeParam& record, int32_t coded_streams,
                                      const KivSpeaker& speaker) {
    // Reading and clearing in one step keeps a request that comes in meanwhile for the next
    // picture.
    const uint32_t requested = m_uKeyFrames.exchange(0);
    for (int32_t layer = -1; layer < kMaxEncodeStreams; ++layer) {
        if ((requested >> (layer + 1) & 1) == 0) continue;
        // The largest coded stream serves the receivers of those that are left out.
        const bool left_out = layer >= coded_streams && layer < record.mode_num;
        // With mode_num 3 and two coded streams, a request for layer 2 (bit 3) goes to codec layer
        // 1.
        const int32_t result = codec.ForceIntraPicture(1, left_out ? coded_streams - 1 : layer);
        const int32_t stream = layer >= 0 ? record.stream_index[layer] : -1;
        if (result != 0) {
            KivLog(0, "CKivH264SvcEncoder::EncodeKeyFrame returns error! lret=", result, ", iDid=", stream, ",",
                   speaker);
        } else {
            KivLog(2, "CKivH264SvcEncoder::EncodeKeyFrame Succeed, lret=", result, ", iDid=", stream, ",",
                   speaker);
        }
    }
}

void CKivH264Feedback::ApplyTo(CodecEncoder& codec, const KivEncodeParam& record, int32_t coded_streams,
                               const KivSpeaker& speaker) {
    ForceKeyFrames(codec, record, coded_streams, speaker);
    // Swapping with an emptied vector keeps the lock short and reuses the memory of both.
    m_Applying.clear();
    {
        std::lock_guard lock(m_lock);
        m_Applying.swap(m_Waiting);
    }
    for (const Report& report : m_Applying) {
        codec.SetParam(report.option, report.value.data());
        if (report.option != ENCODER_OPTION_DATA_DROPPED) continue;
        CodecDropNotice notice;
        std::memcpy(&notice, report.value.data(), sizeof(notice));
        KivLog(2, "CKivH264SvcEncoder::OnDataDropped() eFrameIdc = ", notice.frame_idc,
               ", dwDropSize = ", notice.drop_size, ",", speaker);
    }
}

}  // namespace torva
