#include "DenoiseMethod.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace {

constexpr int32_t kMeasured = 16;
constexpr int32_t kSquare = 8;
constexpr int32_t kMostWeight = 205;  // of the last result, in 256ths
constexpr double kLeastNoise = 1;

// The sum of second differences, both ways, which neither brightness nor slopes change. In loops that compilers
// turn into vectors of 16 bits: sixteen differences of at most 2040 fit.
uint32_t GetRoughness(const uint8_t* square, ptrdiff_t stride) {
    int16_t rows[kMeasured + 2][kMeasured];
    for (auto& row : rows) {
        for (int32_t x = 0; x < kMeasured; ++x) {
            row[x] = static_cast<int16_t>(square[x] - 2 * square[x + 1] + square[x + 2]);
        }
        square += stride;
    }
    uint16_t sums[kMeasured]{};
    for (int32_t y = 0; y < kMeasured; ++y) {
        for (int32_t x = 0; x < kMeasured; ++x) {
            const auto difference = static_cast<int16_t>(rows[y][x] - 2 * rows[y + 1][x] + rows[y + 2][x]);
            sums[x] += static_cast<uint16_t>(std::max<int16_t>(difference, static_cast<int16_t>(-difference)));
        }
    }
    return std::accumulate(std::begin(sums), std::end(sums), 0u);
}

// The weight of the last result is the noise's share in the difference between both: that leaves the least
// error, whether something moved or not. The result is kept in both places.
void DrawTowards(uint8_t* square, ptrdiff_t stride, uint8_t* last, ptrdiff_t last_stride, float variance) {
    int32_t energy = 1;
    for (int32_t y = 0; y < kSquare; ++y) {
        for (int32_t x = 0; x < kSquare; ++x) {
            const int32_t difference = square[y * stride + x] - last[y * last_stride + x];
            energy += difference * difference;
        }
    }
    const float share = 256 * kSquare * kSquare * variance / static_cast<float>(energy);
    const auto weight = static_cast<int32_t>(std::min<float>(share, kMostWeight));
    for (int32_t y = 0; y < kSquare; ++y) {
        for (int32_t x = 0; x < kSquare; ++x) {
            uint8_t& pixel = square[y * stride + x];
            uint8_t& old = last[y * last_stride + x];
            pixel = old = static_cast<uint8_t>((pixel * (256 - weight) + old * weight + 128) >> 8);
        }
    }
}

}  // namespace

int32_t DenoiseMethod::Init(const void* configuration) {
    if (configuration) m_mode = static_cast<const VPDenoiseConfiguration*>(configuration)->mode;
    return VP_RET_SUCCESS;
}

double DenoiseMethod::MeasureNoise(const PicturePlane& plane) {
    m_roughness.clear();
    for (int32_t y = 0; y + kMeasured + 2 <= plane.height; y += 2 * kMeasured) {
        for (int32_t x = 0; x + kMeasured + 2 <= plane.width; x += 2 * kMeasured) {
            m_roughness.push_back(GetRoughness(plane.bytes + y * plane.stride + x, plane.stride));
        }
    }
    if (m_roughness.empty()) return 0;
    // The picture's own detail adds to the noise in most squares, but hardly in the smoothest.
    const auto quarter = m_roughness.begin() + m_roughness.size() / 4;
    std::ranges::nth_element(m_roughness, quarter);
    // Noise of deviation 1 gives differences of 6, whose mean size is 4.787.
    return *quarter / (kMeasured * kMeasured * 4.787);
}

int32_t DenoiseMethod::Process(const VPPictureInfo* source, VPPictureInfo*) {
    if (!source || source->width < 2 * kSquare || source->height < 2 * kSquare) return VP_RET_INVALID_PARAM;
    I420Planes planes;
    if (const int32_t result = GetI420Planes(source, &planes); result != VP_RET_SUCCESS) return result;

    m_noise = MeasureNoise(planes[0]);
    if (m_mode != VP_DENOISE_ON_MODE) return VP_RET_SUCCESS;
    const bool has_last = source->width == m_width && source->height == m_height;
    for (size_t i = 0; i < planes.size(); ++i) {
        const double noise = i == 0 ? m_noise : MeasureNoise(planes[i]);
        m_last[i].resize(size_t(planes[i].width) * planes[i].height);
        Filter(planes[i], m_last[i].data(), has_last && noise >= kLeastNoise ? noise * noise : 0);
    }
    m_width = source->width;
    m_height = source->height;
    return VP_RET_SUCCESS;
}

void DenoiseMethod::Filter(const PicturePlane& plane, uint8_t* last, double variance) {
    // The last squares overlap their neighbours where the sides are no multiples.
    for (int32_t y = 0; y < plane.height; y += kSquare) {
        const int32_t row = std::min(y, plane.height - kSquare);
        for (int32_t x = 0; x < plane.width; x += kSquare) {
            const int32_t column = std::min(x, plane.width - kSquare);
            DrawTowards(plane.bytes + row * plane.stride + column, plane.stride,
                        last + ptrdiff_t{row} * plane.width + column, plane.width,
                        static_cast<float>(variance));
        }
    }
}

int32_t DenoiseMethod::SetOption(uint32_t option, const void* value) {
    if (option == VP_OPTION_DENOISE_RESET) {
        Forget();
        return VP_RET_SUCCESS;
    }
    if (option != VP_OPTION_DENOISE_MODE) return VP_RET_NOT_SUPPORTED;
    if (!value) return VP_RET_INVALID_PARAM;
    m_mode = *static_cast<const int32_t*>(value);
    Forget();
    return VP_RET_SUCCESS;
}

int32_t DenoiseMethod::GetOption(uint32_t option, void* value) {
    if (option != VP_OPTION_DENOISE_NOISE_LEVEL) return VP_RET_NOT_SUPPORTED;
    *static_cast<int32_t*>(value) = static_cast<int32_t>(std::lround(m_noise));
    return VP_RET_SUCCESS;
}
