#pragma once

#include <algorithm>
#include <cstdint>

namespace torva {

// The stricter of two limits, of which 0 sets none.
template <class T>
constexpr T Stricter(T a, T b) {
    return a == 0 ? b : b == 0 ? a : std::min(a, b);
}

constexpr uint64_t MacroblocksAlong(uint64_t side) {
    return side == 0 ? 1 : (side + 15) / 16;
}

constexpr uint64_t FrameSizeInMacroblocks(uint64_t width, uint64_t height) {
    return MacroblocksAlong(width) * MacroblocksAlong(height);
}

constexpr uint32_t PixelsOf(uint32_t macroblocks) {
    return std::min(macroblocks, 0xFFFFFFu) * 256;
}

// How large a picture may be. H.264 counts whole macroblocks, AV1 pixels: 1920x1080 has 8100 times 256 pixels,
// but takes 8160 macroblocks.
struct AreaLimit {
    uint64_t pixels;
    uint32_t block = 1;  // side of what is counted as a whole

    constexpr uint64_t RoundUp(uint64_t side) const { return (side + block - 1) / block * block; }
    constexpr bool Admits(uint64_t width, uint64_t height) const {
        return RoundUp(width) * RoundUp(height) <= pixels;
    }
};

constexpr AreaLimit LimitInMacroblocks(uint64_t macroblocks) {
    return {macroblocks * 256, 16};
}

// Receivers state the pictures that they hold in units of 8/3 macroblocks.
constexpr uint32_t MacroblocksOfDPB(uint32_t units) {
    return static_cast<uint32_t>(std::min<uint64_t>(uint64_t{units} * 8 / 3, UINT32_MAX));
}

// Encoders take even sides only.
constexpr uint32_t EvenSide(uint32_t side) {
    return std::max(side & ~1u, 2u);
}

// Bitrates of the record are signed.
constexpr uint32_t kMaxBitrate = 0x7FFFFFFF;

inline uint32_t ToBitrate(double bitrate) {
    return bitrate < kMaxBitrate ? static_cast<uint32_t>(bitrate) : kMaxBitrate;
}

}  // namespace torva
