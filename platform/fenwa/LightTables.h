#pragma once

#include <array>

#include "fenwa.h"

using FenwaColor = std::array<float, 3>;  // red, green, blue, of which 255 is the brightest

// What tables add to a colour.
class LightTables {
public:
    // Null tables add nothing.
    LightTables(const FenwaTensorDesc* curves, const FenwaTensorDesc* colours);
    FenwaColor GetLight(const FenwaColor& color) const;

private:
    std::array<std::array<float, 256>, 3> m_curves{};
    const FenwaTensorDesc* m_colours;
};

// Both pictures have the same size; BGRA, and I420.
void RelightPacked(const LightTables& tables, const FenwaImagePlane& input, const FenwaImagePlane& output);
void RelightPlanar(const LightTables& tables, const FenwaImagePlane (&input)[3],
                   const FenwaImagePlane (&output)[3]);
