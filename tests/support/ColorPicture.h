#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <optional>
#include <vector>

#include "IKivVideoSample.h"
#include "MakeAllocator.h"
#include "VideoRawDataPack.h"

// Any picture, pixel by pixel, in colours of full range.

struct Color {
    int red, green, blue;

    bool IsNear(const Color& other) const {
        return std::max({std::abs(red - other.red), std::abs(green - other.green),
                         std::abs(blue - other.blue)}) <= 6;
    }
};

class PictureAccess {
public:
    PictureAccess(uint32_t type, uint32_t width, uint32_t height) : type(type), width(width), height(height) {}
    explicit PictureAccess(torva::IKivVideoSample* sample) {
        torva::KivVideoFormat format;
        sample->GetVideoFormat(&format);
        *this = {format.video_type, format.width, format.height};
        sample->GetDataPointer(&planes[0]);
        sample->GetPitch(&strides[0]);
        uint32_t count = 0;
        sample->GetPlaneCount(&count);
        for (uint32_t i = 0; i < count; ++i) {
            sample->GetPlanePointer(&planes[i], i);
            sample->GetPlaneStride(&strides[i], i);
        }
    }

    Color Get(uint32_t x, uint32_t y) const {
        if (IsRgb()) return {*At(0, x, y), *At(1, x, y), *At(2, x, y)};
        const double luma = 1.164 * (*At(0, x, y) - 16);
        const double u = HasChroma(x, y) ? *At(1, x, y) - 128 : 0;
        const double v = HasChroma(x, y) ? *At(2, x, y) - 128 : 0;
        const auto clamp = [](double value) { return static_cast<int>(std::clamp(value, 0.0, 255.0)); };
        return {clamp(luma + 1.596 * v), clamp(luma - 0.392 * u - 0.813 * v), clamp(luma + 2.017 * u)};
    }

    void Set(uint32_t x, uint32_t y, const Color& color) {
        const auto [red, green, blue] = color;
        if (IsRgb()) {
            *At(0, x, y) = red, *At(1, x, y) = green, *At(2, x, y) = blue;
            return;
        }
        *At(0, x, y) = std::lround(16 + 0.257 * red + 0.504 * green + 0.098 * blue);
        if (!HasChroma(x, y)) return;
        *At(1, x, y) = std::lround(128 - 0.148 * red - 0.291 * green + 0.439 * blue);
        *At(2, x, y) = std::lround(128 + 0.439 * red - 0.368 * green - 0.071 * blue);
    }

    uint32_t type = 0, width = 0, height = 0;
    uint8_t* planes[3]{};
    uint32_t strides[3]{};

private:
    // Where a component lies: columns and rows that share a sample, bytes to the next sample, first byte.
    struct Component {
        uint32_t plane, columns, rows, step, first;
    };
    using Layout = std::array<Component, 3>;  // red, green, blue or Y, U, V

    bool IsRgb() const { return type == 20 || (type >= 7 && type <= 18); }
    bool HasChroma(uint32_t x, uint32_t y) const {
        const Component& u = GetLayout()[1];
        return x / u.columns < width / u.columns && y / u.rows < height / u.rows;
    }

    const Layout& GetLayout() const {
        static constexpr Component kLuma{0, 1, 1, 1, 0};
        static constexpr auto packed = [](uint32_t size, uint32_t red, uint32_t green, uint32_t blue) {
            return Layout{{{0, 1, 1, size, red}, {0, 1, 1, size, green}, {0, 1, 1, size, blue}}};
        };
        static constexpr Layout kLayouts[] = {{},
                                              {{kLuma, {1, 2, 2, 1, 0}, {2, 2, 2, 1, 0}}},
                                              {{kLuma, {2, 2, 2, 1, 0}, {1, 2, 2, 1, 0}}},
                                              {{kLuma, {1, 2, 2, 2, 0}, {1, 2, 2, 2, 1}}},
                                              {{kLuma, {1, 2, 2, 2, 1}, {1, 2, 2, 2, 0}}},
                                              {{{0, 1, 1, 2, 0}, {0, 2, 1, 4, 1}, {0, 2, 1, 4, 3}}},
                                              {{{0, 1, 1, 2, 1}, {0, 2, 1, 4, 0}, {0, 2, 1, 4, 2}}},
                                              packed(3, 0, 1, 2),
                                              packed(3, 2, 1, 0),
                                              packed(3, 0, 1, 2),
                                              packed(3, 2, 1, 0),
                                              packed(4, 0, 1, 2),
                                              packed(4, 2, 1, 0),
                                              packed(4, 1, 2, 3),
                                              packed(4, 3, 2, 1),
                                              packed(4, 0, 1, 2),
                                              packed(4, 2, 1, 0),
                                              packed(4, 1, 2, 3),
                                              packed(4, 3, 2, 1),
                                              {},
                                              {{{0, 1, 1, 1, 0}, {1, 1, 1, 1, 0}, {2, 1, 1, 1, 0}}},
                                              {{kLuma, {1, 2, 2, 2, 0}, {2, 2, 2, 2, 0}}}};
        return kLayouts[type == 28 ? 21 : type];
    }

