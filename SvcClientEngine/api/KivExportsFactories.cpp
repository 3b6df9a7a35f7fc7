#include "CKivEngineImp.h"
#include "InterfaceHookFactory.h"
#include "KivClientExports.h"
#include "KivFactoryResult.h"

using namespace torva;

KivResult TorvaKivCreateEngine(IKivEngine** out) {
    if (!out) return ZEL_E_INVALIDARG;
    *out = nullptr;
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        *out = KivPtr<IKivEngine>(new CKivEngineImp).Detach();
        return ZEL_S_OK;
    });
}

KivResult KivCreateTranscoderEngine(IKivTranscoderEngine** out) {
    return KivNotMade(out, ZEL_E_OUTOFMEMORY);
}

KivResult torva::CreateVideoSampleGpuAllocator2(KivAdapterLuid, IKivVideoSampleAllocator** out, uint32_t,
                                                uint32_t) {
    return KivNotMade(out, ZEL_E_PLATFORM);
}

KivResult torva::CreateVideoSampleGpuAllocator(KivAdapterLuid adapter, IKivVideoSampleAllocator** out) {
    return CreateVideoSampleGpuAllocator2(adapter, out, 10000, 10000);
}

KivResult TorvaKivCreateVideoCapEngine(IKivVideoCapDevice* device, const KivVideoFormat* format,
                                       IKivVideoSampleAllocator* allocator, IKivVideoCapEngine** out) {
    const auto factory = InterfaceHookFactory<IKivTorvaInterface>::Create();
    return factory ? factory->CreateVideoCapEngine(device, format, allocator, out) : ZEL_E_PLATFORM;
}

KivResult TorvaKivCreateEnumVideoCapDevice(uint32_t reserved, IKivEnumVideoCapDevice** out) {
    const auto factory = InterfaceHookFactory<IKivTorvaInterface>::Create();
    return factory ? factory->CreateEnumVideoCapDevice(reserved, out) : ZEL_E_PLATFORM;
}

KivResult TorvaKivCreateVideoCapDevicesNotifier(uint32_t kind, IKivVideoCapDevicesNotifierSink* sink,
                                                IPnUnknown** out) {
    const auto factory = InterfaceHookFactory<IKivTorvaInterface>::Create();
    return factory ? factory->CreateVideoCapDevicesNotifier(kind, sink, out) : ZEL_E_FAIL;
}
