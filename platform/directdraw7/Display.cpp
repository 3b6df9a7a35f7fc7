/*
 * Describes the display, whose format and abilities can be set through system values, and converts
 * pixels between 0xAARRGGBB and formats given by bit masks. Surfaces convert with it when they are
 * locked, unlocked or filled. TakeFault is asked by surfaces and CDirectDraw alike and keeps count
 * of the losses.
 */
#include "Display.h"

#include <bit>
#include <cstdlib>
#include <sstream>
#include <string>

#include "KivFaults.h"
#include "SystemControl.h"

namespace {

uint32_t DecodePart(uint32_t value, uint32_t mask) {
    // A missing channel counts as full, so formats without an alpha mask give opaque pixels.
    if (mask == 0) return 255;
    const int shift = std::countr_zero(mask);
    const uint32_t largest = mask >> shift;
    // Stretches the channel to 0 to 255. For the mask 0xF800 the shift is 11 and the largest value
    // 31, so 31 becomes 255 and 16 becomes 131.
    return ((value & mask) >> shift) * 255 / largest;
}

uint32_t EncodePart(uint32_t part, uint32_t mask) {
    if (mask == 0) return 0;
    const int shift = std::countr_zero(mask);
    const uint32_t largest = mask >> shift;
    // Adding 127 rounds to the nearest value, so a decoded channel finds its way back. In 5 bits,
    // 131 gives 4188 / 255 = 16, where cutting off would give 15.
    return (part * largest + 127) / 255 << shift;
}

}  // namespace

DDPIXELFORMAT GetDisplayFormat() {
    std::string mode = "32";
    KoGetSystemValue("IDirectDraw7::GetDisplayMode", mode);
    // Has no masks, so pixels are encoded as 0 and decoded as opaque white.
    if (mode == "8") return {sizeof(DDPIXELFORMAT), DDPF_RGB, 0, 8, 0, 0, 0, 0};
    if (mode == "444") return {sizeof(DDPIXELFORMAT), DDPF_RGB, 0, 16, 0x0F00, 0x00F0, 0x000F, 0};
    if (mode == "555") return {sizeof(DDPIXELFORMAT), DDPF_RGB, 0, 16, 0x7C00, 0x03E0, 0x001F, 0};
    if (mode == "565") return {sizeof(DDPIXELFORMAT), DDPF_RGB, 0, 16, 0xF800, 0x07E0, 0x001F, 0};
    // Values other than those listed end up as 32 bits.
    const DWORD bits = mode == "24" ? 24 : 32;
    return {sizeof(DDPIXELFORMAT), DDPF_RGB, 0, bits, 0xFF0000, 0x00FF00, 0x0000FF, 0};
}

DDCAPS GetDisplayCaps() {
    DDCAPS caps{};
    caps.dwSize = sizeof(caps);
    caps.dwCaps = DDCAPS_3D | DDCAPS_BLT | DDCAPS_BLTSTRETCH | DDCAPS_COLORKEY | DDCAPS_BLTCOLORFILL;
    caps.dwCaps2 = DDCAPS2_CANRENDERWINDOWED;
    caps.dwCKeyCaps = DDCKEYCAPS_SRCBLT;
    caps.dwFXCaps = DDFXCAPS_BLTMIRRORLEFTRIGHT | DDFXCAPS_BLTMIRRORUPDOWN | DDFXCAPS_BLTSHRINKX |
                    DDFXCAPS_BLTSHRINKY | DDFXCAPS_BLTSTRETCHX | DDFXCAPS_BLTSTRETCHY;
    std::string set;
    // Up to four decimal numbers, parted by spaces, replace the defaults in this order. If there
    // are fewer, the remaining fields keep theirs.
    if (KoGetSystemValue("IDirectDraw7::GetCaps", set))
        std::istringstream(set) >> caps.dwCaps >> caps.dwCaps2 >> caps.dwCKeyCaps >> caps.dwFXCaps;
    return caps;
}

DWORD GetTextureCaps() {
    std::string set;
    KoGetSystemValue("IDirect3DDevice7::GetCaps", set);
    // Text that doesn't begin with a number gives 0, which means no limits such as square
    // textures.
    return static_cast<DWORD>(std::strtoul(set.c_str(), nullptr, 10));
}

uint32_t DecodePixel(const DDPIXELFORMAT& format, uint32_t value) {
    return DecodePart(value, format.dwRGBAlphaBitMask) << 24 | DecodePart(value, format.dwRBitMask) << 16 |
           DecodePart(value, format.dwGBitMask) << 8 | DecodePart(value, format.dwBBitMask);
}

uint32_t EncodePixel(const DDPIXELFORMAT& format, uint32_t pixel) {
    return EncodePart(pixel >> 24, format.dwRGBAlphaBitMask) |
           EncodePart(pixel >> 16 & 255, format.dwRBitMask) | EncodePart(pixel >> 8 & 255, format.dwGBitMask) |
           EncodePart(pixel & 255, format.dwBBitMask);
}

HRESULT TakeFault(Display& display, const char* call) {
    const auto fault = static_cast<HRESULT>(KivTakeFault(call));
    // Counted for the whole display, so one planned loss hits all of its surfaces that can be
    // lost, not just the one that was called.
    if (fault == DDERR_SURFACELOST) display.losses++;
    return fault;
}
