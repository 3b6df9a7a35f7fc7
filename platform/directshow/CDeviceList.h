#pragma once

#include "streams.h"

// The system's devices by category. There are cameras only.
class CDeviceList final : public CUnknown, public ICreateDevEnum {
public:
    DECLARE_IUNKNOWN

    CDeviceList() : CUnknown(nullptr, nullptr) {}
    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override;
    HRESULT CreateClassEnumerator(REFCLSID category, IEnumMoniker** monikers, DWORD flags) override;
};
