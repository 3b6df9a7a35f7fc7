/*
 * Declares the part of Direct3D 7 that draws textured strips on a DirectDraw surface. IDirect3D7
 * makes a device for one surface; the caller then sets render states and a texture and draws
 * between BeginScene and EndScene. Textures are DirectDraw surfaces too, so ddraw.h's rules on
 * lost surfaces hold for them. Names such as D3DBLEND and D3DCULL are defined again in d3d9.h,
 * which is why the two headers exclude each other.
 */
#pragma once

// The Direct3D that belongs to DirectDraw 7. Can't be included together with a later one.

#include "ddraw.h"

enum D3DRENDERSTATETYPE {
    D3DRENDERSTATE_ZENABLE = 7,
    D3DRENDERSTATE_SRCBLEND = 19,
    D3DRENDERSTATE_DESTBLEND = 20,
    D3DRENDERSTATE_CULLMODE = 22,
    D3DRENDERSTATE_ALPHABLENDENABLE = 27,
    D3DRENDERSTATE_LIGHTING = 137,
};
enum D3DBLEND { D3DBLEND_SRCALPHA = 5, D3DBLEND_INVSRCALPHA = 6 };
enum D3DCULL { D3DCULL_NONE = 1 };
enum D3DTEXTURESTAGESTATETYPE {
    D3DTSS_ALPHAOP = 4,
    D3DTSS_MAGFILTER = 16,
    D3DTSS_MINFILTER = 17,
    D3DTSS_MIPFILTER = 18,
};
enum D3DTEXTUREOP { D3DTOP_SELECTARG1 = 2 };
enum D3DTEXTUREMAGFILTER { D3DTFG_POINT = 1 };
enum D3DTEXTUREMINFILTER { D3DTFN_POINT = 1 };
// No mipmaps is 1 here, whereas D3DTEXF_NONE in d3d9.h is 0, so the numbers can't be carried over.
enum D3DTEXTUREMIPFILTER { D3DTFP_NONE = 1 };
enum D3DPRIMITIVETYPE { D3DPT_TRIANGLESTRIP = 5 };
constexpr DWORD D3DFVF_XYZRHW = 4;
constexpr DWORD D3DFVF_TEX1 = 0x100;
constexpr DWORD D3DDP_WAIT = 1;

constexpr DWORD D3DPTEXTURECAPS_SQUAREONLY = 0x20;
struct D3DPRIMCAPS {
    DWORD dwSize;
    DWORD reserved[6];
    DWORD dwTextureCaps;
    DWORD reserved2[6];
};
struct D3DDEVICEDESC7 {
    DWORD dwDevCaps;
    D3DPRIMCAPS dpcLineCaps;
    D3DPRIMCAPS dpcTriCaps;
    DWORD dwDeviceRenderBitDepth;
    DWORD dwDeviceZBufferBitDepth;
    DWORD dwMinTextureWidth;
    DWORD dwMinTextureHeight;
    DWORD dwMaxTextureWidth;
    DWORD dwMaxTextureHeight;
    DWORD reserved[14];
    GUID deviceGUID;
    DWORD reserved2[6];
};
// 1 + 6 + 1 + 6 DWORDs make the 56 bytes; the reserved arrays keep the named fields at their
// offsets.
static_assert(sizeof(D3DPRIMCAPS) == 56 && sizeof(D3DDEVICEDESC7) == 236);

// Draws on the surface that it was made for. Pixels have their centres at whole coordinates.
struct IDirect3DDevice7 : IUnknown {
    virtual HRESULT GetCaps(D3DDEVICEDESC7* description) = 0;
    virtual HRESULT BeginScene() = 0;
    virtual HRESULT EndScene() = 0;
    virtual HRESULT SetRenderState(D3DRENDERSTATETYPE state, DWORD value) = 0;
    // Counts vertices, not triangles: a strip of two triangles takes 4. D3DFVF_XYZRHW |
    // D3DFVF_TEX1 stands for six floats per vertex: x, y, z, rhw, u and v.
    virtual HRESULT DrawPrimitive(D3DPRIMITIVETYPE type, DWORD vertex_format, void* vertices, DWORD count,
                                  DWORD flags) = 0;
    virtual HRESULT SetTexture(DWORD stage, IDirectDrawSurface7* texture) = 0;
    virtual HRESULT SetTextureStageState(DWORD stage, D3DTEXTURESTAGESTATETYPE state, DWORD value) = 0;

protected:
    // Protected and not virtual: nobody can delete an object through the interface, so its life
    // ends through Release.
    ~IDirect3DDevice7() = default;
};

// The first two need surfaces in video memory, the last one draws in system memory.
inline constexpr IID IID_IDirect3DTnLHalDevice{
    0xF5049E78, 0x4861, 0x11D2, {0xA4, 0x07, 0x00, 0xA0, 0xC9, 0x06, 0x29, 0xA8}};
inline constexpr IID IID_IDirect3DHALDevice{
    0x84E63DE0, 0x46AA, 0x11CF, {0x81, 0x6F, 0x00, 0x00, 0xC0, 0x20, 0x15, 0x6E}};
inline constexpr IID IID_IDirect3DRGBDevice{
    0xA4665C60, 0x2673, 0x11CF, {0xA3, 0x1A, 0x00, 0xAA, 0x00, 0xB9, 0x33, 0x56}};
struct IDirect3D7 : IUnknown {
    // The kind is one of the device ids above, and the surface must have been made with
    // DDSCAPS_3DDEVICE.
    virtual HRESULT CreateDevice(REFCLSID kind, IDirectDrawSurface7* surface, IDirect3DDevice7** device) = 0;

protected:
    ~IDirect3D7() = default;
};
inline constexpr IID IID_IDirect3D7{
    0xF5049E77, 0x4861, 0x11D2, {0xA4, 0x07, 0x00, 0xA0, 0xC9, 0x06, 0x29, 0xA8}};
