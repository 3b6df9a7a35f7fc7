#include "DxgiObjects.h"

#include <algorithm>

#include "D3D11Device.h"
#include "KivFaults.h"

namespace {

void Write(const std::string& text, WCHAR* out, size_t size) {
    const size_t length = std::min(text.size(), size - 1);
    std::copy_n(text.begin(), length, out);
    out[length] = 0;
}

HRESULT Find(UINT index, auto** adapter) {
    if (index >= KivGetAdapters().size()) return DXGI_ERROR_NOT_FOUND;
    *adapter = new DxgiAdapter(index);
    return S_OK;
}

HRESULT GiveFactory(const char* call, REFIID id, void** factory) {
    if (const uint32_t fault = KivTakeFault(call)) return static_cast<HRESULT>(fault);
    return KivAdopt(new DxgiFactory)->QueryInterface(id, factory);
}

template <class Interface>
HRESULT GiveSwapChain(const char* call, IUnknown* device, HWND window, uint32_t width, uint32_t height,
                      bool possible, Interface** out) {
    auto* const maker = dynamic_cast<D3D11Device*>(device);
    if (!maker || !IsWindow(window) || !possible) return DXGI_ERROR_INVALID_CALL;
    if (const HRESULT fault = maker->GetHealth()->TakeFault(call)) return fault;
    *out = new DxgiSwapChain(window, width, height, maker->GetHealth());
    KivSetWindowAssociation(window, 0);
    return S_OK;
}

}  // namespace

void* DxgiFactory::Find(REFIID id) {
    if (id == IID_IDXGIFactory2 && KivTakeFault("IDXGIFactory2")) return nullptr;  // an older system
    return id == IID_IUnknown || id == IID_IDXGIFactory || id == IID_IDXGIFactory1 || id == IID_IDXGIFactory2
               ? this
               : nullptr;
}

HRESULT DxgiFactory::EnumAdapters(UINT index, IDXGIAdapter** adapter) {
    return ::Find(index, adapter);
}

HRESULT DxgiFactory::EnumAdapters1(UINT index, IDXGIAdapter1** adapter) {
    return ::Find(index, adapter);
}

HRESULT DxgiFactory::MakeWindowAssociation(HWND window, UINT flags) {
    if (const uint32_t fault = KivTakeFault("IDXGIFactory::MakeWindowAssociation"))
        return static_cast<HRESULT>(fault);
    if (!IsWindow(window)) return DXGI_ERROR_INVALID_CALL;
    KivSetWindowAssociation(window, flags);
    return S_OK;
}

HRESULT DxgiFactory::CreateSwapChain(IUnknown* device, DXGI_SWAP_CHAIN_DESC* description,
                                     IDXGISwapChain** swap_chain) {
    const DXGI_MODE_DESC& mode = description->BufferDesc;
    return GiveSwapChain("IDXGIFactory::CreateSwapChain", device, description->OutputWindow, mode.Width,
                         mode.Height,
                         mode.Format == DXGI_FORMAT_R8G8B8A8_UNORM && description->SampleDesc.Count == 1 &&
                             description->BufferCount == 1 && description->Windowed,
                         swap_chain);
}

HRESULT DxgiFactory::CreateSwapChainForHwnd(IUnknown* device, HWND window,
                                            const DXGI_SWAP_CHAIN_DESC1* description,
                                            const DXGI_SWAP_CHAIN_FULLSCREEN_DESC*, IDXGIOutput*,
                                            IDXGISwapChain1** swap_chain) {
    return GiveSwapChain("IDXGIFactory2::CreateSwapChainForHwnd", device, window, description->Width,
                         description->Height,
                         description->Format == DXGI_FORMAT_R8G8B8A8_UNORM &&
                             description->SampleDesc.Count == 1 && description->BufferCount == 1,
                         swap_chain);
}

HRESULT DxgiAdapter::GetParent(REFIID id, void** parent) {
    return GiveFactory("IDXGIAdapter::GetParent", id, parent);
}

HRESULT DxgiAdapter::EnumOutputs(UINT index, IDXGIOutput** output) {
    for (const KivMonitor& monitor : KivGetMonitors()) {
        if (monitor.adapter != m_index || index-- != 0) continue;
        *output = new DxgiOutput(monitor);
        return S_OK;
    }
    return DXGI_ERROR_NOT_FOUND;
}

HRESULT DxgiAdapter::GetDesc(DXGI_ADAPTER_DESC* description) {
    *description = {};
    const std::vector<std::string> names = KivGetAdapters();
    if (m_index >= names.size()) return DXGI_ERROR_NOT_FOUND;
    Write(names[m_index], description->Description, std::size(description->Description));
    const uint64_t luid = KivAdapterLuid(m_index);
    description->AdapterLuid = {static_cast<DWORD>(luid), static_cast<LONG>(luid >> 32)};
    return S_OK;
}

