#pragma once

#include "KivPtr.h"
#include "d3d11.h"

namespace torva {

// The first graphics adapter of which `is_wanted` (IDXGIAdapter1&) holds, or null.
template <class Question>
KivPtr<IDXGIAdapter1> KivFindAdapter(Question is_wanted);

LUID KivGetLuid(IDXGIAdapter& adapter);
inline bool KivIsSameLuid(const LUID& a, const LUID& b) {
    return a.LowPart == b.LowPart && a.HighPart == b.HighPart;
}

// A Direct3D 11 device with its context.
struct KivGraphicsDevice {
    HRESULT result = E_FAIL;
    D3D_FEATURE_LEVEL level{};
    bool without_11_1 = false;  // it had to be asked for level 11.0 alone
    KivPtr<ID3D11Device> device;
    KivPtr<ID3D11DeviceContext> context;

    bool IsLevel11() const { return level == D3D_FEATURE_LEVEL_11_0 || level == D3D_FEATURE_LEVEL_11_1; }
};
KivGraphicsDevice KivCreateGraphicsDevice(IDXGIAdapter* adapter);  // null: the system chooses

KivPtr<IDXGIFactory1> KivCreateAdapterList();

template <class Question>
KivPtr<IDXGIAdapter1> KivFindAdapter(Question is_wanted) {
    const KivPtr<IDXGIFactory1> list = KivCreateAdapterList();
    KivPtr<IDXGIAdapter1> adapter;
    for (UINT i = 0; list && SUCCEEDED(list->EnumAdapters1(i, adapter.Out())); ++i)
        if (is_wanted(*adapter)) return adapter;
    return nullptr;
}

}  // namespace torva
