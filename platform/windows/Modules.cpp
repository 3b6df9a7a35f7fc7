#include <dlfcn.h>
#include <link.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <mutex>

#include "KivFaults.h"
#include "KivLasting.h"
#include "LocalFiles.h"
#include "libloaderapi.h"
#include "windows.h"

namespace {

std::string ProgramPath() {
    char path[PATH_MAX];
    const ssize_t length = readlink("/proc/self/exe", path, sizeof(path));
    return std::string(path, std::max<ssize_t>(length, 0));
}

std::string ModulePath(HMODULE module) {
    link_map* map = nullptr;
    if (!module || dlinfo(module, RTLD_DI_LINKMAP, &map) != 0 || !*map->l_name) return ProgramPath();
    return map->l_name;
}

// The loader has such a lock itself, but the thread sanitizer doesn't see it: what a module sets up when it is
// loaded would look like a race with others who load it too.
std::recursive_mutex& GetLoaderLock() {
    static KivLasting<std::recursive_mutex> lock;
    return *lock;
}

}  // namespace

HMODULE LoadLibraryW(LPCWSTR path) {
    std::string local = path ? KivLocalPath(KivNarrow(path)) : "";
    // What is no whole path begins at the program's folder.
    if (!local.starts_with('/')) {
        const std::string program = ProgramPath();
        local.insert(0, program, 0, program.rfind('/') + 1);
    }
    const std::lock_guard lock(GetLoaderLock());
    void* module = dlopen(local.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!module) SetLastError(ERROR_MOD_NOT_FOUND);
    return static_cast<HMODULE>(module);
}

BOOL FreeLibrary(HMODULE module) {
    const std::lock_guard lock(GetLoaderLock());
    if (module && dlclose(module) == 0) return TRUE;
    SetLastError(ERROR_INVALID_HANDLE);
    return FALSE;
}

FARPROC GetProcAddress(HMODULE module, LPCSTR name) {
    void* address = module && name ? dlsym(module, name) : nullptr;
    const DWORD error =
        address ? KivTakeFault((std::string("GetProcAddress ") + name).c_str()) : ERROR_PROC_NOT_FOUND;
    if (error == ERROR_SUCCESS) return reinterpret_cast<FARPROC>(address);
    SetLastError(error);
    return nullptr;
}

// Their functions are the program's own here.
HMODULE GetModuleHandleW(LPCWSTR name) {
    const std::string library = name ? KivNarrow(name) : "";
    if (const uint32_t fault = KivTakeFault(library.c_str())) {
        SetLastError(fault);
        return nullptr;
    }
    return static_cast<HMODULE>(dlopen(nullptr, RTLD_NOW));
}

BOOL GetModuleHandleExW(DWORD, LPCWSTR address, HMODULE* module) {
    const std::lock_guard lock(GetLoaderLock());
    Dl_info found{};
    *module = dladdr(address, &found) != 0
                  ? static_cast<HMODULE>(dlopen(found.dli_fname, RTLD_NOW | RTLD_NOLOAD | RTLD_NODELETE))
                  : nullptr;
    return *module != nullptr;
}

DWORD GetModuleFileNameW(HMODULE module, LPWSTR path, DWORD size) {
    const std::u16string full = KivWiden(KivForeignPath(ModulePath(module)));
    if (!path || size == 0) {
        SetLastError(ERROR_INSUFFICIENT_BUFFER);
        return 0;
    }
    const size_t length = std::min<size_t>(full.size(), size - 1);
    std::copy_n(full.data(), length, path);
    path[length] = 0;
    if (length == full.size()) return static_cast<DWORD>(length);
    SetLastError(ERROR_INSUFFICIENT_BUFFER);
    return size;  // which is how a cut path is told
}

// No module is told of threads here.
BOOL DisableThreadLibraryCalls(HMODULE) {
    return TRUE;
}
