/*
 * Declares the part of Direct3D 9 that uploads pictures, stretches or draws them and presents them
 * in a window. The object from Direct3DCreate9 describes adapters and makes devices; a device
 * makes surfaces and textures, draws to a back buffer and shows that with Present. A device can be
 * lost, after which its default pool resources must be released before Reset brings it back. The
 * Ex interfaces add to the plain ones: sharing between devices, and states that are reported as
 * success codes.
 */
#pragma once

// Direct3D 9 and 9Ex; d3d9.dll, whose functions programs look up by name.

#include "objbase.h"

// Both creating functions take this; Direct3DCreate9 gives null for a version that it doesn't
// support.
constexpr UINT D3D_SDK_VERSION = 32;

// This and the next are positive and so pass SUCCEEDED; whoever wants to notice them must compare
// with the values themselves.
constexpr HRESULT S_PRESENT_MODE_CHANGED = 0x08760877;
constexpr HRESULT S_PRESENT_OCCLUDED = 0x08760878;
// The device can't be reset yet: wait and ask TestCooperativeLevel again until it gives
// D3DERR_DEVICENOTRESET, which is when Reset may be called.
constexpr HRESULT D3DERR_DEVICELOST = static_cast<HRESULT>(0x88760868);
constexpr HRESULT D3DERR_DEVICENOTRESET = static_cast<HRESULT>(0x88760869);
constexpr HRESULT D3DERR_NOTAVAILABLE = static_cast<HRESULT>(0x8876086A);
constexpr HRESULT D3DERR_INVALIDCALL = static_cast<HRESULT>(0x8876086C);
// After this or D3DERR_DEVICEHUNG a new device is needed rather than just another try.
constexpr HRESULT D3DERR_DEVICEREMOVED = static_cast<HRESULT>(0x88760870);
constexpr HRESULT D3DERR_DEVICEHUNG = static_cast<HRESULT>(0x88760874);

using D3DCOLOR = DWORD;  // 0xAARRGGBB

// Or four letters, the first in the lowest byte.
enum D3DFORMAT : DWORD {
    // The fixed DWORD type lets the enumeration hold letter codes as well: YV12 is 0x32315659,
    // from 0x59 for Y up to 0x32 for 2.
    D3DFMT_UNKNOWN = 0,
    D3DFMT_R8G8B8 = 20,
    D3DFMT_A8R8G8B8 = 21,
    D3DFMT_X8R8G8B8 = 22,
    D3DFMT_R5G6B5 = 23,
    D3DFMT_X1R5G5B5 = 24,
};
enum D3DDEVTYPE { D3DDEVTYPE_HAL = 1 };
enum D3DRESOURCETYPE { D3DRTYPE_SURFACE = 1, D3DRTYPE_TEXTURE = 3 };
// What lies in DEFAULT has to be released before Reset, or Reset fails. SYSTEMMEM outlives it but
// can't be drawn from directly; UpdateTexture carries it over.
enum D3DPOOL { D3DPOOL_DEFAULT = 0, D3DPOOL_SYSTEMMEM = 2 };
enum D3DMULTISAMPLE_TYPE { D3DMULTISAMPLE_NONE = 0 };
// After DISCARD the back buffer's contents are undefined, so each frame must be drawn in full.
// COPY keeps them and allows just one back buffer.
enum D3DSWAPEFFECT { D3DSWAPEFFECT_DISCARD = 1, D3DSWAPEFFECT_COPY = 3 };
enum D3DBACKBUFFER_TYPE { D3DBACKBUFFER_TYPE_MONO = 0 };
enum D3DSCANLINEORDERING { D3DSCANLINEORDERING_UNKNOWN = 0 };
enum D3DDISPLAYROTATION { D3DDISPLAYROTATION_IDENTITY = 1 };
enum D3DPRIMITIVETYPE { D3DPT_TRIANGLESTRIP = 5 };
// For D3DSAMP_MIPFILTER, NONE switches mipmaps off.
enum D3DTEXTUREFILTERTYPE { D3DTEXF_NONE = 0, D3DTEXF_POINT = 1, D3DTEXF_LINEAR = 2 };
enum D3DRENDERSTATETYPE {
    D3DRS_ZENABLE = 7,
    D3DRS_SRCBLEND = 19,
    D3DRS_DESTBLEND = 20,
    D3DRS_CULLMODE = 22,
    D3DRS_ALPHABLENDENABLE = 27,
    D3DRS_LIGHTING = 137,
};
enum D3DSAMPLERSTATETYPE {
    D3DSAMP_ADDRESSU = 1,
    D3DSAMP_ADDRESSV = 2,
    D3DSAMP_MAGFILTER = 5,
    D3DSAMP_MINFILTER = 6,
    D3DSAMP_MIPFILTER = 7,
};
enum D3DTEXTURESTAGESTATETYPE { D3DTSS_ALPHAOP = 4 };

