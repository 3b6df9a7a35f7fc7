#pragma once

#include "CKivCaptureWatch.h"
#include "CKivMFVideoCaptureDevice.h"
#include "CKivRawCaptureDump.h"
#include "IKivVideoSampleAllocator.h"

namespace torva {

// One start of a camera, up to its stop, and the way of its pictures to the consumers. Whoever still reads a
// picture keeps the run.
class CKivMFCaptureRun final : public CKivCaptureWatch, public IKivMFVideoSampleGrabber {
public:
    struct Setup {
        IPnUnknown* engine;  // whose parts these are
        CKivCaptureFrames* frames;
        CKivHostLink<IKivVideoCapEngineSink>* sink;
        CDelivererMgr* deliverers;
        CKivMFVideoCaptureDevice* device;
        IKivVideoSampleAllocator* allocator;
    };
    explicit CKivMFCaptureRun(const Setup& setup)
        : CKivCaptureWatch(kRules, setup.engine, *setup.frames, *setup.sink, *setup.device), m_setup(setup) {}

    void OnOpened();  // the camera reads; only now its pictures are waited for

    void SetAcceptedMediaType(const KivMFMediaType& type) override;
    void OnReadDone(HRESULT status) override;
    void Transform(const KivMFPicture& picture) override;
    void OnReadLost(HRESULT status) override;
    bool IsOver() override { return GetGate().IsClosed(); }

private:
    static constexpr Rules kRules{"CKIVMFVideoCapEngine", 10, false};

    Verdict JudgeStart(KivResult* result) override;
    KivResult JudgeFirstRead(HRESULT status);
    void DeliverDecoded(const KivMFPicture& picture, KivVideoFormat format);
    void DeliverRaw(const KivMFPicture& picture, const KivVideoFormat& format);

    const Setup m_setup;
    std::atomic<bool> m_opened{false};
    std::atomic<uint32_t> m_opened_tick{0};
    std::atomic<bool> m_read_done{false};
    std::atomic<HRESULT> m_read_status{S_OK};

    // On the thread that reads.
    KivVideoFormat m_format;  // of the camera's pictures
    bool m_bottom_up = false;
    CKivFrameDistances m_distances;
    CKivRawCaptureDump m_dump{"rawCaptureMF"};
};

}  // namespace torva
