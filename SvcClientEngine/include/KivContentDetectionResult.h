#pragma once

#include <cstddef>
#include <cstdint>

namespace torva {

// What a send channel tells of its content detection. Only one word of it is filled, whoever detects.
struct KivContentDetectionResult {
    uint32_t detector[185];
    uint32_t mean_detection_ms;
    uint32_t reserved744;
};
static_assert(sizeof(KivContentDetectionResult) == 748);
static_assert(offsetof(KivContentDetectionResult, mean_detection_ms) == 740);

}  // namespace torva
