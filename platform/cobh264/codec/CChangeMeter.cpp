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
    std::array<bool, kParts> changed{};
    int32_t largest = 0;
    auto point = m_points.begin();
    for (int32_t row = 0; row < kRows; ++row) {
        const uint8_t* line = picture.planes[0] + int64_t{picture.height} * row / kRows * picture.strides[0];
        for (int32_t column = 0; column < kColumns; ++column, ++point) {
            const uint8_t value = line[picture.width * column / kColumns];
            const int32_t difference = std::abs(value - *point);
            if (difference > kChanged)
                changed[row / kPartSide * (kColumns / kPartSide) + column / kPartSide] = true;
            largest = std::max(largest, difference);
            *point = value;
        }
    }
    const double share = static_cast<double>(std::ranges::count(changed, true)) / kParts;
    const double novelty = share - m_usual;
    m_usual += novelty * kSmoothing;
    return {share, novelty > kLeastNovelty ? novelty : 0, largest <= kNoise, false};
}
