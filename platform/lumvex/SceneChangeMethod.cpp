#include "SceneChangeMethod.h"

#include <algorithm>
#include <cmath>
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

Light Measure(const PicturePlane& luma) {
    Light light;
    for (int32_t i = 0; i < kColumns * kRows; ++i) {
        const int32_t row = i / kColumns, column = i % kColumns;
        const int32_t top = luma.height * row / kRows, left = luma.width * column / kColumns;
        const int32_t bottom = std::max(luma.height * (row + 1) / kRows, top + 1);
        const int32_t right = std::max(luma.width * (column + 1) / kColumns, left + 1);
        uint32_t sum = 0;
        for (int32_t y = top; y < bottom; ++y) {
            const uint8_t* line = luma.bytes + y * luma.stride;
            for (int32_t x = left; x < right; ++x) sum += line[x];
        }
        const auto count = static_cast<float>((bottom - top) * (right - left));
        light.parts[i] = static_cast<float>(sum) / count - kBlackLevel;
        light.mean += light.parts[i] / (kColumns * kRows);
    }
    return light;
}

}  // namespace

int32_t SceneChangeMethod::Process(const VPPictureInfo* source, VPPictureInfo* destination) {
    I420Planes now, before;
    if (const int32_t result = GetI420Planes(source, &now); result != VP_RET_SUCCESS) return result;
    if (const int32_t result = GetI420Planes(destination, &before); result != VP_RET_SUCCESS) return result;

    Light dark = Measure(now[0]), bright = Measure(before[0]);
    if (dark.mean > bright.mean) std::swap(dark, bright);
    const float lighter = std::max(bright.mean, 1.0f) / std::max(dark.mean, 1.0f);
    int32_t changed = 0;
    for (size_t i = 0; i < dark.parts.size(); ++i) {
        changed += std::abs(dark.parts[i] * lighter - bright.parts[i]) > kLeastChange;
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
