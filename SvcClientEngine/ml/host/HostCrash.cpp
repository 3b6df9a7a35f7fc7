#include "HostCrash.h"

#include <string>

#include "KivFile.h"
#include "KivLog.h"
#include "KivModuleHandle.h"

namespace torva {

namespace {

// In UTF-8, with a last backslash.
std::string GetTemporaryFolder() {
    char path[2048];
    const DWORD length = GetTempPathA(sizeof(path), path);
    if (length == 0 || length >= sizeof(path)) return {};
    WCHAR wide[sizeof(path)];
    const int characters =
        MultiByteToWideChar(CP_ACP, 0, path, static_cast<int>(length), wide, static_cast<int>(sizeof(path)));
    return characters > 0 ? KivWStringToString({wide, static_cast<size_t>(characters)}) : std::string();
}

}  // namespace

void ReportHostCrash(const void* agent, uint32_t launch, uint32_t host_process) {
    const std::string folder = GetTemporaryFolder();
    if (folder.empty()) return;
    const std::string name = folder + "zmlhost_crash_" + std::to_string(KivGetCurrentProcessId()) + "_" +
                             std::to_string(launch) + "_" + std::to_string(host_process);
    const KivFile file = KivOpenFile(name + ".txt", "r");
    if (!file) return;
    char stack[4096] = "";
    std::fread(stack, 1, sizeof(stack) - 1, file.get());
    if (get_external_trace_mask() >= 0) {
        char text[sizeof(stack) + 128];  // longer than the macros' lines
        CKoTextFormator line(text, sizeof(text));
        line << "zmlipc>> KivMLHostAgent::onProcessDied, crashstack, stack=" << stack << " [this=" << agent
             << "]";
        util_adapter_trace(0, "KIV", text, line.tell());
    }
    util_adapter_crash("zmlhost", stack, (name + ".dmp").c_str());
}

}  // namespace torva
