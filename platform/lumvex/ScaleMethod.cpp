#include "ScaleMethod.h"

#include <libyuv/scale.h>

#include <algorithm>

namespace {

using kivvp::BilinearScaler;
using kivvp::ColumnMap;
using kivvp::ScalePlane;

constexpr int32_t kMaxSide = 40960;

ScalePlane PlaneOf(const VPPictureInfo& picture, int32_t index, bool subsampled) {
    const int32_t shift = subsampled && index > 0;
    return {picture.planes[index], picture.strides[index], picture.width >> shift, picture.height >> shift};
}

bool IsValid(const VPPictureInfo& picture, bool subsampled) {
    if (picture.width < 1 || picture.width > kMaxSide || picture.height < 1 || picture.height > kMaxSide)
        return false;
    for (int32_t i = 0; i < 3; ++i) {
        const ScalePlane plane = PlaneOf(picture, i, subsampled);
        if (!plane.bytes || plane.stride < plane.width) return false;
    }
    return true;
}

// Between whole and half size libyuv has fast code for three quarters alone; ours takes a fifth of its time
// elsewhere.
bool IsOwnRatio(int32_t from, int32_t to) {
    return to <= from && 2 * to > from && 4 * to != 3 * from;
}

void ScaleByLibrary(const ScalePlane& from, const ScalePlane& to) {
    libyuv::ScalePlane(from.bytes, static_cast<int>(from.stride), from.width, from.height, to.bytes,
                       static_cast<int>(to.stride), to.width, to.height, libyuv::kFilterBox);
}

}  // namespace

int32_t ScaleMethod::Process(const VPPictureInfo* source, VPPictureInfo* destination) {
    if (!source || !destination) return VP_RET_INVALID_PARAM;
    if (source->format != kVpI420 && source->format != kVpRGBPlanar) return VP_RET_NOT_SUPPORTED;
    const bool subsampled = source->format == kVpI420;
    if (!IsValid(*source, subsampled)) return VP_RET_INVALID_PARAM;

    if (m_target == IntoOwnMemory || !destination->planes[0]) {
        if (!m_own.Resize(source->format, destination->width, destination->height)) return VP_RET_INVALID_PARAM;
        std::copy_n(m_own.Picture().plane, 3, destination->planes);
        std::copy_n(m_own.Picture().stride, 3, destination->strides);
    } else if (!IsValid(*destination, subsampled)) {
        return VP_RET_INVALID_PARAM;
    }
    for (int32_t i = 0; i < 3; ++i) {
        ScalePlane(subsampled && i > 0 ? m_chroma : m_luma, PlaneOf(*source, i, subsampled),
                   PlaneOf(*destination, i, subsampled));
    }
    return VP_RET_SUCCESS;
}

int32_t ScaleMethod::SetOption(uint32_t option, const void*) {
    return option == VP_OPTION_SCALE_KEEP_MEMORY || option == VP_OPTION_SCALE_LANCZOS ? VP_RET_SUCCESS
                                                                                      : VP_RET_NOT_SUPPORTED;
}

// Far reductions begin with averages of 2 x 2, which cost least and leave no sample out.
ScalePlane ScaleMethod::Halved(const kivvp::ScalePlane& plane) {
    const kivvp::ScalePlane whole{plane.bytes, plane.stride, plane.width & ~1, plane.height & ~1};
    const int32_t width = plane.width / 2;
    const int32_t height = plane.height / 2;
    m_half.resize(std::max(m_half.size(), static_cast<size_t>(width) * height));
    const kivvp::ScalePlane half{m_half.data(), width, width, height};
    ScaleByLibrary(whole, half);
    return half;
}

void ScaleMethod::ScalePlane(BilinearScaler& scaler, kivvp::ScalePlane from, const kivvp::ScalePlane& to) {
    if (from.IsEmpty() || to.IsEmpty()) return;
    if (2 * to.width < from.width && 2 * to.height < from.height) from = Halved(from);
    if (!IsOwnRatio(from.width, to.width) || !IsOwnRatio(from.height, to.height))
        return ScaleByLibrary(from, to);
    // Samples lie in the middle of what they stand for.
    const auto last = static_cast<uint32_t>(from.width - 1);
    scaler.Columns().Build(from.width, to.width, [&](int32_t i) {
        const int64_t position = (2 * i + 1) * (int64_t{from.width} << 15) / to.width - 32768;
        const auto first = static_cast<uint32_t>(position >> 16);
        const auto fraction = static_cast<uint16_t>(position);
        return ColumnMap::Column{
            {first, std::min(first + 1, last)}, static_cast<uint16_t>(65535 - fraction), fraction};
    });
    const auto step = static_cast<uint32_t>((int64_t{from.height} << 15) / to.height);
    scaler.Scale(from, to, {step / 2 - (1 << 14), step, to.width, to.height});
}
