#include <dlfcn.h>
#include <link.h>

#include "windows.h"

// The system's loader calls a library's DllMain; here the library does it itself while it is loaded.

extern "C" BOOL WINAPI DllMain(HINSTANCE module, DWORD reason, LPVOID reserved);

namespace {

[[gnu::constructor]] void AttachProcess() {
    Dl_info info{};
    link_map* module = nullptr;
    if (dladdr1(reinterpret_cast<const void*>(AttachProcess), &info, reinterpret_cast<void**>(&module),
                RTLD_DL_LINKMAP) != 0) {
        DllMain(reinterpret_cast<HINSTANCE>(module), DLL_PROCESS_ATTACH, nullptr);
    }
}

}  // namespace
