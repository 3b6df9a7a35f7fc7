#include "DenoiseMethod.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>

#include "CpuFeatures.h"

namespace {

constexpr int32_t kMeasured = 16;
constexpr int32_t kSquare = 8;
constexpr int64_t kMostWeight = 205;  // of the last result, in 256ths
constexpr double kLeastNoise = 1;

using Roughness = std::array<uint16_t, kMeasured>;  // of each column

// The sums of second differences, both ways, which neither brightness nor slopes change. In loops that
// compilers turn into vectors of 16 bits: sixteen differences of at most 2040 fit.
Roughness GetRoughness(const uint8_t* square, ptrdiff_t stride) {
    int16_t rows[kMeasured + 2][kMeasured];
    for (auto& row : rows) {
        for (int32_t x = 0; x < kMeasured; ++x) {
            row[x] = static_cast<int16_t>(square[x] - 2 * square[x + 1] + square[x + 2]);
        }
        square += stride;
    }
    Roughness sums{};
    for (int32_t y = 0; y < kMeasured; ++y) {
        for (int32_t x = 0; x < kMeasured; ++x) {
            const auto difference = static_cast<int16_t>(rows[y][x] - 2 * rows[y + 1][x] + rows[y + 2][x]);
            sums[x] += static_cast<uint16_t>(std::max<int16_t>(difference, static_cast<int16_t>(-difference)));
        }
    }
    return sums;
}

void Keep(const PicturePlane& plane, uint8_t* last) {
    for (int32_t y = 0; y < plane.height; ++y, last += plane.width) {
        std::memcpy(last, plane.bytes + y * plane.stride, plane.width);
    }
}

using Square = std::array<uint8_t, size_t{kSquare} * kSquare>;

Square ReadSquare(const uint8_t* from, ptrdiff_t stride) {
    Square square;
    for (int32_t y = 0; y < kSquare; ++y) std::memcpy(&square[y * kSquare], from + y * stride, kSquare);
    return square;
}

void WriteSquare(const Square& square, uint8_t* to, ptrdiff_t stride) {
    for (int32_t y = 0; y < kSquare; ++y) std::memcpy(to + y * stride, &square[y * kSquare], kSquare);
}

// The weight of the last result is the noise's share in the difference between both: that leaves the least
// error, whether something moved or not. Again in 16 bits, which hold every sum.
Square DrawTowards(const Square& last, const Square& square, float variance) {
    int32_t energy = 1;
    for (size_t i = 0; i < square.size(); ++i) {
        const auto difference = static_cast<int16_t>(square[i] - last[i]);
        energy += difference * difference;
    }
    const auto share = static_cast<int64_t>(256 * kSquare * kSquare * variance / static_cast<float>(energy));
    const auto weight = static_cast<uint16_t>(std::min(share, kMostWeight));
    const auto rest = static_cast<uint16_t>(256 - weight);
    Square drawn;
    for (size_t i = 0; i < square.size(); ++i) {
        drawn[i] = static_cast<uint8_t>(static_cast<uint16_t>(square[i] * rest + last[i] * weight + 128) >> 8);
    }
    return drawn;
}

void Filter(const PicturePlane& plane, uint8_t* last, float variance) {
    // The last squares overlap their neighbours where the sides are no multiples.
    for (int32_t y = 0; y < plane.height; y += kSquare) {
        const int32_t row = std::min(y, plane.height - kSquare);
        for (int32_t x = 0; x < plane.width; x += kSquare) {
            const int32_t column = std::min(x, plane.width - kSquare);
            uint8_t* const square = plane.bytes + row * plane.stride + column;
            uint8_t* const kept = last + ptrdiff_t{row} * plane.width + column;
            const Square drawn =
                DrawTowards(ReadSquare(kept, plane.width), ReadSquare(square, plane.stride), variance);
            WriteSquare(drawn, square, plane.stride);
            WriteSquare(drawn, kept, plane.width);
        }
    }
}

// The same, with all that it calls, in vectors of twice the size.
[[gnu::target("avx2"), gnu::flatten]] void FilterAvx2(const PicturePlane& plane, uint8_t* last,
                                                      float variance) {
    Filter(plane, last, variance);
}

}  // namespace

int32_t DenoiseMethod::Init(const void* configuration) {
    if (configuration) m_mode = static_cast<const VPDenoiseConfiguration*>(configuration)->mode;
    return VP_RET_SUCCESS;
}

double DenoiseMethod::MeasureNoise(const PicturePlane& plane) {
    size_t squares = 0;
    m_roughness.clear();
    for (int32_t y = 0; y + kMeasured + 2 <= plane.height; y += 2 * kMeasured) {
        for (int32_t x = 0; x + kMeasured + 2 <= plane.width; x += 2 * kMeasured) {
            const Roughness columns = GetRoughness(plane.bytes + y * plane.stride + x, plane.stride);
            const uint32_t sum = std::accumulate(columns.begin(), columns.end(), 0u);
            ++squares;
            // Black bars and blown-out windows show no noise, whatever the rest has.
            if (sum == 0) continue;
            // Noise leaves no column flat: this is drawn.
            const bool drawn = std::ranges::find(columns, 0) != columns.end();
            m_roughness.push_back(drawn ? 0 : sum);
        }
    }
    if (m_roughness.size() * 4 <= squares) return 0;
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
        if (has_last && noise >= kLeastNoise) {
            const auto filter = KivCPUFeatureDetect() & kCpuAVX2 ? FilterAvx2 : Filter;
            filter(planes[i], m_last[i].data(), static_cast<float>(noise * noise));
        } else {
            Keep(planes[i], m_last[i].data());
        }
    }
    m_width = source->width;
    m_height = source->height;
    return VP_RET_SUCCESS;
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
