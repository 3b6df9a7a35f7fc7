#pragma once

#include <optional>

#include "CFaceFinder.h"
#include "FramePlan.h"
#include "KivStageSettings.h"

namespace torva {

// What the host has set. Each picture is processed with one copy of it.
struct ProcessingSettings {
    KivVideoProcessParams params{};
    bool fit_vertical = false;
    bool immersive = false;
    bool rgb_encoding = false;
    uint32_t rotation = 0;
    uint32_t given_rotation = 0;  // holds again behind immersive pictures
    KivStageSettings stages{};
    FaceWishes detect{};
    bool portrait_aux = false;
    bool detached = false;  // samples go to the pipeline's own thread

    // Clockwise; other angles than quarter turns have no effect.
    uint32_t GetAngle() const { return rotation % 90 == 0 && rotation < 360 ? rotation : 0; }
    FrameWishes GetWishes() const {
        return {.resize_method = params.resize_method,
                .aspect = {params.output.width, params.output.height},
                .fit_vertical = fit_vertical,
                .immersive = immersive,
                .keeps_type = rgb_encoding};
    }
};

struct ToldGeometry {
    std::optional<KivOutputGeometry> geometry;  // that the host has accepted
    uint32_t changes = 0;                       // of what it is told, and of what makes it told again
};

}  // namespace torva
