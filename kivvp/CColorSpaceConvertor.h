#pragma once

#include "ColorKernels.h"
#include "IStrategy.h"
#include "TurnKernels.h"

namespace kivvp {

// Converts between 4:2:0 layouts, from them to packed ones and back, and turns pictures of 4:2:0 layouts
// meanwhile. Works on even sizes. A smaller picture lands in the top left corner.
class CColorSpaceConvertor final : public IStrategy {
public:
    explicit CColorSpaceConvertor(uint32_t features);

    int32_t SetParam(uint8_t method, void* angle) override;

    // Leaves in the destination the even size and, after a conversion to YV12 from another than a planar
    // layout, planes 1 and 2 exchanged.
    int32_t Process(uint8_t method, const VpPicture* source, VpPicture* destination) override;

private:
    const ColorKernels& m_kernels;
    const TurnKernels& m_turns;
    uint32_t m_angle = 0;
};

}  // namespace kivvp
