#include "KivModuleHandle.h"

// The system calls this when a process loads the library, and again for other occasions.
extern "C" BOOL WINAPI DllMain(HINSTANCE module, DWORD reason, LPVOID) {
    if (reason == DLL_PROCESS_ATTACH) {
        KivSetModuleHandle(module);
        DisableThreadLibraryCalls(module);
    }
    return TRUE;
}
