#include "CKivVideoCapEngineWrapper.h"

#include "KivCaptureFactories.h"
#include "KivCatchNoMemory.h"
#include "KivLog.h"

namespace torva {

namespace {

// The camera's format that comes nearest, or the wanted one while it hasn't told any.
struct ChosenFormat {
    ChosenFormat(IKivVideoCapDevice& device, uint32_t framework, const KivVideoFormat* wanted) {
        if (!wanted) return;
        format = *wanted;
        device.SelectCaptureFormat(framework, wanted, &format);
        chosen = &format;
    }
    KivVideoFormat format;
    const KivVideoFormat* chosen = nullptr;
};

// The camera that Media Foundation has in the place of one of DirectShow's.
KivResult FindTwin(IKivVideoCapDevice& device, KivPtr<IKivVideoCapDevice>* twin) {
    KivPtr<IKivEnumVideoCapDevice> devices;
    const KivResult result = KivMediaFoundation::CreateEnumVideoCapDevice(devices.Out());
    if (result != ZEL_S_OK) {
        KivLog(0, "CKivVideoCapEngineWrapper CreateEnumVideoCapDevice  Faield! (MEDIA FOUNDATION)  ");
        return result;
    }
    IKivVideoCapDevice* known = nullptr;
    char name[2048];
    uint32_t length = sizeof(name);
    if (device.QueryCapDevice(KIV_CAP_FRAMEWORK_DSHOW, &known) != ZEL_S_OK ||
        known->GetUniqueNameUTF8(name, &length) != ZEL_S_OK)
        return ZEL_E_PLATFORM;
    if (devices->FindDevice(name, length, twin->Out()) == ZEL_S_OK) return ZEL_S_OK;
    KivLog(0, "CKivVideoCapEngineWrapper::CreateVideoCapEngine not found the MF device ",
           std::string_view(name, length));
    return ZEL_E_FAIL;
}

}  // namespace

// A started engine would keep itself and its camera. One whose camera still closes lives a little longer, but
// consumers are given back before the host goes on: it may end what they need.
CKivVideoCapEngineWrapper::~CKivVideoCapEngineWrapper() {
    KivLogThis(2, "CKivVideoCapEngineWrapper::~CKivVideoCapEngineWrapper");
    if (!m_engine) return;
    m_engine->Stop();
    const KivDelivererCallback remove = [](IKivVideoDeliverer* deliverer, void* engine) {
        return static_cast<IKivVideoCapEngine*>(engine)->RemoveVideoDeliverer(deliverer);
    };
    m_engine->ForEachVideoDeliverer(remove, m_engine.Get());
}

KivResult CKivVideoCapEngineWrapper::CreateVideoCaptureEngine(IKivVideoCapDevice* device,
                                                              const KivVideoFormat* format,
                                                              IKivVideoSampleAllocator* allocator) {
    if (!device || !allocator) return ZEL_E_INVALIDARG;
    const uint32_t framework = device->GetVideoCapFramework();
    KivLog(2, "CKivVideoCapEngineWrapper::CreateVideoCaptureEngine GetVideoCapFramework: ", framework);
    const Order order{*device, format, allocator};
    switch (framework) {
        case KIV_CAP_FRAMEWORK_AUTO:
            return CreateDShowCapEngine(order) == ZEL_S_OK ? ZEL_S_OK : CreateMFCapEngine(order);
        case KIV_CAP_FRAMEWORK_DSHOW:
            return CreateDShowCapEngine(order);
        case KIV_CAP_FRAMEWORK_MF:
            return CreateMFCapEngine(order);
        default:
            return ZEL_E_PLATFORM;
    }
}

KivResult CKivVideoCapEngineWrapper::CreateDShowCapEngine(const Order& order) {
    const ChosenFormat format(order.device, KIV_CAP_FRAMEWORK_DSHOW, order.format);
    IKivVideoCapDevice* camera = nullptr;
    if (order.device.QueryCapDevice(KIV_CAP_FRAMEWORK_DSHOW, &camera) != ZEL_S_OK) return ZEL_E_PLATFORM;
    const KivResult result =
        KivDirectShow::CreateVideoCapEngine(camera, format.chosen, order.allocator, m_engine.Out());
    if (result != ZEL_S_OK) return result;
    KivLog(2, "CKivVideoCapEngineWrapper::CreateVideoCaptureEngine Create DShow sucess! m_pCapEngine ",
           static_cast<const void*>(m_engine.Get()));
    order.device.SetVideoCapFramework(KIV_CAP_FRAMEWORK_DSHOW);
    return ZEL_S_OK;
}

KivResult CKivVideoCapEngineWrapper::CreateMFCapEngine(const Order& order) {
    const ChosenFormat format(order.device, KIV_CAP_FRAMEWORK_MF, order.format);
    IKivVideoCapDevice* camera = nullptr;
    if (order.device.QueryCapDevice(KIV_CAP_FRAMEWORK_MF, &camera) != ZEL_S_OK) {
        KivPtr<IKivVideoCapDevice> twin;
        if (const KivResult result = FindTwin(order.device, &twin); result != ZEL_S_OK) return result;
        camera = twin.Get();
        order.device.AddCapDevice(KIV_CAP_FRAMEWORK_MF, twin.Detach());
    }
    const KivResult result =
        KivMediaFoundation::CreateVideoCapEngine(camera, format.chosen, order.allocator, m_engine.Out());
    if (result != ZEL_S_OK) return result;
    KivLog(2, "CKivVideoCapEngineWrapper::CreateVideoCaptureEngine Created MF Success! m_pCapEngine ",
           static_cast<const void*>(m_engine.Get()));
    order.device.SetVideoCapFramework(KIV_CAP_FRAMEWORK_MF);
    return ZEL_S_OK;
}

KivResult CKivVideoCapEngineWrapper::QueryInterface(const KivIid& iid, void** out) {
    if (iid == IKivVideoCrossBar::kIid && m_engine) return m_engine->QueryInterface(iid, out);
    return CPnUnknown::QueryInterface(iid == IKivVideoProvider::kIid ? IKivVideoCapEngine::kIid : iid, out);
}

// Without memory hosts get an answer, too.
template <class Question>
KivResult CKivVideoCapEngineWrapper::Ask(Question question) {
    if (!m_engine) return ZEL_E_PLATFORM;
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] { return question(*m_engine); });
}

