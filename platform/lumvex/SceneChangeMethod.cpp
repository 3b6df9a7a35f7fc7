#include "SceneChangeMethod.h"

#include <emmintrin.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "I420Planes.h"

namespace {

constexpr int32_t kColumns = 32, kRows = 18;
constexpr float kBlackLevel = 16;
constexpr float kLeastChange = 6;

// How light the parts of a picture are.
struct Light {
    std::array<float, size_t{kColumns} * kRows> parts;
    float mean = 0;
};

uint32_t SumBytes(const uint8_t* bytes, int32_t count) {
    uint32_t sum = 0;
    const __m128i zero = _mm_setzero_si128();
    for (; count >= 8; count -= 8, bytes += 8) {
        const __m128i eight = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(bytes));
        sum += static_cast<uint32_t>(_mm_cvtsi128_si32(_mm_sad_epu8(eight, zero)));
    }
    return std::accumulate(bytes, bytes + count, sum);
}

Light Measure(const PicturePlane& luma) {
    Light light;
    for (int32_t i = 0; i < kColumns * kRows; ++i) {
        const int32_t row = i / kColumns, column = i % kColumns;
        const int32_t top = luma.height * row / kRows, left = luma.width * column / kColumns;
        const int32_t bottom = std::max(luma.height * (row + 1) / kRows, top + 1);
        const int32_t right = std::max(luma.width * (column + 1) / kColumns, left + 1);
        uint32_t sum = 0;
        for (int32_t y = top; y < bottom; ++y) {
            sum += SumBytes(luma.bytes + y * luma.stride + left, right - left);
        }
        const auto count = static_cast<float>((bottom - top) * (right - left));
        light.parts[i] = static_cast<float>(sum) / count - kBlackLevel;
        light.mean += light.parts[i] / (kColumns * kRows);
    }
    return light;
}

// Light doesn't reach all parts: a window may be as white as before.
float GetUsualRatio(const Light& dark, const Light& bright) {
    auto ratios = bright.parts;
    for (size_t i = 0; i < ratios.size(); ++i) {
        ratios[i] = std::max(ratios[i], 1.0f) / std::max(dark.parts[i], 1.0f);
    }
    const auto middle = ratios.begin() + ratios.size() / 2;
    std::ranges::nth_element(ratios, middle);
    return *middle;
}

}  // namespace

int32_t SceneChangeMethod::Process(const VPPictureInfo* source, VPPictureInfo* destination) {
    I420Planes now, before;
    if (const int32_t result = GetI420Planes(source, &now); result != VP_RET_SUCCESS) return result;
    if (const int32_t result = GetI420Planes(destination, &before); result != VP_RET_SUCCESS) return result;

    Light dark = Measure(now[0]), bright = Measure(before[0]);
    if (dark.mean > bright.mean) std::swap(dark, bright);
    const float lighter = GetUsualRatio(dark, bright);
    int32_t changed = 0;
    for (size_t i = 0; i < dark.parts.size(); ++i) {
        const float other_light = std::abs(dark.parts[i] * lighter - bright.parts[i]);
        const float same_light = std::abs(dark.parts[i] - bright.parts[i]);
        changed += std::min(other_light, same_light) > kLeastChange;
    }
    const int32_t share = changed * 100 / (kColumns * kRows);  // percent
    m_class = share >= 50 ? 3 : share >= 20 ? 2 : share >= 1 ? 1 : 0;
    return VP_RET_SUCCESS;
}

int32_t SceneChangeMethod::GetOption(uint32_t option, void* value) {
    if (option != VP_OPTION_SCENE_CHANGE_CLASS) return VP_RET_NOT_SUPPORTED;
    *static_cast<int32_t*>(value) = m_class;
    return VP_RET_SUCCESS;
}
