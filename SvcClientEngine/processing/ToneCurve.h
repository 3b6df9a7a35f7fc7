#pragma once

#include <cstdint>

#include "KivPictureView.h"
#include "MapBytes.h"

namespace torva {

using ToneCurve = kivvp::ByteTable;

// Lifts the middle, the more the larger the strength; black and white stay. It is above 1.
ToneCurve MakeToneCurve(float strength);

// How light a picture is, by its luma.
struct PictureLight {
    uint32_t mean = 110;  // its middle counts more than its sides
    double highest = 0;   // from 0 to 1, as the next one
    double adapted = 0;   // what an eye that has got used to the picture takes as middling
};

// Reads one pixel in four of an I420, NV12 or 4:2:2 picture. One of less than four pixels has no light.
PictureLight MeasureLight(const KivPictureView& picture);

// Lifts what is dark for an eye that is used to the picture; `effect` goes from 0, none, to 1.
ToneCurve MakeToneCurve(const PictureLight& light, float effect);

}  // namespace torva
