#pragma once

#include <array>
#include <atomic>
#include <mutex>
#include <vector>

#include "KivEncodeParam.h"
#include "KivSpeaker.h"
#include "cobh264.h"

namespace torva {

// What receivers and the sending side report about coded pictures, and the key frames they ask for. Both come
// from their threads while a picture may be in the codec and its output in their hands, so they wait here for
// the next picture.
class CKivH264Feedback {
public:
    void Reset();  // the reports were for a codec that is gone
    void LTRRecoveryRequest(const uint8_t* request) { Add(ENCODER_OPTION_LTR_RECOVERY_REQUEST, request, 16); }
    void LTRMarkFeedback(const uint8_t* feedback) { Add(ENCODER_OPTION_LTR_MARKING_FEEDBACK, feedback, 12); }
    void DataDropped(uint32_t frame_idc, uint32_t drop_size);
    // Of one layer, or of all (-1). Holds for whichever codec makes the next picture.
    void RequestKeyFrame(int32_t layer) { m_uKeyFrames |= 1u << (layer + 1); }
    bool IsKeyFrameRequested() const { return m_uKeyFrames != 0; }

    // On the encoding thread. The record is the one that the codec runs with; of its streams it codes the first
    // ones, since pictures may be too small for the others.
    void ApplyTo(CodecEncoder& codec, const KivEncodeParam& record, int32_t coded_streams,
                 const KivSpeaker& speaker);

private:
    static constexpr size_t kMaxReports = 64;

    struct Report {
        int32_t option;
        std::array<uint8_t, 16> value;
    };
    void Add(int32_t option, const void* value, size_t size);
    void ForceKeyFrames(CodecEncoder& codec, const KivEncodeParam& record, int32_t coded_streams,
                        const KivSpeaker& speaker);

    std::atomic<uint32_t> m_uKeyFrames{0};  // from the lowest bit on: all layers, layer 0, layer 1...
    std::mutex m_lock;                      // guards m_Waiting
    std::vector<Report> m_Waiting;
    std::vector<Report> m_Applying;
};

}  // namespace torva
