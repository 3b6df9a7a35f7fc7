/*
 * Declares the part of DirectDraw 7 that puts pictures on the screen by Blt. DirectDrawCreateEx
 * gives the main object, which needs SetCooperativeLevel before it makes surfaces. Pixels are
 * written to an off-screen surface by Lock or GetDC and then copied to the primary one, with a
 * clipper that keeps them inside the window. Flags in a record say which of its fields count, and
 * a lost surface must be restored and filled again.
 */
#pragma once

// DirectDraw 7: surfaces that the display's hardware copies and stretches. Records begin with their own size.

#include "objbase.h"

constexpr HRESULT DD_OK = 0;
constexpr HRESULT DDERR_INVALIDRECT = static_cast<HRESULT>(0x88760096);
constexpr HRESULT DDERR_NOCLIPPERATTACHED = static_cast<HRESULT>(0x887600CD);
// This and the next have the numbers of COM's E_NOTIMPL and E_INVALIDARG, so they can't be told
// from those.
constexpr HRESULT DDERR_UNSUPPORTED = static_cast<HRESULT>(0x80004001);
constexpr HRESULT DDERR_INVALIDPARAMS = static_cast<HRESULT>(0x80070057);
// The surface's memory is gone: call Restore, draw the contents anew and then try again.
constexpr HRESULT DDERR_SURFACELOST = static_cast<HRESULT>(0x887601C2);
constexpr HRESULT DDERR_EXCLUSIVEMODEALREADYSET = static_cast<HRESULT>(0x88760245);
constexpr HRESULT DDERR_WRONGMODE = static_cast<HRESULT>(0x8876024B);

constexpr DWORD DDPF_ALPHAPIXELS = 1;
constexpr DWORD DDPF_RGB = 0x40;
// The masks count with DDPF_RGB and the alpha mask with DDPF_ALPHAPIXELS. 16 bits as 5-6-5 have
// the masks 0xF800, 0x07E0 and 0x001F.
struct DDPIXELFORMAT {
    DWORD dwSize;
    DWORD dwFlags;
    DWORD dwFourCC;
    DWORD dwRGBBitCount;
    DWORD dwRBitMask;
    DWORD dwGBitMask;
    DWORD dwBBitMask;
    DWORD dwRGBAlphaBitMask;
};

constexpr DWORD DDSCAPS_OFFSCREENPLAIN = 0x40;
// Such a surface is the display itself, so its description has no width or height, just the caps.
constexpr DWORD DDSCAPS_PRIMARYSURFACE = 0x200;
constexpr DWORD DDSCAPS_SYSTEMMEMORY = 0x800;
constexpr DWORD DDSCAPS_TEXTURE = 0x1000;
constexpr DWORD DDSCAPS_3DDEVICE = 0x2000;
constexpr DWORD DDSCAPS_VIDEOMEMORY = 0x4000;
// Belongs in dwCaps2, unlike the flags above, which go into dwCaps.
constexpr DWORD DDSCAPS2_TEXTUREMANAGE = 0x10;
struct DDSCAPS2 {
    DWORD dwCaps;
    DWORD dwCaps2;
    DWORD dwCaps3;
    DWORD dwCaps4;
};
// A range with both ends included; a single colour has the same value in both.
struct DDCOLORKEY {
    DWORD dwColorSpaceLowValue;
    DWORD dwColorSpaceHighValue;
};

// Says which fields are filled in: caps, height, width and pixel format together are 0x1007.
constexpr DWORD DDSD_CAPS = 1;
constexpr DWORD DDSD_HEIGHT = 2;
constexpr DWORD DDSD_WIDTH = 4;
constexpr DWORD DDSD_PIXELFORMAT = 0x1000;
struct DDSURFACEDESC2 {
    DWORD dwSize;
    DWORD dwFlags;
    // Height comes before width, which matters when the record is filled in by position.
    DWORD dwHeight;
    DWORD dwWidth;
    LONG lPitch;
    DWORD dwBackBufferCount;
    DWORD dwRefreshRate;
    DWORD dwAlphaBitDepth;
    DWORD dwReserved;
    LPVOID lpSurface;
    DDCOLORKEY ddckCKDestOverlay;
    DDCOLORKEY ddckCKDestBlt;
    DDCOLORKEY ddckCKSrcOverlay;
    DDCOLORKEY ddckCKSrcBlt;
    DDPIXELFORMAT ddpfPixelFormat;
    DDSCAPS2 ddsCaps;
    DWORD dwTextureStage;
};
// Holds for pointers of 8 bytes: nine DWORDs end at 36, lpSurface starts at 40, and 4 bytes of
// padding follow the last field.
static_assert(sizeof(DDSURFACEDESC2) == 136);

// Takes dwFillColor from DDBLTFX, as a pixel in the target's own format; red is 0xF800 at 5-6-5.
// DDBLT_DDFX makes dwDDFX count instead.
constexpr DWORD DDBLT_COLORFILL = 0x400;
constexpr DWORD DDBLT_DDFX = 0x800;
constexpr DWORD DDBLT_WAIT = 0x01000000;
constexpr DWORD DDBLTFX_MIRRORLEFTRIGHT = 2;
constexpr DWORD DDBLTFX_MIRRORUPDOWN = 4;
struct DDBLTFX {
    DWORD dwSize;
    DWORD dwDDFX;
    DWORD reserved[24];
    DWORD dwFillColor;
    DWORD dwFillColorHigh;
    DDCOLORKEY ddckDestColorkey;
    DDCOLORKEY ddckSrcColorkey;
};
static_assert(sizeof(DDBLTFX) == 128);

