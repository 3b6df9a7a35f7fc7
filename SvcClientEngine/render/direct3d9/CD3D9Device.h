#pragma once

#include "Direct3D9Wrapper.h"

namespace torva {

enum D3D9StateCode : uint32_t {
    StateCode_Ready = 0,
    StateCode_Invalid = 1,  // for good: another drawer takes over
    StateCode_Uncreated = 2,
    StateCode_NeedRecreate = 3,
    StateCode_NeedReset = 4,
    StateCode_Occluded = 5,  // nobody sees the window; the device itself is well
};

// A window's device and what became of it. Made and reset on the window's thread only.
class CD3D9Device {
public:
    explicit CD3D9Device(const void* drawer) : m_drawer(drawer) {}  // for log lines

    bool Init(HWND window, HMONITOR monitor);  // no device yet
    void UnInit();

    // What keeps one from drawing on a target of that size on that monitor.
    enum class Obstacle { kNone, kNotReady, kOccluded, kBroken };
    Obstacle FindObstacle(HMONITOR monitor, UINT width, UINT height);

    // For targets that found it not ready. All that was made on the device must go before Create.
    bool Reset(UINT width, UINT height);  // false: make it anew
    void Create(HMONITOR monitor, UINT width, UINT height);
    void Release();

    KivPtr<IDirect3DSurface9> GetBackBuffer() const;
    bool Present(const RECT* source, const RECT* target);  // false: it failed, not only this time
    // Whether that is why a call has failed. Then a new one may be had.
    bool IsLost() { return CheckDevice() == Obstacle::kNotReady; }

    // The format of the desktop there, and the adapter that it hangs on.
    HRESULT GetDisplay(const char* trace, HMONITOR monitor, UINT* adapter, D3DFORMAT* format) const;

    uint32_t GetState() const { return m_state; }
    bool IsWaiting() const {  // to be made or reset
        return m_state == StateCode_Uncreated || m_state == StateCode_NeedRecreate ||
               m_state == StateCode_NeedReset;
    }
    HMONITOR GetMonitor() const { return m_monitor; }
    IDirect3D9* GetDirect3D() const { return m_direct3d->GetDirect3D(); }
    IDirect3DDevice9* GetDevice() const { return m_device ? m_device->GetDevice() : nullptr; }
    D3DFORMAT GetFormat() const { return m_parameters.BackBufferFormat; }
    bool NeedsSquareTextures() const { return (m_caps.TextureCaps & D3DPTEXTURECAPS_SQUAREONLY) != 0; }
    bool CanShareResources() const;
    bool IsNvidia() const { return m_is_nvidia; }
    bool TakesOnlyRgb() const { return m_takes_only_rgb; }

private:
    bool LookAtAdapters();
    Obstacle CheckDevice();
    HRESULT CreateDevice(HMONITOR monitor, UINT width, UINT height);

    const void* const m_drawer;
    const Direct3D9WrapperFactory m_factory;
    std::unique_ptr<IDirect3D9Wrapper> m_direct3d;
    std::unique_ptr<IDirect3D9DeviceWrapper> m_device;
    uint32_t m_state = StateCode_Invalid;
    HWND m_window = nullptr;
    HMONITOR m_monitor = nullptr;
    D3DPRESENT_PARAMETERS m_parameters{};  // of the back buffer as it is
    D3DCAPS9 m_caps{};
    bool m_needs_check = false;  // presenting said that something has changed
    bool m_is_nvidia = false;
    bool m_takes_only_rgb = false;
};

}  // namespace torva
