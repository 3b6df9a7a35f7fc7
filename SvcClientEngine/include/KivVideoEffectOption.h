#pragma once

#include <cstddef>
#include <cstdint>

namespace torva {

// How a portrait filter finds the person. Hosts hold the same record.
struct KivVideoEffectOption {
    uint8_t bEnablePEF = 1;  // 0: only every other picture is shown to the models
    uint8_t bEnableIPC = 0;  // 0: no model is asked at all
    uint8_t reserved2[2]{};
    float blurSigma = 0;
    uint32_t modeType = 0;  // the model, 2 or 3; 0: none
    uint8_t enable_c_base_vbg = 0;
    uint8_t bMaskOutput = 0;  // samples carry their masks, and backgrounds are not cut to a common shape
    uint8_t reserved14[2]{};
    uint32_t reserved16 = 0;
    int32_t cnn_engine = 1;
    int32_t cnn_device = 1;
    uint8_t bEnableSkipVBG = 1;  // the host process may leave pictures out that hardly differ
    uint8_t reserved29[3]{};
    uint32_t reserved32 = 2;
};
static_assert(sizeof(KivVideoEffectOption) == 36 && offsetof(KivVideoEffectOption, modeType) == 8 &&
              offsetof(KivVideoEffectOption, bMaskOutput) == 13 &&
              offsetof(KivVideoEffectOption, bEnableSkipVBG) == 28);

}  // namespace torva
