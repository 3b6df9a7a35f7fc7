#include "CChangeMeter.h"

#include <algorithm>
#include <cstdlib>

namespace {

constexpr int32_t kNoise = 2;
constexpr int32_t kChanged = 16;
constexpr double kSmoothing = 0.5;
constexpr double kLeastNovelty = 0.1;

}  // namespace

PictureChange CChangeMeter::Measure(const PictureView& picture) {
    std::array<bool, kParts> touched{}, changed{};
    auto point = m_points.begin();
    for (int32_t row = 0; row < kRows; ++row) {
        const uint8_t* line = picture.planes[0] + int64_t{picture.height} * row / kRows * picture.strides[0];
        for (int32_t column = 0; column < kColumns; ++column, ++point) {
            const uint8_t value = line[picture.width * column / kColumns];
            const int32_t difference = std::abs(value - *point);
            const int32_t part = row / kPartSide * (kColumns / kPartSide) + column / kPartSide;
            touched[part] |= difference > kNoise;
            changed[part] |= difference > kChanged;
            *point = value;
        }
    }
    const auto get_share = [](const auto& parts) {
        return static_cast<double>(std::ranges::count(parts, true)) / kParts;
    };
    const double share = get_share(changed);
    const double novelty = share - m_usual;
    m_usual += novelty * kSmoothing;
    return {get_share(touched), share, novelty > kLeastNovelty ? novelty : 0};
}
