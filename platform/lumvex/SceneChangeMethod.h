#pragma once

#include "VideoMethod.h"

// Tells how much of a picture shows something else than the one before, which is given as the destination and
// only read. A change of light is none.
class SceneChangeMethod final : public VideoMethod {
public:
    int32_t Process(const VPPictureInfo* source, VPPictureInfo* destination) override;
    int32_t GetOption(uint32_t option, void* value) override;

private:
    int32_t m_class = 0;
};
