/*
 * Resizes pictures plane by plane. For each plane Process chooses between averaging for an exact
 * halving, a plain copy for 4:2:0 pictures of unchanged size, and the bilinear scaler for the
 * rest. Each kind of plane has its own scaler and precision, and SelectKernels decides from the
 * processor's features and m_bZeroPhase where sampling starts.
 */
#include <algorithm>
#include <cstring>

#include "BilinearScaler.h"
#include "CpuFeatures.h"
#include "IStrategy.h"
#include "PictureFormat.h"

namespace kivvp {
namespace {

void CopyPlane(const ScalePlane& from, const ScalePlane& to) {
    for (int32_t row = 0; row < to.height; ++row) {
        // Goes row by row because the two strides may differ.
        std::memcpy(to.Row(row), from.Row(row), to.width);
    }
}

// Source samples for each output sample; the single precision is part of the result.
uint32_t Step(int32_t source, int32_t destination, int32_t fractionBits) {
    // From 1920 to 1280 the ratio is 1.5, which gives 98304 with 16 fraction bits and 49152 with
    // 15.
    const float ratio = static_cast<float>(source) / static_cast<float>(destination);
    return static_cast<uint32_t>(ratio * static_cast<float>(1 << fractionBits));
}

}  // namespace

// Scales to any size: 2:1 by averages, every other ratio bilinearly in fixed point. Where the processor has the
// instructions, positions start half a sample further in, unless m_bZeroPhase asks for pictures that are the
// same on every machine.
class CDownsampling final : public IStrategy {
public:
    explicit CDownsampling(uint32_t features) : m_features(features), m_kernels(ScaleKernelsFor(features)) {
        SelectKernels();
    }

    int32_t SetParam(uint8_t, void* param) override;
    int32_t Process(uint8_t, const VpPicture* source, VpPicture* destination) override;

private:
    enum Kind { Full, Chroma, ChromaPairs };  // pairs: two components take turns in one plane

    // Kept apart for each kind, so building the chroma columns does not displace those of the
    // luma.
    struct General {
        BilinearScaler scaler;
        int32_t fractionBits;  // of horizontal positions; vertical ones have 15
        bool halfPhase = false;
    };

    static ScalePlane PlaneOf(const VpPicture& picture, int32_t index, Kind kind);
    void SelectKernels();
    void HalfDownsample(Kind kind, const ScalePlane& from, const ScalePlane& to) const;
    void GeneralDownsample(Kind kind, const ScalePlane& from, const ScalePlane& to);

