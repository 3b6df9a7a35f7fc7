#pragma once

#include "BackgroundSource.h"
#include "EffectBudgets.h"
#include "KivPictureSize.h"
#include "KivVideoEffectOption.h"

namespace torva {

// What a host wants of a portrait filter; each picture takes a copy.
struct PortraitSettings {
    PortraitEffects effects;
    EffectBudgets budgets;
    bool high_rate = false;

    KivVideoEffectOption option;
    KivPictureSize model_size{256, 144};
    uint32_t model_changes = 0;  // the model in use may be another one since

    BackgroundSourcePtr background;  // null: blur
    uint32_t blur_level = 3;
    uint64_t scene_since = 0;  // ms: relighting learns a new scene before it is shown
    uint32_t tag = 0;          // for finished pictures

    bool wants_faces = false;  // from the pipeline; so does the next
    bool aux = false;
    bool synchronous = false;
    bool every_picture = false;  // is for the models

    bool AsksModels() const { return option.bEnableIPC != 0 && option.modeType != 0; }
    bool NeedsAnalysis() const {
        return effects.gestures || effects.be_right_back || effects.relighting || effects.touch_up;
    }
};

}  // namespace torva
