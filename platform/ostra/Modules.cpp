#include <dlfcn.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <string_view>

#include "KivFaults.h"
#include "KivString.h"
#include "LocalFiles.h"
#include "SystemControl.h"
#include "ostra.h"

namespace {

constexpr uint32_t kSystemFolder = 2;

std::string SignatureKey(const std::string& path) {
    return "zel_verifyModuleSignature_s " + path;
}

}  // namespace

// Loads exactly the file named, so the path must be a whole one. Of kind 2 it is the name of a system library:
// the stand-ins for those lie in a folder `system32` beside the program.
HMODULE zel_load_library_s(const char* path, uint32_t kind, bool) {
    const std::string_view named(path ? path : "");
    uint32_t fault = KivTakeFault("zel_load_library_s");
    if (fault == 0) fault = KivTakeFault(named.data() + (named.find_last_of("\\/") + 1));
    if (fault != 0) {
        SetLastError(fault);
        return nullptr;
    }
    const KivWString name = KivStringToWString(named);
    if (kind == kSystemFolder) {
        KivWString folder(GetSystemDirectoryW(nullptr, 0), 0);
        folder.resize(GetSystemDirectoryW(folder.data(), folder.size()));
        const HMODULE module = LoadLibraryW((folder + u'\\' + name).c_str());
        return module ? module : LoadLibraryW((u"system32\\" + name).c_str());
    }
    if (name.find_first_of(u"\\/") != 0) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return nullptr;
    }
    return LoadLibraryW(name.c_str());
}

void zel_free_library_s(HMODULE module) {
    if (module) FreeLibrary(module);
}

FARPROC zel_get_proc_address(HMODULE module, const char* name) {
    return GetProcAddress(module, name);
}

int32_t zel_get_module_path(const void* address, char* buffer, uint32_t size) {
    Dl_info module;
    if (KivTakeFault("zel_get_module_path") != 0 || !buffer || !dladdr(address, &module) || !module.dli_fname)
        return -1;
    std::error_code error;
    const std::string folder = std::filesystem::absolute(module.dli_fname, error).parent_path();
    if (folder.size() >= size) return -1;
    std::memcpy(buffer, KivForeignPath(folder).c_str(), folder.size() + 1);
    return 0;
}

bool zel_verifyModuleSignature_s(const char* path, uint32_t, bool) {
    const std::string local = KivLocalPath(path ? path : "");
    std::error_code error;
    std::string value;
    return std::filesystem::is_regular_file(local, error) &&
           !KoGetSystemValue(SignatureKey(local).c_str(), value);
}

void KoSetSigned(const std::string& path, bool is_signed) {
    KoSetSystemValue(SignatureKey(KivLocalPath(path)).c_str(), is_signed ? nullptr : "0");
}

void zel_get_filepath_trace(const char* path, char* buffer, uint32_t size) {
    if (!buffer || size == 0) return;
    const std::string_view text(path ? path : "");
    const size_t length = std::min<size_t>(text.size(), size - 1);
    std::memcpy(buffer, text.data(), length);
    buffer[length] = 0;
}
