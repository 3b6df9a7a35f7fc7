#include "CKivH264SvcDecoder.h"

#include "CKivDataDumpManager.h"
#include "KivCodecTrace.h"
#include "KivOptionValue.h"
#include "KivVideoTypes.h"

namespace torva {
namespace {

// A content type is told once, whichever stream shows it.
std::atomic<int32_t> g_LastContentType{-1};

constexpr uint32_t kFirstSharpContent = 50;

}  // namespace

CKivH264SvcDecoder::~CKivH264SvcDecoder() {
    KivLog(3, "CKivH264SvcDecoder::~CKivH264SvcDecoder begin");
    CKivH264SvcDecoder::Uninit();
    KivLog(2, "CKivH264SvcDecoder::~CKivH264SvcDecoder end,", m_Speaker);
}

KivResult CKivH264SvcDecoder::Init(uint32_t video_type, uint32_t codec_type, uint32_t hardware,
                                   IKivVideoDecoderSink* sink) {
    if (hardware == 1) return ZEL_E_INVALIDARG;
    Guard guard(m_Lock);
    if (m_bInitialized) return ZEL_S_OK;
    m_pSink = sink;
    if (const KivResult result = m_pDecoder.Create(); result != ZEL_S_OK) {
        if (result == ZEL_E_OUTOFMEMORY) {
            KivLog(0, "CKivH264SvcDecoder::Init(),  Init decode module failed.  ");
        }
        return result;
    }
    m_iColorSpace = KivVideoTypeToPixelFormat(video_type);
    m_eCodecType = codec_type;
    m_bP2P = false;
    KivLog(2, "CKivH264SvcDecoder::Init,video type=", video_type, ",CodeType=", codec_type,
           ",[CheckPoint],m_pDecoder=", static_cast<const void*>(m_pDecoder.Get()), ",", m_Speaker);
    const bool supported = m_iColorSpace != kKivNoPixelFormat && codec_type <= 1;
    const KivResult result = supported ? OpenDecoder() : ZEL_E_NOTIMPL;
    if (result != ZEL_S_OK) m_pDecoder.Destroy();
    m_bInitialized = result == ZEL_S_OK;
    return result;
}

KivResult CKivH264SvcDecoder::OpenDecoder() {
    const CodecDecoderOpenRecord record{nullptr, 0, 255, 7, 0, 8, m_eCodecType};
    if (const int32_t error = m_pDecoder->Open(&record); error != 0) {
        KivLog(0, "CKivH264SvcDecoder::Init: m_pDecoder Initialize fail, error = ", error);
        return ZEL_E_FAIL;
    }
    if (KivTraceCodec(*m_pDecoder.Get(), &m_Speaker).sink != 0) {
        KivLog(1, "after SetOption DECODER_OPTION_EXTERNAL_TRACE_THIS_SINK");
    }
    if (m_bSeiCallbackEnabled) {
        if (SetContentCallback() != 0) {
            KivLog(1, "CKivH264SvcDecoder::Init SetOption DECODER_OPTION_SHARP_INFO_CALLBACK failed.");
        } else {
            KivLog(2, "CKivH264SvcDecoder::Init SetOption DECODER_OPTION_SHARP_INFO_CALLBACK succeeded.",
                   m_Speaker);
        }
    }

    if (m_Converter.Init(nullptr) == 0) return ZEL_E_FAIL;
    m_KivSrPictureRecord = {};
    return ZEL_S_OK;
}

int32_t CKivH264SvcDecoder::SetContentCallback() {
    m_ContentCallback = {m_bSeiCallbackEnabled ? KivDecodeContentTypeCallback : nullptr, this};
    return m_pDecoder->SetParam(DECODER_OPTION_SHARP_INFO_CALLBACK, &m_ContentCallback);
}

KivResult CKivH264SvcDecoder::Uninit() {
    Guard guard(m_Lock);
    KivLog(3, "CKivH264SvcDecoder::Uninit begin,m_pDecoder=", static_cast<const void*>(m_pDecoder.Get()),
           ",spfuncDestroy=", m_pDecoder.DestroyEntry());
    if (!m_pDecoder) {
        KivLog(1, "CKivH264SvcDecoder::Uninit() decode is invalid, m_pDecoder=",
               static_cast<const void*>(m_pDecoder.Get()));
    }
    const int32_t result = m_pDecoder.Destroy();
    if (result != 0) KivLog(1, "CKivH264SvcDecoder::Uninit() decoder uninitialize failed, lret=", result);
    if (m_pTimeDump) CKivDataDumpManager::CloseDataDumpFile(&m_pTimeDump);
    m_KivSrPictureRecord = {};
    m_pReframing.reset();  // the next stream shows others
    m_bReframingStarted = false;
    m_bInitialized = false;
    KivLog(2, "CKivH264SvcDecoder::Uninit end,m_pDecoder=", static_cast<const void*>(m_pDecoder.Get()),
           ",spfuncDestroy=", m_pDecoder.DestroyEntry(), ",", m_Speaker);
    return static_cast<KivResult>(result);
}

KivResult CKivH264SvcDecoder::Reset(uint32_t video_type, uint32_t codec_type, uint32_t hardware) {
    Guard guard(m_Lock);
    KivResult result = Uninit();
    KivLog(2, "CKivH264SvcDecoder::Reset Uninit, ret = ", result, ",", m_Speaker);
    m_uFirstFailedDecodingTimestamp = 0;
    m_bInError = false;
    result = Init(video_type, codec_type, hardware, m_pSink);
    KivLog(2, "CKivH264SvcDecoder::Reset Init, ret = ", result, ",", m_Speaker);
    return result;
}

KivResult CKivH264SvcDecoder::SetOption(uint32_t option, const void* value) {
    Guard guard(m_Lock);
    if (!m_pDecoder) return ZEL_E_POINTER;
    if (!value) return ZEL_E_INVALIDARG;
    int32_t result = 0;
    switch (option) {
        case DECODER_CONFIG_FRAME_NUM:
        case DECODER_CONFIG_ERROR_CON_IDC:
            result = m_pDecoder->SetParam(
                option == DECODER_CONFIG_FRAME_NUM ? DECODER_OPTION_FRAME_NUM : DECODER_OPTION_ERROR_CON_IDC,
                value);
            KivLog(2, "CKivH264SvcDecoder::SetOption,id=", option, ",option=", As<uint32_t>(value),
                   ",ret=", result, ",", m_Speaker);
            break;
        case DECODER_CONFIG_VIDEO_TYPE:
            m_iColorSpace = KivVideoTypeToPixelFormat(As<uint32_t>(value));
            KivLog(2, "CKivH264SvcDecoder::SetOption,id=", option, ",m_iColorSpace=", m_iColorSpace,
                   ",ret=", result, ",", m_Speaker);
            break;
        case DECODER_CONFIG_CONTENT_SEI:
            m_bSeiCallbackEnabled = As<uint8_t>(value) != 0;
            result = SetContentCallback();
            KivLog(2, "CKivH264SvcDecoder::SetOption,id=", option,
                   ",m_bSeiCallbackEnabled=", m_bSeiCallbackEnabled, ",ret=", result, ",", m_Speaker);
            break;
        case DECODER_CONFIG_IDENTITY:
            m_Identity.SetIdentity(As<uint64_t>(value));
            break;
        default:
            break;
    }
    return static_cast<KivResult>(result);
}

KivResult CKivH264SvcDecoder::SetP2Pmode(uint8_t on) {
    m_bP2P = on != 0;
    KivLogThis(2, "CKivH264SvcDecoder::SetP2Pmode is ", on);
    return ZEL_S_OK;
}

KivResult CKivH264SvcDecoder::SetDecoderFlag(uint8_t on) {
    m_bReframing = on != 0;
    return ZEL_S_OK;
}

KivResult CKivH264SvcDecoder::DecodeFrame(uint32_t time_stamp, const uint8_t* data, int32_t length,
                                          uint8_t* picture_out, uint8_t) {
    const KivPtr<IKivDecoder> self(this);  // until the lock is free
    Guard guard(m_Lock);
    if (const KivResult result = CheckInput(data, length); result != ZEL_S_OK) return result;
    const CKivCodecDecoderHolder::Use use(m_pDecoder);

    m_Info = {};
    m_Info.input_time_stamp = time_stamp;
    const int32_t first_state = RunPass(data, length);
    LTRRecoveryRequest(first_state);
    OutputPicture(time_stamp, first_state != 0);

    // The flushing pass hands out what the first one decoded.
    const int32_t second_state = m_pDecoder.IsReplaced() ? 0 : RunPass(nullptr, 0);
    if (!m_pDecoder.IsReplaced()) TrackErrors(first_state, second_state, time_stamp, length);
    LTRRecoveryRequest(second_state);
    LTRMarkFeedback(second_state);
    OutputPicture(time_stamp, second_state != 0);

    const bool failed = first_state != 0 || second_state != 0;
    if (picture_out) *picture_out = m_Info.status == 1 && !failed;
    return failed ? ZEL_E_PLATFORM : ZEL_S_OK;
}

int32_t CKivH264SvcDecoder::RunPass(const uint8_t* data, int32_t length) {
    const int32_t state = m_pDecoder->DecodeFrame2(data, length, m_Planes, &m_Info);
    if (state != 0 && m_Info.status == 1) Tell(&IKivVideoDecoderSink::OnErrorConcealment);
    if (state & CODEC_STATE_DATA_NOT_SUPPORTED) Tell(&IKivVideoDecoderSink::OnDataNotSupported);
    return state;
}

// Logs the first failure of a run and its end.
void CKivH264SvcDecoder::TrackErrors(int32_t first_state, int32_t second_state, uint32_t time_stamp,
                                     int32_t length) {
    if (first_state != 0 || second_state != 0) {
        if (std::exchange(m_bInError, true)) return;
        m_uFirstFailedDecodingTimestamp = time_stamp;
        KivLog(2, "CKivH264SvcDecoder::DecodeFrame: ",
               first_state ? " 1st DecodeFrame2 failed(current parse or decode last frame), " : "",
               second_state ? " 2nd DecodeFrame2 failed(flush last frame or decode current frame) " : "",
               ", uiTimeStamp=", time_stamp, ", Data iLen=", length, ", Ret=", second_state, ",", m_Speaker);
    } else if (m_bInError && m_Info.status == 1) {
        m_bInError = false;
        KivLog(2, "CKivH264SvcDecoder::DecodeFrame recovered from error, uiTimeStamp= ", time_stamp,
               ", Data iLen= ", length, ", m_uFirstFailedDecodingTimestamp= ", m_uFirstFailedDecodingTimestamp,
               ", Ret=", second_state, ",", m_Speaker);
    }
}

void CKivH264SvcDecoder::LTRRecoveryRequest(int32_t state) {
    if (!m_pDecoder.IsReplaced() && IsKeyFrameLost(state)) Tell(&IKivVideoDecoderSink::OnKeyFrameLost);
}

bool CKivH264SvcDecoder::IsKeyFrameLost(int32_t state) {
    if (m_eCodecType == 1) return IsScalableKeyFrameLost(state);
    if (state & (CODEC_STATE_REFERENCE_LOST | CODEC_STATE_NO_PARAMETER_SETS)) return true;
    return state != 0 && Get<int32_t>(DECODER_OPTION_KEY_PICTURE_LOST, -1) > 0;
}

bool CKivH264SvcDecoder::IsScalableKeyFrameLost(int32_t state) {
    const int32_t loss = Get<int32_t>(DECODER_OPTION_LOSS_STATE, -1);
    if (state != 0) {
        return (state & CODEC_STATE_NO_PARAMETER_SETS) || loss == CODEC_LOSS_BASE ||
               ((state & CODEC_STATE_REFERENCE_LOST) && loss == CODEC_LOSS_BELOW);
    }
    if (m_bP2P && loss == CODEC_LOSS_BASE) {
        const auto idr_pic_id = Get<uint32_t>(DECODER_OPTION_IDR_PIC_ID);
        if (std::exchange(m_LTRRequest.nIDR_pic_id, idr_pic_id) != idr_pic_id) {
            m_LTRRequest.nLast_correct_frame_num = ~0u;
        }
        const auto frame_num = Get<int32_t>(DECODER_OPTION_FRAME_NUM, -1);
        if (frame_num >= 0) m_LTRRequest.nLast_correct_frame_num = frame_num;
        KivLog(2, "CKivH264SvcDecoder::IsKeyFrameLost(), nIDR_pic_id = ", m_LTRRequest.nIDR_pic_id,
               " nLast_correct_frame_num = ", static_cast<int32_t>(m_LTRRequest.nLast_correct_frame_num), ",",
               m_Speaker);
    }
    return false;
}

void CKivH264SvcDecoder::LTRMarkFeedback(int32_t state) {
    if (m_pDecoder.IsReplaced() || Get<uint32_t>(DECODER_OPTION_LTR_MARKING_FLAG) == 0) return;
    CKivFBMsgLTRMark mark;
    mark.nFeedback_type = state == 0 ? 4 : 5;
    mark.nIDR_pic_id = Get<uint32_t>(DECODER_OPTION_IDR_PIC_ID);
    mark.nLTR_frame_num = Get<int32_t>(DECODER_OPTION_LTR_MARKED_FRAME_NUM);
    KivLog(3, "CKivH264SvcDecoder::LTRMarkFeedback, LTR Marked! nFeedback_type = ", mark.nFeedback_type,
           ", nIDR_pic_id = ", mark.nIDR_pic_id, ", nLTR_frame_num = ", mark.nLTR_frame_num);
    const uint8_t* message = nullptr;
    uint32_t length = 0;
    mark.Serialize(&message, &length);
    Tell(&IKivVideoDecoderSink::OnLTRMarking, message);
}

void CKivH264SvcDecoder::KivDecodeContentTypeCallback(void* context, uint32_t content_type) {
    if (!context) {
        KivLog(2, "CKivH264SvcDecoder::KivDecodeContentTypeCallback, NULL instance with type - ", content_type);
        return;
    }
    const int32_t old_type = g_LastContentType.exchange(static_cast<int32_t>(content_type));
    if (old_type == static_cast<int32_t>(content_type)) return;
    KivLog(2, "CKivH264SvcDecoder::KivDecodeContentTypeCallback, type changed from ", old_type, " to ",
           content_type);
    static_cast<CKivH264SvcDecoder*>(context)->Tell(
        &IKivVideoDecoderSink::OnDecodeContentChange,
        content_type < kFirstSharpContent ? KIV_CONTENT_MOTION : KIV_CONTENT_TEXT, 0, 0);
}

}  // namespace torva
