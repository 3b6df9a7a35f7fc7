#include "CKivTorvaInterface.h"

#include <new>
#include <utility>

#include "CKivEnumVideoCapDeviceWrapper.h"
#include "CKivVideoCapDevicesNotifier.h"
#include "CKivVideoCapEngineWrapper.h"
#include "KivCatchNoMemory.h"
#include "KivGuarded.h"
#include "KivLasting.h"
#include "KivProcessState.h"
#include "KivStartup.h"
#include "KoTrace.h"

namespace torva {

namespace {

KivGuarded<KivInjectHook>& Hook() {
    static KivLasting<KivGuarded<KivInjectHook>> hook;
    return *hook;
}

}  // namespace

KivInjectHook setInjectHook(KivInjectHook hook) {
    KivLogTag(2, KivGetTraceModuleName(nullptr), "torva::setInjectHook",
              "<IKivTorvaInterface,CKivTorvaInterface>", hook ? " ptr" : " nullptr");
    return Hook().Use([&](KivInjectHook& installed) { return std::exchange(installed, std::move(hook)); });
}

int newInterface(IKivTorvaInterface*& out) {
    if (const KivInjectHook hook = Hook().Get()) return hook(out);
    out = new (std::nothrow) CKivTorvaInterface;
    return out ? 0 : static_cast<int>(ZEL_E_OUTOFMEMORY);
}

CKivTorvaInterface::CKivTorvaInterface() {
    KivLogTag(2, KivGetTraceModuleName(nullptr), "torva::CKivTorvaInterface::CKivTorvaInterface",
              " [this=", static_cast<const void*>(this), "]");
}

CKivTorvaInterface::~CKivTorvaInterface() {
    KivLogTag(2, KivGetTraceModuleName(nullptr), "torva::CKivTorvaInterface::~CKivTorvaInterface",
              " [this=", static_cast<const void*>(this), "]");
}

KivResult CKivTorvaInterface::CreateVideoCapDevicesNotifier(uint32_t kind,
                                                            IKivVideoCapDevicesNotifierSink* sink,
                                                            IPnUnknown** out) {
    if (!sink || !out) return ZEL_E_INVALIDARG;
    return kind == 0 ? torva::CreateVideoCapDevicesNotifier(sink, out) : ZEL_E_FAIL;
}

KivResult CKivTorvaInterface::CreateEnumVideoCapDevice(uint32_t, IKivEnumVideoCapDevice** out) {
    if (!out) return ZEL_E_INVALIDARG;
    *out = nullptr;
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        KivPtr cameras(new CKivEnumVideoCapDeviceWrapper);
        cameras->InitVideoCapFramework(KivGetProcessState().init_cap_framework);
        const KivResult result = cameras->CreateEnumVideoCaptureDevice();
        if (result != ZEL_S_OK) return result;
        cameras->PublishEnumTime();
        *out = cameras.Detach();
        return ZEL_S_OK;
    });
}

KivResult CKivTorvaInterface::CreateVideoCapEngine(IKivVideoCapDevice* device, const KivVideoFormat* format,
                                                   IKivVideoSampleAllocator* allocator,
                                                   IKivVideoCapEngine** out) {
    if (!out) return ZEL_E_INVALIDARG;
    *out = nullptr;
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        const auto pool = KivChooseSamplePool(allocator);
        if (!pool) return ZEL_E_FAIL;
        KivPtr engine(new CKivVideoCapEngineWrapper);
        const KivResult result = engine->CreateVideoCaptureEngine(device, format, pool.Get());
        if (result != ZEL_S_OK) return result;
        const uint32_t framework = device->GetVideoCapFramework();
        KivGetProcessState().selected_cap_framework = framework;
        KivLog(2, "CKivVideoCapEngineWrapper capEngine  chose CapFramework ", framework);
        *out = engine.Detach();
        return ZEL_S_OK;
    });
}

}  // namespace torva
