#include "KivSystemVersion.h"

#include <vector>

#include "KoTrace.h"

namespace torva {

std::optional<VS_FIXEDFILEINFO> KivReadFileInfo(const KivWString& path, int32_t level, const char* missing) {
    DWORD unused = 0;
    const DWORD size = GetFileVersionInfoSizeW(path.c_str(), &unused);
    if (size == 0) {
        KivLog(level, missing);
        return {};
    }
    std::vector<BYTE> block(size);
    void* found = nullptr;
    UINT found_size = 0;
    if (!GetFileVersionInfoW(path.c_str(), 0, size, block.data()) ||
        !VerQueryValueW(block.data(), KIV_W("\\"), &found, &found_size) ||
        found_size < sizeof(VS_FIXEDFILEINFO)) {
        return {};
    }
    return *static_cast<const VS_FIXEDFILEINFO*>(found);
}

bool GetSystemDLLVersion(const WCHAR* name, uint32_t& major, uint32_t& minor, uint32_t& build) {
    if (!name) {
        KoReportAssertion("KivMediaFoundation", __LINE__, "wszDllName != nullptr");
        return false;
    }
    WCHAR folder[MAX_PATH];
    const UINT length = GetSystemDirectoryW(folder, MAX_PATH);
    if (length == 0 || length >= MAX_PATH) return false;
    const KivWString path = KivWString(folder, length) + KIV_W('\\') + name;
    const auto info = KivReadFileInfo(
        path, 2, "KivMediaFoundation GetSystemDLLVersion, file not found in the path. VideoCap.");
    if (!info) return false;
    major = info->dwProductVersionMS >> 16;
    minor = info->dwProductVersionMS & 0xFFFF;
    build = info->dwProductVersionLS >> 16;
    return true;
}

bool GetKernel32Version(uint32_t& major, uint32_t& minor, uint32_t& build) {
    return GetSystemDLLVersion(KIV_W("kernel32.dll"), major, minor, build);
}

bool KivIsMLSupported() {
    uint32_t major = 0, minor = 0, build = 0;
    const bool supported = GetKernel32Version(major, minor, build) && major >= 10 && build >= 17763;
    KivLog(2, "KivMain ML support: ", supported, " Win SDK: ", major, ".", build);
    return supported;
}

}  // namespace torva
