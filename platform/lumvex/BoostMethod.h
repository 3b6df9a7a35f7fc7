#pragma once

#include <optional>

#include "I420Planes.h"
#include "VideoMethod.h"

// Lightens dark pictures by a curve that follows the light slowly, so that nobody sees it work. Where somebody
// is known to be in the picture, his light counts.
class BoostMethod final : public VideoMethod {
public:
    int32_t Process(const VPPictureInfo* source, VPPictureInfo* destination) override;
    int32_t SetOption(uint32_t option, const void* value) override;

private:
    void BuildTables(double mean);

    std::optional<double> m_exponent;  // none: the next picture gets its own at once
    ByteTable m_luma;
    ByteTable m_chroma;
};
