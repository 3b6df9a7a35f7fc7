#include "CMyVideoSampleGrabber.h"

#include <algorithm>
#include <cstdlib>

#include "CMyGrabSampleAllocator.h"
#include "DShowTypes.h"
#include "KivLog.h"
#include "KivString.h"
#include "MjpgDecode.h"

namespace torva {

namespace {

constexpr CLSID kGrabberClass{0x04AC3279, 0xF2FD, 0x4028, {0xBD, 0xCD, 0x67, 0x19, 0x40, 0x53, 0xC0, 0x69}};

KivPtr<IKivVideoSample> GetEngineSample(IMediaSample& sample) {
    const auto proxy = KivQueryObject<IKivVideoSampleProxy>(&sample, IID_IKivVideoSampleProxy);
    KivPtr<IKivVideoSample> found;
    if (proxy) proxy->GetVideoSample(found.Out());
    return found;
}

}  // namespace

class CMyVideoSampleGrabber::CInputPin final : public CTransInPlaceInputPin {
public:
    CInputPin(CMyVideoSampleGrabber* grabber, HRESULT* result)
        : CTransInPlaceInputPin(nullptr, grabber, result, KIV_W("Input")), m_grabber(*grabber) {}

    HRESULT GetAllocator(IMemAllocator** allocator) override {
        const HRESULT result = m_grabber.GetGrabAllocator(allocator);
        return result == E_NOTIMPL ? CTransInPlaceInputPin::GetAllocator(allocator) : result;
    }

private:
    CMyVideoSampleGrabber& m_grabber;
};

class CMyVideoSampleGrabber::COutputPin final : public CTransInPlaceOutputPin {
public:
    COutputPin(CMyVideoSampleGrabber* grabber, HRESULT* result)
        : CTransInPlaceOutputPin(nullptr, grabber, result, KIV_W("Output")), m_grabber(*grabber) {}

    HRESULT CheckMediaType(const CMediaType* type) override {
        if (!m_grabber.IsStopped() && m_grabber.UsingDifferentAllocators()) {
            if (*type == m_mt) return S_OK;
            KivLog(1, "CMyVideoSampleGrabberOutputPin::CheckMediaType() VFW_E_TYPE_NOT_ACCEPTED");
            return VFW_E_TYPE_NOT_ACCEPTED;
        }
        HRESULT result = m_grabber.CheckInputType(type);
        const CTransInPlaceInputPin& input = *m_grabber.m_pInput;
        if (result != S_OK || !input.IsConnected() || *type == input.CurrentMediaType()) return result;
        result = input.GetConnected()->QueryAccept(type);
        if (result != S_OK)
            KivLog(1, "CMyVideoSampleGrabberOutputPin::CheckMediaType() QueryAccept FAIL, hr=", result);
        return result;
    }

