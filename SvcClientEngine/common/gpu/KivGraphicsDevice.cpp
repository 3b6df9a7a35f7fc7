#include "KivGraphicsDevice.h"

#include "KivSystemObject.h"

namespace torva {

KivPtr<IDXGIFactory1> KivCreateAdapterList() {
    KivPtr<IDXGIFactory1> list;
    return SUCCEEDED(CreateDXGIFactory1(IID_IDXGIFactory1, KivOut(list))) ? list : nullptr;
}

LUID KivGetLuid(IDXGIAdapter& adapter) {
    DXGI_ADAPTER_DESC description{};
    return SUCCEEDED(adapter.GetDesc(&description)) ? description.AdapterLuid : LUID{};
}

KivGraphicsDevice KivCreateGraphicsDevice(IDXGIAdapter* adapter) {
    constexpr D3D_FEATURE_LEVEL levels[]{D3D_FEATURE_LEVEL_11_1, D3D_FEATURE_LEVEL_11_0};
    KivGraphicsDevice made;
    const auto create = [&](const D3D_FEATURE_LEVEL* first, UINT count) {
        made.result = D3D11CreateDevice(adapter, adapter ? D3D_DRIVER_TYPE_UNKNOWN : D3D_DRIVER_TYPE_HARDWARE,
                                        nullptr, 0, first, count, D3D11_SDK_VERSION, made.device.Out(),
                                        &made.level, made.context.Out());
    };
    create(levels, 2);
    // Systems that don't know level 11.1 refuse the whole list.
    made.without_11_1 = made.result == E_INVALIDARG;
    if (made.without_11_1) create(&levels[1], 1);
    return made;
}

}  // namespace torva
