#pragma once

#include <array>
#include <cstdint>

#include "CPictureScaler.h"

// How a picture differs from the one before.
struct PictureChange {
    double touched = 0;  // share of its parts that changed at all, as all do where a page fades
    double changed = 0;  // share of those that changed much
    double novelty = 0;  // the same, beyond what movement changes all the time
    bool key = false;    // coded anew as a whole, though others may have seen it

    bool IsStill() const { return touched == 0; }
};

// Looks at a few points of each picture. Rate control would otherwise learn of a new scene from its size.
class CChangeMeter {
public:
    PictureChange Measure(const PictureView& picture);

private:
    static constexpr int32_t kColumns = 64;
    static constexpr int32_t kRows = 36;
    // Most points of a page are paper and stay so. The page is new all the same.
    static constexpr int32_t kPartSide = 4;  // points
    static constexpr int32_t kParts = kColumns * kRows / (kPartSide * kPartSide);

    std::array<uint8_t, kColumns * kRows> m_points{};
    double m_usual = 1;  // share of the parts that change all the time, by movement
};
