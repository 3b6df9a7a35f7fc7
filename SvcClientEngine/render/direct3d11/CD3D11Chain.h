#pragma once

#include "CD3D11Log.h"
#include "KivGraphicsDevice.h"

namespace torva {

// A device, its way into a window and what it draws on: made and dropped as a whole.
class CD3D11Chain {
public:
    enum class Change { kDone, kDeviceLost, kFailed };

    explicit CD3D11Chain(const CD3D11Log& log) : m_log(log) {}

    // For the monitor that the area of the window, in its client coordinates, lies on.
    bool CreateDeviceAndSwapChain(HWND window, const RECT& area);
    void Drop();
    // New buffers of the area's size, which isn't empty. If it fails there is nothing to draw on.
    Change Resize(const RECT& area);
    HRESULT Present(bool only_test);
    // Any call may be the first to fail for that.
    bool IsDeviceLost() const;

    // Whether the window came to a monitor that another adapter drives.
    bool IsOnOtherAdapter(HMONITOR monitor);

    bool HasTarget() const { return static_cast<bool>(m_target); }
    void Clear(COLORREF color);
    // All is drawn at the same depth, and only what lies nearer than the rest shows.
    void ClearDepth();
    ID3D11Device& GetDevice() const { return *m_device; }
    ID3D11DeviceContext& GetContext() const { return *m_context; }

private:
    bool CreateDevice(HWND window, const RECT& area);
    bool CreateSwapChain(HWND window, const RECT& area);
    bool CreateSwapChainBy(IDXGIFactory1& factory, HWND window, const RECT& area);
    bool CreateTarget(const RECT& area);

    const CD3D11Log& m_log;
    HMONITOR m_monitor = nullptr;
    LUID m_adapter{};  // zeros: the system chose
    KivPtr<ID3D11Device> m_device;
    KivPtr<ID3D11DeviceContext> m_context;
    KivPtr<IDXGISwapChain> m_swapChain;
    KivPtr<ID3D11RenderTargetView> m_target;
    KivPtr<ID3D11DepthStencilView> m_depth;
};

HMONITOR KivGetMonitor(HWND window, const RECT& area);  // the nearest one to an area in client coordinates

}  // namespace torva
