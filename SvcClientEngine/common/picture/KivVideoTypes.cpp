#include "KivVideoTypes.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>

#include "IKivVP.h"

namespace torva {

namespace {

using namespace zel;

constexpr uint32_t kPixelFormatGray8 = 50;
constexpr uint32_t kNone = kKivNoPixelFormat;

constexpr KivPlaneType kFull{1};  // luma, or one colour of planar RGB
constexpr KivPlaneType kChroma{1, 1, {128, 128}};
constexpr KivPlaneType kChromaPairs{2, 1, {128, 128}};
constexpr KivPlaneType kLumaFirst{2, 0, {0, 128}};
constexpr KivPlaneType kChromaFirst{2, 0, {128, 0}};
constexpr KivPlaneType kBits24{3};
constexpr KivPlaneType kBits32{4};

// ARGB32 and ABGR32 are asked for as RGBA32 and BGRA32. Compressed and grey pictures are not laid out.
constexpr KivVideoType kTypes[] = {
    {ZelVideoTypeNone, "", {}, false, kNone, kNone, -1},
    {ZelI420, "I420", {kFull, kChroma, kChroma}, false, kVpI420, kVpI420, 4},
    {ZelYV12, "YV12", {kFull, kChroma, kChroma}, false, kVpYV12, kVpYV12, 4},
    {ZelNV12, "NV12", {kFull, kChromaPairs}, false, kVpNV12, kVpNV12, 3},
    {ZelNV21, "NV21", {kFull, kChromaPairs}, false, kNone, kVpNV21, 3},
    {ZelYUY2, "YUY2", {kLumaFirst}, false, kVpYUY2, kVpYUY2, 2},
    {ZelUYVY, "UYVY", {kChromaFirst}, false, kVpUYVY, kVpUYVY, 2},
    {ZelRGB24, "RGB24", {kBits24}, false, kVpRGB24, kVpRGB24, 1},
    {ZelBGR24, "BGR24", {kBits24}, false, kVpBGR24, kVpBGR24, 1},
    {ZelRGB24Flip, "RGB24Flip", {kBits24}, true, kVpBottomUp | kVpRGB24, kVpBottomUp | kVpRGB24, 1},
    {ZelBGR24Flip, "BGR24Flip", {kBits24}, true, kVpBottomUp | kVpBGR24, kVpBottomUp | kVpBGR24, 1},
    {ZelRGBA32, "RGBA32", {kBits32}, false, kVpRGBA32, kVpRGBA32, 1},
    {ZelBGRA32, "BGRA32", {kBits32}, false, kVpBGRA32, kVpBGRA32, 1},
    {ZelARGB32, "ARGB32", {kBits32}, false, kVpRGBA32, kVpARGB32, 1},
    {ZelABGR32, "ABGR32", {kBits32}, false, kVpBGRA32, kVpABGR32, 1},
    {ZelRGBA32Flip, "RGBA32Flip", {kBits32}, true, kVpBottomUp | kVpRGBA32, kVpBottomUp | kVpRGBA32, 1},
    {ZelBGRA32Flip, "BGRA32Flip", {kBits32}, true, kVpBottomUp | kVpBGRA32, kVpBottomUp | kVpBGRA32, 1},
    {ZelARGB32Flip, "ARGB32Flip", {kBits32}, true, kVpBottomUp | kVpRGBA32, kVpBottomUp | kVpARGB32, 1},
    {ZelABGR32Flip, "ABGR32Flip", {kBits32}, true, kVpBottomUp | kVpBGRA32, kVpBottomUp | kVpABGR32, 1},
    {ZelMJPG, "MJPG", {}, false, kNone, kNone, 0},
    {ZelRGBPlanar, "RGBPlanar", {kFull, kFull, kFull}, false, kVpRGBPlanar, kVpRGBPlanar, 0},
    {ZelGray8, "Gray8", {}, false, kNone, kPixelFormatGray8, 0},
    {ZelSeparateChroma, "I420", {kFull, kChromaPairs, kChromaPairs}, false, kNone, kVpSemiPlanar, 0},
};

// By number. Those without a row have the first one, which is none.
constexpr auto kRows = [] {
    std::array<const KivVideoType*, ZelSeparateChroma + 1> rows;
    rows.fill(kTypes);
    for (const KivVideoType& type : kTypes) rows[type.video_type] = &type;
    return rows;
}();

int32_t AspectClass(const KivCameraCapability& capability) {
    const double ratio = static_cast<double>(capability.width) / capability.height;
    if (std::abs(ratio - 1.777778) <= 0.000001) return 2;
    if (std::abs(ratio - 1.333333) <= 0.000001) return 1;
    return 0;
}

float RateDistance(const KivCameraCapability& capability) {
    return std::abs(std::trunc(capability.max_frame_rate) - 30);
}

// Both are at the same distance from the wanted size.
bool IsBetterMatch(const KivCameraCapability& candidate, const KivCameraCapability& best) {
    const float candidate_rate = RateDistance(candidate);
    const float best_rate = RateDistance(best);
    if (KivGetVideoType(candidate.video_type).preference > KivGetVideoType(best.video_type).preference)
        return true;
    if (candidate_rate != best_rate) return candidate_rate < best_rate;
    return candidate.max_frame_rate > best.max_frame_rate;
}

}  // namespace

const KivVideoType& KivGetVideoType(uint32_t video_type) {
    return *kRows[video_type < kRows.size() ? video_type : ZelVideoTypeNone];
}

uint32_t KivVideoTypeToPixelFormat(uint32_t video_type) {
    return KivGetVideoType(video_type).codec_format;
}

uint32_t KivPixelFormatToVideoType(uint32_t pixel_format) {
    const uint32_t video_type = KivPixelFormatToVideoTypeEx(pixel_format);
    return KivGetVideoType(video_type).codec_format != kNone ? video_type : ZelVideoTypeNone;
}

uint32_t KivPixelFormatToVideoTypeEx(uint32_t pixel_format) {
    const KivVideoType* type = std::ranges::find(kTypes, pixel_format, &KivVideoType::pixel_format);
    return type != std::end(kTypes) ? type->video_type : ZelVideoTypeNone;
}

int32_t KivSelectBestCapability(int32_t count, const KivCameraCapability* capabilities, uint32_t width,
                                uint32_t height, uint32_t min_frame_rate) {
    int32_t best = -1;
    uint64_t best_distance = 0;
    for (int32_t i = 0; i < count; ++i) {
        const KivCameraCapability& candidate = capabilities[i];
        if (candidate.video_type == ZelVideoTypeNone || candidate.video_type >= ZelRGBPlanar) continue;
        if (candidate.width < width || candidate.height < height) continue;
        if (candidate.max_frame_rate + 0.001f < static_cast<float>(min_frame_rate)) continue;

        const uint64_t distance = uint64_t{candidate.width - width} + (candidate.height - height);
        if (best >= 0) {
            const KivCameraCapability& chosen = capabilities[best];
            const bool same_width = candidate.width == chosen.width;
            const int32_t aspect_gain = AspectClass(candidate) - AspectClass(chosen);
            const bool better = distance < best_distance    ? !(same_width && aspect_gain < 0)
                                : distance == best_distance ? IsBetterMatch(candidate, chosen)
                                                            : same_width && aspect_gain > 0;
            if (!better) continue;
        }
        best = i;
        best_distance = distance;
    }
    return best;
}

}  // namespace torva
