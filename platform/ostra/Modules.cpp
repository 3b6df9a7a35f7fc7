#include <algorithm>
#include <cstring>
#include <string_view>

#include "KivFaults.h"
#include "KivString.h"
#include "ostra.h"

namespace {

constexpr uint32_t kSystemFolder = 2;

}  // namespace

// Loads exactly the file named, so the path must be a whole one; of kind 2 it is the name of a system library.
HMODULE zel_load_library_s(const char* path, uint32_t kind, bool) {
    if (const uint32_t fault = KivTakeFault("zel_load_library_s")) {
        SetLastError(fault);
        return nullptr;
    }
    KivWString full = KivStringToWString(path ? path : "");
    if (kind == kSystemFolder) {
        KivWString folder(GetSystemDirectoryW(nullptr, 0), 0);
        folder.resize(GetSystemDirectoryW(folder.data(), folder.size()));
        full = folder + u'\\' + full;
    }
    if (full.find_first_of(u"\\/") != 0) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return nullptr;
    }
    return LoadLibraryW(full.c_str());
}

void zel_free_library_s(HMODULE module) {
    if (module) FreeLibrary(module);
}

void zel_get_filepath_trace(const char* path, char* buffer, uint32_t size) {
    if (!buffer || size == 0) return;
    const std::string_view text(path ? path : "");
    const size_t length = std::min<size_t>(text.size(), size - 1);
    std::memcpy(buffer, text.data(), length);
    buffer[length] = 0;
}
