#pragma once

#include "CKivMFCaptureRun.h"

namespace torva {

// Takes pictures from a camera of Media Foundation. Each start is a run of its own (CKivMFCaptureRun), which
// keeps the engine: it ends after Stop and the last reference.
class CKIVMFVideoCapEngine final : public CPnUnknown<IKivVideoCapEngine> {
public:
    // Once, before anything else.
    KivResult Init(IKivVideoCapDevice* device, const KivVideoFormat* format,
                   IKivVideoSampleAllocator* allocator);

    KivResult QueryInterface(const KivIid& iid, void** out) override;

    KivResult AppendVideoDeliverer(IKivVideoDeliverer* deliverer) override;
    KivResult RemoveVideoDeliverer(IKivVideoDeliverer* deliverer) override;
    KivResult ForEachVideoDeliverer(KivDelivererCallback callback, void* context) override;
    KivResult ConfigVideoDeliverInterval(IKivVideoDeliverer*, uint32_t) override { return ZEL_E_NOTIMPL; }

    KivResult SetSink(IKivVideoCapEngineSink* sink) override;
    KivResult Start(bool synchronous) override;  // it is never waited for the first picture
    KivResult Stop() override;
    KivResult Reserved11() override { return ZEL_E_NOTIMPL; }
    KivResult GetOutputVideoFormat(KivVideoFormat* format) override;
    KivResult IsSameDevice(const char16_t* name) override;
    KivResult HasPropertyPage() override { return ZEL_E_NOTIMPL; }
    KivResult ShowPropertyPage(const char*, uint32_t, void*) override { return ZEL_E_NOTIMPL; }
    KivResult SetOption(uint32_t, const void*, uint32_t) override { return ZEL_E_FAIL; }
    KivResult GetOption(uint32_t option, void* value, uint32_t size) override;

private:
    using Run = std::shared_ptr<CKivMFCaptureRun>;

    ~CKIVMFVideoCapEngine() override = default;
    KivResult Open(const Run& run);

    KivPtr<CKivMFVideoCaptureDevice> m_device;
    KivPtr<IKivVideoSampleAllocator> m_allocator;
    KivVideoFormat m_format;
    CDelivererMgr m_deliverers;
    CKivHostLink<IKivVideoCapEngineSink> m_sink;
    CKivCaptureFrames m_frames{"CKIVMFVideoCapEngine::KivMFVideoCapEngineCallBack"};

    std::mutex m_mutex;  // guards what follows
    Run m_run;
    Run m_stopping;  // a second Stop waits for it too
};

}  // namespace torva
