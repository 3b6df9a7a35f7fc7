#pragma once

// The library with the gesture model that runs inside the engine's process, kivml.dll. It is loaded at run
// time.

#include <cstddef>
#include <cstdint>

struct ModelInputDescriptor {
    uint32_t format;  // 16: four bytes a pixel, blue, green, red and one that isn't read
    uint32_t reserved4;
    uint8_t* buffer;  // filled by the model, whose memory it is
    uint8_t reserved16[24];
    uint32_t pitch;
    uint8_t reserved44[12];
    uint32_t width;
    uint32_t height;
};
static_assert(sizeof(ModelInputDescriptor) == 64 && offsetof(ModelInputDescriptor, buffer) == 8 &&
              offsetof(ModelInputDescriptor, pitch) == 40 && offsetof(ModelInputDescriptor, width) == 56 &&
              offsetof(ModelInputDescriptor, height) == 60);

constexpr uint32_t kModelResource = 102;
constexpr int32_t MODEL_E_DEVICE_UNSUPPORTED = static_cast<int32_t>(0x887A0004);

// For one thread at a time. Results are 0 for success.
class IKivMLModel {
public:
    virtual int32_t InitModel(int32_t resource, uint32_t device) = 0;  // device 2 is the processor
    virtual int32_t Reserved1() = 0;
    virtual void GetInputBuffer(ModelInputDescriptor* input) = 0;  // the buffer stays null when there is none
    virtual int32_t Reserved3() = 0;
    virtual int32_t Run(float* scores, int32_t count) = 0;  // reads the input buffer

protected:
    ~IKivMLModel() = default;
};

extern "C" {
void CreateKivMLModel(IKivMLModel** out);  // null: it failed
void DestroyKivMLModel(IKivMLModel* model);
}
