#include "MediaFoundation.h"
#include "mfapi.h"

HRESULT MFStartup(ULONG version, DWORD) {
    return version == MF_VERSION ? MediaFoundation::Startup() : E_INVALIDARG;
}
HRESULT MFShutdown() {
    return MediaFoundation::Shutdown();
}
HRESULT MFCreateAttributes(IMFAttributes** attributes, UINT32) {
    return MediaFoundation::CreateAttributes(attributes);
}
HRESULT MFCreateDXGIDeviceManager(UINT* token, IMFDXGIDeviceManager** manager) {
    return MediaFoundation::CreateDeviceManager(token, manager);
}
HRESULT MFCreateMediaType(IMFMediaType** type) {
    return MediaFoundation::CreateMediaType(type);
}
