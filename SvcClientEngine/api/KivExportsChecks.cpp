#include "CKivExportTrace.h"
#include "CpuFeatures.h"
#include "KivClientSettings.h"
#include "KivProcessState.h"
#include "KivSystemVersion.h"
#include "KoCoreCount.h"

using namespace torva;

namespace {

struct Machine {
    uint32_t cores = KoGetCoreCount();
    uint32_t memory_mb = get_memory_size();

    bool RunsFilters() const { return cores >= 4 && memory_mb >= 4000; }
};

}  // namespace

bool TorvaKivCheckHardwareAcceleratorSupportH264() {
    static std::atomic<uint32_t> calls{0};
    const CKivExportTrace trace(calls, "torva::TorvaKivCheckHardwareAcceleratorSupportH264", 964);
    const KivProcessState& state = KivGetProcessState();
    return state.intel_runtime_exists || state.amd_runtime_exists;
}

bool TorvaKivCheckHardwareAcceleratorSupportAV1() {
    constexpr bool kSupported = false;
    KivLog(2, "TorvaKivCheckHardwareAcceleratorSupport getting g_hardwareSupportedAV1=", kSupported);
    return kSupported;
}

uint32_t TorvaKivCheckHardwareAcceleratorDecoderSupport(uint32_t mask) {
    const uint32_t h264 = TorvaKivCheckHardwareAcceleratorSupportH264() ? 3 : 0;
    const uint32_t av1 = TorvaKivCheckHardwareAcceleratorSupportAV1() ? 8 : 0;
    return (h264 | av1) & mask;
}

bool TorvaKivSupportGestureFilter() {
    return KivIsMLSupported() && Machine().RunsFilters();
}

bool TorvaIsSupportRetouchFilter() {
    const uint32_t features = KivCPUFeatureDetect();
    const bool avx2 = features & kCpuAVX2;
    const bool fma = features & kCpuFMA;
    const Machine machine;
    const bool supported = avx2 && fma && machine.RunsFilters();
    KivLog(2, "TorvaIsSupportRetouchFilter, bSupport = ", supported, ", bSupportAVX2 = ", avx2,
           ", bSupportFMA = ", fma, ", cpu core = ", machine.cores, ", memSize = ", machine.memory_mb);
    return supported;
}

bool TorvaKivDeviceSupportCVORecv() {
    return true;
}
bool TorvaKivDeviceSupportCVOSend() {
    return false;
}
uint8_t TorvaKivGetSystemBufferPool() {
    return 0;
}