// Values of these states.
enum D3DZBUFFERTYPE { D3DZB_FALSE = 0 };
// ONE with INVSRCALPHA suits colours already multiplied by their alpha: half transparent white
// comes as 0.5 and on 0.4 gives 0.5 + 0.5 * 0.4 = 0.7.
enum D3DBLEND { D3DBLEND_ONE = 2, D3DBLEND_INVSRCALPHA = 6 };
enum D3DCULL { D3DCULL_NONE = 1 };
enum D3DTEXTUREADDRESS { D3DTADDRESS_WRAP = 1, D3DTADDRESS_CLAMP = 3 };
enum D3DTEXTUREOP { D3DTOP_MODULATE = 4 };

constexpr DWORD D3DUSAGE_RENDERTARGET = 1;
// With D3DFVF_TEX1 a vertex is x, y, z, rhw, u, v: six floats, a stride of 24 bytes. Positions are
// already in pixels, whose centres lie at whole coordinates, so a picture 640 wide reaches from
// -0.5 to 639.5.
constexpr DWORD D3DFVF_XYZRHW = 0x004;
constexpr DWORD D3DFVF_TEX1 = 0x100;
// Without it Direct3D may switch the calling thread's x87 unit to single precision, which changes
// the program's other calculations.
constexpr DWORD D3DCREATE_FPU_PRESERVE = 0x002;
constexpr DWORD D3DCREATE_SOFTWARE_VERTEXPROCESSING = 0x020;
constexpr DWORD D3DCREATE_NOWINDOWCHANGES = 0x800;
constexpr DWORD D3DPRESENTFLAG_VIDEO = 0x10;
// Present doesn't wait for the display's refresh. The number is the same as
// D3DCAPS2_CANSHARERESOURCE, but that one is a bit of D3DCAPS9::Caps2.
constexpr DWORD D3DPRESENT_INTERVAL_IMMEDIATE = 0x80000000;
constexpr DWORD D3DCAPS2_CANSHARERESOURCE = 0x80000000;
// With this bit in TextureCaps width and height must be equal: a picture of 320 by 200 needs at
// least 320 by 320 and uses 200 / 320 = 0.625 of the height.
constexpr DWORD D3DPTEXTURECAPS_SQUAREONLY = 0x20;

struct D3DADAPTER_IDENTIFIER9 {
    char Driver[512];
    char Description[512];
    char DeviceName[32];
    LARGE_INTEGER DriverVersion;
};
struct D3DDISPLAYMODE {
    UINT Width;
    UINT Height;
    UINT RefreshRate;
    D3DFORMAT Format;
};
// Size must hold 24 before the call, even where the record is only filled in.
struct D3DDISPLAYMODEEX {
    UINT Size;
    UINT Width;
    UINT Height;
    UINT RefreshRate;
    D3DFORMAT Format;
    D3DSCANLINEORDERING ScanLineOrdering;
};
static_assert(sizeof(D3DDISPLAYMODEEX) == 24);
// In a window, a width and height of 0 take the size of its client area, D3DFMT_UNKNOWN takes the
// display's format and the refresh rate must be 0. Reset and CreateDevice may write to the record,
// so set it up again before using it another time.
struct D3DPRESENT_PARAMETERS {
    UINT BackBufferWidth;
    UINT BackBufferHeight;
    D3DFORMAT BackBufferFormat;
    UINT BackBufferCount;
    D3DMULTISAMPLE_TYPE MultiSampleType;
    DWORD MultiSampleQuality;
    D3DSWAPEFFECT SwapEffect;
    HWND hDeviceWindow;
    BOOL Windowed;
    BOOL EnableAutoDepthStencil;
    D3DFORMAT AutoDepthStencilFormat;
    DWORD Flags;
    UINT FullScreen_RefreshRateInHz;
    UINT PresentationInterval;
};
struct D3DCAPS9 {
    DWORD Caps2;
    DWORD TextureCaps;
};
struct D3DSURFACE_DESC {
    D3DFORMAT Format;
    D3DRESOURCETYPE Type;
    DWORD Usage;
    D3DPOOL Pool;
    D3DMULTISAMPLE_TYPE MultiSampleType;
    DWORD MultiSampleQuality;
    UINT Width;
    UINT Height;
};
// Pitch is the distance in bytes from row to row and may exceed the row's pixels. pBits points to
// the corner of the locked part, not of the surface.
struct D3DLOCKED_RECT {
    INT Pitch;
    void* pBits;
};
struct RGNDATA;

