#include "CFrameInput.h"

#include <utility>

#include "CKivVideoBrightenFilter.h"
#include "CKivVideoRetouchFilter.h"
#include "KivLog.h"
#include "KivSideData.h"

namespace torva {
namespace {

KivVideoFormat AsI420(KivVideoFormat format) {
    format.video_type = zel::ZelI420;
    return format;
}

}  // namespace

CFrameInput::CFrameInput(KivPtr<IKivVideoSampleAllocator> pool) : m_pool(pool), m_maker(std::move(pool)) {}

std::shared_ptr<CKivVideoEnhanceFilter> CFrameInput::Filters::Get() const {
    if (retouch) return retouch;
    return brighten;
}

template <class Filter>
bool CFrameInput::Enable(std::shared_ptr<Filter> Filters::*filter, bool enabled) {
    std::shared_ptr<Filter> made;  // or the old one, which goes behind the lock
    if (enabled) {
        if (m_filters.Get().*filter) return true;
        made = std::make_shared<Filter>(m_pool);
        if (made->Init() != ZEL_S_OK) return false;
    }
    m_filters.Use([&](Filters& filters) {
        if (!enabled || !(filters.*filter)) std::swap(filters.*filter, made);
    });
    return true;
}

bool CFrameInput::EnableBrighten(bool enabled) {
    return Enable(&Filters::brighten, enabled);
}

bool CFrameInput::EnableRetouch(bool enabled) {
    return Enable(&Filters::retouch, enabled);
}

bool CFrameInput::ChooseConverter(bool library) {
    const std::lock_guard lock(m_lock);
    return m_maker.ChooseConverter(library);
}

KivResult CFrameInput::Turn(const KivPictureView& from, const KivVideoFormat& format, uint32_t angle,
                            KivPtr<IKivVideoSample>* out) {
    const KivResult result = m_maker.Turn(from, format, angle, out);
    if (angle == 0 || result == ZEL_S_OK) return result;
    if (result == ZEL_E_OUTOFMEMORY) {
        KivLogEvery(
            30, 0, "CKivVideoProcessing::DoVideoRotate,Failed to GetSample on VideoSampleAllocator, videotype=",
            from.video_type);
        return result;
    }
    KivLogEvery(30, 0, "CKivVideoProcessing::DoVideoRotate() , Video Rotate failed!, ret=", result);
    return m_maker.Make(from, format, out);  // better lying than none
}

KivResult CFrameInput::Read(IKivVideoSample* sample, const Wishes& wishes, Pictures* out) {
    const std::shared_ptr<CKivVideoEnhanceFilter> filter = m_filters.Get().Get();
    KivVideoFormat format;
    sample->GetVideoFormat(&format);
    KivPtr<IKivVideoSample> picture(sample);
    bool is_shared = true;
    const auto put = [&](KivPtr<IKivVideoSample> made) {
        if (!made) return;
        picture = std::move(made);
        is_shared = false;
    };

    const std::lock_guard lock(m_lock);
    KivResult result = ZEL_S_OK;
    if (wishes.angle != 0) {  // regions and masks don't turn, and stay behind
        KivPtr<IKivVideoSample> turned;
        const KivVideoFormat kept = wishes.keeps_type ? format : AsI420(format);
        result = Turn(KivViewSample(sample), kept, wishes.angle, &turned);
        put(std::move(turned));
    }
    if (filter && result == ZEL_S_OK) put(filter->Process(picture.Get()));

    picture->GetVideoFormat(&format);
    const bool is_i420 = format.video_type == zel::ZelI420;
    if (result == ZEL_S_OK && is_i420 && !is_shared) {
        out->i420 = std::move(picture);
        return ZEL_S_OK;
    }
    if (result == ZEL_S_OK && (wishes.i420 || is_i420)) {
        result = m_maker.Make(KivViewSample(picture.Get()), AsI420(format), &out->i420);
        if (result == ZEL_S_OK) KivCopySideData(picture.Get(), out->i420.Get());
    }
    if (result == ZEL_E_OUTOFMEMORY) {
        KivLogEvery(30, 0,
                    "CKivVideoProcessing::ProcessML(IKivVideoSample),Failed to GetSample(pI420Sample) on "
                    "VideoSampleAllocator!");
    } else if (result != ZEL_S_OK) {
        KivLogEvery(30, 0, "CKivVideoProcessing::ProcessML(IKivVideoSample),Failed to do CSC convert");
    } else if (wishes.keeps_type && !is_i420) {
        out->original = std::move(picture);
        out->is_shared = is_shared;
    }
    return result;
}

KivResult CFrameInput::Read(const VideoRawDataPack& pack, uint32_t angle, KivPtr<IKivVideoSample>* out) {
    const KivPictureView view = KivViewPack(pack);
    if (view.width == 0 || view.height == 0 || pack.rotation % 90 != 0 || pack.rotation > 270 ||
        pack.data_length == 0 || view.strides[0] == 0 || !KivHasPlanes(view)) {
        return ZEL_E_INVALIDARG;
    }
    const std::shared_ptr<CKivVideoEnhanceFilter> filter = m_filters.Get().Get();

    const std::lock_guard lock(m_lock);
    KivResult result = ZEL_S_OK;
    KivPtr<IKivVideoSample> enhanced;
    if (filter) {
        VideoRawDataPack turned = pack;
        turned.rotation = angle;
        enhanced = filter->Process(turned);
    }
    if (enhanced) {
        KivVideoFormat format;
        enhanced->GetVideoFormat(&format);
        result = m_maker.Make(KivViewSample(enhanced.Get()), AsI420(format), out);
    } else {
        result = Turn(view, AsI420(pack.format), angle, out);
    }
    if (result == ZEL_E_OUTOFMEMORY) {
        KivLogEvery(30, 0,
                    "CKivVideoProcessing::ProcessML(VideoPack),Failed to GetSample(pI420Sample) on "
                    "VideoSampleAllocator!");
    } else if (result != ZEL_S_OK) {
        KivLogEvery(30, 0, "CKivVideoProcessing::ProcessML(VideoPack),Failed to do CSC convert");
    }
    return result;
}

}  // namespace torva
