#pragma once

#include <cstddef>
#include <cstdint>

namespace torva {

// What the effects model says of one picture, together with that picture: filled by KivMLClient and by whoever
// asks, read by the effects node. Nearly 1.5 MB, so never on a stack.
struct KivFenwaModelOutput {
    static constexpr uint32_t kGestures = 9;
    static constexpr uint32_t kTensorSize = 9 * 16 * 1439;
    static constexpr uint32_t kCurvePoints = 33;  // in each of three
    static constexpr uint32_t kLutSize = 3 * 33 * 33 * 33;

    float gestureScores[kGestures];

    uint32_t maskWidth;  // set by the caller, as the three below: the room for the mask
    uint32_t maskHeight;
    uint32_t maskStride;
    uint8_t* mask;  // 0 the background, 255 the person

    float featureTensor[kTensorSize];  // 1 x 9 x 16 x 1439
    float motionIoU;
    float toneCurves[3 * kCurvePoints];
    float colorLut[kLutSize];

    // The picture in work, set by the caller after the answer.
    uint32_t width;
    uint32_t height;
    uint32_t strides[3];
    uint8_t* planes[3];
    uint32_t timestamp;   // ms
    uint32_t video_type;  // zel::ZelI420 or zel::ZelBGRA32

    uint32_t auxValue;
    float relightingDetectorScore;
    float sceneConfidence;

    bool answered;  // false: all is as it was
    bool has_mask;  // the answer came with one
};

}  // namespace torva
