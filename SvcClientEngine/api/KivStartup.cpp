#include "KivStartup.h"

#include <mutex>
#include <string>
#include <utility>

#include "CKivBaseVideoCapDevice.h"
#include "CKivVideoReframing.h"
#include "KivCapFramework.h"
#include "KivCatchNoMemory.h"
#include "KivClientExports.h"
#include "KivComScope.h"
#include "KivHardwareRuntimes.h"
#include "KivLasting.h"
#include "KivLog.h"
#include "KivMFAllowList.h"
#include "KivMFPlatform.h"
#include "KivModuleHandle.h"
#include "KivProcessState.h"
#include "KivVideoDecoderFactory.h"
#include "MjpgDecode.h"
#include "objbase.h"

using namespace torva;

namespace {

std::unique_ptr<IKivVideoReframing> MakeReframing(IKivVideoSampleAllocator* pool) {
    auto reframing = std::make_unique<CKivVideoReframing>();
    if (reframing->SetForScalor(pool, 1) != ZEL_S_OK) return nullptr;
    return reframing;
}

}  // namespace

// The system calls this when a process loads the library, and again for other occasions.
extern "C" BOOL WINAPI DllMain(HINSTANCE module, DWORD reason, LPVOID) {
    if (reason == DLL_PROCESS_ATTACH) {
        KivSetModuleHandle(module);
        KivVideoDecoderFactory::SetReframingMaker(MakeReframing);
        DisableThreadLibraryCalls(module);
    }
    return TRUE;
}

namespace {

constexpr uint32_t kPoolAlignment = 64;

struct Startup {
    std::recursive_mutex mutex;  // held for a whole start or stop; log writers of the host's may start again
    uint32_t count = 0;
    std::unique_ptr<KivComScope> com;  // of the first start's thread
    bool media_foundation = false;     // runs; a start that fails later leaves it running

    std::mutex pool_mutex;  // a leaf
    KivPtr<IKivVideoSampleAllocator> pool;
};

Startup& GetStartup() {
    static KivLasting<Startup> startup;
    return *startup;
}

void SetPool(KivPtr<IKivVideoSampleAllocator> pool) {
    Startup& startup = GetStartup();
    std::lock_guard lock(startup.pool_mutex);
    std::swap(startup.pool, pool);  // the old one ends when the lock is free
}

bool KivIsCameraInMFAllowList() {
    const std::string model = zel_get_devicemodel();
    const bool listed = KivCheckInMFAllowList(model);
    KivLog(2, "KivMain device: ", model, " is in allowList: ", listed);
    return listed;
}

void ChooseFramework(Startup& startup, bool both_wanted) {
    KivProcessState& state = KivGetProcessState();
    if (!startup.media_foundation && KivMFInit() == ZEL_S_OK) startup.media_foundation = true;
    if (!startup.media_foundation) KivMFUninit();
    state.media_foundation = startup.media_foundation;
    const KivMachineFacts facts{startup.media_foundation,
                                startup.media_foundation && KivIsCameraInMFAllowList(), VmrGetOSVersion(),
                                GetVirtualEnvironmentType() != 0};
    state.init_cap_framework = KivChooseCapFramework(facts, both_wanted, state.init_cap_framework);
}

// The first start. A failure leaves Media Foundation and the hardware runtimes running, for the next one.
KivResult StartUp(Startup& startup, bool both_wanted) {
    ChooseFramework(startup, both_wanted);
    KivProcessState& state = KivGetProcessState();
    state.intel_runtime_exists = KivIntelMediaInit() != 0;
    if (!state.intel_runtime_exists) state.amd_runtime_exists = KivAmfMediaInit();
    KivLog(2, "TorvaKivInit(), g_bIntelMediaSdkExist=", state.intel_runtime_exists.load(),
           ", g_bAmfSdkExist=", state.amd_runtime_exists.load(),
           ", g_eInitCapFramework=", state.init_cap_framework.load());

    auto com = std::make_unique<KivComScope>(COINIT_APARTMENTTHREADED);
    if (FAILED(com->GetResult())) {
        KivLog(0, "TorvaKivInit(), CoInitialize failed! ret = ", com->GetResult());
        return ZEL_E_FAIL;
    }
    KivPtr<IKivVideoSampleAllocator> pool;
    const KivResult result = CreateVideoSampleAllocator(kPoolAlignment, pool.Out());
    if (result != ZEL_S_OK) {
        KivLog(0, "TorvaKivInit(), CreateVideoSampleAllocator failed! wrt = ", result);
        return result;
    }
    SetPool(std::move(pool));
    startup.com = std::move(com);
    startup.count = 1;
    KivLog(2, "TorvaKivInit(). really done");
    return ZEL_S_OK;
}

}  // namespace

KivPtr<IKivVideoSampleAllocator> torva::KivGetSystemSamplePool() {
    Startup& startup = GetStartup();
    KivPtr<IKivVideoSampleAllocator> pool;
    {
        std::lock_guard lock(startup.pool_mutex);
        pool = startup.pool;
    }
    if (!pool) CreateVideoSampleAllocator(kPoolAlignment, pool.Out());
    return pool;
}

KivPtr<IKivVideoSampleAllocator> torva::KivChooseSamplePool(IKivVideoSampleAllocator* of_host) {
    if (!of_host) return KivGetSystemSamplePool();
    KivGpuDevice* adapter = nullptr;
    if (of_host->GetDevice(&adapter) != ZEL_S_OK) return KivPtr(of_host);
    KivLog(0, "KivChooseSamplePool, pictures in graphics memory can't be written, pool=",
           static_cast<const void*>(of_host));
    return nullptr;
}

KivResult TorvaKivInit(uint32_t flags) {
    KivLog(2, "TorvaKivInit(). begin");
    Startup& startup = GetStartup();
    std::lock_guard lock(startup.mutex);
    if (startup.count != 0) {
        ++startup.count;
        KivLog(2, "TorvaKivInit(). inc ref");
        return ZEL_S_OK;
    }
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] { return StartUp(startup, flags & 1); });
}

KivResult TorvaKivUninit() {
    KivLog(2, "TorvaKivUninit(). begin");
    Startup& startup = GetStartup();
    std::lock_guard lock(startup.mutex);
    if (startup.count == 0) {
        KivLog(0, "TorvaKivUninit(), no TorvaKivInit be called before!");
        return ZEL_E_FAIL;
    }
    if (--startup.count != 0) {
        KivLog(2, "TorvaKivUninit(). dec ref");
        return ZEL_S_OK;
    }
    SetPool(nullptr);
    KivAwaitLastCamera();
    KivUnloadMjpgDecoder();
    KivMFUninit();
    startup.media_foundation = false;
    KivProcessState& state = KivGetProcessState();
    state.init_cap_framework = 0;
    state.selected_cap_framework = 0;
    KivIntelMediaUninit();
    startup.com.reset();
    KivLog(2, "TorvaKivUninit(). really done");
    return ZEL_S_OK;
}

KivResult torva::TorvaKivInitThreadContext() {
    const HRESULT result = CoInitialize(nullptr);
    return result == S_OK || result == S_FALSE ? static_cast<KivResult>(result) : ZEL_E_FAIL;
}

KivResult torva::TorvaKivUninitThreadContext() {
    CoUninitialize();
    return ZEL_S_OK;
}
