#include "ToneCurve.h"

#include <algorithm>
#include <cmath>

namespace torva {
namespace {

constexpr double kTiny = 0.000001;
constexpr float kBias = 1.6f;

}  // namespace

ToneCurve MakeToneCurve(float strength) {
    ToneCurve curve;
    for (size_t i = 0; i < curve.size(); ++i) {
        const float lifted = std::log(static_cast<float>(i) / 255 * (strength - 1) + 1);
        curve[i] = static_cast<uint8_t>(double{lifted} * 255 / double{std::log(strength)});
    }
    return curve;
}

PictureLight MeasureLight(const KivPictureView& picture) {
    const uint32_t width = picture.width, height = picture.height;
    const uint64_t pixels = uint64_t{width} * height;
    if (pixels < 4) return {};
    const uint32_t step = KivGetVideoType(picture.video_type).planes[0].bytes;
    const uint8_t* const first = picture.planes[0] + (picture.video_type == zel::ZelUYVY ? 1 : 0);
    const uint32_t quarter = std::max(width, height) / 4;
    const auto is_central = [&](uint32_t position) { return position > quarter && position < 3 * quarter; };

    std::array<uint32_t, 256> counts{};
    uint64_t sum = 0;
    for (uint32_t y = 0; y < height; y += 2) {
        const uint8_t* const row = first + ptrdiff_t{y} * static_cast<int32_t>(picture.strides[0]);
        for (uint32_t x = 0; x < width; x += 2) {
            const uint8_t value = row[size_t{x} * step];
            ++counts[value];
            sum += value * (is_central(width > height ? x : y) ? 3u : 1u);
        }
    }

    double logarithms = 0;
    PictureLight light{.mean = static_cast<uint32_t>(sum / (pixels / 4) / 2)};
    for (size_t i = 0; i < counts.size(); ++i) {
        if (counts[i] == 0) continue;
        const auto value = static_cast<float>(i > 0 ? i / 255.0 : kTiny);
        logarithms += static_cast<float>(counts[i]) * std::log(value);
        light.highest = static_cast<double>(i) / 255;
    }
    const double typical = std::exp(4 * logarithms / static_cast<double>(pixels));
    light.adapted = typical / std::pow(kBias + 1 - 0.85, 5);
    return light;
}

ToneCurve MakeToneCurve(const PictureLight& light, float effect) {
    std::array<float, 256> values;
    const auto range = static_cast<float>(std::log10(light.highest / light.adapted + 1) + kTiny);
    const float slope = std::log(kBias) / std::log(0.5f);
    for (size_t i = 0; i < values.size(); ++i) {
        const double value = static_cast<double>(i) / 255;
        const auto seen = static_cast<float>(value / light.adapted);
        const double lifted =
            std::log(seen + 1.0) / std::log(8 * std::pow(seen / light.highest, slope) + 2) / range;
        const double gain = light.highest > 0 ? std::pow(lifted / (value + kTiny), effect) : 1;
        values[i] = static_cast<float>((gain * static_cast<double>(i) + kTiny) / 255);
    }
    const float most = std::max(1.0f, *std::ranges::max_element(values));
    ToneCurve curve;
    std::ranges::transform(values, curve.begin(),
                           [&](float value) { return static_cast<uint8_t>(value * 255.0 / most); });
    return curve;
}

}  // namespace torva
