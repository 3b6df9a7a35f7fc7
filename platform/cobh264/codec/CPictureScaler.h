#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "cobh264.h"

struct PictureView {
    std::array<const uint8_t*, 3> planes;
    std::array<int32_t, 3> strides;
    int32_t width;
    int32_t height;
};

// Gives one picture in several sizes, each made from the next larger one.
class CPictureScaler {
public:
    void SetSource(const PictureView& source);
    // Ask for the largest size first. The view is valid until the next source.
    const PictureView& Get(int32_t width, int32_t height);

private:
    std::array<std::vector<uint8_t>, kCodecMaxSpatialLayers> m_buffers;
    std::array<PictureView, kCodecMaxSpatialLayers + 1> m_views;  // the source first
    size_t m_count = 0;
};
