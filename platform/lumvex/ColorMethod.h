#pragma once

#include "CVpFrameWork.h"
#include "VideoMethod.h"
#include "VpBuffer.h"

// Converts between all formats of the pixel framework, by way of I420 where it has no direct road. Odd widths
// and heights lose their last column or row.
class ColorMethod final : public VideoMethod {
public:
    int32_t Process(const VPPictureInfo* source, VPPictureInfo* destination) override;

private:
    int32_t Convert(const VpPicture& source, VpPicture destination);
    bool PackRgb(const VpPicture& planar);

    kivvp::CVpFrameWork m_vp;
    kivvp::VpBuffer m_packed;  // what came as planar RGB
    kivvp::VpBuffer m_i420;
};