KivResult CKivVideoCapEngineWrapper::AppendVideoDeliverer(IKivVideoDeliverer* deliverer) {
    return Ask([&](IKivVideoCapEngine& engine) { return engine.AppendVideoDeliverer(deliverer); });
}
KivResult CKivVideoCapEngineWrapper::RemoveVideoDeliverer(IKivVideoDeliverer* deliverer) {
    return Ask([&](IKivVideoCapEngine& engine) { return engine.RemoveVideoDeliverer(deliverer); });
}
KivResult CKivVideoCapEngineWrapper::ForEachVideoDeliverer(KivDelivererCallback callback, void* context) {
    return Ask([&](IKivVideoCapEngine& engine) { return engine.ForEachVideoDeliverer(callback, context); });
}
KivResult CKivVideoCapEngineWrapper::SetSink(IKivVideoCapEngineSink* sink) {
    return Ask([&](IKivVideoCapEngine& engine) { return engine.SetSink(sink); });
}
KivResult CKivVideoCapEngineWrapper::Start(bool synchronous) {
    return Ask([&](IKivVideoCapEngine& engine) { return engine.Start(synchronous); });
}
KivResult CKivVideoCapEngineWrapper::Stop() {
    return Ask([&](IKivVideoCapEngine& engine) { return engine.Stop(); });
}
KivResult CKivVideoCapEngineWrapper::GetOutputVideoFormat(KivVideoFormat* format) {
    return Ask([&](IKivVideoCapEngine& engine) { return engine.GetOutputVideoFormat(format); });
}
KivResult CKivVideoCapEngineWrapper::IsSameDevice(const char16_t* name) {
    return Ask([&](IKivVideoCapEngine& engine) { return engine.IsSameDevice(name); });
}
KivResult CKivVideoCapEngineWrapper::HasPropertyPage() {
    return Ask([&](IKivVideoCapEngine& engine) { return engine.HasPropertyPage(); });
}
KivResult CKivVideoCapEngineWrapper::ShowPropertyPage(const char* title, uint32_t title_length,
                                                      void* parent_window) {
    return Ask([&](IKivVideoCapEngine& engine) {
        return engine.ShowPropertyPage(title, title_length, parent_window);
    });
}
KivResult CKivVideoCapEngineWrapper::SetOption(uint32_t option, const void* value, uint32_t size) {
    return Ask([&](IKivVideoCapEngine& engine) { return engine.SetOption(option, value, size); });
}
KivResult CKivVideoCapEngineWrapper::GetOption(uint32_t option, void* value, uint32_t size) {
    return Ask([&](IKivVideoCapEngine& engine) { return engine.GetOption(option, value, size); });
}

}  // namespace torva
