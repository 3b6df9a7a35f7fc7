#pragma once

#include "CKivCaptureFrames.h"
#include "IMyVideoSampleGrabber.h"

namespace torva {

// Brings the grabber's pictures to the consumers, on the camera's streaming thread, and tells the host of
// changes.
class CKivFramePath {
public:
    CKivFramePath(CKivCaptureFrames& frames, CDelivererMgr& deliverers,
                  CKivHostLink<IKivVideoCapEngineSink>& sink)
        : m_frames(frames), m_deliverers(deliverers), m_sink(sink) {}

    // `detach`: consumers get the grabber's own samples, which they may keep; else they get a look at them.
    void Init(IKivVideoSampleAllocator* allocator, float frame_rate, bool detach);
    void SetTimeAdjustment(uint8_t on) { m_adjusts_time = on; }
    uint8_t GetTimeAdjustment() const { return m_adjusts_time; }

    void MVSGCallBack(const MVSGFrameInfo& frame,
                      const CKivCallGate& gate);  // closed once the host has stopped

private:
    uint32_t AdjustTime(uint32_t timestamp) const;
    void FrameDataIndication(const uint8_t* data, uint32_t length, const KivVideoFormat& format);
    void FrameDataIndication(IKivVideoSample& sample);
    void DeliverPack(IKivVideoSample& sample, const KivVideoFormat& format);

    CKivCaptureFrames& m_frames;
    CDelivererMgr& m_deliverers;
    CKivHostLink<IKivVideoCapEngineSink>& m_sink;
    KivPtr<IKivVideoSampleAllocator> m_allocator;
    float m_frame_rate = 0;
    bool m_detach = false;
    std::atomic<uint8_t> m_adjusts_time{0};
};

}  // namespace torva
