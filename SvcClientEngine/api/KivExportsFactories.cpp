#include "CKivEngineImp.h"
#include "CKivTranscoder.h"
#include "CKivVideoSampleGpuAllocator.h"
#include "InterfaceHookFactory.h"
#include "KivCatchNoMemory.h"
#include "KivClientExports.h"
#include "KivClientSettings.h"

using namespace torva;

namespace {

// The object that is asked lives for this call.
template <class Question>
KivResult AskForCameras(KivResult none, Question question) {
    return KivCatchNoMemory(none, [&] {
        const auto cameras = InterfaceHookFactory<IKivTorvaInterface>::Create();
        return cameras ? question(*cameras) : none;
    });
}

}  // namespace

KivResult TorvaKivCreateEngine(IKivEngine** out) {
    if (!out) return ZEL_E_INVALIDARG;
    *out = nullptr;
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        *out = KivPtr<IKivEngine>(new CKivEngineImp).Detach();
        return ZEL_S_OK;
    });
}

KivResult KivCreateTranscoderEngine(IKivTranscoderEngine** out) {
    static constexpr KivTranscoderTools kTools{TorvaKivCreateEngine, TorvaKivCreateMultiVideoProcessing,
                                               TorvaKivCheckHardwareAcceleratorSupportH264};
    if (!out) return ZEL_E_INVALIDARG;
    *out = nullptr;
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        *out = KivPtr<IKivTranscoderEngine>(new CKivTranscoderEngine(kTools)).Detach();
        return ZEL_S_OK;
    });
}

KivResult torva::CreateVideoSampleGpuAllocator2(KivAdapterLuid adapter, IKivVideoSampleAllocator** out,
                                                uint32_t reduce_interval, uint32_t max_idle) {
    if (!out) return ZEL_E_INVALIDARG;
    *out = nullptr;
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        return CKivVideoSampleGpuAllocator::Get(adapter, reduce_interval, max_idle, out);
    });
}

KivResult torva::CreateVideoSampleGpuAllocator(KivAdapterLuid adapter, IKivVideoSampleAllocator** out) {
    return CreateVideoSampleGpuAllocator2(adapter, out, 10000, 10000);
}

KivResult TorvaKivCreateVideoCapEngine(IKivVideoCapDevice* device, const KivVideoFormat* format,
                                       IKivVideoSampleAllocator* allocator, IKivVideoCapEngine** out) {
    return AskForCameras(ZEL_E_PLATFORM, [&](IKivTorvaInterface& cameras) {
        return cameras.CreateVideoCapEngine(device, format, allocator, out);
    });
}

KivResult TorvaKivCreateEnumVideoCapDevice(uint32_t reserved, IKivEnumVideoCapDevice** out) {
    return AskForCameras(ZEL_E_PLATFORM, [&](IKivTorvaInterface& cameras) {
        return cameras.CreateEnumVideoCapDevice(reserved, out);
    });
}

KivResult TorvaKivCreateVideoCapDevicesNotifier(uint32_t kind, IKivVideoCapDevicesNotifierSink* sink,
                                                IPnUnknown** out) {
    return AskForCameras(ZEL_E_FAIL, [&](IKivTorvaInterface& cameras) {
        return cameras.CreateVideoCapDevicesNotifier(kind, sink, out);
    });
}
