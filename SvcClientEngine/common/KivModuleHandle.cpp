#include "KivModuleHandle.h"

#include <atomic>

namespace {

std::atomic<HMODULE> g_module{nullptr};

}  // namespace

HMODULE KivGetModuleHandle() {
    return g_module.load(std::memory_order_relaxed);
}
void KivSetModuleHandle(HMODULE module) {
    g_module.store(module, std::memory_order_relaxed);
}

KivWString KivGetModuleFolder(HMODULE module) {
    WCHAR path[MAX_PATH];
    const DWORD length = GetModuleFileNameW(module, path, MAX_PATH);
    // A cut path could end in a parent folder.
    if (length == 0 || length >= MAX_PATH) return {};
    const KivWString full(path, length);
    return full.substr(0, full.rfind(KIV_W('\\')) + 1);
}
