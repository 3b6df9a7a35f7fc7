#pragma once

#include <array>
#include <cstdint>

#include "CPictureScaler.h"

// How a picture differs from the one before.
struct PictureChange {
    double novelty = 0;  // the share that has no likeness in earlier pictures; 1 for key pictures
    bool still = true;   // nothing moves
};

// Looks at a few points of each picture. Rate control would otherwise learn of a new scene from its size.
class CChangeMeter {
public:
    PictureChange Measure(const PictureView& picture);

private:
    static constexpr int32_t kColumns = 64;
    static constexpr int32_t kRows = 36;

    std::array<uint8_t, kColumns * kRows> m_points{};
    double m_usual = 1;  // share of the points that change all the time, by movement
};
