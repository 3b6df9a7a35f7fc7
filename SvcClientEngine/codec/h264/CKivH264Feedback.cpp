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

void CKivH264Feedback::Add(int32_t option, const void* value, size_t size) {
    Report report{option, {}};
    std::memcpy(report.value.data(), value, size);
    std::lock_guard lock(m_lock);
    if (m_Waiting.size() == kMaxReports) m_Waiting.erase(m_Waiting.begin());
    m_Waiting.push_back(report);
}

void CKivH264Feedback::ApplyTo(CodecEncoder& codec, const KivSpeaker& speaker) {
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
