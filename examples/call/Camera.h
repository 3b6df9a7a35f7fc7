#pragma once

#include <algorithm>
#include <cmath>
#include <vector>

#include "PictureSource.h"

// Somebody who talks in front of a patterned wall.
class Camera final : public PictureSource {
public:
    explicit Camera(uint8_t shirt, uint8_t owner = 0)
        : PictureSource(torva::KIV_SOURCE_VIDEO, owner), m_shirt(shirt), m_wall(kWallWidth * kHeight) {
        for (uint32_t i = 0; i < m_wall.size(); ++i) {
            const uint32_t x = i % kWallWidth, y = i / kWallWidth;
            const double pattern = std::sin(x / 19.0) * std::sin(y / 23.0) + std::sin((x + y) / 5.0) / 4;
            m_wall[i] = static_cast<uint8_t>(150 - y / 12.0 + 14 * pattern);
        }
    }

private:
    static constexpr uint32_t kPan = 128, kWallWidth = kWidth + kPan;

    void Draw(uint64_t number) override {
        const double time = static_cast<double>(number) / kFrameRate;
        DrawWall(static_cast<uint32_t>(kPan / 2 * (1 + std::sin(time / 2))));
        const int x = 640 + static_cast<int>(60 * std::sin(time)),
                  y = 330 + static_cast<int>(12 * std::sin(time * 3));
        DrawEllipse((640 + x) / 2, 500, 55, 90, {150, 110, 148});
        DrawEllipse(640, 760, 330, 230, {90, m_shirt, static_cast<uint8_t>(255 - m_shirt)});
        DrawEllipse(x, y - 30, 135, 170, {50, 118, 138});
        DrawEllipse(x, y, 115, 150, {175, 108, 150});
        for (const int side : {-1, 1}) DrawEllipse(x + side * 45, y - 30, 13, 9, {40, 128, 128});
        DrawEllipse(x, y + 75, 38, 6 + static_cast<int>(12 * std::fabs(std::sin(time * 7))), {70, 115, 165});
    }
    void DrawWall(uint32_t left) {
        Fill(0, 0, kWidth, kHeight, {0, static_cast<uint8_t>(m_shirt / 4 + 90), 130});
        for (uint32_t y = 0; y < kHeight; ++y) std::memcpy(Row(0, y), &m_wall[y * kWallWidth + left], kWidth);
    }

    const uint8_t m_shirt;
    std::vector<uint8_t> m_wall;  // wider than the picture, which pans over it
};
