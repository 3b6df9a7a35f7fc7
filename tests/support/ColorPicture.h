/*
 * Lets tests write and read pictures by pixel, however the type lays out the bytes. PictureAccess
 * holds just type, size, plane pointers and strides and owns no memory: OwnedPicture points it at
 * blocks of its own, the constructor from a sample at the sample's. FillWithTestColors writes
 * through Set; Shows reads through Get and compares with IsNear, since YUV types don't give a
 * colour back exactly. OwnedPicture and SampleSource both start from a known byte, by which their
 * IsUntouched tells whether bytes have changed since.
 */
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "IKivVideoSample.h"
#include "MakeAllocator.h"
#include "VideoRawDataPack.h"

// Any picture, pixel by pixel, in colours of full range.

struct Color {
    int red, green, blue;

    bool IsNear(const Color& other) const;
};

class PictureAccess {
public:
    PictureAccess(uint32_t type, uint32_t width, uint32_t height) : type(type), width(width), height(height) {}
    // No reference to the sample is kept, so the caller must hold it for as long as the planes are
    // used.
    explicit PictureAccess(torva::IKivVideoSample* sample) {
        torva::KivVideoFormat format;
        sample->GetVideoFormat(&format);
        *this = {format.video_type, format.width, format.height};
        // This must follow the assignment, which sets all planes and strides back to zero. Plane 0
        // keeps these values if the plane count is 0; otherwise the loop overwrites them.
        sample->GetDataPointer(&planes[0]);
        sample->GetPitch(&strides[0]);
        uint32_t count = 0;
        sample->GetPlaneCount(&count);
        // There is room for three planes, so a sample may not report more.
        for (uint32_t i = 0; i < count; ++i) {
            sample->GetPlanePointer(&planes[i], i);
            sample->GetPlaneStride(&strides[i], i);
        }
    }

    Color Get(uint32_t x, uint32_t y) const {
        if (IsRgb()) return {*At(0, x, y), *At(1, x, y), *At(2, x, y)};
        // 128 is neutral chroma in FromYuv, so a pixel at an odd edge reads as grey.
        const bool has_chroma = HasChroma(x, y);
        return FromYuv(*At(0, x, y), has_chroma ? *At(1, x, y) : 128, has_chroma ? *At(2, x, y) : 128);
    }

    // In YUV types two or four pixels share a chroma sample, and the last one set decides it for
    // all of them. Components must lie in 0 to 255, as the casts keep only the low byte.
    void Set(uint32_t x, uint32_t y, const Color& color) {
        const auto [first, second, third] = IsRgb() ? color : ToYuv(color);
        *At(0, x, y) = static_cast<uint8_t>(first);
        if (!HasChroma(x, y)) return;
        *At(1, x, y) = static_cast<uint8_t>(second);
        *At(2, x, y) = static_cast<uint8_t>(third);
    }

    void Fill(const Color& color) {
        for (uint32_t x = 0; x < width; ++x) Set(x, 0, color);
        // Only row 0 goes through Set; its bytes are copied down, including those that belong to
        // no component, such as the fourth of a 32-bit pixel. Where an odd last row has no chroma,
        // GetRow gives an empty span and nothing is copied.
        for (uint32_t y = 1; y < height; ++y) {
            for (int i = 0; i < 3; ++i)
                std::ranges::copy(GetRow(i, 0).first(GetRow(i, y).size()), GetRow(i, y).data());
        }
    }

    // Whether a row, but for the first, looks like the one above.
    bool RepeatsRow(uint32_t y) const {
        // Compares bytes, not colours. The row must be at least 1, since y - 1 would wrap.
        return std::ranges::equal(GetRow(0, y), GetRow(0, y - 1)) &&
               std::ranges::equal(GetRow(1, y), GetRow(1, y - 1)) &&
               std::ranges::equal(GetRow(2, y), GetRow(2, y - 1));
    }

    uint32_t type = 0, width = 0, height = 0;
    uint8_t* planes[3]{};
    uint32_t strides[3]{};

private:
    bool IsRgb() const;
    bool HasChroma(uint32_t x, uint32_t y) const;
    static Color FromYuv(int luma, int u, int v);
    static Color ToYuv(const Color& color);
    // A component is red, green or blue, or Y, U or V.
    uint8_t* At(int component, uint32_t x, uint32_t y) const;
    // All bytes among which those of a component's row lie; none where there is no chroma.
    std::span<uint8_t> GetRow(int component, uint32_t y) const;
};

// Planes in blocks of exactly the size that their pixels need, so that the address sanitizer sees every byte
// read or written beyond.
class OwnedPicture : public PictureAccess {
public:
    // The planes point into m_bytes of this very object, so pass it by reference: the planes of a
    // copy would still lead to the first object's blocks.
    OwnedPicture(uint32_t type, uint32_t width, uint32_t height, uint32_t padding = 0)
        : PictureAccess(type, width, height) {
        m_bytes.reserve(3);
        const auto add = [&](uint32_t row_bytes, uint32_t rows) {
            const size_t i = m_bytes.size();
            strides[i] = row_bytes + (padding ? padding + i : 0);  // no two planes are padded alike
            // The last row gets no padding. For type 1 with 6 by 4 pixels and a padding of 10,
            // plane 0 has a stride of 16 and 16 * 3 + 6 = 54 bytes, plane 1 a stride of 14 and 14
            // + 3 = 17. Without rows there are no bytes, as rows - 1 would wrap.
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
            // Both chroma components lie here in pairs; a width of 5 has two pairs, which is 4
            // bytes.
            add(width / 2 * 2, height / 2);
            // The layout of type 28 names a third plane, so the second chroma component gets a
            // pointer of its own, one byte into the same block.
            if (type == 28) planes[2] = planes[1] + 1, strides[2] = strides[1];
        } else {
            add(width * (type <= 6 ? 2 : type <= 10 ? 3 : 4), height);
        }
    }

    // Padding counts as well, and a plane without bytes passes.
    bool IsUntouched() const {
        return std::ranges::all_of(m_bytes, [](const auto& plane) {
            return std::ranges::count(plane, kUntouched) == std::ssize(plane);
        });
    }

    // The pack gets the pointers, not the pixels, so the picture must outlive its use.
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
Color TestColor(uint32_t x, uint32_t y);

// The pixels that share a chroma sample lie in one block of TestColor, so it doesn't matter which
// of them Set wrote last.
inline void FillWithTestColors(PictureAccess& picture) {
    for (uint32_t y = 0; y < picture.height; ++y) {
        for (uint32_t x = 0; x < picture.width; ++x) picture.Set(x, y, TestColor(x, y));
    }
}

constexpr Color kBlack{0, 0, 0};

// Tells the first pixel that isn't as expected; without a value anything is.
template <class Expected>
testing::AssertionResult Shows(const PictureAccess& picture, Expected expected) {
    // Goes from the top, row by row, and stops at the first mismatch. A picture without pixels
    // passes.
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
    // All bytes that GetDataLength reports are overwritten, so a pixel that the tested code skips
    // doesn't pass for a drawn one by a lucky leftover.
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

    // A copy, which keeps showing this state when the sample is written again.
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
