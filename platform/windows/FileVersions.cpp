#include <algorithm>
#include <cstdio>
#include <cstring>

#include "KivFaults.h"
#include "LocalFiles.h"
#include "windows.h"

// A library tells its version in a text beside it: "<file>.version" holds "10.0.19045.1". That also serves for
// files that need not exist.

namespace {

std::string SystemFolder() {
    return KivForeignPath(KivPlatformHome() + "/system32");
}

bool ReadVersion(LPCWSTR path, VS_FIXEDFILEINFO& info) {
    const std::string file = KivNarrow(path ? path : u"");
    std::string text;
    if (!KivReadFile(KivLocalPath(file) + ".version", text)) {
        if (file != SystemFolder() + "\\kernel32.dll") return false;
        text = "10.0.19045.1";
    }
    unsigned major = 0, minor = 0, build = 0, revision = 0;
    if (std::sscanf(text.c_str(), "%u.%u.%u.%u", &major, &minor, &build, &revision) < 1) return false;
    info = {};
    info.dwSignature = 0xFEEF04BD;
    info.dwFileVersionMS = info.dwProductVersionMS = major << 16 | (minor & 0xFFFF);
    info.dwFileVersionLS = info.dwProductVersionLS = build << 16 | (revision & 0xFFFF);
    return true;
}

// Answers the length, or when the text does not fit the size that it takes.
template <class Character>
UINT Give(const std::basic_string<Character>& text, Character* out, UINT size) {
    if (!out || text.size() >= size) return static_cast<UINT>(text.size() + 1);
    std::copy_n(text.c_str(), text.size() + 1, out);
    return static_cast<UINT>(text.size());
}

}  // namespace

UINT GetSystemDirectoryA(LPSTR path, UINT size) {
    return Give(SystemFolder(), path, size);
}
UINT GetSystemDirectoryW(LPWSTR path, UINT size) {
    return Give(KivWiden(SystemFolder()), path, size);
}

DWORD GetFileVersionInfoSizeW(LPCWSTR path, LPDWORD handle) {
    if (const uint32_t fault = KivTakeFault("GetFileVersionInfoSizeW")) {
        SetLastError(fault);
        return 0;
    }
    if (handle) *handle = 0;
    VS_FIXEDFILEINFO info;
    if (ReadVersion(path, info)) return sizeof(info);
    SetLastError(ERROR_FILE_NOT_FOUND);
    return 0;
}

BOOL GetFileVersionInfoW(LPCWSTR path, DWORD, DWORD size, LPVOID block) {
    VS_FIXEDFILEINFO info;
    if (!block || size < sizeof(info) || !ReadVersion(path, info)) {
        SetLastError(ERROR_FILE_NOT_FOUND);
        return FALSE;
    }
    std::memcpy(block, &info, sizeof(info));
    return TRUE;
}

BOOL VerQueryValueW(LPCVOID block, LPCWSTR what, LPVOID* value, UINT* size) {
    if (!block || !value || !size || !what || std::u16string_view(what) != u"\\") {
        SetLastError(ERROR_RESOURCE_TYPE_NOT_FOUND);
        return FALSE;
    }
    *value = const_cast<LPVOID>(block);
    *size = sizeof(VS_FIXEDFILEINFO);
    return TRUE;
}

// That of the system's kernel.
BOOL GetVersionExW(OSVERSIONINFOW* info) {
    VS_FIXEDFILEINFO kernel;
    const DWORD error = KivTakeFault("GetVersionExW");
    if (error != ERROR_SUCCESS || !info || info->dwOSVersionInfoSize < sizeof(*info) ||
        !ReadVersion(KivWiden(SystemFolder() + "\\kernel32.dll").c_str(), kernel)) {
        SetLastError(error != ERROR_SUCCESS ? error : ERROR_INSUFFICIENT_BUFFER);
        return FALSE;
    }
    info->dwMajorVersion = kernel.dwProductVersionMS >> 16;
    info->dwMinorVersion = kernel.dwProductVersionMS & 0xFFFF;
    info->dwBuildNumber = kernel.dwProductVersionLS >> 16;
    info->dwPlatformId = VER_PLATFORM_WIN32_NT;
    info->szCSDVersion[0] = 0;
    return TRUE;
}
