/*
 * Scales I420 screens down or up to the size that the models take. MakeLuma scales the first plane
 * alone, while MakeBgr scales all planes into m_scaled and then converts them. Both fill in the
 * sizes before the work that can fail, so after false the output must not be used.
 */
#include "CModelPictures.h"

#include <algorithm>

#include "KivPictureLayout.h"
#include "ScalePicture.h"

namespace torva {
namespace {

constexpr uint32_t kLongSide = 512;

}  // namespace

// The longer side sets the factor for both. 1920x1080 gives 3.75 and so 512x288, and 256x128 grows
// to 512x256. A very thin picture such as 2000x2 would round down to no height, hence at least 1.
KivPictureSize CModelPictures::FitToModel(KivPictureSize size) {
    const double across = size.width / double{kLongSide};
    const double down = size.height / double{kLongSide};
    if (across >= down) return {kLongSide, std::max(static_cast<uint32_t>(size.height / across), 1u)};
    return {std::max(static_cast<uint32_t>(size.width / down), 1u), kLongSide};
}

bool CModelPictures::MakeLuma(const KivPictureView& picture, ModelPicture* out) {
    if (!m_framework || !KivHasPlanes(picture)) return false;
    out->source = {picture.width, picture.height};
    out->size = FitToModel(out->source);
    out->bytes.resize(size_t{out->size.width} * out->size.height);
    const VpPicture luma =
        kivvp::DescribePlane(picture.planes[0], picture.width, picture.height, picture.strides[0]);
    VpPicture scaled =
        kivvp::DescribePlane(out->bytes.data(), out->size.width, out->size.height, out->size.width);
    return kivvp::ScalePicture(*m_framework, luma, scaled) == kVpOk;
}

bool CModelPictures::MakeBgr(const KivPictureView& picture, ModelPicture* out) {
    if (!m_framework || !KivHasPlanes(picture) || picture.width < 2 || picture.height < 2) return false;
    out->source = {picture.width, picture.height};
    const KivPictureSize fit = FitToModel(out->source);
    // I420 has one chroma sample for two pixels each way, so odd sides are cut by one, as 287 to
    // 286.
    out->size = {std::max(fit.width & ~1u, 2u), std::max(fit.height & ~1u, 2u)};

    KivVideoFormat format{.video_type = zel::ZelI420, .width = out->size.width, .height = out->size.height};
    m_scaled.resize(KivCalcVideoFrameSize(format));
    KivPictureView scaled{format.video_type, format.width, format.height, {}, {}};
    KivGetVideoPlanes(format, m_scaled.data(), scaled.planes, scaled.strides);
    // Scaling comes first, so that the conversion has to touch the small picture only.
    if (m_converter.DoScale(KivCutToEven(picture), scaled) != ZEL_S_OK) return false;

    out->bytes.resize(size_t{format.width} * format.height * 3);
    const KivPictureView packed{
        zel::ZelBGR24, format.width, format.height, {out->bytes.data()}, {format.width * 3}};
    return m_converter.DoConvert(scaled, packed) == ZEL_S_OK;
}

}  // namespace torva
