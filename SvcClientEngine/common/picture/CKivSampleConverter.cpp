#include "CKivSampleConverter.h"

#include <algorithm>

#include "IKivVP.h"
#include "KivPictureLayout.h"
#include "KivSideData.h"
#include "KivVideoTypes.h"

namespace torva {

VpPicture CKivSampleConverter::Describe(const KivPictureView& view) {
    const KivPictureView whole = KivRepeatPlanes(view);
    VpPicture picture;
    std::copy_n(whole.planes, 3, picture.plane);
    std::copy_n(whole.strides, 3, picture.stride);
    picture.width = static_cast<int32_t>(view.width);
    picture.height = static_cast<int32_t>(view.height);
    picture.format = KivGetVideoType(view.video_type).pixel_format;
    return picture;
}

int32_t CKivSampleConverter::CreateFramework(kivvp::IKivVP** framework) {
    void* created = nullptr;
    const int32_t result = CreateVpInterface(&created, kVpObjectFlags);
    m_pBrovVP = static_cast<kivvp::IKivVP*>(created);
    if (framework) *framework = m_pBrovVP;
    return result;
}

void CKivSampleConverter::DestroyFramework() {
    if (m_pBrovVP) DestroyVpInterface(m_pBrovVP, kVpObjectFlags);
    m_pBrovVP = nullptr;
}

KivResult CKivSampleConverter::Convert(IKivVideoSample* source, IKivVideoSample* destination, uint32_t offset) {
    if (!m_pBrovVP || !source || !destination) return ZEL_E_INVALIDARG;
    KivCopyRectList(source, destination);
    const KivPictureView from = KivViewSample(source), to = KivViewSample(destination);
    if (!KivHasPlanes(from) || !KivHasPlanes(to)) return ZEL_E_INVALIDARG;
    return ConvertPicture(from, to, offset, kSample);
}

KivResult CKivSampleConverter::ConvertPack(IKivVideoSample* destination, VideoRawDataPack* source,
                                           uint32_t offset) {
    if (!m_pBrovVP || !source || !destination) return ZEL_E_INVALIDARG;
    const KivPictureView from = KivViewPack(*source), to = KivViewSample(destination);
    if (!KivHasPlanes(from) || !KivHasPlanes(to)) return ZEL_E_INVALIDARG;
    if (to.video_type == zel::ZelI420) {
        if (source->rotation % 90 != 0 || source->rotation > 270) return ZEL_E_INVALIDARG;
        KivSetPictureLength(destination);
        return source->rotation == 0 ? ConvertPicture(from, to, offset, kPack)
                                     : ConvertTurned(from, to, offset, source->rotation);
    }
    const bool same = to.video_type == from.video_type && to.video_type != zel::ZelNV12;
    if (same || to.video_type == zel::ZelVideoTypeNone) return CopyRawDataToSample(destination, source);
    return ConvertPicture(from, to, offset, kPack);
}

// The framework turns 4:2:0 pictures; others become I420 first, and what can't leaves the destination alone.
KivResult CKivSampleConverter::ConvertTurned(const KivPictureView& source, const KivPictureView& destination,
                                             uint32_t offset, uint32_t angle) {
    KivPictureView upright = KivCutToEven(source);
    if (!KivGetVideoType(source.video_type).Is420()) {
        if (!ReserveScratch(upright.width, upright.height, &upright)) return ZEL_E_OUTOFMEMORY;
        if (const KivResult result = ConvertPicture(source, upright, 0, kPack); result != ZEL_S_OK)
            return result;
    }
    const bool quarter = angle % 180 != 0;
    const uint32_t width = quarter ? upright.height : upright.width;
    const uint32_t height = quarter ? upright.width : upright.height;
    KivPictureView place = destination;
    if (const KivResult result = KivPlacePicture(place, width, height, offset); result != ZEL_S_OK)
        return result;
    const int32_t result = Process(upright, place, angle);
    return result == kVpOk ? ZEL_S_OK : OnTurnFailed(result, source);
}

int32_t CKivSampleConverter::Process(const KivPictureView& source, const KivPictureView& destination,
                                     uint32_t angle) {
    const VpPicture from = Describe(source);
    VpPicture to = Describe(destination);
    if (angle != 0) m_pBrovVP->SetParam(kVpConvertColor, &angle);
    const int32_t result = m_pBrovVP->Process(kVpConvertColor, &from, &to);
    if (result != kVpOk && angle != 0) {
        angle = 0;  // a refused call leaves it to the next one
        m_pBrovVP->SetParam(kVpConvertColor, &angle);
    }
    return result;
}

bool CKivSampleConverter::ReserveScratch(uint32_t width, uint32_t height, KivPictureView* i420) {
    const KivVideoFormat format{.video_type = zel::ZelI420, .width = width, .height = height};
    const uint64_t size = KivCalcVideoFrameSize(format);
    if (size > kKivMaxPictureSize || !m_Scratch.Reserve(size)) return false;
    *i420 = {zel::ZelI420, width, height, {}, {}};
    return KivGetVideoPlanes(format, m_Scratch.GetData(), i420->planes, i420->strides) == ZEL_S_OK;
}

}  // namespace torva
