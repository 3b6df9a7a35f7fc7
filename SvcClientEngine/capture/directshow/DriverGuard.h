#pragma once

#include "DShowTypes.h"
#include "KivString.h"

namespace torva {

// Calls that run a driver's code, which may break down. *broke tells that; the result is then worth nothing.
// Access violations are among it only if this is compiled with /EHa.
HRESULT SafeAddFilter(IGraphBuilder& graph, IBaseFilter* filter, const KivWString& name, bool* broke);
HRESULT SaveRenderStream(ICaptureGraphBuilder2& builder, const GUID* category, const GUID* type,
                         IUnknown* source, IBaseFilter* intermediate, IBaseFilter* sink, bool* broke);

// The settings pages of a camera's driver.
KivResult KivHasPropertyPage(IBaseFilter* filter);
KivResult KivShowPropertyPage(IBaseFilter* filter, const char* title, uint32_t title_length,
                              void* parent_window);

}  // namespace torva
