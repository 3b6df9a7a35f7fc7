#pragma once

#include <optional>
#include <vector>

#include "KivPtr.h"
#include "KivVideoFormat.h"
#include "mfobjects.h"

namespace torva {

// One of the types in which a camera gives its pictures.
struct KivMFMediaType {
    GUID subtype{};
    uint32_t video_type = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    bool bottom_up = false;                   // RGB in plain buffers
    std::optional<float> min_rate, max_rate;  // what the camera tells of them
    std::optional<float> nominal_rate;
};

KivMFMediaType KivReadMediaType(IMFMediaType& type);
KivCameraCapability KivGetCapability(const KivMFMediaType& type);

struct KivMFChoice {
    size_t index = 0;
    float frame_rate = 0;
    bool exact = false;  // size, rate and video type are the wanted ones
};
// The type of the wanted size whose rate comes nearest, if possible of the wanted video type. The first one, at
// no rate, where none has the size. Types that the engine can't read don't count.
KivMFChoice KivChooseMediaType(const std::vector<KivMFMediaType>& types, const KivVideoFormat& wanted);

void KivSetFrameRate(IMFMediaType& type, float frame_rate);

}  // namespace torva
