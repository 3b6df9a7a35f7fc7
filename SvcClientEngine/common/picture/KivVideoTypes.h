#pragma once

#include "KivVideoFormat.h"

namespace torva {

constexpr uint32_t kKivNoPixelFormat = ~0u;

// As a video type: 4:2:0 with U and V in every second byte of planes 1 and 2. No sample has it.
constexpr uint32_t kKivSeparateChroma = 28;

// Pixel-format codes are those of the codec libraries and of the pixel framework: 23 for I420, 26 for NV12,
// bit 31 for rows stored bottom-up. ARGB32 and ABGR32 are asked for as RGBA32 and BGRA32.
uint32_t KivVideoTypeToPixelFormat(uint32_t video_type);      // kKivNoPixelFormat: there is none
uint32_t KivPixelFormatToVideoType(uint32_t pixel_format);    // 0: there is none
uint32_t KivPixelFormatToVideoTypeEx(uint32_t pixel_format);  // knows NV21, 8-bit and separate chroma too

// As the pixel framework names pictures of the type, whatever codecs are asked for.
uint32_t KivVideoTypeToOwnFormat(uint32_t video_type);

// The capability that fits the wanted size best at no less than the frame rate, or -1.
int32_t KivSelectBestCapability(int32_t count, const KivCameraCapability* capabilities, uint32_t width,
                                uint32_t height, uint32_t min_frame_rate);

}  // namespace torva
