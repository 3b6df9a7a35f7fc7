#include "KivHardwareRuntimes.h"

#include <algorithm>
#include <array>
#include <string>
#include <vector>

#include "CKivExportTrace.h"
#include "CKivMfxRuntime.h"
#include "KivGuarded.h"
#include "KivLasting.h"
#include "KivLog.h"
#include "KivProcessState.h"
#include "KivSystemVersion.h"

namespace torva {

namespace {

using FileVersion = std::array<uint32_t, 4>;

// These crash or hang.
constexpr FileVersion kDeniedIntel[] = {
    {8, 18, 5, 10}, {8, 18, 11, 21}, {11, 21, 5, 7}, {7, 17, 6, 19}, {7, 16, 10, 20}};
constexpr FileVersion kDeniedAmf{1, 4, 22, 0};

KivGuarded<std::optional<KivAmfEntries>>& GetAmf() {
    static KivLasting<KivGuarded<std::optional<KivAmfEntries>>> entries;
    return *entries;
}

// The places where a runtime may lie: the system's folder, then below the program folders.
std::vector<std::string> ListPaths(const std::string& file, const std::string& program_folder) {
    std::vector<std::string> paths;
    char folder[MAX_PATH];
    const UINT length = GetSystemDirectoryA(folder, sizeof(folder));
    if (length > 0 && length < sizeof(folder)) paths.push_back(std::string(folder) + "\\" + file);
    for (const char* variable : {"%ProgramW6432%", "%ProgramFiles(x86)%"}) {
        const DWORD size = ExpandEnvironmentStringsA(variable, folder, sizeof(folder));
        // One that isn't set stays as it is, which would name a folder below the current one.
        if (size == 0 || size > sizeof(folder) || folder[0] == '%') continue;
        paths.push_back(std::string(folder) + "\\" + program_folder + file);
    }
    return paths;
}

// Zeros, if the file doesn't tell.
FileVersion ReadVersion(const std::string& path, int32_t level, const char* missing) {
    const auto info = KivReadFileInfo(KivStringToWString(path), level, missing);
    if (!info) return {};
    return {info->dwFileVersionMS >> 16, info->dwFileVersionMS & 0xFFFF, info->dwFileVersionLS >> 16,
            info->dwFileVersionLS & 0xFFFF};
}

std::optional<KivAmfEntries> LoadAmf(const std::string& path) {
    const HMODULE module = zel_load_library_s(path.c_str(), 0, true);
    if (!module) return {};
    const KivAmfEntries entries{
        reinterpret_cast<decltype(&AMFInit)>(GetProcAddress(module, "AMFInit")),
        reinterpret_cast<decltype(&AMFQueryVersion)>(GetProcAddress(module, "AMFQueryVersion"))};
    if (entries.Init && entries.QueryVersion) return entries;
    KivLog(1, "KivAmfMediaInit, the library lacks an entry point");
    zel_free_library_s(module);
    return {};
}

}  // namespace

int32_t KivIntelMediaInit() {
    static std::atomic<uint32_t> calls{0};
    const CKivExportTrace trace(calls, "torva::KivIntelMediaInit", __LINE__);
    CKivMfxRuntime::Set(nullptr);
    for (const std::string& path : ListPaths("libmfxhw64.dll", "Intel\\Media SDK\\")) {
        const FileVersion version = ReadVersion(path, 2, "GetIntelDLLVersion, file not found in the path.");
        const bool denied = std::ranges::count(kDeniedIntel, version) != 0;
        const auto runtime = denied ? nullptr : CKivMfxRuntime::Load(path.c_str());
        if (!denied && !runtime) {
            KivLog(2, "Load intel library failed! dll=", path);
            continue;
        }
        KivLog(2, "KivIntelMediaInit, nDllMajor=", version[0], ", nDllMinor=", version[1],
               ", nDllHBuild=", version[2], ", nDllLBuild=", version[3]);
        if (denied) KivLog(1, "KivIntelMediaInit dll version in denylist, intel has exception!");
        CKivMfxRuntime::Set(runtime);
        return runtime != nullptr;
    }
    return 0;
}

bool KivIntelMediaUninit() {
    CKivMfxRuntime::Set(nullptr);
    return true;
}

bool KivAmfMediaInit() {
    GetAmf().Set({});
    const std::vector<std::string> paths = ListPaths("amfrt64.dll", "");
    for (const std::string& path : paths) {
        const FileVersion version = ReadVersion(path, 3, "GetAmfDLLVersion, file not found in the path.");
        const bool denied = version == kDeniedAmf;
        const auto entries = denied ? std::nullopt : LoadAmf(path);
        if (!denied && !entries) {
            KivLog(&path == &paths.front() ? 3 : 0, "Load amf library failed! dll=", path);
            continue;
        }
        std::string text = std::to_string(version[0]);
        for (const uint32_t part : {version[1], version[2], version[3]}) text += "." + std::to_string(part);
        KivLog(2, "KivAmfMediaInit, Amfhw: g_amfVersion=", text);
        KivGetProcessState().amd_version.Set(std::move(text));
        if (denied) KivLog(1, "KivAmfMediaInit, Amfhw dll version in denylist, amf has exception!");
        GetAmf().Set(entries);
        return entries.has_value();
    }
    return false;
}

std::optional<KivAmfEntries> KivGetAmfEntries() {
    return GetAmf().Get();
}

}  // namespace torva