    HRESULT DecideAllocator(IMemInputPin* receiver, IMemAllocator** allocator) override {
        HRESULT result = m_grabber.GetGrabAllocator(allocator);
        if (result == E_NOTIMPL) return CTransInPlaceOutputPin::DecideAllocator(receiver, allocator);
        if (FAILED(result)) return result;
        ALLOCATOR_PROPERTIES properties{};
        receiver->GetAllocatorRequirements(&properties);
        if (properties.cbAlign == 0) properties.cbAlign = 1;
        result = DecideBufferSize(*allocator, &properties);
        if (SUCCEEDED(result)) result = receiver->NotifyAllocator(*allocator, FALSE);
        if (SUCCEEDED(result)) return result;
        (*allocator)->Release();
        *allocator = nullptr;
        return result;
    }

private:
    CMyVideoSampleGrabber& m_grabber;
};

CMyVideoSampleGrabber::CMyVideoSampleGrabber(HRESULT* result)
    : CTransInPlaceFilter(nullptr, nullptr, kGrabberClass, result, false) {}

HRESULT CMyVideoSampleGrabber::CreateInstance(IGraphBuilder* graph, IBaseFilter** out) {
    HRESULT result = S_OK;
    KivPtr<IBaseFilter> grabber(new CMyVideoSampleGrabber(&result));
    if (SUCCEEDED(result)) result = graph->AddFilter(grabber.Get(), KIV_W("My Video Sample Grabber"));
    if (FAILED(result)) {
        KivLog(0, " Failed to Add My Sample Grabber Filter.,hr=", result);
        return result;
    }
    *out = grabber.Detach();
    return S_OK;
}

HRESULT CMyVideoSampleGrabber::NonDelegatingQueryInterface(REFIID id, void** out) {
    if (!out) return E_POINTER;
    if (id == IID_IMyVideoSampleGrabber) return GetInterface(static_cast<IMyVideoSampleGrabber*>(this), out);
    return CTransInPlaceFilter::NonDelegatingQueryInterface(id, out);
}

CBasePin* CMyVideoSampleGrabber::GetPin(int index) {
    const CAutoLock lock(&m_csFilter);
    if (!m_pInput) {
        HRESULT result = S_OK;
        m_pOutput = std::make_unique<COutputPin>(this, &result);
        m_pInput = std::make_unique<CInputPin>(this, &result);
    }
    return index == 0 ? static_cast<CBasePin*>(m_pInput.get()) : index == 1 ? m_pOutput.get() : nullptr;
}

HRESULT CMyVideoSampleGrabber::SetCallback(IMVSGCallBack* callback) {
    const CAutoLock lock(&m_csReceive);
    m_callback = callback;
    return S_OK;
}

HRESULT CMyVideoSampleGrabber::SetAcceptedMediaType(uint32_t width, uint32_t height,
                                                    std::span<const GUID> subtypes) {
    const CAutoLock lock(&m_csFilter);
    if (!IsStopped()) return E_FAIL;
    m_width = width;
    m_height = height;
    m_subtypes.assign(subtypes.begin(), subtypes.end());
    return S_OK;
}

HRESULT CMyVideoSampleGrabber::SetVideoSampleAllocator(IKivVideoSampleAllocator* allocator) {
    const CAutoLock lock(&m_csFilter);
    if (!IsStopped()) return E_FAIL;
    m_pool = KivPtr(allocator);
    return S_OK;
}

HRESULT CMyVideoSampleGrabber::GetAcceptedMediaType(uint32_t* width, uint32_t* height, REFERENCE_TIME* interval,
                                                    GUID* subtype) {
    const CAutoLock lock(&m_csFilter);
    if (!m_pInput) return E_FAIL;
    if (!m_pInput->IsConnected()) {
        KivLog(0, "CMyVideoSampleGrabber::GetAcceptedMediaType() !m_pInput->IsConnected().");
        return E_FAIL;
    }
    const CMediaType& type = m_pInput->CurrentMediaType();
    const KivPictureInfo picture(type);
    if (!picture.bitmap) {
        KivLog(0,
               "CMyVideoSampleGrabber::GetAcceptedMediaType() m_pInput->CurrentMediaType().FormatType() "
               "unknown.");
        return E_FAIL;
    }
    if (width) *width = picture.bitmap->biWidth;
    if (height) *height = static_cast<uint32_t>(std::abs(int64_t{picture.bitmap->biHeight}));
    if (interval) *interval = *picture.interval;
    if (subtype) *subtype = type.subtype;
    return S_OK;
}

HRESULT CMyVideoSampleGrabber::CheckInputType(const CMediaType* type) {
    const KivPictureInfo picture(*type);
    if (!(type->majortype == MEDIATYPE_Video) || !picture.bitmap) return VFW_E_TYPE_NOT_ACCEPTED;
    const auto refuse = [&](const char* reason, auto... values) {
        KivLog(1, "CMyVideoSampleGrabber::CheckInputType() ", picture.form, " VFW_E_TYPE_NOT_ACCEPTED ", reason,
               values...);
        return VFW_E_TYPE_NOT_ACCEPTED;
    };
    const BITMAPINFOHEADER& bitmap = *picture.bitmap;
    if (m_width != 0 && m_width != static_cast<uint32_t>(bitmap.biWidth))
        return refuse("width not equal, m_ulWidth=", m_width, " biWidth=", bitmap.biWidth);
    if (m_height != 0 && m_height != static_cast<uint32_t>(std::abs(int64_t{bitmap.biHeight})))
        return refuse("height not equal, m_ulHeight=", m_height, " biHeight=", bitmap.biHeight);
    if (picture.interlace_flags != 0) return refuse("dwInterlaceFlags=", picture.interlace_flags);
    for (size_t i = 0; i < m_subtypes.size(); ++i) {
        KivLog(2, "CMyVideoSampleGrabber::CheckInputType() ", picture.form, ", m_psubtypes[", i, "]",
               KivGuidText(m_subtypes[i]), " subtype=", KivGuidText(type->subtype));
        if (m_subtypes[i] == type->subtype) return S_OK;
    }
    return m_subtypes.empty() ? S_OK : VFW_E_TYPE_NOT_ACCEPTED;
}

HRESULT CMyVideoSampleGrabber::GetGrabAllocator(IMemAllocator** allocator) {
    const CAutoLock lock(&m_csFilter);
    if (!m_pool) return E_NOTIMPL;
    if (!allocator) return E_POINTER;
    if (!m_grab_allocator) m_grab_allocator = CMyGrabSampleAllocator::CreateInstance(m_pool.Get());
    *allocator = KivPtr(m_grab_allocator).Detach();
    return S_OK;
}

HRESULT CMyVideoSampleGrabber::Transform(IMediaSample* sample) {
    if (!sample) return E_POINTER;
    if (m_callback) HandleFrame(*m_callback, *sample);
    return S_OK;
}

void CMyVideoSampleGrabber::HandleFrame(IMVSGCallBack& callback, IMediaSample& sample) {
    MVSGFrameInfo frame;
    frame.timestamp = static_cast<uint32_t>(KivNowMs());
    frame.size = std::max<LONG>(sample.GetActualDataLength(), 0);
    if (frame.size == 0) {
        KivLog(0, "CMyVideoSampleGrabber::Transform(), 0 == ts.lSize!");
        return;
    }
    REFERENCE_TIME start = 0, end = 0;
    sample.GetTime(&start, &end);
    if (!callback.IsFrameAccepted(m_distances.Next(frame.timestamp, start))) return;

    const CMediaType& type = m_pInput->CurrentMediaType();
    const KivPictureInfo picture(type);
    frame.subtype = type.subtype;
    frame.width = picture.bitmap ? picture.bitmap->biWidth : 0;
    frame.height = picture.bitmap ? picture.bitmap->biHeight : 0;
    BYTE* data = nullptr;
    if (FAILED(sample.GetPointer(&data))) return;
    const uint32_t video_type = KivGetVideoType(frame.subtype, frame.height);
    m_dump.Write({.video_type = video_type,
                  .width = static_cast<uint32_t>(frame.width),
                  .height = static_cast<uint32_t>(frame.height),
                  .timestamp = frame.timestamp},
                 data, frame.size);
    KivPtr<IKivVideoSample> picture_sample = GetEngineSample(sample);
    if (video_type == zel::ZelMJPG) {
        picture_sample = m_pool ? MjpgDecode(*m_pool, data, frame.size, "CMyVideoSampleGrabber") : nullptr;
        if (!picture_sample) {
            KivLog(0, "CMyVideoSampleGrabber::Transform(), MjpgDecode failed!");
            return;
        }
        picture_sample->GetDataLength(&frame.size);
        frame.subtype = KivGetSubtype(zel::ZelI420);
        frame.is_decoded = true;
    }
    frame.sample = picture_sample.Get();
    frame.data = data;
    callback.MVSGCallBack(frame);
}

}  // namespace torva
