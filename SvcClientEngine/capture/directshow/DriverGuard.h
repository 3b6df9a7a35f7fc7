#pragma once

#include "DShowTypes.h"
#include "KivString.h"

namespace torva {

// Calls that run a driver's code, which may break down. *broke tells that; the result is then worth nothing.
HRESULT SafeAddFilter(IGraphBuilder& graph, IBaseFilter* filter, const KivWString& name, bool* broke);
HRESULT SaveRenderStream(ICaptureGraphBuilder2& builder, const GUID* category, const GUID* type,
                         IUnknown* source, IBaseFilter* intermediate, IBaseFilter* sink, bool* broke);

// The settings pages of a camera's driver.
KivResult KivHasPropertyPage(IBaseFilter* filter);
KivResult KivShowPropertyPage(IBaseFilter* filter, const char* title, uint32_t title_length,
                              void* parent_window);

// A thread that works with the system's objects.
class KivComScope {
public:
    KivComScope() : m_begun(SUCCEEDED(CoInitialize(nullptr))) {}
    KivComScope(const KivComScope&) = delete;
    KivComScope& operator=(const KivComScope&) = delete;
    ~KivComScope() {
        if (m_begun) CoUninitialize();
    }

private:
    const bool m_begun;
};

}  // namespace torva
