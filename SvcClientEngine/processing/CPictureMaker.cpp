#include "CPictureMaker.h"

#include <algorithm>
#include <utility>

#include "CKivVideoColorspaceConverter.h"
#include "CKivVideoColorspaceConverterNew.h"
#include "IKivVP.h"

namespace torva {
namespace {

VideoRawDataPack MakePack(const KivPictureView& picture, KivVideoFormat format, uint32_t angle) {
    format.video_type = picture.video_type;
    format.width = picture.width;
    format.height = picture.height;
    VideoRawDataPack pack{.format = format, .rotation = angle, .data_length = 1};
    std::copy_n(picture.planes, 3, pack.planes);
    std::copy_n(picture.strides, 3, pack.strides);
    return pack;
}

}  // namespace

CPictureMaker::CPictureMaker(KivPtr<IKivVideoSampleAllocator> pool) : m_pool(std::move(pool)) {
    ChooseConverter(false);
}

bool CPictureMaker::ChooseConverter(bool library) {
    std::unique_ptr<IKivVideoColorspaceConverterEx> converter;
    if (library) {
        converter = std::make_unique<CKivVideoColorspaceConverterNew>();
    } else {
        converter = std::make_unique<CKivVideoColorspaceConverter>();
    }
    kivvp::IKivVP* framework = nullptr;
    if (converter->Init(&framework) == 0) return false;
    m_converter = std::move(converter);
    m_framework = framework;
    return true;
}

KivResult CPictureMaker::GetSample(KivVideoFormat format, KivPtr<IKivVideoSample>* out) {
    format.width &= ~1u;
    format.height &= ~1u;
    return GetExactSample(format, out);
}

KivResult CPictureMaker::GetExactSample(const KivVideoFormat& format, KivPtr<IKivVideoSample>* out) {
    if (format.width == 0 || format.height == 0) return ZEL_E_INVALIDARG;
    KivPtr<IKivVideoSample> sample;
    m_pool->GetSample(&format, sample.Out(), true);
    // Others' pools may keep their pictures where they can't be written.
    if (!KivHasPlanes(sample.Get())) return ZEL_E_OUTOFMEMORY;
    *out = std::move(sample);
    return ZEL_S_OK;
}

KivResult CPictureMaker::Copy(const KivPictureView& from, const KivVideoFormat& format,
                              KivPtr<IKivVideoSample>* out) {
    if (!KivHasPlanes(from)) return ZEL_E_INVALIDARG;
    const KivResult result = GetExactSample(format, out);
    if (result == ZEL_S_OK) KivCopyPicture(from, KivViewSample(out->Get()));
    return result;
}

KivResult CPictureMaker::Make(const KivPictureView& from, KivVideoFormat format, KivPtr<IKivVideoSample>* out) {
    if (!m_converter || !KivHasPlanes(from)) return ZEL_E_INVALIDARG;
    format.width = from.width;
    format.height = from.height;
    KivPtr<IKivVideoSample> sample;
    if (const KivResult result = GetSample(format, &sample); result != ZEL_S_OK) return result;
    if (from.video_type == format.video_type) {
        KivCopyPicture(KivCutToEven(from), KivViewSample(sample.Get()));
    } else {
        VideoRawDataPack pack = MakePack(from, format, 0);
        const KivResult result = m_converter->ConvertPack(sample.Get(), &pack, 0);
        if (result != ZEL_S_OK) return result;
    }
    *out = std::move(sample);
    return ZEL_S_OK;
}

KivResult CPictureMaker::Turn(const KivPictureView& from, KivVideoFormat format, uint32_t angle,
                              KivPtr<IKivVideoSample>* out) {
    if (!m_converter || !KivHasPlanes(from) || angle % 90 != 0 || angle > 270) return ZEL_E_INVALIDARG;
    if (angle == 0) return Make(from, format, out);
    format.width = from.width & ~1u;
    format.height = from.height & ~1u;
    if (angle != 180) std::swap(format.width, format.height);
    const KivVideoType& type = KivGetVideoType(from.video_type);
    if (format.video_type == from.video_type && type.planes[0].bytes == 4 && !type.bottom_up) {
        return TurnPacked(from, format, angle, out);
    }
    KivPtr<IKivVideoSample> sample;
    format.video_type = zel::ZelI420;
    if (const KivResult result = GetSample(format, &sample); result != ZEL_S_OK) return result;
    VideoRawDataPack pack = MakePack(from, format, angle);
    if (const KivResult result = m_converter->ConvertPack(sample.Get(), &pack, 0); result != ZEL_S_OK) {
        return result;
    }
    *out = std::move(sample);
    return ZEL_S_OK;
}

// The framework turns packed pictures only when their rows lie without a gap.
KivResult CPictureMaker::TurnPacked(const KivPictureView& from, KivVideoFormat format, uint32_t angle,
                                    KivPtr<IKivVideoSample>* out) {
    KivPictureView source = KivCutToEven(from);
    KivPtr<IKivVideoSample> packed, turned;
    if (source.strides[0] != source.width * 4) {
        if (const KivResult result = Make(from, format, &packed); result != ZEL_S_OK) return result;
        source = KivViewSample(packed.Get());
    }
    if (const KivResult result = GetSample(format, &turned); result != ZEL_S_OK) return result;
    const VpPicture source_record = CKivSampleConverter::Describe(source);
    VpPicture turned_record = CKivSampleConverter::Describe(KivViewSample(turned.Get()));
    if (m_framework->SetParam(kVpRotate, &angle) != kVpOk ||
        m_framework->Process(kVpRotate, &source_record, &turned_record) != kVpOk) {
        return ZEL_E_FAIL;
    }
    *out = std::move(turned);
    return ZEL_S_OK;
}

}  // namespace torva