struct IDirect3DSurface9 : IUnknown {
    virtual HRESULT LockRect(D3DLOCKED_RECT* locked, const RECT* part, DWORD flags) = 0;
    virtual HRESULT UnlockRect() = 0;
    virtual HRESULT GetDC(HDC* dc) = 0;
    virtual HRESULT ReleaseDC(HDC dc) = 0;

protected:
    ~IDirect3DSurface9() = default;
};

struct IDirect3DBaseTexture9 : IUnknown {
protected:
    ~IDirect3DBaseTexture9() = default;
};

struct IDirect3DTexture9 : IDirect3DBaseTexture9 {
    // Adds a reference to the surface, which must be gone too before a default pool texture counts
    // as released.
    virtual HRESULT GetSurfaceLevel(UINT level, IDirect3DSurface9** surface) = 0;
    virtual HRESULT LockRect(UINT level, D3DLOCKED_RECT* locked, const RECT* part, DWORD flags) = 0;
    virtual HRESULT UnlockRect(UINT level) = 0;

protected:
    ~IDirect3DTexture9() = default;
};

struct IDirect3DDevice9 : IUnknown {
    virtual HRESULT TestCooperativeLevel() = 0;
    virtual HRESULT GetDeviceCaps(D3DCAPS9* caps) = 0;
    virtual HRESULT Reset(D3DPRESENT_PARAMETERS* parameters) = 0;
    // Null rectangles mean the whole, and a null window the one that the device was made for.
    virtual HRESULT Present(const RECT* source, const RECT* target, HWND window, const RGNDATA* dirty) = 0;
    virtual HRESULT GetBackBuffer(UINT chain, UINT index, D3DBACKBUFFER_TYPE type,
                                  IDirect3DSurface9** surface) = 0;
    // With a handle in `shared`, Direct3D 9Ex opens what another device made.
    virtual HRESULT CreateTexture(UINT width, UINT height, UINT levels, DWORD usage, D3DFORMAT format,
                                  D3DPOOL pool, IDirect3DTexture9** texture, HANDLE* shared) = 0;
    virtual HRESULT CreateRenderTarget(UINT width, UINT height, D3DFORMAT format, D3DMULTISAMPLE_TYPE samples,
                                       DWORD quality, BOOL lockable, IDirect3DSurface9** surface,
                                       HANDLE* shared) = 0;
    virtual HRESULT CreateOffscreenPlainSurface(UINT width, UINT height, D3DFORMAT format, D3DPOOL pool,
                                                IDirect3DSurface9** surface, HANDLE* shared) = 0;
    // Goes from SYSTEMMEM to DEFAULT, with the same format, and copies just the parts that were
    // changed by locking.
    virtual HRESULT UpdateTexture(IDirect3DBaseTexture9* source, IDirect3DBaseTexture9* target) = 0;
    // Both surfaces must be in the default pool. Whether it can convert between their formats is
    // what CheckDeviceFormatConversion tells.
    virtual HRESULT StretchRect(IDirect3DSurface9* source, const RECT* source_part, IDirect3DSurface9* target,
                                const RECT* target_part, D3DTEXTUREFILTERTYPE filter) = 0;
    virtual HRESULT ColorFill(IDirect3DSurface9* surface, const RECT* part, D3DCOLOR color) = 0;
    // Also sets the viewport to the whole of the new target. Keep the old target, with its
    // reference, to put it back later.
    virtual HRESULT SetRenderTarget(DWORD index, IDirect3DSurface9* surface) = 0;
    virtual HRESULT BeginScene() = 0;
    virtual HRESULT EndScene() = 0;
    virtual HRESULT SetRenderState(D3DRENDERSTATETYPE state, DWORD value) = 0;
    virtual HRESULT SetTexture(DWORD stage, IDirect3DBaseTexture9* texture) = 0;
    virtual HRESULT SetTextureStageState(DWORD stage, D3DTEXTURESTAGESTATETYPE state, DWORD value) = 0;
    virtual HRESULT SetSamplerState(DWORD sampler, D3DSAMPLERSTATETYPE state, DWORD value) = 0;
    virtual HRESULT SetFVF(DWORD format) = 0;
    // Counts triangles here, unlike DrawPrimitive in d3d.h: four vertices of a strip are a count
    // of 2. The vertices are read during the call.
    virtual HRESULT DrawPrimitiveUP(D3DPRIMITIVETYPE type, UINT count, const void* vertices, UINT stride) = 0;

protected:
    ~IDirect3DDevice9() = default;
};

