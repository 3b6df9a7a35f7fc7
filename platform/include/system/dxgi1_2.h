#pragma once

// What DXGI 1.2 brought: another way to make a swap chain.

#include "dxgi.h"

enum DXGI_SCALING { DXGI_SCALING_STRETCH = 0 };
enum DXGI_ALPHA_MODE { DXGI_ALPHA_MODE_UNSPECIFIED = 0 };
struct DXGI_SWAP_CHAIN_DESC1 {
    UINT Width;
    UINT Height;
    DXGI_FORMAT Format;
    BOOL Stereo;
    DXGI_SAMPLE_DESC SampleDesc;
    DXGI_USAGE BufferUsage;
    UINT BufferCount;
    DXGI_SCALING Scaling;
    DXGI_SWAP_EFFECT SwapEffect;
    DXGI_ALPHA_MODE AlphaMode;
    UINT Flags;
};
struct DXGI_SWAP_CHAIN_FULLSCREEN_DESC {
    DXGI_RATIONAL RefreshRate;
    DXGI_MODE_SCANLINE_ORDER ScanlineOrdering;
    DXGI_MODE_SCALING Scaling;
    BOOL Windowed;
};

struct IDXGISwapChain1 : IDXGISwapChain {
protected:
    ~IDXGISwapChain1() = default;
};

struct IDXGIFactory2 : IDXGIFactory1 {
    virtual HRESULT CreateSwapChainForHwnd(IUnknown* device, HWND window,
                                           const DXGI_SWAP_CHAIN_DESC1* description,
                                           const DXGI_SWAP_CHAIN_FULLSCREEN_DESC* fullscreen,
                                           IDXGIOutput* restrict_to, IDXGISwapChain1** swap_chain) = 0;

protected:
    ~IDXGIFactory2() = default;
};
inline constexpr IID IID_IDXGIFactory2{
    0x50C83A1C, 0xE072, 0x4C48, {0x87, 0xB0, 0x36, 0x30, 0xFA, 0x36, 0xA6, 0xD0}};
