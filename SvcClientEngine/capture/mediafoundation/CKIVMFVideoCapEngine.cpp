#include "CKIVMFVideoCapEngine.h"

#include <new>

#include "KivCaptureFactories.h"
#include "KivCatchNoMemory.h"
#include "KivDriverCall.h"
#include "KivLog.h"
#include "KivMFPlatform.h"

namespace torva {

KivResult CKIVMFVideoCapEngine::Init(IKivVideoCapDevice* device, const KivVideoFormat* format,
                                     IKivVideoSampleAllocator* allocator) {
    if (!device || !format || !allocator) {
        KivLogThis(0, "CKIVMFVideoCapEngine::Init() Invaild parameters");
        return ZEL_E_INVALIDARG;
    }
    m_device = KivPtr(dynamic_cast<CKivMFVideoCaptureDevice*>(device));
    if (!m_device) {
        KivLogThis(0, "CKIVMFVideoCapEngine::Init() CKivMFVideoCaptureDevice ZEL_E_POINTER");
        return ZEL_E_POINTER;
    }
    m_allocator = KivPtr(allocator);
    m_format = *format;
    m_frames.SetTargetRate(format->frame_rate);
    // What fails here fails again at the start, which tells.
    KivCallDriver([camera = m_device, wanted = m_format] { camera->GetReaderSink().SetMediaType(wanted); },
                  CKivCaptureWatch::kStartLimit);
    char name[512];
    uint32_t length = sizeof(name);
    m_device->GetFriendlyName(name, &length);
    KivLogThis(2, "CKIVMFVideoCapEngine::Init() Succeed! Device ID = ", m_device->GetIndex(), ", fn = ", name,
               " fps=", format->frame_rate);
    return ZEL_S_OK;
}

KivResult CKIVMFVideoCapEngine::QueryInterface(const KivIid& iid, void** out) {
    return CPnUnknown::QueryInterface(iid == IKivVideoProvider::kIid ? IKivVideoCapEngine::kIid : iid, out);
}

KivResult CKIVMFVideoCapEngine::AppendVideoDeliverer(IKivVideoDeliverer* deliverer) {
    if (!deliverer) return ZEL_E_INVALIDARG;
    KivLogThis(
        2, "CKIVMFVideoCapEngine::AppendVideoDeliverer VideoDeliverer = ", static_cast<const void*>(deliverer));
    return m_deliverers.AppendVideoDeliverer(deliverer);
}
KivResult CKIVMFVideoCapEngine::RemoveVideoDeliverer(IKivVideoDeliverer* deliverer) {
    return deliverer ? m_deliverers.RemoveVideoDeliverer(deliverer) : ZEL_E_INVALIDARG;
}
KivResult CKIVMFVideoCapEngine::ForEachVideoDeliverer(KivDelivererCallback callback, void* context) {
    return callback ? m_deliverers.ForEachVideoDeliverer(callback, context) : ZEL_E_INVALIDARG;
}

KivResult CKIVMFVideoCapEngine::SetSink(IKivVideoCapEngineSink* sink) {
    KivLogThis(2, "CKIVMFVideoCapEngine::SetSink\tpSink = ", static_cast<const void*>(sink));
    m_sink.Set(sink);
    return ZEL_S_OK;
}

KivResult CKIVMFVideoCapEngine::Start(bool) {
    KivLogThis(2, "CKIVMFVideoCapEngine::Start()");
    m_frames.ForgetSize();
    Run run;
    {
        std::lock_guard lock(m_mutex);
        if (m_run) return ZEL_S_OK;
        m_run = run = std::make_shared<CKivMFCaptureRun>(CKivMFCaptureRun::Setup{
            this, &m_frames, &m_sink, &m_deliverers, m_device.Get(), m_allocator.Get()});
    }
    const KivResult result = KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] { return Open(run); });
    if (result != ZEL_S_OK) {
        run->End();
        std::lock_guard lock(m_mutex);
        if (m_run == run) m_run = nullptr;
    }
    return result;
}

