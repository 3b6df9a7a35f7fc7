/*
 * Tells a callback about the machine's displays and makes DirectDraw objects for one of them. Both
 * entry points number monitors by their place in KivGetMonitors, so an id from the enumeration is
 * good for DirectDrawCreateEx as long as that order holds.
 */
#include "CDirectDraw.h"
#include "KivFaults.h"

namespace {

constexpr GUID kFirstMonitor{0x67685559, 0x3106, 0x11D0, {0xB9, 0x71, 0x00, 0xAA, 0x00, 0x34, 0x2F, 0x9F}};

GUID GetId(size_t monitor) {
    GUID id = kFirstMonitor;
    // Monitor 0 keeps Data1 at 0x67685559, and monitor 1 gets 0x6768555A.
    id.Data1 += static_cast<ULONG>(monitor);
    return id;
}

}  // namespace

HRESULT DirectDrawEnumerateExA(LPDDENUMCALLBACKEXA callback, LPVOID context, DWORD) {
    if (const uint32_t fault = KivTakeFault("DirectDrawEnumerateExA")) return static_cast<HRESULT>(fault);
    char description[] = "Primary Display Driver", name[] = "display";
    if (!callback(nullptr, description, name, context, nullptr)) return DD_OK;
    const std::vector<KivMonitor> monitors = KivGetMonitors();
    // A single monitor is already covered by the entry with the null id.
    if (monitors.size() < 2) return DD_OK;
    for (size_t i = 0; i < monitors.size(); i++) {
        GUID id = GetId(i);
        if (!callback(&id, description, name, context, monitors[i].handle)) break;
    }
    return DD_OK;
}

HRESULT DirectDrawCreateEx(GUID* device, LPVOID* direct_draw, REFIID id, IUnknown*) {
    *direct_draw = nullptr;
    if (const uint32_t fault = KivTakeFault("DirectDrawCreateEx")) return static_cast<HRESULT>(fault);
    HMONITOR monitor = nullptr;
    if (device) {
        const std::vector<KivMonitor> monitors = KivGetMonitors();
        size_t i = 0;
        while (i < monitors.size() && !(GetId(i) == *device)) i++;
        // An id that no present monitor has ends here, with *direct_draw still null.
        if (i == monitors.size()) return DDERR_INVALIDPARAMS;
        monitor = monitors[i].handle;
    }
    return KivAdopt(new CDirectDraw(monitor))->QueryInterface(id, direct_draw);
}
