#pragma once

#include "mfreadwrite.h"

// What the libraries' entry points do.
namespace MediaFoundation {

HRESULT Startup();
HRESULT Shutdown();
HRESULT CreateAttributes(IMFAttributes** attributes);
HRESULT CreateMediaType(IMFMediaType** type);
HRESULT EnumDeviceSources(IMFAttributes* attributes, IMFActivate*** sources, UINT32* count);
HRESULT CreateDeviceManager(UINT* token, IMFDXGIDeviceManager** manager);
HRESULT CreateSourceReader(IMFMediaSource* source, IMFAttributes* attributes, IMFSourceReader** reader);
HRESULT CreateFileReader(LPCWSTR url, IMFSourceReader** reader);

}  // namespace MediaFoundation
