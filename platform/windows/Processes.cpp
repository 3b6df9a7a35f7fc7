/*
 * Keeps the last error and the COM state per thread, so that no locks are needed.
 */
#include <unistd.h>

#include "KivFaults.h"
#include "combaseapi.h"

namespace {

thread_local DWORD t_last_error = ERROR_SUCCESS;
thread_local uint32_t t_component_uses = 0;
thread_local DWORD t_component_mode = COINIT_MULTITHREADED;

}  // namespace

DWORD GetLastError() {
    return t_last_error;
}
void SetLastError(DWORD error) {
    t_last_error = error;
}

DWORD GetCurrentProcessId() {
    return static_cast<DWORD>(getpid());
}
DWORD GetCurrentThreadId() {
    return static_cast<DWORD>(gettid());
}

HRESULT CoInitialize(LPVOID reserved) {
    return CoInitializeEx(reserved, COINIT_APARTMENTTHREADED);
}
// The first use fixes the thread's mode. The same mode again gives S_FALSE and counts; another
// gives RPC_E_CHANGED_MODE and doesn't count, so it needs no CoUninitialize.
HRESULT CoInitializeEx(LPVOID, DWORD mode) {
    if (const uint32_t fault = KivTakeFault("CoInitialize")) return static_cast<HRESULT>(fault);
    if (t_component_uses == 0) t_component_mode = mode;
    if (t_component_mode != mode) return RPC_E_CHANGED_MODE;
    return t_component_uses++ == 0 ? S_OK : S_FALSE;
}
void CoUninitialize() {
    if (t_component_uses > 0) --t_component_uses;
}
