#pragma once

#include <cstdint>

constexpr uint32_t FourLetters(const char (&text)[5]) {
    return static_cast<uint8_t>(text[0]) | static_cast<uint8_t>(text[1]) << 8 |
           static_cast<uint8_t>(text[2]) << 16 | static_cast<uint32_t>(static_cast<uint8_t>(text[3])) << 24;
}

// How the bytes of a camera's picture lie.
enum class PictureKind { kRgb, kPacked, kPlanar, kSemiPlanar, kCompressed };

constexpr PictureKind GetPictureKind(uint32_t subtype) {
    switch (subtype) {
        case 0:
            return PictureKind::kRgb;
        case FourLetters("YUY2"):
        case FourLetters("UYVY"):
            return PictureKind::kPacked;
        case FourLetters("I420"):
        case FourLetters("YV12"):
            return PictureKind::kPlanar;
        case FourLetters("NV12"):
            return PictureKind::kSemiPlanar;
        default:
            return PictureKind::kCompressed;
    }
}
