/*
 * Hands conversions to the pixel framework and helps where it refuses. Process wraps both records
 * as framework pictures without copying pixels. Planar RGB is first merged into m_packed; Convert
 * then tries the direct way and, on kVpNotSupported alone, goes through m_i420. Both buffers are
 * members, sized again for each picture that needs them, so one object serves one call at a time.
 */
#include "ColorMethod.h"

#include <libyuv/planar_functions.h>

#include <algorithm>

#include "PictureFormat.h"

namespace {

VpPicture PictureOf(const VPPictureInfo& info) {
    VpPicture picture;
    std::copy_n(info.planes, 3, picture.plane);
    std::copy_n(info.strides, 3, picture.stride);
    picture.width = info.width;
    picture.height = info.height;
    picture.format = info.format;
    // The framework wants all planes set: pairs twice, where these records point at the second sample of the
    // pair, and packed pixels three times.
    const uint32_t code = info.format & ~kVpBottomUp;
    if (kivvp::IsPaired420(code)) picture.plane[2] = picture.plane[1];
    if (kivvp::IsPacked32(code)) picture.plane[1] = picture.plane[2] = picture.plane[0];
    return picture;
}

}  // namespace

// The framework's results are this library's: invalid argument and not supported have the same numbers.
static_assert(kVpInvalidArgument == VP_RET_INVALID_PARAM && kVpNotSupported == VP_RET_NOT_SUPPORTED);

int32_t ColorMethod::Process(const VPPictureInfo* source, VPPictureInfo* destination) {
    if (!source || !destination || !source->planes[0] || !destination->planes[0]) return VP_RET_INVALID_PARAM;
    const VpPicture from = PictureOf(*source);
    if (from.format != kVpRGBPlanar) return Convert(from, PictureOf(*destination));
    return PackRgb(from) ? Convert(m_packed.Picture(), PictureOf(*destination)) : VP_RET_INVALID_PARAM;
}

int32_t ColorMethod::Convert(const VpPicture& source, VpPicture destination) {
    // The first attempt gets a copy of the record, so that the second starts from destination as
    // the caller gave it.
    VpPicture direct = destination;
    int32_t result = m_vp.Process(kVpConvertColor, &source, &direct);
    if (result != kVpNotSupported) return result;
    // Clearing the lowest bit makes both sides even, as halved chroma needs: 641 by 481 becomes
    // 640 by 480.
    if (!m_i420.Resize(kVpI420, source.width & ~1, source.height & ~1)) return VP_RET_INVALID_PARAM;
    result = m_vp.Process(kVpConvertColor, &source, &m_i420.Picture());
    return result == kVpOk ? m_vp.Process(kVpConvertColor, &m_i420.Picture(), &destination) : result;
}

bool ColorMethod::PackRgb(const VpPicture& planar) {
    // The narrowest stride stands for all three, and a negative one fails the test against the
    // width too.
    const int32_t narrowest = *std::min_element(planar.stride, planar.stride + 3);
    if (!kivvp::HavePlanes(planar, planar, 3) || narrowest < planar.width ||
        !m_packed.Resize(kVpRGB24, planar.width, planar.height)) {
        return false;
    }
    const VpPicture& packed = m_packed.Picture();
    libyuv::MergeRGBPlane(planar.plane[0], planar.stride[0], planar.plane[1], planar.stride[1], planar.plane[2],
                          planar.stride[2], packed.plane[0], packed.stride[0], planar.width, planar.height);
    return true;
}