    uint8_t* At(int component, uint32_t x, uint32_t y) const {
        if (type == 9 || type == 10 || (type >= 15 && type <= 18)) y = height - 1 - y;
        const Component& c = GetLayout()[component];
        return planes[c.plane] + size_t{y / c.rows} * strides[c.plane] + x / c.columns * c.step + c.first;
    }
};

// Planes in blocks of exactly the size that their pixels need, so that the address sanitizer sees every byte
// read or written beyond.
class OwnedPicture : public PictureAccess {
public:
    OwnedPicture(uint32_t type, uint32_t width, uint32_t height, uint32_t padding = 0)
        : PictureAccess(type, width, height) {
        m_bytes.reserve(3);
        const auto add = [&](uint32_t row_bytes, uint32_t rows) {
            const size_t i = m_bytes.size();
            strides[i] = row_bytes + (padding ? padding + i : 0);  // no two planes are padded alike
            m_bytes.emplace_back(rows ? size_t{strides[i]} * (rows - 1) + row_bytes : 0, kUntouched);
            planes[i] = m_bytes[i].data();
        };
        if (type == 20) {
            for (int i = 0; i < 3; ++i) add(width, height);
        } else if (type <= 2) {
            add(width, height);
            add(width / 2, height / 2);
            add(width / 2, height / 2);
        } else if (type <= 4 || type == 28) {
            add(width, height);
            add(width / 2 * 2, height / 2);
            if (type == 28) planes[2] = planes[1] + 1, strides[2] = strides[1];
        } else {
            add(width * (type <= 6 ? 2 : type <= 10 ? 3 : 4), height);
        }
    }

    bool IsUntouched() const {
        return std::ranges::all_of(m_bytes, [](const auto& plane) {
            return std::ranges::count(plane, kUntouched) == std::ssize(plane);
        });
    }

    torva::VideoRawDataPack Pack(uint32_t rotation = 0) const {
        torva::VideoRawDataPack pack{.format = {.video_type = type, .width = width, .height = height},
                                     .rotation = rotation,
                                     .data_length = 1};
        std::copy_n(planes, 3, pack.planes);
        std::copy_n(strides, 3, pack.strides);
        return pack;
    }

private:
    static constexpr uint8_t kUntouched = 0xA5;
    std::vector<std::vector<uint8_t>> m_bytes;
};

// Each block of four pixels has a colour of its own, far from that of its neighbours.
inline Color TestColor(uint32_t x, uint32_t y) {
    const auto mix = [&](uint32_t a, uint32_t b) {
        return static_cast<int>(60 + (x / 2 * a + y / 2 * b) % 140);
    };
    return {mix(30, 70), mix(50, 20), mix(20, 50)};
}

inline void FillWithTestColors(PictureAccess& picture) {
    for (uint32_t y = 0; y < picture.height; ++y) {
        for (uint32_t x = 0; x < picture.width; ++x) picture.Set(x, y, TestColor(x, y));
    }
}

constexpr Color kBlack{0, 0, 0};

// Tells the first pixel that isn't as expected; without a value anything is.
template <class Expected>
testing::AssertionResult Shows(const PictureAccess& picture, Expected expected) {
    for (uint32_t y = 0; y < picture.height; ++y) {
        for (uint32_t x = 0; x < picture.width; ++x) {
            const Color is = picture.Get(x, y);
            const std::optional<Color> wanted = expected(x, y);
            if (!wanted || is.IsNear(*wanted)) continue;
            return testing::AssertionFailure()
                   << "pixel " << x << "," << y << " is " << is.red << "," << is.green << "," << is.blue
                   << ", not " << wanted->red << "," << wanted->green << "," << wanted->blue;
        }
    }
    return testing::AssertionSuccess();
}

// Samples that an earlier picture left dirty.
class SampleSource {
public:
    KivPtr<torva::IKivVideoSample> Get(uint32_t type, uint32_t width, uint32_t height) {
        const torva::KivVideoFormat format{.video_type = type, .width = width, .height = height};
        KivPtr<torva::IKivVideoSample> sample;
        EXPECT_EQ(m_pool->GetSample(&format, sample.Out(), true), ZEL_S_OK);
        Dirty(sample);
        return sample;
    }
    KivPtr<torva::IKivVideoSample> Get(uint32_t size) {
        KivPtr<torva::IKivVideoSample> sample;
        EXPECT_EQ(m_pool->GetSampleBySize(size, sample.Out()), ZEL_S_OK);
        Dirty(sample);
        return sample;
    }

    static std::vector<uint8_t> Bytes(const KivPtr<torva::IKivVideoSample>& sample) {
        uint8_t* data = nullptr;
        uint32_t length = 0;
        sample->GetDataPointer(&data);
        sample->GetDataLength(&length);
        return {data, data + length};
    }
    static bool IsUntouched(const KivPtr<torva::IKivVideoSample>& sample) {
        const std::vector<uint8_t> bytes = Bytes(sample);
        return std::ranges::count(bytes, kDirt) == std::ssize(bytes);
    }

private:
    static constexpr uint8_t kDirt = 0x77;

    static void Dirty(const KivPtr<torva::IKivVideoSample>& sample) {
        uint8_t* data = nullptr;
        uint32_t length = 0;
        sample->GetDataPointer(&data);
        sample->GetDataLength(&length);
        std::fill_n(data, length, kDirt);
    }

    KivPtr<torva::IKivVideoSampleAllocator> m_pool = kivtest::MakeAllocator();
};
