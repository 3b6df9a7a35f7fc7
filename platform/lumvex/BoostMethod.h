#pragma once

#include <optional>
#include <vector>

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

    std::optional<double> m_gain;  // none: the next picture gets its own at once
    kivvp::ByteTable m_luma;
    kivvp::ByteTable m_growth;       // how much the colours grow where the luma is so high
    std::vector<uint8_t> m_growths;  // the same for each pixel of a row
};
