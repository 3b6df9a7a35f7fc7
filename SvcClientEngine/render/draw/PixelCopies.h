#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "windows.h"

namespace torva {

// Surfaces that take a frame of that type, the best first: by their four letters. Empty: there are none.
std::span<const uint32_t> GetCompatibleFourCC(uint32_t fourcc);
bool IsFourCCCompatible(uint32_t frame, uint32_t surface);

// Somebody's surface, locked for writing. All copies give false for a surface type that they don't write.
struct KivSurfaceRows {
    uint8_t* bits;
    ptrdiff_t pitch;
    uint32_t fourcc;
};

struct KivPlanes {
    const uint8_t* planes[3];  // Y, U, V; of NV12 the second holds U and V in turn
    ptrdiff_t pitches[2];      // of Y, and of the others
};

bool BltYUV_NV12(const KivPlanes& source, const KivSurfaceRows& target, uint32_t width, uint32_t height);
bool BltYUV_Planar(const KivPlanes& source, const KivSurfaceRows& target, uint32_t width, uint32_t height);
bool BltYUV_Packed(const uint8_t* source, ptrdiff_t source_pitch, uint32_t source_fourcc,
                   const KivSurfaceRows& target, uint32_t width, uint32_t height);

enum class KivRgbRows { kBgra, kBgr, kRgb565, kRgb555 };  // alpha is full

// Rows of B, G, R bytes in three forms or as they are.
void BltBGR(const uint8_t* source, ptrdiff_t source_pitch, uint8_t* target, ptrdiff_t target_pitch,
            KivRgbRows form, uint32_t width, uint32_t height);

// A part of a frame as drawers get it, upright whichever way the frame's rows lie: of one of 24 bits as it is,
// or of any RGB type stretched into the upper left corner of a device context.
void BltFramePart(const uint8_t* frame, const BITMAPINFOHEADER& description, const RECT& part, uint8_t* target,
                  ptrdiff_t target_pitch, KivRgbRows form);
void StretchFramePart(const uint8_t* frame, const BITMAPINFOHEADER& description, const RECT& part, HDC dc,
                      LONG width, LONG height);

}  // namespace torva
