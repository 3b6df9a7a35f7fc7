#pragma once

// The effects SDK, FenwaSDK.dll. It is loaded at run time; its functions are found by name. Operations of its
// objects answer 0 for success. What pointers lead to is the caller's and needed during the call only.

#include <cstddef>
#include <cstdint>

struct FenwaSDKVersionInfo {
    uint32_t numbers[4];
};

// ---- What the effects model finds, as the SDK takes it ----

// A picture's features: 1 x 9 rows x 16 columns x 1439. The first of each cell tells how much of it the person
// covers, from 0 to 1.
struct FenwaFeatureTensor {
    const float* values;
    uint32_t extents[4];
    float motionIoU;  // from 0, another scene, to 1, the same
};
static_assert(sizeof(FenwaFeatureTensor) == 32 && offsetof(FenwaFeatureTensor, motionIoU) == 24);

// Tables for relighting hold what is added to a colour, of which 1 is the brightest. A table of zeros changes
// nothing.
struct FenwaTensorDesc {
    const float* values;
    uint32_t count;
    uint32_t rank;
    const uint32_t* extents;
    const uint32_t* strides;
};
static_assert(sizeof(FenwaTensorDesc) == 32);

// Null: not for this picture.
struct FenwaTensors {
    const FenwaTensorDesc* tone_curves;   // for red, green and blue: 3 x 33
    const FenwaTensorDesc* colour_table;  // the same by blue, green and red: 3 x 33 x 33 x 33; after the curves
    const FenwaFeatureTensor* touchup;
};

// ---- Be right back: is somebody there? ----

struct FenwaBRBConfiguration {
    uint32_t OnHysteresisMaxMS;   // so long nobody is seen before the person counts as away,
    uint32_t OffHysteresisMaxMS;  // and so long somebody before the person is back
    float fMotionIOUThreshold;    // in a scene that is more alike, nobody moves
    float fCompactnessThreshold;  // of the person; less is no person
};
static_assert(sizeof(FenwaBRBConfiguration) == 16);

class FenwaBRBFeature {
public:
    virtual int32_t Initialize(uint32_t kind,
                               const FenwaBRBConfiguration* configuration) = 0;  // kind 1; starts anew
    // Kind 1. *present: 0, the person is away.
    virtual int32_t Process(uint32_t kind, const FenwaFeatureTensor* features, uint32_t* present,
                            void* reserved) = 0;

protected:
    ~FenwaBRBFeature() = default;
};

// ---- Relighting and touch-up ----

struct FenwaGPUSettings {
    uint32_t passExecutionStrategy;
    uint32_t powerPreference;
    uint32_t debugDisposition;
    uint32_t validationDisposition;
    uint32_t backendPreference;
    uint32_t backendDisposition;
    uint32_t objectLabelDisposition;
};
static_assert(sizeof(FenwaGPUSettings) == 28);

struct FenwaRelightingParams {
    int32_t relighting;  // 1: on
    int32_t touchup;     // 0: off; up to 3, the strongest
    float touchup_blend;
};
static_assert(sizeof(FenwaRelightingParams) == 12);

struct FenwaImagePlane {
    uint8_t* pixels;
    uint32_t size;  // in bytes
    uint32_t channels;
    uint32_t stride;
    uint32_t width;
    uint32_t height;
};
static_assert(sizeof(FenwaImagePlane) == 32);

enum FenwaImageKind : uint32_t {
    FENWA_IMAGE_PACKED = 0,  // BGRA
    FENWA_IMAGE_PLANAR = 1,  // I420
};

// Only the variant that `kind` names is filled. The mask has 255 where the person is, and a size of its own.
struct FenwaImageSet {
    uint32_t kind;
    struct {
        FenwaImagePlane input, mask, output;
    } packed;
    struct {
        FenwaImagePlane input[3], mask, output[3];
    } planar;
};

constexpr int32_t FENWA_E_NO_DEVICE = -18;  // no graphics device that the SDK can use

class FenwaRelightingFeature {
public:
    virtual int32_t Initialize(uint32_t kind, const FenwaGPUSettings* settings) = 0;  // kind 2
    virtual int32_t Process(uint32_t kind, uint64_t timestamp, const FenwaTensors* tensors,
                            const FenwaImageSet* images, const FenwaRelightingParams* params,
                            void* reserved) = 0;  // kind 2
    // Kind 1. Widths have to be multiples of requirement 4 in BGRA, 5 in I420, 6 in NV12.
    virtual int32_t Query(uint32_t kind, uint32_t requirement, uint32_t* value) = 0;

protected:
    ~FenwaRelightingFeature() = default;
};

// ---- Entry points ----

using FenwaLogCallback = void (*)(void* context, int32_t level, const char* text);
using FenwaErrorCallback = void (*)();
// Gets the durations in milliseconds of parts of a picture's work: 1 all of it, 2 data upload, 3 processing,
// 4 data download.
using FenwaFrameTimingCallback = void (*)(void* context, uint64_t reserved1, uint64_t reserved2,
                                          uint64_t reserved3, uint64_t reserved4, uint64_t flags, int32_t count,
                                          const int32_t* parts, const double* durations);

// Callbacks may come on any thread. One is set for the whole process.
extern "C" {
bool GetFenwaSDKVersion(FenwaSDKVersionInfo* version);
void FenwaSDKSetLogFunctionV2(FenwaLogCallback callback, void* context, uint32_t version);  // 1
void FenwaSDKSetLogThresholdLevel(int32_t level);
void FenwaSDKSetUnrecoverableErrorCallbackFunction(FenwaErrorCallback callback, void* context);
void FenwaSDKSetFrameTimingCallbackFunction(FenwaFrameTimingCallback callback, void* context);

// Both answer the record that they are given, filled.
const FenwaGPUSettings* GetSuggestedFenwaSDKGPUSettings_V2(FenwaGPUSettings* room);
const FenwaBRBConfiguration* GetStandardBRBFeatureConfiguration(FenwaBRBConfiguration* room);

void CreateFenwaSDKBRBFeature(FenwaBRBFeature** out);  // null: it failed
void DestroyFenwaSDKBRBFeature(FenwaBRBFeature* feature);
void CreateFenwaSDKRelightingFeature(FenwaRelightingFeature** out);
void DestroyFenwaSDKRelightingFeature(FenwaRelightingFeature* feature);
}
