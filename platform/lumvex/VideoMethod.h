#pragma once

#include <memory>

#include "lumvex.h"

// One method of an instance. Calls on it never overlap.
class VideoMethod {
public:
    virtual ~VideoMethod() = default;

    virtual int32_t Init(const void* /*configuration*/) { return VP_RET_SUCCESS; }
    virtual void SetFlag(uint32_t /*flag*/) {}  // that of its initialising
    virtual int32_t Process(const VPPictureInfo* source, VPPictureInfo* destination) = 0;
    virtual int32_t SetOption(uint32_t /*option*/, const void* /*value*/) { return VP_RET_NOT_SUPPORTED; }
    virtual int32_t GetOption(uint32_t /*option*/, void* /*value*/) { return VP_RET_NOT_SUPPORTED; }
};

// Null for numbers without a method.
std::unique_ptr<VideoMethod> CreateVideoMethod(uint32_t method);
