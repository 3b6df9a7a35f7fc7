#pragma once

// Graphics adapters, the monitors on them, and what shows a device's pictures in a window. Here and in the
// headers of Direct3D 11 interfaces have the methods that are called.

#include "dxgiformat.h"
#include "objbase.h"

constexpr HRESULT DXGI_STATUS_OCCLUDED = 0x087A0001;  // nobody would see it
constexpr HRESULT DXGI_ERROR_INVALID_CALL = static_cast<HRESULT>(0x887A0001);
constexpr HRESULT DXGI_ERROR_NOT_FOUND = static_cast<HRESULT>(0x887A0002);
constexpr HRESULT DXGI_ERROR_UNSUPPORTED = static_cast<HRESULT>(0x887A0004);
constexpr HRESULT DXGI_ERROR_DEVICE_REMOVED = static_cast<HRESULT>(0x887A0005);
constexpr HRESULT DXGI_ERROR_DEVICE_HUNG = static_cast<HRESULT>(0x887A0006);
constexpr HRESULT DXGI_ERROR_DEVICE_RESET = static_cast<HRESULT>(0x887A0007);
constexpr HRESULT DXGI_ERROR_WAS_STILL_DRAWING = static_cast<HRESULT>(0x887A000A);

struct LUID {
    DWORD LowPart;
    LONG HighPart;
};

struct DXGI_RATIONAL {
    UINT Numerator;
    UINT Denominator;
};
enum DXGI_MODE_SCANLINE_ORDER { DXGI_MODE_SCANLINE_ORDER_UNSPECIFIED = 0 };
enum DXGI_MODE_SCALING { DXGI_MODE_SCALING_UNSPECIFIED = 0 };
struct DXGI_MODE_DESC {
    UINT Width;
    UINT Height;
    DXGI_RATIONAL RefreshRate;
    DXGI_FORMAT Format;
    DXGI_MODE_SCANLINE_ORDER ScanlineOrdering;
    DXGI_MODE_SCALING Scaling;
};
struct DXGI_SAMPLE_DESC {
    UINT Count;
    UINT Quality;
};
using DXGI_USAGE = UINT;
constexpr DXGI_USAGE DXGI_USAGE_RENDER_TARGET_OUTPUT = 0x20;
enum DXGI_SWAP_EFFECT { DXGI_SWAP_EFFECT_DISCARD = 0 };
struct DXGI_SWAP_CHAIN_DESC {
    DXGI_MODE_DESC BufferDesc;
    DXGI_SAMPLE_DESC SampleDesc;
    DXGI_USAGE BufferUsage;
    UINT BufferCount;
    HWND OutputWindow;
    BOOL Windowed;
    DXGI_SWAP_EFFECT SwapEffect;
    UINT Flags;
};

struct DXGI_ADAPTER_DESC {
    WCHAR Description[128];
    UINT VendorId;
    UINT DeviceId;
    UINT SubSysId;
    UINT Revision;
    SIZE_T DedicatedVideoMemory;
    SIZE_T DedicatedSystemMemory;
    SIZE_T SharedSystemMemory;
    LUID AdapterLuid;
};
struct DXGI_OUTPUT_DESC {
    WCHAR DeviceName[32];
    RECT DesktopCoordinates;
    BOOL AttachedToDesktop;
    UINT Rotation;
    HMONITOR Monitor;
};

struct IDXGIObject : IUnknown {
    virtual HRESULT GetParent(REFIID id, void** parent) = 0;

protected:
    ~IDXGIObject() = default;
};

struct IDXGIOutput : IDXGIObject {
    virtual HRESULT GetDesc(DXGI_OUTPUT_DESC* description) = 0;

protected:
    ~IDXGIOutput() = default;
};

struct IDXGIAdapter : IDXGIObject {
    virtual HRESULT EnumOutputs(UINT index, IDXGIOutput** output) = 0;
    virtual HRESULT GetDesc(DXGI_ADAPTER_DESC* description) = 0;

protected:
    ~IDXGIAdapter() = default;
};
struct IDXGIAdapter1 : IDXGIAdapter {
protected:
    ~IDXGIAdapter1() = default;
};

struct IDXGIDevice : IDXGIObject {
    virtual HRESULT GetAdapter(IDXGIAdapter** adapter) = 0;

protected:
    ~IDXGIDevice() = default;
};
inline constexpr IID IID_IDXGIDevice{
    0x54EC77FA, 0x1377, 0x44E6, {0x8C, 0x32, 0x88, 0xFD, 0x5F, 0x44, 0xC8, 0x4C}};

// What a texture is to other devices.
struct IDXGIResource : IDXGIObject {
    virtual HRESULT GetSharedHandle(HANDLE* handle) = 0;

protected:
    ~IDXGIResource() = default;
};
inline constexpr IID IID_IDXGIResource{
    0x035F3AB4, 0x482E, 0x4E50, {0xB4, 0x1F, 0x8A, 0x7F, 0x8B, 0xD8, 0x96, 0x0B}};

constexpr UINT DXGI_PRESENT_TEST = 1;  // shows nothing, but answers whether it could
struct IDXGISwapChain : IDXGIObject {
    virtual HRESULT Present(UINT sync_interval, UINT flags) = 0;
    virtual HRESULT GetBuffer(UINT index, REFIID id, void** surface) = 0;
    // Nothing may refer to a buffer any more.
    virtual HRESULT ResizeBuffers(UINT count, UINT width, UINT height, DXGI_FORMAT format, UINT flags) = 0;

protected:
    ~IDXGISwapChain() = default;
};
inline constexpr IID IID_IDXGISwapChain{
    0x310D36A0, 0xD2E7, 0x4C0A, {0xAA, 0x04, 0x6A, 0x9D, 0x23, 0xB8, 0x88, 0x6A}};

// What the factory leaves alone of a window that has a chain. By itself it makes a full screen of it on
// Alt+Enter.
constexpr UINT DXGI_MWA_NO_WINDOW_CHANGES = 1;
constexpr UINT DXGI_MWA_NO_ALT_ENTER = 2;
struct IDXGIFactory : IDXGIObject {
    virtual HRESULT EnumAdapters(UINT index, IDXGIAdapter** adapter) = 0;
    virtual HRESULT MakeWindowAssociation(HWND window, UINT flags) = 0;
    virtual HRESULT CreateSwapChain(IUnknown* device, DXGI_SWAP_CHAIN_DESC* description,
                                    IDXGISwapChain** swap_chain) = 0;

protected:
    ~IDXGIFactory() = default;
};
inline constexpr IID IID_IDXGIFactory{
    0x7B7166EC, 0x21C7, 0x44AE, {0xB2, 0x1A, 0xC9, 0xAE, 0x32, 0x1A, 0xE3, 0x69}};

struct IDXGIFactory1 : IDXGIFactory {
    virtual HRESULT EnumAdapters1(UINT index, IDXGIAdapter1** adapter) = 0;

protected:
    ~IDXGIFactory1() = default;
};
inline constexpr IID IID_IDXGIFactory1{
    0x770AAE78, 0xF26F, 0x4DBA, {0xA8, 0x29, 0x25, 0x3C, 0x83, 0xD1, 0xB3, 0x87}};

HRESULT CreateDXGIFactory(REFIID id, void** factory);
HRESULT CreateDXGIFactory1(REFIID id, void** factory);
