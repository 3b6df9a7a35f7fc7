/*
 * Enlarges planes by linear interpolation, first along rows and then between them. For each plane,
 * UpsamplePlane builds a map of source columns and weights, has RowPair hold the two widened
 * source rows around the current position, and blends them into the output row. The maps, sample
 * buffer and row pair are working state of the object, so its Process calls must not overlap.
 */
#include <algorithm>

#include "ColumnMap.h"
#include "IStrategy.h"
#include "PictureFormat.h"
#include "RowPair.h"

namespace kivvp {
namespace {

constexpr int32_t kMaxSourceSide = 32768;

// Positions are 16.16 fixed point.
struct Slope {
    int64_t start;
    int64_t step;
};

// The numerator is (source - 1) * 65536 - 1, so the last position stays just short of the last
// sample: 4 to 8 gives step 28086 and last position 196602, below 3 * 65536 = 196608. The
// destination must be at least 2.
int64_t SpanStep(int64_t source, int64_t destination) {
    return (source * 65536 - 65537) / (destination - 1);
}

// Enlarging spans the row from its first sample to nearly its last; the other way, output samples are centred.
Slope UpsampleSlope(int64_t source, int64_t destination) {
    if (destination > source) {
        return {0, SpanStep(source, destination)};
    }
    if (destination == 1 && source >= kMaxSourceSide) {
        destination = source;
    }
    // 8 to 4 gives step 131072 and start 32768, midway between samples 0 and 1; equal sizes give
    // 65536 and 0, which hits each sample exactly.
    const int64_t step = source * 65536 / destination;
    return {(step >> 1) - 32768, step};
}

}  // namespace

// Enlarges I420 pictures and single planes. A plane whose new height is not above the old one stays as it is,
// and so does every other format, with success as the answer: see ScalePicture.
class CUpsampling final : public IStrategy {
public:
    explicit CUpsampling(uint32_t features) : m_kernels(ScaleKernelsFor(features)) {}

    int32_t Process(uint8_t, const VpPicture* source, VpPicture* destination) override;

private:
    void UpsamplePlane(const VpPicture& source, const VpPicture& destination, int32_t plane);

    const ScaleKernels& m_kernels;
    // Built from m_kernels, which must therefore stay declared above.
    ColumnMap m_columns[2]{ColumnMap(m_kernels), ColumnMap(m_kernels)};  // luma, chroma
    std::vector<uint8_t> m_samples;
    RowPair m_rows;  // finished rows
};

int32_t CUpsampling::Process(uint8_t, const VpPicture* source, VpPicture* destination) {
    const int32_t planes = source->format == kVpI420 ? 3 : source->format == kVpPlane8 ? 1 : 0;
    if (!HavePlanes(*source, *destination, planes)) {
        return kVpInvalidArgument;
    }
    if (planes == 3 && std::max(source->width, source->height) > kMaxSourceSide) {
        return kVpOk;
    }
    for (int32_t i = 0; i < planes; ++i) {
        UpsamplePlane(*source, *destination, i);
    }
    return kVpOk;
}

void CUpsampling::UpsamplePlane(const VpPicture& source, const VpPicture& destination, int32_t plane) {
    const int32_t shift = plane > 0;
    const int32_t sourceWidth = source.width >> shift;
    const int32_t sourceHeight = source.height >> shift;
    const int32_t width = destination.width >> shift;
    const int32_t height = destination.height >> shift;
    // Only the height has to grow; the width may shrink, which is why UpsampleSlope has a second
    // case.
    if (height <= sourceHeight || sourceHeight < 1 || width < 1 || sourceWidth <= 1 ||
        (sourceHeight == 1 && (width == sourceWidth || width * 3 == sourceWidth))) {
        return;
    }

    ColumnMap& columns = m_columns[shift];
    const Slope slope = UpsampleSlope(sourceWidth, width);
    columns.Build(sourceWidth, width, [&](int32_t i) {
        const int64_t position = slope.start + i * slope.step;
        const auto last = static_cast<uint32_t>(sourceWidth - 1);
        const uint32_t first = std::min(static_cast<uint32_t>(position >> 16), last);
        // Seven fraction bits make weights that add up to 128: position 28086 gives 54 for the
        // right sample and 74 for the left.
        const auto fraction = static_cast<uint16_t>(position >> 9 & 127);
        return ColumnMap::Column{
            {first, std::min(first + 1, last)}, static_cast<uint16_t>(128 - fraction), fraction};
    });

    m_rows.Restart(width);
    // One source row would make SpanStep's numerator -1; step 0 stays on that row throughout.
    const int64_t step = sourceHeight == 1 ? 0 : SpanStep(sourceHeight, height);
    for (int32_t row = 0; row < height; ++row) {
        const int64_t y = row * step;
        const auto upper = static_cast<int32_t>(y >> 16);
        // With several rows, upper stays below the last one, so the clamp matters for a single
        // row, which then serves as both.
        m_rows.MoveTo(upper, std::min(upper + 1, sourceHeight - 1), [&](int32_t index, uint8_t* out) {
            const uint8_t* from = source.plane[plane] + static_cast<ptrdiff_t>(index) * source.stride[plane];
            m_kernels.mixColumns(columns.ForKernels(), columns.Prepare(from, m_samples), out, width);
        });
        m_kernels.blendRows(m_rows.Upper(), m_rows.Lower(), y >> 8 & 255,
                            destination.plane[plane] + static_cast<ptrdiff_t>(row) * destination.stride[plane],
                            width);
    }
}

std::unique_ptr<IStrategy> CreateUpsamplingProcessor(uint32_t features) {
    return std::make_unique<CUpsampling>(features);
}

}  // namespace kivvp
