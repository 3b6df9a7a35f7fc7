#include "CD3D11Chain.h"

#include <algorithm>

#include "DrawGeometry.h"
#include "KivSystemObject.h"
#include "MonitorAdapter.h"
#include "d3d11_1.h"

namespace torva {

namespace {

constexpr DXGI_FORMAT kBufferFormat = DXGI_FORMAT_R8G8B8A8_UNORM;
constexpr DXGI_RATIONAL kRefreshRate{60, 1};

UINT GetSide(LONG side) {
    return static_cast<UINT>(std::max<LONG>(side, 0));
}

DXGI_SWAP_CHAIN_DESC1 DescribeForWindow(const RECT& area) {
    DXGI_SWAP_CHAIN_DESC1 description{};
    description.Width = GetSide(KivWidth(area));
    description.Height = GetSide(KivHeight(area));
    description.Format = kBufferFormat;
    description.SampleDesc.Count = 1;
    description.BufferUsage = DXGI_USAGE_RENDER_TARGET_OUTPUT;
    description.BufferCount = 1;
    description.Scaling = DXGI_SCALING_STRETCH;
    description.SwapEffect = DXGI_SWAP_EFFECT_DISCARD;
    return description;
}

DXGI_SWAP_CHAIN_DESC Describe(HWND window, const RECT& area) {
    DXGI_SWAP_CHAIN_DESC description{};
    description.BufferDesc.Width = GetSide(KivWidth(area));
    description.BufferDesc.Height = GetSide(KivHeight(area));
    description.BufferDesc.RefreshRate = kRefreshRate;
    description.BufferDesc.Format = kBufferFormat;
    description.SampleDesc.Count = 1;
    description.BufferUsage = DXGI_USAGE_RENDER_TARGET_OUTPUT;
    description.BufferCount = 1;
    description.OutputWindow = window;
    description.Windowed = TRUE;
    description.SwapEffect = DXGI_SWAP_EFFECT_DISCARD;
    return description;
}

}  // namespace

HMONITOR KivGetMonitor(HWND window, const RECT& area) {
    const RECT place = KivToScreen(window, area);
    return MonitorFromRect(&place, MONITOR_DEFAULTTONEAREST);
}

bool CD3D11Chain::CreateDeviceAndSwapChain(HWND window, const RECT& area) {
    return CreateDevice(window, area) && CreateSwapChain(window, area);
}

bool CD3D11Chain::CreateDevice(HWND window, const RECT& area) {
    m_monitor = KivGetMonitor(window, area);
    const KivPtr<IDXGIAdapter1> adapter = FindAdapterForMonitor(m_monitor);
    KivGraphicsDevice made = KivCreateGraphicsDevice(adapter.Get());
    if (made.without_11_1)
        m_log.Write(1,
                    "CDirect3D11Draw::CreateDevice D3D11CreateDevice failed, D3D_FEATURE_LEVEL_11_1 is not "
                    "supported.");
    if (!m_log.Check(made.result, "CDirect3D11Draw::CreateDevice D3D11CreateDevice failed, hr = "))
        return false;
    if (!made.IsLevel11()) {
        m_log.Write(1, "CDirect3D11Draw::CreateDevice Direct3D Feature Level 11.0 and 11.1 are not supported.");
        return false;
    }
    m_device = std::move(made.device);
    m_context = std::move(made.context);
    m_adapter = adapter ? KivGetLuid(*adapter) : LUID{};
    return true;
}

bool CD3D11Chain::CreateSwapChain(HWND window, const RECT& area) {
    KivPtr<IDXGIDevice> device;
    KivPtr<IDXGIAdapter> adapter;
    KivPtr<IDXGIFactory1> factory;
    if (!m_log.Check(m_device->QueryInterface(IID_IDXGIDevice, KivOut(device)),
                     "CDirect3D11Draw::CreateSwapChain get IDXGIDevice failed, ") ||
        !m_log.Check(device->GetAdapter(adapter.Out()),
                     "CDirect3D11Draw::CreateSwapChain get IDXGIAdapter failed, ") ||
        !m_log.Check(adapter->GetParent(IID_IDXGIFactory1, KivOut(factory)),
                     "CDirect3D11Draw::CreateSwapChain get dxgiFactory1 failed, "))
        return false;
    if (!CreateSwapChainBy(*factory, window, area)) return false;
    // Or Alt+Enter makes a full screen of it.
    m_log.Check(factory->MakeWindowAssociation(window, DXGI_MWA_NO_WINDOW_CHANGES | DXGI_MWA_NO_ALT_ENTER),
                "CDirect3D11Draw::CreateSwapChain MakeWindowAssociation failed, ");
    return true;
}

bool CD3D11Chain::CreateSwapChainBy(IDXGIFactory1& factory, HWND window, const RECT& area) {
    const auto newer_factory = KivQueryObject<IDXGIFactory2>(&factory, IID_IDXGIFactory2);
    if (!newer_factory) {
        DXGI_SWAP_CHAIN_DESC description = Describe(window, area);
        return m_log.Check(factory.CreateSwapChain(m_device.Get(), &description, m_swapChain.Out()),
                           "CDirect3D11Draw::CreateSwapChain CreateSwapChain failed, ");
    }
    if (!KivQueryObject<ID3D11Device1>(m_device.Get(), IID_ID3D11Device1) ||
        !KivQueryObject<ID3D11DeviceContext1>(m_context.Get(), IID_ID3D11DeviceContext1)) {
        m_log.Write(1, "CDirect3D11Draw::CreateSwapChain check for CreateSwapChainForHwnd failed");
        return false;
    }
    const DXGI_SWAP_CHAIN_DESC1 description = DescribeForWindow(area);
    DXGI_SWAP_CHAIN_FULLSCREEN_DESC fullscreen{};
    fullscreen.RefreshRate = kRefreshRate;
    fullscreen.Windowed = TRUE;
    KivPtr<IDXGISwapChain1> made;
    return m_log.Check(newer_factory->CreateSwapChainForHwnd(m_device.Get(), window, &description, &fullscreen,
                                                             nullptr, made.Out()),
                       "CDirect3D11Draw::CreateSwapChain CreateSwapChainForHwnd failed, ") &&
           m_log.Check(made->QueryInterface(IID_IDXGISwapChain, KivOut(m_swapChain)),
                       "CDirect3D11Draw::CreateSwapChain check for m_pSwapChain1 failed, ");
}

void CD3D11Chain::Drop() {
    if (m_context) m_context->ClearState();
    m_depth.Reset();
    m_target.Reset();
    m_context.Reset();
    m_swapChain.Reset();
    m_device.Reset();
}

CD3D11Chain::Change CD3D11Chain::Resize(const RECT& area) {
    if (!m_device || !m_swapChain) return Change::kFailed;
    // Buffers that are still bound refuse to be resized.
    m_context->OMSetRenderTargets(0, nullptr, nullptr);
    m_target.Reset();
    m_depth.Reset();
    const HRESULT result =
        m_swapChain->ResizeBuffers(1, GetSide(KivWidth(area)), GetSide(KivHeight(area)), kBufferFormat, 0);
    if (result == DXGI_ERROR_DEVICE_REMOVED || result == DXGI_ERROR_DEVICE_RESET) {
        m_log.Report(1,
                     "CDirect3D11Draw::OnResize ResizeBuffers DXGI_ERROR_DEVICE_REMOVED or "
                     "DXGI_ERROR_DEVICE_RESET.",
                     result);
        return Change::kDeviceLost;
    }
    if (m_log.Check(result, "CDirect3D11Draw::OnResize ResizeBuffers failed, ") && CreateTarget(area)) {
        ID3D11RenderTargetView* const target = m_target.Get();
        m_context->OMSetRenderTargets(1, &target, m_depth.Get());
        return Change::kDone;
    }
    m_target.Reset();
    return IsDeviceLost() ? Change::kDeviceLost : Change::kFailed;
}

bool CD3D11Chain::CreateTarget(const RECT& area) {
    KivPtr<ID3D11Texture2D> buffer, depth;
    D3D11_TEXTURE2D_DESC description{};
    description.Width = GetSide(KivWidth(area));
    description.Height = GetSide(KivHeight(area));
    description.MipLevels = description.ArraySize = description.SampleDesc.Count = 1;
    description.Format = DXGI_FORMAT_D24_UNORM_S8_UINT;
    description.Usage = D3D11_USAGE_DEFAULT;
    description.BindFlags = D3D11_BIND_DEPTH_STENCIL;
    return m_log.Check(m_swapChain->GetBuffer(0, IID_ID3D11Texture2D, KivOut(buffer)),
                       "CDirect3D11Draw::OnResize GetBuffer failed, ") &&
           m_log.Check(m_device->CreateRenderTargetView(buffer.Get(), nullptr, m_target.Out()),
                       "CDirect3D11Draw::OnResize CreateRenderTargetView failed, ") &&
           m_log.Check(m_device->CreateTexture2D(&description, nullptr, depth.Out()),
                       "CDirect3D11Draw::OnResize CreateTexture2D failed, ") &&
           m_log.Check(m_device->CreateDepthStencilView(depth.Get(), nullptr, m_depth.Out()),
                       "CDirect3D11Draw::OnResize CreateDepthStencilView failed, ");
}

bool CD3D11Chain::IsDeviceLost() const {
    return FAILED(m_device->GetDeviceRemovedReason());
}

HRESULT CD3D11Chain::Present(bool only_test) {
    return m_swapChain->Present(0, only_test ? DXGI_PRESENT_TEST : 0);
}

bool CD3D11Chain::IsOnOtherAdapter(HMONITOR monitor) {
    if (monitor == m_monitor) return false;
    m_monitor = monitor;
    m_log.Write(2, "CDirect3D11Draw::CheckDeviceState(), monitor change ");
    const KivPtr<IDXGIAdapter1> adapter = FindAdapterForMonitor(monitor);
    return adapter && !KivIsSameLuid(KivGetLuid(*adapter), m_adapter);
}

void CD3D11Chain::Clear(COLORREF color) {
    const auto part = [&](int shift) { return static_cast<float>(color >> shift & 255) / 255.0f; };
    const float parts[]{part(0), part(8), part(16), 1.0f};
    m_context->ClearRenderTargetView(m_target.Get(), parts);
    ClearDepth();
}

void CD3D11Chain::ClearDepth() {
    m_context->ClearDepthStencilView(m_depth.Get(), D3D11_CLEAR_DEPTH | D3D11_CLEAR_STENCIL, 1.0f, 0);
}

}  // namespace torva
