#pragma once

#include <memory>

#include "CSystemLibrary.h"
#include "KivPtr.h"
#include "d3d9.h"

namespace torva {

// Direct3D 9Ex, or plain Direct3D 9 where a system has no more, behind one set of calls. Only what differs is
// here; all else is called on the objects themselves.

class IDirect3D9DeviceWrapper {
public:
    virtual ~IDirect3D9DeviceWrapper() = default;

    virtual IDirect3DDevice9* GetDevice() const = 0;  // no reference is added
    virtual HRESULT ResetEx(D3DPRESENT_PARAMETERS* parameters) = 0;
    virtual HRESULT CheckDeviceState(HWND window) = 0;
    virtual HRESULT PresentEx(const RECT* source, const RECT* target) = 0;
};

class IDirect3D9Wrapper {
public:
    virtual ~IDirect3D9Wrapper() = default;

    virtual IDirect3D9* GetDirect3D() const = 0;
    virtual HRESULT GetAdapterDisplayModeEx(UINT adapter, D3DDISPLAYMODEEX* mode) = 0;
    virtual HRESULT CreateDeviceEx(UINT adapter, DWORD flags, D3DPRESENT_PARAMETERS* parameters,
                                   std::unique_ptr<IDirect3D9DeviceWrapper>* device) = 0;

    virtual bool CanShareResources() const = 0;          // between devices
    virtual bool NeedsDeviceCheckEachFrame() const = 0;  // else presenting tells when
    virtual bool CanResetOnResize() const = 0;           // with all that was made on the device
};

// Keeps d3d9.dll loaded: it must outlive what it makes.
class Direct3D9WrapperFactory {
public:
    Direct3D9WrapperFactory();

    bool IsAvailable() const { return m_create || m_create_extended; }
    std::unique_ptr<IDirect3D9Wrapper> CreateDirect3D9Wrapper() const;  // null: it failed

private:
    const CSystemLibrary m_library{"d3d9.dll"};
    decltype(&Direct3DCreate9) m_create = nullptr;
    decltype(&Direct3DCreate9Ex) m_create_extended = nullptr;
};

}  // namespace torva
