#pragma once

#include <atomic>
#include <cstdint>

#include "KivScreenState.h"
#include "d3d.h"

// What the display can do, in the words of its calls. Tests set it by KivTesting::SetSystemValue:
// "IDirectDraw7::GetDisplayMode": how pixels lie: "8", "444", "555", "565", "24" or "32" (at the start);
// "IDirectDraw7::GetCaps": dwCaps, dwCaps2, dwCKeyCaps and dwFXCaps as numbers with spaces between;
// "IDirect3DDevice7::GetCaps": the dwTextureCaps of triangles.
DDPIXELFORMAT GetDisplayFormat();
DDCAPS GetDisplayCaps();
DWORD GetTextureCaps();

inline bool IsSameFormat(const DDPIXELFORMAT& a, const DDPIXELFORMAT& b) {
    return a.dwRGBBitCount == b.dwRGBBitCount && a.dwRBitMask == b.dwRBitMask && a.dwGBitMask == b.dwGBitMask &&
           a.dwBBitMask == b.dwBBitMask;
}
// Pixels are 0xAARRGGBB; alpha is 255 where the format has none.
uint32_t DecodePixel(const DDPIXELFORMAT& format, uint32_t value);
uint32_t EncodePixel(const DDPIXELFORMAT& format, uint32_t pixel);

// One DirectDraw object's display.
struct Display {
    DDPIXELFORMAT format = GetDisplayFormat();  // when the object was made
    HMONITOR monitor = nullptr;                 // where its coordinates begin; null: with the desktop
    std::atomic<uint32_t> losses{0};            // times that all video memory lost its pixels
};

// What a call that was ordered to fail gives; 0: it goes on. A lost surface never comes alone.
HRESULT TakeFault(Display& display, const char* call);
