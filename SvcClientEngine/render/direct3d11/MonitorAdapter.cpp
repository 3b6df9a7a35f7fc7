/*
 * Finds the graphics adapter that drives a monitor, and its name, and lists adapters with their
 * outputs in the log. Outputs are walked by index until DXGI has no further one, and nothing is
 * kept between calls.
 */
#include "MonitorAdapter.h"

#include "CDraw.h"
#include "KivSystemObject.h"

namespace torva {

namespace {

std::string ToText(const WCHAR* wide) {
    char text[512];
    // With -1 the terminator is converted and counted too: "ABC" gives 4, and the string takes 3.
    // A text that doesn't fit into the buffer gives 0 and so an empty string.
    const int size = WideCharToMultiByte(CP_OEMCP, 0, wide, -1, text, sizeof(text), nullptr, nullptr);
    return size > 0 ? std::string(text, static_cast<size_t>(size - 1)) : std::string();
}

std::string GetName(IDXGIAdapter& adapter) {
    DXGI_ADAPTER_DESC description{};
    return SUCCEEDED(adapter.GetDesc(&description)) ? ToText(description.Description) : std::string();
}

}  // namespace

KivPtr<IDXGIAdapter1> FindAdapterForMonitor(HMONITOR monitor) {
    return KivFindAdapter([&](IDXGIAdapter1& adapter) {
        KivPtr<IDXGIOutput> output;
        for (UINT i = 0; SUCCEEDED(adapter.EnumOutputs(i, output.Out())); ++i) {
            DXGI_OUTPUT_DESC description{};
            if (SUCCEEDED(output->GetDesc(&description)) && description.Monitor == monitor) return true;
        }
        return false;
    });
}

// Empty if no adapter drives the monitor, or if its description can't be read.
std::string KivAdapterNameOfMonitor(HMONITOR monitor) {
    const KivPtr<IDXGIAdapter1> adapter = FindAdapterForMonitor(monitor);
    return adapter ? GetName(*adapter) : std::string();
}

void EnumerateAdapters(const CD3D11Log& log) {
    // The lines below are all of level 2, so with a lower mask the walk would be for nothing.
    if (get_external_trace_mask() < 2) return;
    KivPtr<IDXGIFactory> factory;
    if (FAILED(CreateDXGIFactory(IID_IDXGIFactory, KivOut(factory)))) return;
    KivPtr<IDXGIAdapter> adapter;
    for (UINT i = 0; SUCCEEDED(factory->EnumAdapters(i, adapter.Out())); ++i) {
        const std::string name = GetName(*adapter);
        const LUID luid = KivGetLuid(*adapter);
        KivPtr<IDXGIOutput> output;
        UINT outputs = 0;
        for (; SUCCEEDED(adapter->EnumOutputs(outputs, output.Out())); ++outputs) {
            DXGI_OUTPUT_DESC description{};
            // If this fails, the zeroed description gives an empty output name, and the line is
            // still written.
            output->GetDesc(&description);
            log.Write(2, "CDirect3D11Draw::EnumerateAdapters adapter ", i, " : ", name, ", output ", outputs,
                      " : ", ToText(description.DeviceName), ", adapter Luid = ", luid.HighPart, ".",
                      luid.LowPart);
        }
        // After the loop the index is the number of outputs. An adapter without a monitor gets its
        // own line here, or the log would not show it.
        if (outputs == 0)
            log.Write(2, "CDirect3D11Draw::EnumerateAdapters adapter ", i, " : ", name,
                      ", adapter Luid = ", luid.HighPart, ".", luid.LowPart);
    }
}

}  // namespace torva
