#include "CKivVideoCapEngine.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "DriverGuard.h"
#include "KivCaptureFactories.h"
#include "KivLog.h"
#include "ZelConfigHelper.h"

namespace torva {

namespace {

constexpr uint32_t kAcceptedTypes[] = {zel::ZelVideoTypeNone, zel::ZelI420,      zel::ZelYV12,
                                       zel::ZelNV12,          zel::ZelYUY2,      zel::ZelUYVY,
                                       zel::ZelBGR24,         zel::ZelBGR24Flip, zel::ZelMJPG};

std::string ReadName(IKivVideoCapDevice& device, KivResult (IKivVideoCapDevice::*read)(char*, uint32_t*)) {
    char name[256] = {};
    uint32_t length = sizeof(name);
    return (device.*read)(name, &length) == ZEL_S_OK ? std::string(name, std::min<size_t>(length, sizeof(name)))
                                                     : "";
}

}  // namespace

CKivVideoCapEngine::CKivVideoCapEngine() {
    KivLogThis(2, "CKivVideoCapEngine::CKivVideoCapEngine.");
}

CKivVideoCapEngine::~CKivVideoCapEngine() {
    KivLogThis(2, "CKivVideoCapEngine::~CKivVideoCapEngine.");
    m_deliverers.RemoveAllVideoDeliverers();
    KivLogThis(2, "CKivVideoCapEngine::~CKivVideoCapEngine done.");
}

KivResult CKivVideoCapEngine::Init(CKivVideoCapDevice* device, const KivVideoFormat* format,
                                   IKivVideoSampleAllocator* allocator) {
    if (!device || !allocator) return ZEL_E_INVALIDARG;
    KivLog(2, "CKivVideoCapEngine::Init pVideoCapDevice = ", static_cast<const void*>(device),
           ",fn:", ReadName(*device, &IKivVideoCapDevice::GetFriendlyName),
           ",dn:", ReadName(*device, &IKivVideoCapDevice::GetUniqueNameUTF8));
    if (format) {
        KivLog(2, "CKivVideoCapEngine::Init format->width = ", format->width,
               ",format->height = ", format->height, ",format->frame_rate = ", format->frame_rate,
               ",format->video_type = ", format->video_type);
        if (std::ranges::find(kAcceptedTypes, format->video_type) == std::end(kAcceptedTypes))
            return ZEL_E_INVALIDARG;
        m_format = *format;
        m_frames.SetTargetRate(format->frame_rate);
    } else {
        KivLog(2, "CKivVideoCapEngine::Init format = ", static_cast<const void*>(format));
    }
    m_device = KivPtr(device);
    m_allocator = KivPtr(allocator);
    const bool detach =
        static_cast<bool>(zelStore::ZelConfigHelper().GetFeatureToggle(zelStore::DeliverOwnCameraSamples));
    m_path.Init(allocator, format ? format->frame_rate : 0, detach);
    KivLog(2, "CKivVideoCapEngine::Init end, m_detach=", detach);
    return ZEL_S_OK;
}

KivResult CKivVideoCapEngine::QueryInterface(const KivIid& iid, void** out) {
    if (iid == IKivVideoCrossBar::kIid && out && !GetCrossbar()) {
        *out = nullptr;
        return ZEL_E_NOINTERFACE;
    }
    return CPnUnknown::QueryInterface(iid == IKivVideoProvider::kIid ? IKivVideoCapEngine::kIid : iid, out);
}

KivResult CKivVideoCapEngine::AppendVideoDeliverer(IKivVideoDeliverer* deliverer) {
    return deliverer ? m_deliverers.AppendVideoDeliverer(deliverer) : ZEL_E_INVALIDARG;
}
KivResult CKivVideoCapEngine::RemoveVideoDeliverer(IKivVideoDeliverer* deliverer) {
    return deliverer ? m_deliverers.RemoveVideoDeliverer(deliverer) : ZEL_E_INVALIDARG;
}
KivResult CKivVideoCapEngine::ForEachVideoDeliverer(KivDelivererCallback callback, void* context) {
    return callback ? m_deliverers.ForEachVideoDeliverer(callback, context) : ZEL_E_INVALIDARG;
}

KivResult CKivVideoCapEngine::SetSink(IKivVideoCapEngineSink* sink) {
    m_sink.Set(sink);
    return ZEL_S_OK;
}

CKivVideoCapEngine::Run CKivVideoCapEngine::MakeRun() {
    m_frames.ResetCount();
    CKivGraphRun::Setup setup{.engine = static_cast<IKivVideoCapEngine*>(this),
                              .frames = &m_frames,
                              .sink = &m_sink,
                              .path = &m_path,
                              .device = m_device,
                              .allocator = m_allocator,
                              .format = m_format};
    if (!m_has_restarted)
        setup.restart = [this](CKivGraphRun& failed) { return RestartWithDefaultFormat(failed); };
    return std::make_shared<CKivGraphRun>(setup);
}

KivResult CKivVideoCapEngine::Start(bool synchronous) {
    KivLogThis(2, "CKivVideoCapEngine::Start()");
    m_frames.ResetIntervals();
    m_frames.ForgetSize();
    return synchronous ? StartSync() : StartAsync();
}

// By the same answer as an asynchronous start that began.
KivResult CKivVideoCapEngine::RefuseStart() const {
    KivLogThis(1, "CKivVideoCapEngine::Start() failed, it was started before");
    return ZEL_E_PLATFORM;
}

// The result comes by the sink.
KivResult CKivVideoCapEngine::StartAsync() {
    std::lock_guard lock(m_mutex);
    if (m_run || m_used_up) return RefuseStart();
    const Run run = MakeRun();
    KivResult result = run->CreateEvents();
    if (result == ZEL_S_OK && run->Begin() != ZEL_S_OK) {
        KivLog(0, "CKivVideoCapEngine::Start() Failed to SetTimer.   errorcode=", GetLastError());
        result = ZEL_E_VIDEO_CAMERA;
    }
    if (result == ZEL_S_OK) result = run->StartThread();
    if (result != ZEL_S_OK) {
        run->End();
        return result;
    }
    m_run = run;
    m_run_is_async = m_used_up = true;
    return ZEL_E_PLATFORM;
}

// Nobody judges this start, nor watches the camera.
KivResult CKivVideoCapEngine::StartSync() {
    Run run, replaced;
    KivResult result = ZEL_S_OK;
    {
        std::lock_guard lock(m_mutex);
        if (m_run && m_run_is_async) return RefuseStart();
        replaced = std::exchange(m_run, nullptr);
    }
    if (replaced) replaced->Stop();
    {
        std::lock_guard lock(m_mutex);
        if (m_run) return RefuseStart();
        run = MakeRun();
        result = run->CreateEvents();
        if (result == ZEL_S_OK) result = run->StartThread();
        if (result != ZEL_S_OK) return result;
        m_run = run;
        m_run_is_async = false;
    }
    result = run->WaitForStart();
    if (result == ZEL_S_OK) return result;
    KivLogThis(0, "CKivVideoCapEngine::Start() sync fail, ret=", result);
    run->Stop();
    std::lock_guard lock(m_mutex);
    if (m_run == run) m_run = nullptr;
    return result;
}

// On the timers' thread. The new run waits until the failed one has given the camera back.
KivResult CKivVideoCapEngine::RestartWithDefaultFormat(CKivGraphRun& failed) {
    KivLogThis(1, "CKivVideoCapEngine::RestartWithDefaultFormat.");
    Run replaced;
    std::lock_guard lock(m_mutex);
    if (m_run.get() != &failed) return ZEL_S_OK;  // it was stopped: nobody waits for a result
    m_has_restarted = true;
    m_format.reset();
    const Run run = MakeRun();
    KivResult result = run->CreateEvents();
    failed.RequestStop();
    if (result == ZEL_S_OK) result = run->Begin();
    if (result == ZEL_S_OK) result = run->StartThread();
    if (result != ZEL_S_OK) {
        run->End();
        return result;
    }
    replaced = std::exchange(m_run, run);
    return ZEL_S_OK;
}

KivResult CKivVideoCapEngine::Stop() {
    KivLogThis(2, "CKivVideoCapEngine::Stop() begin");
    Run run;
    {
        std::lock_guard lock(m_mutex);
        if (m_run) m_stopping = std::exchange(m_run, nullptr);
        run = m_stopping;
    }
    if (run) run->Stop();
    {
        std::lock_guard lock(m_mutex);
        if (m_stopping == run) m_stopping = nullptr;
    }
    m_frames.ResetCount();
    m_frames.ForgetSize();
    KivLogThis(2, "CKivVideoCapEngine::Stop() end");
    return ZEL_S_OK;
}

CKivVideoCapEngine::Run CKivVideoCapEngine::GetRun() const {
    std::lock_guard lock(m_mutex);
    return m_run;
}

KivResult CKivVideoCapEngine::GetOutputVideoFormat(KivVideoFormat* format) {
    if (!format) return ZEL_E_INVALIDARG;
    const Run run = GetRun();
    return run ? run->GetGraph().GetOutputVideoFormat(format) : ZEL_E_FAIL;
}

KivResult CKivVideoCapEngine::ShowPropertyPage(const char* title, uint32_t title_length, void* parent_window) {
    HRESULT result = S_OK;
    const auto filter = m_device->GetBaseFilter_i(false, &result);
    return filter ? KivShowPropertyPage(filter.Get(), title, title_length, parent_window) : ZEL_E_FAIL;
}

KivResult CKivVideoCapEngine::SetOption(uint32_t option, const void* value, uint32_t size) {
    if (option != KIV_CAPTURE_OPTION_ADJUST_TIMESTAMP) return ZEL_E_FAIL;
    if (!value || size != sizeof(uint8_t)) return ZEL_E_INVALIDARG;
    m_path.SetTimeAdjustment(*static_cast<const uint8_t*>(value));
    return ZEL_S_OK;
}

KivResult CKivVideoCapEngine::GetOption(uint32_t option, void* value, uint32_t size) {
    if (option != KIV_CAPTURE_OPTION_ADJUST_TIMESTAMP) return m_frames.GetOption(option, value, size);
    if (!value || size != sizeof(uint8_t)) return ZEL_E_INVALIDARG;
    *static_cast<uint8_t*>(value) = m_path.GetTimeAdjustment();
    return ZEL_S_OK;
}

std::shared_ptr<CKivCrossbar> CKivVideoCapEngine::GetCrossbar() const {
    const Run run = GetRun();
    return run ? run->GetGraph().GetCrossbar() : nullptr;
}

KivResult CKivVideoCapEngine::GetCrossBarInput(int32_t index, char* name, uint32_t* length) {
    const auto crossbar = GetCrossbar();
    return crossbar ? crossbar->GetCrossBarInput(index, name, length) : ZEL_E_FAIL;
}
KivResult CKivVideoCapEngine::GetCrossBarOutput(int32_t index, char* name, uint32_t* length) {
    const auto crossbar = GetCrossbar();
    return crossbar ? crossbar->GetCrossBarOutput(index, name, length) : ZEL_E_FAIL;
}
KivResult CKivVideoCapEngine::ConnectCrossBar(int32_t input, int32_t output) {
    const auto crossbar = GetCrossbar();
    return crossbar ? crossbar->ConnectCrossBar(input, output) : ZEL_E_FAIL;
}
KivResult CKivVideoCapEngine::GetCrossBarConnectedTo(int32_t* input, int32_t* output) {
    const auto crossbar = GetCrossbar();
    return crossbar ? crossbar->GetCrossBarConnectedTo(input, output) : ZEL_E_FAIL;
}

}  // namespace torva

// A format that the engine can't ask for is given up, but its rate still holds.
KivResult KivDirectShow::CreateVideoCapEngine(torva::IKivVideoCapDevice* device,
                                              const torva::KivVideoFormat* format,
                                              torva::IKivVideoSampleAllocator* allocator,
                                              torva::IKivVideoCapEngine** out) {
    if (!out) return ZEL_E_INVALIDARG;
    using Engine = KivPtr<torva::CKivVideoCapEngine>;
    auto* const camera = static_cast<torva::CKivVideoCapDevice*>(device);
    Engine engine(new (std::nothrow) torva::CKivVideoCapEngine);
    if (!engine) return ZEL_E_OUTOFMEMORY;
    KivResult result = engine->Init(camera, format, allocator);
    if (result != ZEL_S_OK && format) {
        KivLog(1, "CreateVideoCapEngine() failed! Retry with no format setting.");
        engine = Engine(new (std::nothrow) torva::CKivVideoCapEngine);
        if (!engine) return ZEL_E_OUTOFMEMORY;
        result = engine->Init(camera, nullptr, allocator);
        engine->SetFrameRateFilterFps(format->frame_rate);
    }
    if (result == ZEL_S_OK) *out = engine.Detach();
    return result;
}