    const uint32_t m_features;
    // Must stay declared before m_general, whose initialisers use it.
    const ScaleKernels& m_kernels;
    uint8_t m_bZeroPhase = 0;
    General m_general[3] = {{{m_kernels, m_kernels.mixTruncated}, 16},  // by Kind
                            {{m_kernels, m_kernels.mixExact}, 15},
                            {{m_kernels, m_kernels.mixExact}, 15}};
};

void CDownsampling::SelectKernels() {
    // Luma and chroma ask for different instructions, so one may start at half a sample while the
    // other does not. ChromaPairs keeps the default and starts at zero.
    m_general[Full].halfPhase = !m_bZeroPhase && m_features & (kCpuSSSE3 | kCpuAVX2);
    m_general[Chroma].halfPhase = !m_bZeroPhase && m_features & (kCpuSSE41 | kCpuAVX2);
    for (General& general : m_general) {
        // Columns built for the old starting point would be wrong, though the widths may still be
        // the same.
        general.scaler.Columns().Forget();
    }
}

int32_t CDownsampling::SetParam(uint8_t, void* param) {
    if (!param) {
        return kVpInvalidArgument;
    }
    // Setting the same value again keeps the prepared columns.
    if (const uint8_t value = *static_cast<uint8_t*>(param); value != m_bZeroPhase) {
        m_bZeroPhase = value;
        SelectKernels();
    }
    return kVpOk;
}

int32_t CDownsampling::Process(uint8_t, const VpPicture* source, VpPicture* destination) {
    const uint32_t format = source->format;
    const bool pairs = IsPaired420(format);
    const bool subsampled = pairs || IsPlanar420(format);
    const int32_t planes = pairs ? 2 : subsampled || format == kVpRGBPlanar ? 3 : 1;
    if (!HavePlanes(*source, *destination, planes)) {
        return kVpInvalidArgument;
    }

    // Odd sizes round down, so 641 to 320 counts as a halving too.
    const bool half = source->width >> 1 == destination->width && source->height >> 1 == destination->height;
    const bool same = source->width == destination->width && source->height == destination->height;
    for (int32_t i = 0; i < planes; ++i) {
        const Kind kind = i == 0 || !subsampled ? Full : pairs ? ChromaPairs : Chroma;
        const ScalePlane from = PlaneOf(*source, i, kind);
        const ScalePlane to = PlaneOf(*destination, i, kind);
        if (half) {
            HalfDownsample(kind, from, to);
        } else if (same && subsampled) {
            CopyPlane(from, to);
        } else if (!from.IsEmpty() && !to.IsEmpty()) {
            GeneralDownsample(kind, from, to);
        }
    }
    return kVpOk;
}

// An odd last column has no colour of its own.
ScalePlane CDownsampling::PlaneOf(const VpPicture& picture, int32_t index, Kind kind) {
    const bool halved = kind != Full;
    // The width is in bytes. A picture 641 wide has 320 chroma columns, which makes 320 bytes for
    // Chroma and 640 for ChromaPairs.
    const int32_t columns = picture.width >> halved;
    return {picture.plane[index], picture.stride[index], columns << (kind == ChromaPairs),
            picture.height >> halved};
}

void CDownsampling::HalfDownsample(Kind kind, const ScalePlane& from, const ScalePlane& to) const {
    const auto halve = kind == ChromaPairs ? m_kernels.halvePairRow : m_kernels.halveRow;
    for (int32_t row = 0; row < to.height; ++row) {
        // The output has at most half the source's rows, so row `2 * row + 1` is still inside the
        // source.
        halve(from.Row(2 * row), from.Row(2 * row + 1), to.Row(row), to.width);
    }
}

void CDownsampling::GeneralDownsample(Kind kind, const ScalePlane& from, const ScalePlane& to) {
    General& general = m_general[kind];
    const uint32_t components = kind == ChromaPairs ? 2 : 1;
    const uint32_t stepX = Step(from.width, to.width, general.fractionBits);
    const uint32_t wholeX = (1u << general.fractionBits) - 1;
    // Half a sample is 32768 with 16 fraction bits and 16384 with 15. The vertical start below is
    // 1 << 14 because rows have 15 bits in either case.
    const uint32_t startX = general.halfPhase ? 1u << (general.fractionBits - 1) : 0;
    general.scaler.Columns().Build(from.width, to.width, [&](int32_t i) {
        // For pairs, i is split into the component and the pair it belongs to. With a step of
        // 49152 and 15 bits, i = 3 is component 1 of pair 1: position 49152 gives source pair 1
        // and fraction 16384, so it mixes bytes 3 and 5.
        const uint32_t component = i % components;
        const uint32_t position = startX + i / components * stepX;
        // The last byte of the same component. Holding both neighbours to it keeps the right edge
        // from mixing U with V.
        const uint32_t last = static_cast<uint32_t>(from.width) - components + component;
        const uint32_t first = std::min((position >> general.fractionBits) * components + component, last);
        const uint32_t fraction = position & wholeX;
        // The weights add up to wholeX, one less than a full sample, so that both fit 16 bits. In
        // the example they are 16383 and 16384.
        return ColumnMap::Column{{first, std::min(first + components, last)},
                                 static_cast<uint16_t>(wholeX - fraction),
                                 static_cast<uint16_t>(fraction)};
    });
    // What lies at the far edges is taken as it is.
    general.scaler.Scale(
        from, to,
        {general.halfPhase ? 1u << 14 : 0, Step(from.height, to.height, 15),
         kind == ChromaPairs ? to.width - 2 : to.width - general.halfPhase, to.height - general.halfPhase});
}

std::unique_ptr<IStrategy> CreateDownsamplingProcessor(uint32_t features) {
    return std::make_unique<CDownsampling>(features);
}

}  // namespace kivvp