HRESULT DxgiOutput::GetDesc(DXGI_OUTPUT_DESC* description) {
    *description = {};
    const auto number = reinterpret_cast<uintptr_t>(m_monitor.handle);
    Write("\\\\.\\DISPLAY" + std::to_string(number), description->DeviceName,
          std::size(description->DeviceName));
    description->DesktopCoordinates = m_monitor.place;
    description->AttachedToDesktop = TRUE;
    description->Monitor = m_monitor.handle;
    return S_OK;
}

DxgiSwapChain::DxgiSwapChain(HWND window, uint32_t width, uint32_t height, std::shared_ptr<D3D11Health> health)
    : m_window(window), m_health(std::move(health)), m_buffer(MakeBuffer(width, height)) {}

void* DxgiSwapChain::Find(REFIID id) {
    return id == IID_IUnknown || id == IID_IDXGISwapChain ? this : nullptr;
}

// Without a size it takes the window's.
KivPtr<D3D11Texture> DxgiSwapChain::MakeBuffer(uint32_t width, uint32_t height) const {
    RECT area{};
    GetClientRect(m_window, &area);
    const auto choose = [](uint32_t wanted, LONG shown) {
        return wanted != 0 ? wanted : static_cast<uint32_t>(std::max<LONG>(shown, 1));
    };
    return KivAdopt(new D3D11Texture({choose(width, area.right),
                                      choose(height, area.bottom),
                                      1,
                                      1,
                                      DXGI_FORMAT_R8G8B8A8_UNORM,
                                      {1, 0},
                                      D3D11_USAGE_DEFAULT,
                                      D3D11_BIND_RENDER_TARGET,
                                      0,
                                      0}));
}

HRESULT DxgiSwapChain::Present(UINT, UINT flags) {
    if (const HRESULT result = m_health->TakeFault("IDXGISwapChain::Present")) return result;
    RECT area{};
    if (!GetClientRect(m_window, &area)) return DXGI_ERROR_INVALID_CALL;
    if (area.right <= 0 || area.bottom <= 0) return DXGI_STATUS_OCCLUDED;
    if ((flags & DXGI_PRESENT_TEST) != 0 || !KivIsDrawing()) return S_OK;
    const TexelPlane buffer = m_buffer->GetPlane(DXGI_FORMAT_R8G8B8A8_UNORM);
    std::vector<uint32_t> pixels;
    pixels.reserve(static_cast<size_t>(buffer.width) * static_cast<size_t>(buffer.height));
    for (int32_t y = 0; y < buffer.height; y++) {
        for (int32_t x = 0; x < buffer.width; x++) {
            const uint8_t* const texel = buffer.GetTexel(x, y);
            pixels.push_back(texel[2] | texel[1] << 8 | texel[0] << 16 | 0xFF000000u);
        }
    }
    const KivCanvas source{reinterpret_cast<uint8_t*>(pixels.data()), ptrdiff_t{4} * buffer.width, buffer.width,
                           buffer.height};
    KivDrawOnWindow(m_window, [&](const KivCanvas& window) {
        const auto area_of = [](const KivCanvas& canvas) {
            return KivArea{0, 0, static_cast<float>(canvas.width), static_cast<float>(canvas.height)};
        };
        KivDraw(window, area_of(window), source, area_of(source), {});
    });
    return S_OK;
}

HRESULT DxgiSwapChain::GetBuffer(UINT index, REFIID id, void** surface) {
    if (const HRESULT fault = m_health->TakeFault("IDXGISwapChain::GetBuffer")) return fault;
    return index == 0 ? m_buffer->QueryInterface(id, surface) : DXGI_ERROR_INVALID_CALL;
}

HRESULT DxgiSwapChain::ResizeBuffers(UINT, UINT width, UINT height, DXGI_FORMAT, UINT) {
    if (const HRESULT fault = m_health->TakeFault("IDXGISwapChain::ResizeBuffers")) return fault;
    m_buffer->AddRef();
    if (m_buffer->Release() != 1) return DXGI_ERROR_INVALID_CALL;
    m_buffer = MakeBuffer(width, height);
    return S_OK;
}

HRESULT CreateDXGIFactory(REFIID id, void** factory) {
    return GiveFactory("CreateDXGIFactory", id, factory);
}

HRESULT CreateDXGIFactory1(REFIID id, void** factory) {
    return GiveFactory("CreateDXGIFactory1", id, factory);
}
