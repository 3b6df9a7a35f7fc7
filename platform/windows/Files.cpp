#include <cstdio>
#include <cstring>
#include <filesystem>

#include "LocalFiles.h"
#include "windows.h"

FILE* _wfopen(LPCWSTR path, LPCWSTR mode) {
    return std::fopen(KivLocalPath(KivNarrow(path)).c_str(), KivNarrow(mode).c_str());
}

DWORD GetFileAttributesW(LPCWSTR path) {
    std::error_code error;
    const auto status = std::filesystem::status(path ? KivLocalPath(KivNarrow(path)) : "", error);
    if (std::filesystem::is_directory(status)) return FILE_ATTRIBUTE_DIRECTORY;
    if (std::filesystem::exists(status)) return FILE_ATTRIBUTE_NORMAL;
    SetLastError(ERROR_FILE_NOT_FOUND);
    return INVALID_FILE_ATTRIBUTES;
}

// Of this home, so that what programs leave there doesn't stay for ever.
DWORD GetTempPathA(DWORD size, LPSTR path) {
    const std::string folder = KivPlatformHome() + "/temp";
    std::error_code error;
    std::filesystem::create_directories(folder, error);
    const std::string text = KivForeignPath(folder) + "\\";
    if (!path || size <= text.size()) return static_cast<DWORD>(text.size() + 1);
    std::memcpy(path, text.c_str(), text.size() + 1);
    return static_cast<DWORD>(text.size());
}