struct IDirect3DDevice9Ex : IDirect3DDevice9 {
    virtual HRESULT PresentEx(const RECT* source, const RECT* target, HWND window, const RGNDATA* dirty,
                              DWORD flags) = 0;
    // Takes the place of TestCooperativeLevel for Ex devices and can give S_PRESENT_OCCLUDED, a
    // success, while the window can't be seen.
    virtual HRESULT CheckDeviceState(HWND window) = 0;
    // full_screen must be null for a windowed device.
    virtual HRESULT ResetEx(D3DPRESENT_PARAMETERS* parameters, D3DDISPLAYMODEEX* full_screen) = 0;

protected:
    ~IDirect3DDevice9Ex() = default;
};

struct IDirect3D9 : IUnknown {
    virtual UINT GetAdapterCount() = 0;
    virtual HRESULT GetAdapterIdentifier(UINT adapter, DWORD flags, D3DADAPTER_IDENTIFIER9* identifier) = 0;
    virtual HRESULT GetAdapterDisplayMode(UINT adapter, D3DDISPLAYMODE* mode) = 0;
    // Asks whether the format can serve as that resource and usage while the display has the
    // format `display`.
    virtual HRESULT CheckDeviceFormat(UINT adapter, D3DDEVTYPE type, D3DFORMAT display, DWORD usage,
                                      D3DRESOURCETYPE resource, D3DFORMAT format) = 0;
    virtual HRESULT CheckDeviceFormatConversion(UINT adapter, D3DDEVTYPE type, D3DFORMAT source,
                                                D3DFORMAT target) = 0;
    virtual HMONITOR GetAdapterMonitor(UINT adapter) = 0;
    virtual HRESULT CreateDevice(UINT adapter, D3DDEVTYPE type, HWND focus, DWORD flags,
                                 D3DPRESENT_PARAMETERS* parameters, IDirect3DDevice9** device) = 0;

protected:
    ~IDirect3D9() = default;
};

struct IDirect3D9Ex : IDirect3D9 {
    virtual HRESULT GetAdapterDisplayModeEx(UINT adapter, D3DDISPLAYMODEEX* mode,
                                            D3DDISPLAYROTATION* rotation) = 0;
    virtual HRESULT CreateDeviceEx(UINT adapter, D3DDEVTYPE type, HWND focus, DWORD flags,
                                   D3DPRESENT_PARAMETERS* parameters, D3DDISPLAYMODEEX* full_screen,
                                   IDirect3DDevice9Ex** device) = 0;

protected:
    ~IDirect3D9Ex() = default;
};

// C linkage keeps the exported name plain, so that it can be looked up as text. Failure is a null
// pointer here, but an HRESULT in the Ex function.
extern "C" IDirect3D9* Direct3DCreate9(UINT version);
extern "C" HRESULT Direct3DCreate9Ex(UINT version, IDirect3D9Ex** object);
