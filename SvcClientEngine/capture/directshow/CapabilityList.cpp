#include "CapabilityList.h"

#include <algorithm>
#include <cstdlib>

#include "KivLog.h"

namespace torva {

namespace {

constexpr int64_t kUsualInterval = 333333;
constexpr SIZE kUsualSizes[] = {{160, 120}, {320, 240}, {640, 480}, {176, 144}, {352, 288},
                                {704, 576}, {160, 90},  {320, 180}, {640, 360}};

uint32_t GetListedType(const AM_MEDIA_TYPE& type, const KivPictureInfo& picture) {
    const bool known = picture.bitmap || !(type.subtype == MEDIASUBTYPE_RGB24);
    const uint32_t video_type =
        known ? KivGetVideoType(type.subtype, picture.bitmap ? picture.bitmap->biHeight : 0)
              : zel::ZelVideoTypeNone;
    if (video_type == zel::ZelVideoTypeNone)
        KivLog(2, "meet unknown type!  pmt->subtype=", KivGuidText(type.subtype));
    return video_type;
}

float GetRate(int64_t interval) {
    return 10000000.0f / static_cast<float>(interval);
}

// The camera's nearest size from `wanted` up, as it counts in steps from its smallest.
int64_t StepUp(int64_t wanted, int64_t smallest, int64_t step) {
    if (wanted <= smallest) return smallest;
    step = std::abs(step);
    return smallest + (wanted - smallest + step - 1) / step * step;
}

std::vector<SIZE> ListSizes(const VIDEO_STREAM_CONFIG_CAPS& caps) {
    const SIZE smallest = caps.MinOutputSize, largest = caps.MaxOutputSize;
    std::vector<SIZE> sizes{smallest, largest};
    const bool is_range = smallest.cx <= largest.cx && smallest.cy <= largest.cy &&
                          caps.OutputGranularityX != 0 && caps.OutputGranularityY != 0;
    if (!is_range) return sizes;
    for (const SIZE& usual : kUsualSizes) {
        if (usual.cx > largest.cx || usual.cy > largest.cy) continue;
        const int64_t width = StepUp(usual.cx, smallest.cx, caps.OutputGranularityX);
        const int64_t height = StepUp(usual.cy, smallest.cy, caps.OutputGranularityY);
        if (width <= largest.cx && height <= largest.cy)
            sizes.push_back({static_cast<LONG>(width), static_cast<LONG>(height)});
    }
    return sizes;
}

void Add(const KivCameraCapability& added, KivCameraCapabilities* capabilities) {
    const auto is_same = [&](const KivCameraCapability& one) {
        return one.video_type == added.video_type && one.width == added.width && one.height == added.height &&
               one.min_frame_rate == added.min_frame_rate && one.max_frame_rate == added.max_frame_rate;
    };
    if (std::ranges::none_of(*capabilities, is_same)) capabilities->push_back(added);
}

uint32_t Magnitude(LONG size) {
    return static_cast<uint32_t>(std::abs(int64_t{size}));
}

}  // namespace

void AddCapabilitiesFromMediaType(const AM_MEDIA_TYPE* type, const VIDEO_STREAM_CONFIG_CAPS* caps,
                                  KivCameraCapabilities* capabilities) {
    if (!type || !(type->majortype == MEDIATYPE_Video)) return;
    const KivPictureInfo picture(*type);
    const int64_t own_interval = picture.interval && *picture.interval > 0 ? *picture.interval : kUsualInterval;
    const uint32_t video_type = GetListedType(*type, picture);
    if (!caps) {
        if (!picture.bitmap) return;
        const float rate = GetRate(own_interval);
        Add({video_type, Magnitude(picture.bitmap->biWidth), Magnitude(picture.bitmap->biHeight), rate, rate},
            capabilities);
        return;
    }
    const float max_rate = GetRate(caps->MinFrameInterval >= 1 ? caps->MinFrameInterval : own_interval);
    const float min_rate = caps->MaxFrameInterval > 0 ? GetRate(caps->MaxFrameInterval) : max_rate;
    for (const SIZE& size : ListSizes(*caps))
        Add({video_type, Magnitude(size.cx), Magnitude(size.cy), min_rate, max_rate}, capabilities);
}

}  // namespace torva
