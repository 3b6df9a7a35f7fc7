#pragma once

#include <cmath>
#include <cstring>
#include <vector>

#include "KivClient.h"

// Sixteen black or white fields along a picture's upper edge hold its number. They survive coding and scaling.
constexpr uint32_t kNumberFields = 16;

inline uint32_t GetFieldSize(uint32_t picture_width) {
    return picture_width / 40;
}

inline uint16_t ReadNumber(torva::IKivVideoSample& sample) {
    torva::KivVideoFormat format;
    uint8_t* luma = nullptr;
    uint32_t stride = 0;
    sample.GetVideoFormat(&format);
    sample.GetPlanePointer(&luma, 0);
    sample.GetPlaneStride(&stride, 0);
    const uint32_t field = GetFieldSize(format.width);
    uint32_t number = 0;
    for (uint32_t i = 0; i < kNumberFields; ++i) {
        number |= uint32_t{luma[field / 2 * stride + i * field + field / 2] > 125} << i;
    }
    return static_cast<uint16_t>(number);
}

// Somebody who talks in front of a patterned wall.
class Camera {
public:
    static constexpr uint32_t kWidth = 1280, kHeight = 720, kFrameRate = 30;

    explicit Camera(uint8_t shirt) : m_shirt(shirt), m_wall(kWallWidth * kHeight) {
        torva::CreateVideoSampleAllocator(64, m_pool.Out());
        for (uint32_t i = 0; i < m_wall.size(); ++i) {
            const uint32_t x = i % kWallWidth, y = i / kWallWidth;
            const double pattern = std::sin(x / 19.0) * std::sin(y / 23.0) + std::sin((x + y) / 5.0) / 4;
            m_wall[i] = static_cast<uint8_t>(150 - y / 12.0 + 14 * pattern);
        }
    }

    KivPtr<torva::IKivVideoSample> Take(uint16_t number, uint32_t time_ms) {
        const torva::KivVideoFormat format{zel::ZelI420, kWidth, kHeight, kFrameRate, time_ms, 0, 0};
        KivPtr<torva::IKivVideoSample> sample;
        if (m_pool->GetSample(&format, sample.Out(), false) != ZEL_S_OK) return nullptr;
        for (uint32_t i = 0; i < 3; ++i) {
            sample->GetPlanePointer(&m_planes[i], i);
            sample->GetPlaneStride(&m_strides[i], i);
        }
        const double time = number / double{kFrameRate};
        DrawWall(static_cast<uint32_t>(kPan / 2 * (1 + std::sin(time / 2))));
        const int x = 640 + static_cast<int>(60 * std::sin(time)),
                  y = 330 + static_cast<int>(12 * std::sin(time * 3));
        DrawEllipse(640, 760, 330, 230, {90, m_shirt, static_cast<uint8_t>(255 - m_shirt)});
        DrawEllipse(x, y - 30, 135, 170, {50, 118, 138});
        DrawEllipse(x, y, 115, 150, {175, 108, 150});
        for (const int side : {-1, 1}) DrawEllipse(x + side * 45, y - 30, 13, 9, {40, 128, 128});
        DrawEllipse(x, y + 75, 38, 6 + static_cast<int>(12 * std::fabs(std::sin(time * 7))), {70, 115, 165});
        DrawNumber(number);
        return sample;
    }

private:
    struct Color {
        uint8_t y, u, v;
    };
    static constexpr uint32_t kPan = 128, kWallWidth = kWidth + kPan;

    void DrawWall(uint32_t left) {
        for (uint32_t y = 0; y < kHeight; ++y) {
            std::memcpy(m_planes[0] + y * m_strides[0], &m_wall[y * kWallWidth + left], kWidth);
        }
        for (uint32_t y = 0; y < kHeight / 2; ++y) {
            std::memset(m_planes[1] + y * m_strides[1], m_shirt / 4 + 90, kWidth / 2);
            std::memset(m_planes[2] + y * m_strides[2], 130, kWidth / 2);
        }
    }
    void DrawEllipse(int x, int y, int half_width, int half_height, const Color& color) {
        for (int row = std::max(y - half_height, 0); row < std::min<int>(y + half_height, kHeight); ++row) {
            const double up = double(row - y) / half_height;
            const int half = static_cast<int>(half_width * std::sqrt(1 - up * up)) & ~1, left = (x & ~1) - half;
            std::memset(m_planes[0] + row * m_strides[0] + left, color.y, 2 * half);
            if (row % 2) continue;
            std::memset(m_planes[1] + row / 2 * m_strides[1] + left / 2, color.u, half);
            std::memset(m_planes[2] + row / 2 * m_strides[2] + left / 2, color.v, half);
        }
    }
    void DrawNumber(uint16_t number) {
        const uint32_t field = GetFieldSize(kWidth);
        for (uint32_t i = 0; i < field * kNumberFields; ++i) {
            const uint8_t light = number >> i / field & 1 ? 235 : 16;
            for (uint32_t y = 0; y < field; ++y) m_planes[0][y * m_strides[0] + i] = light;
        }
        for (const int plane : {1, 2}) {
            for (uint32_t y = 0; y < field / 2; ++y) {
                std::memset(m_planes[plane] + y * m_strides[plane], 128, field * kNumberFields / 2);
            }
        }
    }

    const uint8_t m_shirt;
    std::vector<uint8_t> m_wall;  // wider than the picture, which pans over it
    KivPtr<torva::IKivVideoSampleAllocator> m_pool;
    uint8_t* m_planes[3]{};  // of the picture being drawn
    uint32_t m_strides[3]{};
};
