#include <algorithm>
#include <exception>
#include <string>

#include "CKivProtection.h"
#include "KivCapFramework.h"
#include "KivClientSettings.h"
#include "KivLog.h"
#include "KivProcessState.h"

using namespace torva;

namespace {

KivResult SetVideFrameworkByClient(uint32_t framework) {
    KivProcessState& state = KivGetProcessState();
    const KivMachineFacts facts{state.media_foundation, false, VmrGetOSVersion(),
                                GetVirtualEnvironmentType() != 0};
    if (!KivIsCapFrameworkPossible(facts, framework)) {
        if (!facts.media_foundation) KivLog(1, "SetVideFrameworkByClient mf init fail, framework=", framework);
        return ZEL_E_PLATFORM;
    }
    if (CKivProtection::GetValue()) {
        KivLog(1, "SetVideFrameworkByClient dshow has crash before, g_eInitCapFramework=", framework);
        framework = 2;
    }
    state.init_cap_framework = framework;
    return ZEL_S_OK;
}

}  // namespace

KivResult TorvaKivSetVideoFramework(uint32_t framework) {
    const KivProcessState& state = KivGetProcessState();
    KivLog(2, "TorvaKivSetVideoFramework(), g_eInitCapFramework=", state.init_cap_framework.load(),
           ", framework=", framework, ", g_eSelectedCapFramework=", state.selected_cap_framework.load());
    return SetVideFrameworkByClient(framework);
}

void TorvaKivVideoCapFramework(KivVideoCapFrameworkInfo* info) {
    if (!info) return;
    const KivProcessState& state = KivGetProcessState();
    info->init_framework = state.init_cap_framework;
    info->selected_framework = state.selected_cap_framework;
    info->dshow_enum_ms = state.dshow_enum_ms;
    info->mf_enum_ms = state.mf_enum_ms;
    info->intel_runtime = state.intel_runtime_exists;
    info->amd_runtime = state.amd_runtime_exists;
    try {
        const std::string version = state.intel_version.Get();
        info->intel_version = version.empty() ? 0 : std::stof(version);
    } catch (const std::exception& error) {
        KivLog(0, "TorvaKivSetVideoFramework, Meet exception when stof, ep=", error.what());
    }
    std::string version = state.amd_version.Get();
    if (version.empty()) version = "unknown";
    std::copy_n(version.data(), std::min(version.size(), sizeof(info->amd_version)), info->amd_version);
}

bool TorvaKivSupportMP4VBG() {
    return KivGetProcessState().media_foundation;
}
