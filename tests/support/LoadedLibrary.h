#pragma once

#include <dlfcn.h>

#include <filesystem>

namespace kivtest {

// Whether the process still holds a library that lies beside it.
inline bool IsLibraryLoaded(const char* name) {
    const auto path = std::filesystem::read_symlink("/proc/self/exe").replace_filename(name);
    void* const module = dlopen(path.c_str(), RTLD_NOW | RTLD_NOLOAD);
    if (module) dlclose(module);
    return module != nullptr;
}

}  // namespace kivtest
