#include "BoostMethod.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr double kBlack = 16, kRange = 219;
constexpr double kWantedMean = 0.38;
constexpr double kMostGain = 8;     // darker pictures are mostly noise
constexpr double kPace = 1.0 / 16;  // of the way for each picture
constexpr double kMostColor = 3;
constexpr int32_t kColorBits = 6;  // after the point: the most fits into a byte

// From 0, black, to 1. Every second pixel of every second row tells enough.
double GetMean(const PicturePlane& luma, const VPPictureInfo& picture) {
    const bool has_mask = picture.mask && picture.mask_width > 0 && picture.mask_height > 0;
    uint64_t sum = 0, count = 0, person_sum = 0, person_count = 0;
    for (int32_t y = 0; y < luma.height; y += 2) {
        const uint8_t* line = luma.bytes + y * luma.stride;
        for (int32_t x = 0; x < luma.width; x += 2) sum += line[x];
        count += (luma.width + 1) / 2;
        if (!has_mask) continue;
        const uint8_t* mask =
            picture.mask + int64_t{y} * picture.mask_height / luma.height * picture.mask_width;
        for (int32_t x = 0; x < luma.width; x += 2) {
            const bool person = mask[int64_t{x} * picture.mask_width / luma.width] >= 128;
            person_sum += person ? line[x] : 0;
            person_count += person;
        }
    }
    // A few stray pixels are nobody.
    const bool somebody = person_count * 50 > count;
    const double mean = somebody ? double(person_sum) / double(person_count) : double(sum) / double(count);
    return std::clamp((mean - kBlack) / kRange, 0.01, 0.99);
}

uint8_t ToByte(double value) {
    return static_cast<uint8_t>(std::lround(std::clamp(value, 0.0, 255.0)));
}

// In loops that compilers turn into vectors of 16 bits.
void ScaleColors(const uint8_t* from, const uint8_t* scales, uint8_t* to, int32_t count) {
    for (int32_t x = 0; x < count; ++x) {
        const auto color = static_cast<int16_t>((from[x] - 128) * scales[2 * x] + (1 << kColorBits) / 2);
        const auto scaled = static_cast<int16_t>((color >> kColorBits) + 128);
        to[x] = static_cast<uint8_t>(std::clamp<int16_t>(scaled, 0, 255));
    }
}

}  // namespace

int32_t BoostMethod::Process(const VPPictureInfo* source, VPPictureInfo* destination) {
    I420Planes from, to;
    if (const int32_t result = GetI420Planes(source, &from); result != VP_RET_SUCCESS) return result;
    if (const int32_t result = GetI420Planes(destination, &to); result != VP_RET_SUCCESS) return result;
    if (source->width != destination->width || source->height != destination->height)
        return VP_RET_INVALID_PARAM;
    BuildTables(GetMean(from[0], *source));
    m_growths.resize(source->width);
    for (int32_t y = 0; y < from[1].height; ++y) {
        const PicturePlane luma{from[0].bytes + 2 * y * from[0].stride, 0, source->width, 1};
        MapBytes(luma, {m_growths.data(), 0, source->width, 1}, m_growth);
        for (size_t i = 1; i < from.size(); ++i) {
            ScaleColors(from[i].bytes + y * from[i].stride, m_growths.data(), to[i].bytes + y * to[i].stride,
                        from[i].width);
        }
    }
    MapBytes(from[0], to[0], m_luma);
    return VP_RET_SUCCESS;
}

// Dark parts grow by a factor that falls towards 1 in bright ones, so that black stays black.
void BoostMethod::BuildTables(double mean) {
    const double wanted = std::clamp(kWantedMean * (1 - mean) / (mean * (1 - kWantedMean)), 1.0, kMostGain);
    m_gain = m_gain ? *m_gain + (wanted - *m_gain) * kPace : wanted;
    for (int32_t i = 0; i < 256; ++i) {
        const double light = (i - kBlack) / kRange;
        const double growth = *m_gain / (1 + (*m_gain - 1) * std::clamp(light, 0.0, 1.0));
        const bool curved = light > 0 && light < 1;
        m_luma[i] = curved ? ToByte(kBlack + kRange * light * growth) : static_cast<uint8_t>(i);
        // Colours would fade if they didn't grow with the light. Those of bright parts have no need to.
        m_growth[i] = ToByte(std::min(growth, kMostColor) * (1 << kColorBits));
    }
}

int32_t BoostMethod::SetOption(uint32_t option, const void*) {
    if (option != VP_OPTION_BOOST_RESET) return VP_RET_NOT_SUPPORTED;
    m_gain.reset();
    return VP_RET_SUCCESS;
}
