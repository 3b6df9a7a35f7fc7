#include "KivVideoTypes.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "IKivVP.h"

namespace torva {

namespace {

using namespace zel;

constexpr uint32_t kPixelFormatGray8 = 50;

struct TypeRow {
    uint32_t video_type;
    uint32_t asked_format;  // what codecs are asked for
    uint32_t own_format;    // what pictures of this type are labelled
    int32_t preference;     // among a camera's capabilities
};

constexpr std::array<TypeRow, 22> kTypes{{
    {ZelVideoTypeNone, kKivNoPixelFormat, kKivNoPixelFormat, -1},
    {ZelI420, kVpI420, kVpI420, 4},
    {ZelYV12, kVpYV12, kVpYV12, 4},
    {ZelNV12, kVpNV12, kVpNV12, 3},
    {ZelNV21, kKivNoPixelFormat, kKivNoPixelFormat, 3},
    {ZelYUY2, kVpYUY2, kVpYUY2, 2},
    {ZelUYVY, kVpUYVY, kVpUYVY, 2},
    {ZelRGB24, kVpRGB24, kVpRGB24, 1},
    {ZelBGR24, kVpBGR24, kVpBGR24, 1},
    {ZelRGB24Flip, kVpBottomUp | kVpRGB24, kVpBottomUp | kVpRGB24, 1},
    {ZelBGR24Flip, kVpBottomUp | kVpBGR24, kVpBottomUp | kVpBGR24, 1},
    {ZelRGBA32, kVpRGBA32, kVpRGBA32, 1},
    {ZelBGRA32, kVpBGRA32, kVpBGRA32, 1},
    {ZelARGB32, kVpRGBA32, kVpARGB32, 1},
    {ZelABGR32, kVpBGRA32, kVpABGR32, 1},
    {ZelRGBA32Flip, kVpBottomUp | kVpRGBA32, kVpBottomUp | kVpRGBA32, 1},
    {ZelBGRA32Flip, kVpBottomUp | kVpBGRA32, kVpBottomUp | kVpBGRA32, 1},
    {ZelARGB32Flip, kVpBottomUp | kVpRGBA32, kVpBottomUp | kVpARGB32, 1},
    {ZelABGR32Flip, kVpBottomUp | kVpBGRA32, kVpBottomUp | kVpABGR32, 1},
    {ZelMJPG, kKivNoPixelFormat, kKivNoPixelFormat, 0},
    {ZelRGBPlanar, kVpRGBPlanar, kVpRGBPlanar, 0},
    {ZelGray8, kKivNoPixelFormat, kKivNoPixelFormat, 0},
}};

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
    if (kTypes[candidate.video_type].preference > kTypes[best.video_type].preference) return true;
    if (candidate_rate != best_rate) return candidate_rate < best_rate;
    return candidate.max_frame_rate > best.max_frame_rate;
}

}  // namespace

uint32_t KivVideoTypeToPixelFormat(uint32_t video_type) {
    return video_type < kTypes.size() ? kTypes[video_type].asked_format : kKivNoPixelFormat;
}

uint32_t KivPixelFormatToVideoType(uint32_t pixel_format) {
    if (pixel_format == kKivNoPixelFormat) return ZelVideoTypeNone;
    const auto row = std::ranges::find(kTypes, pixel_format, &TypeRow::own_format);
    return row != kTypes.end() ? row->video_type : ZelVideoTypeNone;
}

uint32_t KivPixelFormatToVideoTypeEx(uint32_t pixel_format) {
    switch (pixel_format) {
        case kVpNV21:
            return ZelNV21;
        case kVpSemiPlanar:
            return kKivSeparateChroma;
        case kPixelFormatGray8:
            return ZelGray8;
        default:
            return KivPixelFormatToVideoType(pixel_format);
    }
}

uint32_t KivVideoTypeToOwnFormat(uint32_t video_type) {
    switch (video_type) {
        case ZelNV21:
            return kVpNV21;
        case kKivSeparateChroma:
            return kVpSemiPlanar;
        default:
            return video_type < kTypes.size() ? kTypes[video_type].own_format : kKivNoPixelFormat;
    }
}

int32_t KivSelectBestCapability(int32_t count, const KivCameraCapability* capabilities, uint32_t width,
                                uint32_t height, uint32_t min_frame_rate) {
    int32_t best = -1;
    uint64_t best_distance = 0;
    for (int32_t i = 0; i < count; ++i) {
        const KivCameraCapability& candidate = capabilities[i];
        if (candidate.video_type == ZelVideoTypeNone || candidate.video_type >= ZelRGBPlanar) continue;
        if (candidate.width < width || candidate.height < height) continue;
        if (candidate.max_frame_rate < static_cast<float>(min_frame_rate)) continue;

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
