/*
 * Blends a source picture with a destination under a map of opacities, for packed 32-bit and
 * planar 4:2:0 pictures. SetParam stores the map and position, and Process then works out the area
 * that source, destination and map share and runs one kernel per plane and row. Rows are taken to
 * lie close together: their distance comes from the picture widths, not from the stride fields.
 */
#include <algorithm>

#include "IStrategy.h"
#include "MixKernels.h"
#include "PictureFormat.h"

namespace kivvp {

// Lays the source over the destination through a map of opacities. With a map of the destination's size the
// result replaces the source, else it is written into the destination's region at the given position.
class CAlphaBlend final : public IStrategy {
public:
    explicit CAlphaBlend(uint32_t features) : m_kernels(MixKernelsFor(features)) {}

    int32_t SetParam(uint8_t, void* param) override;
    int32_t Process(uint8_t, const VpPicture* source, VpPicture* destination) override;

private:
    const MixKernels& m_kernels;
    AlphaBlendParam m_param{};
};

int32_t CAlphaBlend::SetParam(uint8_t, void* param) {
    if (!param) {
        return kVpInvalidArgument;
    }
    // Only the structure is copied. The map it points to stays the caller's and must live until
    // Process is done.
    m_param = *static_cast<AlphaBlendParam*>(param);
    return kVpOk;
}

int32_t CAlphaBlend::Process(uint8_t, const VpPicture* source, VpPicture* destination) {
    const auto width = static_cast<uint32_t>(destination->width);
    const auto height = static_cast<uint32_t>(destination->height);
    // A map of exactly the destination's size switches the mode: the position is ignored and the
    // pictures must be equal in size.
    const bool wholeFrame = m_param.mapWidth == width && m_param.mapHeight == height;
    const uint32_t left = wholeFrame ? 0 : m_param.left;
    const uint32_t top = wholeFrame ? 0 : m_param.top;
    const bool sameSize = source->width == destination->width && source->height == destination->height;
    // Refusing positions at or past the far edges also keeps the unsigned `width - left` and
    // `height - top` below from wrapping.
    if (!m_param.map || left >= width || top >= height || (wholeFrame && !sameSize)) {
        return kVpInvalidArgument;
    }

    const bool packed = IsPacked32(source->format);
    if (!packed && !IsPlanar420(source->format)) {
        return kVpNotSupported;
    }
    const int32_t planes = packed ? 1 : 3;
    if (!HavePlanes(*source, *destination, planes)) {
        return kVpInvalidArgument;
    }

    // The smallest of the three limits counts. A source and a map 100 wide, placed at 600 in a
    // destination 640 wide, overlap by 40.
    const auto overlapWidth =
        static_cast<int32_t>(std::min({static_cast<uint32_t>(source->width), width - left, m_param.mapWidth}));
    const auto overlapHeight = static_cast<int32_t>(
        std::min({static_cast<uint32_t>(source->height), height - top, m_param.mapHeight}));
    const int32_t size = packed ? 4 : 1;
    for (int32_t i = 0; i < planes; ++i) {
        // Chroma planes have half the columns and rows, so sizes and positions are shifted by one
        // for them.
        const int32_t shift = i > 0;
        // Each chroma sample takes the opacity of the top left pixel of its four.
        const auto mix = packed ? m_kernels.mixPixels32 : i == 0 ? m_kernels.mix : m_kernels.mixByEvery2nd;
        const int64_t sourceStride = int64_t{source->width >> shift} * size;
        const int64_t destinationStride = int64_t{destination->width >> shift} * size;
        for (int32_t row = 0; row < overlapHeight >> shift; ++row) {
            uint8_t* from = source->plane[i] + row * sourceStride;
            uint8_t* to =
                destination->plane[i] + ((top >> shift) + row) * destinationStride + (left >> shift) * size;
            // The map has one row for each luma row. Chroma row 3 therefore reads map row 6.
            const uint8_t* map = m_param.map + (int64_t{row} << shift) * m_param.mapWidth;
            // The count is in bytes: 40 packed pixels are passed as 160.
            mix(from, to, map, wholeFrame ? from : to, (overlapWidth >> shift) * size);
        }
    }
    return kVpOk;
}

std::unique_ptr<IStrategy> CreateAlphaBlendProcessor(uint32_t features) {
    return std::make_unique<CAlphaBlend>(features);
}

}  // namespace kivvp