// Ties a surface to a window, so that Blt leaves out what other windows cover.
struct IDirectDrawClipper : IUnknown {
    virtual HRESULT SetHWnd(DWORD flags, HWND window) = 0;

protected:
    ~IDirectDrawClipper() = default;
};

// Surfaces in video memory may lose their pixels at any time. They can't be used then until they are restored,
// and what they show after that is anybody's guess.
constexpr DWORD DDLOCK_WAIT = 1;
// The caller promises not to read; what the memory holds at first isn't to be relied on.
constexpr DWORD DDLOCK_WRITEONLY = 0x20;
struct IDirectDrawSurface7 : IUnknown {
    // Stretches when the two rectangles differ in size; a null one means the whole surface. With
    // DDBLT_COLORFILL there is no source.
    virtual HRESULT Blt(RECT* target, IDirectDrawSurface7* source, RECT* part, DWORD flags,
                        DDBLTFX* effects) = 0;
    virtual HRESULT GetDC(HDC* dc) = 0;
    virtual HRESULT GetSurfaceDesc(DDSURFACEDESC2* description) = 0;
    virtual HRESULT IsLost() = 0;
    // Puts the address of the part's corner into lpSurface and the distance of the rows into
    // lPitch; both hold until Unlock. The event must be null.
    virtual HRESULT Lock(RECT* part, DDSURFACEDESC2* description, DWORD flags, HANDLE event) = 0;
    virtual HRESULT ReleaseDC(HDC dc) = 0;
    // Gives back memory, not pixels. DDERR_WRONGMODE means that the display mode has changed and
    // the surface must be created anew.
    virtual HRESULT Restore() = 0;
    virtual HRESULT SetClipper(IDirectDrawClipper* clipper) = 0;
    virtual HRESULT Unlock(RECT* part) = 0;

protected:
    ~IDirectDrawSurface7() = default;
};

// Each group belongs to a field of its own, and numbers repeat between them: 0x40 is DDCAPS_BLT in
// dwCaps but DDFXCAPS_BLTMIRRORLEFTRIGHT in dwFXCaps.
constexpr DWORD DDCAPS_3D = 1;
constexpr DWORD DDCAPS_BLT = 0x40;
constexpr DWORD DDCAPS_BLTSTRETCH = 0x200;
constexpr DWORD DDCAPS_COLORKEY = 0x00400000;
constexpr DWORD DDCAPS_NOHARDWARE = 0x02000000;
constexpr DWORD DDCAPS_BLTCOLORFILL = 0x04000000;
constexpr DWORD DDCAPS2_CANRENDERWINDOWED = 0x00080000;
constexpr DWORD DDCKEYCAPS_SRCBLT = 0x200;
constexpr DWORD DDFXCAPS_BLTMIRRORLEFTRIGHT = 0x40;
constexpr DWORD DDFXCAPS_BLTMIRRORUPDOWN = 0x80;
constexpr DWORD DDFXCAPS_BLTSHRINKX = 0x400;
constexpr DWORD DDFXCAPS_BLTSHRINKY = 0x1000;
constexpr DWORD DDFXCAPS_BLTSTRETCHX = 0x4000;
constexpr DWORD DDFXCAPS_BLTSTRETCHY = 0x10000;
// dwSize must be set before GetCaps; 5 + 90 DWORDs are 380 bytes.
struct DDCAPS {
    DWORD dwSize;
    DWORD dwCaps;
    DWORD dwCaps2;
    DWORD dwCKeyCaps;
    DWORD dwFXCaps;
    DWORD reserved[90];
};
static_assert(sizeof(DDCAPS) == 380);

constexpr DWORD DDSCL_NORMAL = 8;
constexpr DWORD DDSCL_FPUPRESERVE = 0x1000;
struct IDirectDraw7 : IUnknown {
    virtual HRESULT CreateClipper(DWORD flags, IDirectDrawClipper** clipper, IUnknown* outer) = 0;
    virtual HRESULT CreateSurface(DDSURFACEDESC2* description, IDirectDrawSurface7** surface,
                                  IUnknown* outer) = 0;
    virtual HRESULT GetCaps(DDCAPS* hardware, DDCAPS* emulation) = 0;
    virtual HRESULT GetDisplayMode(DDSURFACEDESC2* description) = 0;
    virtual HRESULT SetCooperativeLevel(HWND window, DWORD flags) = 0;
    // Tells whether surfaces can be restored now; while another program has the screen to itself
    // it gives an error such as DDERR_EXCLUSIVEMODEALREADYSET.
    virtual HRESULT TestCooperativeLevel() = 0;

protected:
    ~IDirectDraw7() = default;
};
inline constexpr IID IID_IDirectDraw7{
    0x15E65EC0, 0x3B9C, 0x11D2, {0xB9, 0x2F, 0x00, 0x60, 0x97, 0x97, 0xEA, 0x5B}};

// Without an id: the display as a whole. Each monitor has one of its own where there are several.
constexpr DWORD DDENUM_ATTACHEDSECONDARYDEVICES = 1;
using LPDDENUMCALLBACKEXA = BOOL (*)(GUID* id, LPSTR description, LPSTR name, LPVOID context, HMONITOR monitor);
// Calls back once for each device, until the callback returns FALSE. Copy the id and the strings,
// as they needn't outlive the callback.
HRESULT DirectDrawEnumerateExA(LPDDENUMCALLBACKEXA callback, LPVOID context, DWORD flags);
// A null device is the primary display. The id must be IID_IDirectDraw7, and `outer` null.
HRESULT DirectDrawCreateEx(GUID* device, LPVOID* direct_draw, REFIID id, IUnknown* outer);
