#pragma once

#include "KivVideoFormat.h"

namespace torva {

constexpr uint32_t kKivNoPixelFormat = ~0u;

// How a plane holds its pixels.
struct KivPlaneType {
    uint8_t bytes = 0;   // from one column to the next; 0: the type has no such plane
    uint8_t halved = 0;  // 1: columns and rows stand for two by two pixels
    uint8_t black[2]{};  // every even and every odd byte of a black picture
};

// What a picture type is. Layout, views, codes and predicates all come from here.
struct KivVideoType {
    uint32_t video_type;
    const char* name;        // in log lines
    KivPlaneType planes[3];  // one for packed types, none for those that are not laid out
    bool bottom_up;          // the first row in memory is the last one of the image
    // Codes of the codec libraries and of the pixel framework: 23 for I420, 26 for NV12, bit 31 for rows stored
    // bottom-up.
    uint32_t codec_format;  // what codecs are asked for
    uint32_t pixel_format;  // what pictures of the type are
    int32_t preference;     // among a camera's capabilities

    constexpr bool IsPlanar() const { return planes[1].bytes != 0; }
    constexpr bool Is420() const { return planes[1].halved != 0; }
    constexpr bool IsPacked422() const { return planes[0].black[0] != planes[0].black[1]; }
};

// Numbers that are no type get one without planes and codes.
const KivVideoType& KivGetVideoType(uint32_t video_type);

uint32_t KivVideoTypeToPixelFormat(uint32_t video_type);      // for codecs; kKivNoPixelFormat: there is none
uint32_t KivPixelFormatToVideoType(uint32_t pixel_format);    // of a codec's picture; 0: there is none
uint32_t KivPixelFormatToVideoTypeEx(uint32_t pixel_format);  // knows NV21, 8-bit and separate chroma too

// The capability that fits the wanted size best at no less than the frame rate, or -1.
int32_t KivSelectBestCapability(int32_t count, const KivCameraCapability* capabilities, uint32_t width,
                                uint32_t height, uint32_t min_frame_rate);

}  // namespace torva
