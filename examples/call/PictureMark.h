#pragma once

#include <cstdint>
#include <optional>

#include "IKivVideoSample.h"

// Says in a picture whose it is and which one, by two rows of black or white fields. They lie at the middle of
// its lower edge: on the shirt of whoever sits before the camera, where no other background comes. They survive
// coding and scaling.
struct PictureMark {
    static constexpr uint32_t kColumns = 16, kRows = 2;

    uint8_t owner;  // 0 to 15
    uint16_t number;

    static constexpr uint32_t GetFieldSize(uint32_t picture_width) { return picture_width / 40; }

    // Calls `draw` with the left and upper edge of each field, in pixels, and whether it is white.
    template <class Draw>
    void ForEachField(uint32_t width, uint32_t height, Draw draw) const {
        const uint32_t size = GetFieldSize(width), code = GetCode();
        for (uint32_t i = 0; i < kColumns * kRows; ++i) {
            draw(width / 2 - kColumns / 2 * size + i % kColumns * size, height - (kRows - i / kColumns) * size,
                 (code >> i & 1) != 0);
        }
    }

    // `get_luma` tells a pixel's, from 0 to 255. Nothing: the picture is damaged, or has no mark.
    template <class GetLuma>
    static std::optional<PictureMark> Read(uint32_t width, uint32_t height, GetLuma get_luma) {
        uint32_t code = 0, bit = 0;
        PictureMark{}.ForEachField(width, height, [&](uint32_t left, uint32_t top, bool) {
            const uint32_t middle = GetFieldSize(width) / 2;
            code |= uint32_t{get_luma(left + middle, top + middle) > 125} << bit++;
        });
        const PictureMark mark{static_cast<uint8_t>(code >> 16 & 15), static_cast<uint16_t>(code)};
        if (mark.GetCode() != code) return std::nullopt;
        return mark;
    }
    static std::optional<PictureMark> Read(torva::IKivVideoSample& sample) {
        torva::KivVideoFormat format;
        uint8_t* luma = nullptr;
        uint32_t stride = 0;
        sample.GetVideoFormat(&format);
        sample.GetPlanePointer(&luma, 0);
        sample.GetPlaneStride(&stride, 0);
        return Read(format.width, format.height, [&](uint32_t x, uint32_t y) { return luma[y * stride + x]; });
    }

private:
    // The number, the owner, and twelve bits that depend on both.
    uint32_t GetCode() const {
        const uint32_t value = uint32_t{owner} << 16 | number;
        return value | ((value * 0x9E3779B1u >> 20) ^ 0xA5A) << 20;
    }
};
