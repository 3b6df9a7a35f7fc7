#pragma once

#include "I420Planes.h"
#include "VideoMethod.h"

// Brightness, contrast and saturation as somebody sets them, each from 0 to 100, in place.
class AdjustMethod final : public VideoMethod {
public:
    AdjustMethod() { BuildTables(); }

    int32_t Process(const VPPictureInfo* source, VPPictureInfo* destination) override;
    int32_t SetOption(uint32_t option, const void* value) override;

private:
    void BuildTables();

    uint32_t m_brightness = 50;
    uint32_t m_contrast = 50;
    uint32_t m_saturation = 50;
    kivvp::ByteTable m_luma;
    kivvp::ByteTable m_chroma;
};
