#include "CKivHWDecodeAdapter.h"

#include <numeric>

#include "CKivHWDecoder.h"
#include "CKivHostDecoder.h"
#include "KivLog.h"
#include "KivOptionValue.h"

namespace torva {
namespace {

constexpr uint32_t ToEven(uint32_t size) {
    return (size + 1) & ~1u;
}

}  // namespace

IKivDecoder* CKivHWDecodeAdapter::AccquireMe(IKivVideoSampleAllocator* allocator) {
    const KivPtr<CKivHWDecodeAdapter> adapter(new CKivHWDecodeAdapter(allocator));
    if (!adapter->m_Place) return nullptr;
    KivLog(2, "AccquireMe(CKivHWDecodeAdapter), cHWDecoder=", static_cast<const void*>(adapter.Get()));
    return adapter->createParser() == ZEL_S_OK ? KivPtr<IKivDecoder>(adapter).Detach() : nullptr;
}

void CKivHWDecodeAdapter::DropMe(IKivDecoder* decoder) {
    if (!decoder) return;
    uint32_t codec_type = 0;
    decoder->GetCodecType(&codec_type);
    KivLog(2, "DropMe(CKivHWDecodeAdapter), cHWDecoder=", static_cast<const void*>(decoder),
           ",CodecType=", codec_type);
    decoder->Release();
}

CKivHWDecodeAdapter::~CKivHWDecodeAdapter() {
    KivLog(3, "CKivHWDecodeAdapter::~CKivHWDecodeAdapter begin");
    CKivHWDecodeAdapter::Uninit();
    KivLog(2, "CKivHWDecodeAdapter::~CKivHWDecodeAdapter end");
}

KivResult CKivHWDecodeAdapter::Init(uint32_t video_type, uint32_t codec_type, uint32_t hardware,
                                    IKivVideoDecoderSink* sink) {
    if (hardware == 0) return ZEL_E_INVALIDARG;
    Guard guard(m_Lock);
    KivLog(2, "CKivHWDecodeAdapter::Init, codecType:", codec_type, ", m_bExternalDecoder=", m_bExternalDecoder);
    if (m_bInitialized) return ZEL_S_OK;
    if (KivVideoTypeToPixelFormat(video_type) == kKivNoPixelFormat) return ZEL_E_NOTIMPL;
    if (m_pDecoder) m_pDecoder->Close();  // a Reset after Uninit has opened it
    if (const KivResult result = InitParser(video_type, codec_type); result != ZEL_S_OK) return result;
    if (m_Converter.Init(nullptr) == 0) return ZEL_E_FAIL;
    m_pHWDecoder = m_bExternalDecoder ? CKivHostDecoder::Create(sink) : CKivHWDecoder::Create(*this);
    KivLog(2, "CKivHWDecodeAdapter::Init, create&init HW decoder");
    if (!m_pHWDecoder) return ZEL_E_FAIL;
    m_pSink = sink;
    m_bInitialized = true;
    return ZEL_S_OK;
}

KivResult CKivHWDecodeAdapter::Uninit() {
    std::shared_ptr<IKivHWDecoder> hardware;
    {
        Guard guard(m_Lock);
        UninitParser();
        hardware.swap(m_pHWDecoder);
        m_pSink = nullptr;
        m_bInitialized = false;
    }
    if (hardware) hardware->Silence();
    KivLog(2, "CKivHWDecodeAdapter::Unint end");
    return ZEL_S_OK;
}

// The hardware itself begins anew with the next parameter sets.
KivResult CKivHWDecodeAdapter::Reset(uint32_t video_type, uint32_t codec_type, uint32_t hardware) {
    if (hardware == 0) return ZEL_E_INVALIDARG;
    Guard guard(m_Lock);
    const int32_t closed = UninitParser();
    KivLog(2, "CKivHWDEcodeAdapter::Reset UninitParser, ret=", closed);
    const KivResult created = createParser();
    KivLog(2, "CKivHWDEcodeAdapter::Reset createParser, ret=", created);
    const KivResult result = InitParser(video_type, codec_type);
    KivLog(2, "CKivHWDEcodeAdapter::Reset InitParser, ret=", result);
    if (result != ZEL_S_OK) m_pDecoder.Destroy();
    m_ParamSets.Clear();
    m_bInError = false;
    return result;
}

KivResult CKivHWDecodeAdapter::SetOption(uint32_t option, const void* value) {
    Guard guard(m_Lock);
    if (!m_pDecoder) return ZEL_E_POINTER;
    if (!value) return ZEL_E_INVALIDARG;
    if (option == DECODER_CONFIG_VIEW_INFO) {
        m_ViewInfo = As<KivViewInfo>(value);
        m_bViewInfoPending = true;
        return ZEL_S_OK;
    }
    KivLog(2, "CKivHWDecodeAdapter::SetOption,id=", option,
           ",option=", option == DECODER_CONFIG_CONTENT_SEI ? As<uint8_t>(value) : As<uint32_t>(value));
    switch (option) {
        case DECODER_CONFIG_FRAME_NUM:
            return static_cast<KivResult>(m_pDecoder->SetParam(DECODER_OPTION_FRAME_NUM, value));
        case DECODER_CONFIG_ERROR_CON_IDC:
            return static_cast<KivResult>(m_pDecoder->SetParam(DECODER_OPTION_ERROR_CON_IDC, value));
        default:
            return ZEL_S_OK;
    }
}

KivResult CKivHWDecodeAdapter::SetP2Pmode(uint8_t on) {
    KivLog(2, "CKivHWDecodeAdapter::SetP2Pmode is ", on);
    return ZEL_S_OK;
}

KivResult CKivHWDecodeAdapter::IsHWDecoder(uint32_t* hardware) {
    if (!hardware) return ZEL_E_POINTER;
    *hardware = !m_bLost;
    return ZEL_S_OK;
}

KivResult CKivHWDecodeAdapter::SetExternalDecoder(uint8_t on) {
    Guard guard(m_Lock);
    m_bExternalDecoder = on != 0;
    return ZEL_S_OK;
}

KivResult CKivHWDecodeAdapter::SetHWDecoderParams(uint32_t value1, uint32_t value2) {
    Guard guard(m_Lock);
    m_uCsi = value1;
    m_uVid = value2;
    return ZEL_S_OK;
}

KivResult CKivHWDecodeAdapter::DecodeFrame(uint32_t time_stamp, const uint8_t* data, int32_t length,
                                           uint8_t* picture_out, uint8_t) {
    const KivPtr<IKivDecoder> self(this);     // until the lock is free
    std::shared_ptr<IKivHWDecoder> hardware;  // so that it, too, ends without the lock
    Guard guard(m_Lock);
    if (const KivResult result = CheckInput(data, length); result != ZEL_S_OK) return result;
    const CKivCodecDecoderHolder::Use use(m_pDecoder);
    hardware = m_pHWDecoder;

    CodecParseInfo info;
    if (const int32_t state = Parse(time_stamp, data, length, info); state != 0) {
        return HandleParseError(state, time_stamp);
    }
    if (info.nal_count <= 0) return ZEL_S_OK;
    if (std::exchange(m_bInError, false)) {
        KivLog(2, "CKivHWDecodeAdapter::DecodeFrame DecodeParser recovered, ts=", time_stamp);
    }
    const std::span lengths(info.nal_lengths, static_cast<size_t>(info.nal_count));
    const size_t size = std::accumulate(lengths.begin(), lengths.end(), size_t{0});
    const KivResult result = FeedHardware(*hardware, {{info.nal_units, size},
                                                      lengths,
                                                      static_cast<uint32_t>(info.iSpsWidthInPixel),
                                                      static_cast<uint32_t>(info.iSpsHeightInPixel),
                                                      static_cast<uint32_t>(info.output_time_stamp)});
    if (result != ZEL_S_OK) {
        m_ParamSets.Clear();  // so that the next ones start the hardware again
        m_bLost = hardware->IsLost();
        return RequestKeyFrame();
    }
    if (picture_out) *picture_out = 1;
    if (!m_pDecoder.IsReplaced()) ReportColor();
    return ZEL_S_OK;
}

KivResult CKivHWDecodeAdapter::FeedHardware(IKivHWDecoder& hardware, const KivAccessUnit& unit) {
    if (m_ParamSets.Update(unit)) {
        KivLog(2, "CKivHWDecodeAdapter::ScanForParamSets, will reset decoder, width=", unit.width,
               ", height=", unit.height);
        if (const KivResult result = hardware.Reset(unit); result != ZEL_S_OK) {
            KivLogEvery(30, 0, "CKivHWDecodeAdapter::ScanForParamSets m_pHWDecoder reset fail");
            KivLogEvery(30, 0, "CKivHWDecodeAdapter::DecodeFrame, ScanForParamSets fail, ts=", unit.time_stamp,
                        ", len=", unit.bytes.size(), ", iSpsWidthInPixel=", unit.width,
                        ", iSpsHeightInPixel=", unit.height);
            return result;
        }
    }
    if (std::exchange(m_bViewInfoPending, false))
        hardware.SetFrameInfo(unit.time_stamp, m_uCsi, m_uVid, m_ViewInfo);
    const KivResult result = hardware.DecodeFrame(unit);
    if (result != ZEL_S_OK) {
        KivLogEvery(30, 0, "CKivHWDecodeAdapter::DecodeFrame, m_pHWDecoder->DecodeFrame failed hr = ", result,
                    ",timestamp=", unit.time_stamp);
    }
    return result;
}

KivResult CKivHWDecodeAdapter::RequestKeyFrame() {
    Tell(&IKivVideoDecoderSink::OnKeyFrameLost);
    return ZEL_E_FAIL;
}

// A picture that is only not complete yet is no failure.
KivResult CKivHWDecodeAdapter::HandleParseError(int32_t state, uint32_t time_stamp) {
    if (state & CODEC_STATE_FRAME_PENDING) return ZEL_S_OK;
    if (!std::exchange(m_bInError, true)) {
        KivLog(2, "CKivHWDecodeAdapter::DecodeFrame DecodeParser return error hr=", state, ", ts=", time_stamp);
    }
    if (state & (CODEC_STATE_BITSTREAM_ERROR | CODEC_STATE_NO_PARAMETER_SETS)) return RequestKeyFrame();
    if ((state & CODEC_STATE_DATA_NOT_SUPPORTED) && !Tell(&IKivVideoDecoderSink::OnDataNotSupported))
        return ZEL_E_FAIL;
    int32_t loss = -1;
    m_pDecoder->GetParam(DECODER_OPTION_LOSS_STATE, &loss);
    const bool lost =
        loss == CODEC_LOSS_BASE || (loss == CODEC_LOSS_BELOW && (state & CODEC_STATE_REFERENCE_LOST));
    return lost ? RequestKeyFrame() : ZEL_E_FAIL;
}

// From the graphics adapter's decoder, within DecodeFrame.
KivResult CKivHWDecodeAdapter::OnDecoded(const KivPictureView& picture, uint32_t time_stamp) {
    // Chroma needs even sides: an odd last column or row only isn't shown.
    KivVideoFormat format{zel::ZelI420, ToEven(picture.width), ToEven(picture.height), 0, time_stamp, 0, 0};
    KivPtr<IKivVideoSample> sample;
    if (m_pSampleAllocator->GetSample(&format, sample.Out(), true) != ZEL_S_OK) return ZEL_E_OUTOFMEMORY;
    KivPictureView even = picture;
    even.width = format.width;
    even.height = format.height;
    if (const KivResult result = m_Converter.DoConvert(even, KivViewSample(sample.Get())); result != ZEL_S_OK)
        return result;
    if (format.width != picture.width || format.height != picture.height) {
        format.width = picture.width;
        format.height = picture.height;
        sample->SetVideoFormat(&format);
    }
    Tell(&IKivVideoDecoderSink::OnDecoded, sample.Get(), uint8_t{0});
    return ZEL_S_OK;
}

}  // namespace torva