KivResult CKIVMFVideoCapEngine::Open(const Run& run) {
    if (run->Begin() != ZEL_S_OK) {
        KivLogThis(0, "CKivVideoCapEngine::Start() Failed to SetTimer.   errorcode=", GetLastError());
        return ZEL_E_VIDEO_CAMERA;
    }
    constexpr HRESULT kGivenUp = E_ABORT;
    const auto result = std::make_shared<std::atomic<HRESULT>>(E_FAIL);
    const auto open = [=, &camera = m_device->GetReaderSink(), wanted = m_format] {
        const HRESULT started = camera.StartCapture(wanted, run);
        if (SUCCEEDED(started)) run->OnOpened();
        // Nobody may wait for it any more, or somebody have stopped it meanwhile, and found nothing to stop.
        if (result->exchange(started) == kGivenUp || run->GetGate().IsClosed()) camera.StopCapture(run.get());
    };
    KivCallDriver(open, CKivCaptureWatch::kStartLimit);
    const HRESULT started = result->exchange(kGivenUp);
    KivLogThis(2, "CKIVMFVideoCapEngine::Start() Result = ", started);
    return KivMFResultToCode(started);
}

KivResult CKIVMFVideoCapEngine::Stop() {
    KivLogThis(2, "CKIVMFVideoCapEngine::Stop()");
    Run run;
    {
        std::lock_guard lock(m_mutex);
        if (m_run) m_stopping = std::exchange(m_run, nullptr);
        run = m_stopping;
    }
    if (run) {
        run->End();
        // The run keeps the engine, and so the camera.
        KivCallDriver([=, &camera = m_device->GetReaderSink()] { camera.StopCapture(run.get()); },
                      CKivCaptureWatch::kStopLimit);
        KivLogThis(2, "CKIVMFVideoCapEngine::Stop() Result = ", ZEL_S_OK);
        std::lock_guard lock(m_mutex);
        if (m_stopping == run) m_stopping = nullptr;
    }
    m_frames.ResetCount();
    m_frames.ForgetSize();
    return ZEL_S_OK;
}

KivResult CKIVMFVideoCapEngine::GetOutputVideoFormat(KivVideoFormat* format) {
    if (!format) return ZEL_E_INVALIDARG;
    format->video_type = m_format.video_type;
    format->width = m_format.width;
    format->height = m_format.height;
    format->frame_rate = m_format.frame_rate;
    format->timestamp = m_format.timestamp;
    return ZEL_S_OK;
}

KivResult CKIVMFVideoCapEngine::IsSameDevice(const char16_t* name) {
    return name ? m_device->IsSameDeviceW(name) : ZEL_E_INVALIDARG;
}

KivResult CKIVMFVideoCapEngine::GetOption(uint32_t option, void* value, uint32_t size) {
    return m_frames.GetOption(option, value, size);
}

}  // namespace torva

KivResult KivMediaFoundation::CreateVideoCapEngine(torva::IKivVideoCapDevice* device,
                                                   const torva::KivVideoFormat* format,
                                                   torva::IKivVideoSampleAllocator* allocator,
                                                   torva::IKivVideoCapEngine** out) {
    KivLog(2, "KivMediaFoundation CreateVideoCapEngine()");
    if (!out) {
        KivLog(2, "KivMediaFoundation CreateVideoCapEngine() Invaild Arg.");
        return ZEL_E_INVALIDARG;
    }
    try {
        KivPtr engine(new torva::CKIVMFVideoCapEngine);
        if (engine->Init(device, format, allocator) != ZEL_S_OK) {
            KivLog(2, "KivMediaFoundation CreateVideoCapEngine() Failed!");
            return ZEL_E_VIDEO_CAMERA;
        }
        *out = engine.Detach();
    } catch (const std::bad_alloc&) {
        return ZEL_E_OUTOFMEMORY;
    }
    KivLog(2, "KivMediaFoundation CreateVideoCapEngine() Succeed!");
    return ZEL_S_OK;
}
