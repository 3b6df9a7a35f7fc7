#pragma once

#include <array>
#include <mutex>
#include <vector>

#include "KivSpeaker.h"
#include "cobh264.h"

namespace torva {

// What receivers and the sending side report about coded pictures. Reports come from their threads while a
// picture may be in the codec and its output in their hands, so they wait here for the next picture.
class CKivH264Feedback {
public:
    void Reset();  // the reports were for a codec that is gone
    void LTRRecoveryRequest(const uint8_t* request) { Add(ENCODER_OPTION_LTR_RECOVERY_REQUEST, request, 16); }
    void LTRMarkFeedback(const uint8_t* feedback) { Add(ENCODER_OPTION_LTR_MARKING_FEEDBACK, feedback, 12); }
    void DataDropped(uint32_t frame_idc, uint32_t drop_size);

    // On the encoding thread.
    void ApplyTo(CodecEncoder& codec, const KivSpeaker& speaker);

private:
    static constexpr size_t kMaxReports = 64;

    struct Report {
        int32_t option;
        std::array<uint8_t, 16> value;
    };
    void Add(int32_t option, const void* value, size_t size);

    std::mutex m_lock;  // guards m_Waiting
    std::vector<Report> m_Waiting;
    std::vector<Report> m_Applying;
};

}  // namespace torva
