#pragma once

#include "CKivGraphRun.h"
#include "CPnUnknown.h"

namespace torva {

// Takes pictures from a camera of DirectShow. Each start is a run of its own (CKivGraphRun), which keeps the
// engine: it ends after Stop and the last reference.
class CKivVideoCapEngine final : public CPnUnknown<IKivVideoCapEngine, IKivVideoCrossBar> {
public:
    CKivVideoCapEngine();

    // Once, before anything else. Without a format the camera's own is taken.
    KivResult Init(CKivVideoCapDevice* device, const KivVideoFormat* format,
                   IKivVideoSampleAllocator* allocator);
    void SetFrameRateFilterFps(float frame_rate) { m_frames.SetTargetRate(frame_rate); }  // before Start

    KivResult QueryInterface(const KivIid& iid, void** out) override;

    KivResult AppendVideoDeliverer(IKivVideoDeliverer* deliverer) override;
    KivResult RemoveVideoDeliverer(IKivVideoDeliverer* deliverer) override;
    KivResult ForEachVideoDeliverer(KivDelivererCallback callback, void* context) override;
    KivResult ConfigVideoDeliverInterval(IKivVideoDeliverer*, uint32_t) override { return ZEL_E_NOTIMPL; }

    KivResult SetSink(IKivVideoCapEngineSink* sink) override;
    KivResult Start(bool synchronous) override;
    KivResult Stop() override;
    KivResult Reserved11() override { return ZEL_E_NOTIMPL; }
    KivResult GetOutputVideoFormat(KivVideoFormat* format) override;
    KivResult IsSameDevice(const char16_t* name) override { return m_device->IsSameDeviceW(name); }
    KivResult HasPropertyPage() override { return m_device->HasPropertyPage(); }
    KivResult ShowPropertyPage(const char* title, uint32_t title_length, void* parent_window) override;
    KivResult SetOption(uint32_t option, const void* value, uint32_t size) override;
    KivResult GetOption(uint32_t option, void* value, uint32_t size) override;

    KivResult GetCrossBarInput(int32_t index, char* name, uint32_t* length) override;
    KivResult GetCrossBarOutput(int32_t index, char* name, uint32_t* length) override;
    KivResult ConnectCrossBar(int32_t input, int32_t output) override;
    KivResult GetCrossBarConnectedTo(int32_t* input, int32_t* output) override;

private:
    using Run = std::shared_ptr<CKivGraphRun>;

    ~CKivVideoCapEngine() override;
    Run MakeRun();  // with m_mutex held
    KivResult RefuseStart() const;
    KivResult StartAsync();
    KivResult StartSync();
    KivResult RestartWithDefaultFormat(CKivGraphRun& failed);
    Run GetRun() const;
    std::shared_ptr<CKivCrossbar> GetCrossbar() const;

    KivPtr<CKivVideoCapDevice> m_device;
    KivPtr<IKivVideoSampleAllocator> m_allocator;
    CDelivererMgr m_deliverers;
    CKivHostLink<IKivVideoCapEngineSink> m_sink;
    CKivCaptureFrames m_frames{"CKivVideoCapEngine::MVSGCallBack"};
    CKivFramePath m_path{m_frames, m_deliverers, m_sink};

    mutable std::mutex m_mutex;  // guards what follows
    Run m_run;
    Run m_stopping;  // a second Stop waits for it too
    bool m_run_is_async = false;
    bool m_used_up = false;                  // an asynchronous start, and no second one
    std::optional<KivVideoFormat> m_format;  // none: the camera's own
    bool m_has_restarted = false;            // without the format, after a failed start
};

}  // namespace torva
