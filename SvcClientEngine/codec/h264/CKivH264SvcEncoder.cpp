#include "CKivH264SvcEncoder.h"

#include "KivCodecTrace.h"

// Life cycle of the encoder and of its codec.

namespace torva {

IKivEncoder* CreateKivH264Encoder(const KivEncodeParam* param, IKivEncoderSink* sink) {
    KivLog(2, "CKivH264SvcEncoder CreateKivH264Encoder pSink = ", static_cast<const void*>(sink));
    KivPtr<IKivEncoder> encoder(new CKivH264SvcEncoder);
    return encoder->Init(param, sink) == ZEL_S_OK ? encoder.Detach() : nullptr;
}

CKivH264SvcEncoder::CKivH264SvcEncoder() = default;

CKivH264SvcEncoder::~CKivH264SvcEncoder() {
    KivLogThis(3, "CKivH264SvcEncoder::~CKivH264SvcEncoder begin");
    CKivH264SvcEncoder::Uninit();
    KivLogThis(3, "CKivH264SvcEncoder::~CKivH264SvcEncoder end");
    KivLog(2, "CKivH264SvcEncoder::~CKivH264SvcEncoder,", m_Speaker);
}

KivResult CKivH264SvcEncoder::Init(const KivEncodeParam* param, IKivEncoderSink* sink) {
    Guard guard(m_EncoderLock);
    if (m_bInitialized) return ZEL_S_OK;
    KivLog(2, "CKivH264SvcEncoder::Init begin,pEncodeParam=", static_cast<const void*>(param),
           ",pSink=", static_cast<const void*>(sink), ",", m_Speaker);
    if (const KivResult result = CKivVideoEncoder::Init(param, sink); result != ZEL_S_OK) return result;

    KivPtr<IKivVideoSampleAllocator> allocator;
    if (CreateVideoSampleAllocator(64, allocator.Out()) != ZEL_S_OK) return ZEL_E_OUTOFMEMORY;
    if (m_Library.Acquire() != 0) {
        KivLog(0, " CKivH264SvcEncoder::Init(),  Init encode module failed, g_pEncModule=NULL,", m_Speaker);
        return ZEL_E_OUTOFMEMORY;
    }
    if (!m_Library.Find(spfuncCreate, "BrovCreateSVCEncoder") ||
        !m_Library.Find(spfuncDestroy, "BrovDestroySVCEncoder")) {
        m_Library.Release();
        return ZEL_E_FAIL;
    }

    m_pPictureFitter = std::make_unique<CKivPictureFitter>(std::move(allocator));
    m_pPriorityGenerator = KivPtr(new CKivPriorityGeneratorDS);
    m_Translator.Reset(*param);
    m_Input = {0, 0, 30};
    m_FrameRateMonitor = {};
    m_FrameRateFilter.Reset(24);
    m_Statistics = {};
    m_Output = {};
    m_bReinitPending = true;
    m_uLowestDropPriority = 15;
    m_uStatisticsTime = 0;
    m_Options.downsampling = false;
    m_bInitialized = true;
    KivLog(2, "CKivH264SvcEncoder::Init end,", m_Speaker);
    m_pScaler = KivCreateScaler(this);
    if (!m_pScaler) KivLog(2, "CKivH264SvcEncoder::initVP(), CreateVideoProcess failed,", m_Speaker);
    return ZEL_S_OK;
}

KivResult CKivH264SvcEncoder::Uninit() {
    Guard guard(m_EncoderLock);
    if (!m_bInitialized) return ZEL_S_OK;
    KivLogThis(3, "CKivH264SvcEncoder::UnInit begin, pEncoder=", static_cast<const void*>(m_pEncoder.get()),
               ",spfuncDestroy=", reinterpret_cast<const void*>(spfuncDestroy));
    if (!m_pEncoder) KivLogThis(1, "CKivH264SvcEncoder::UnInit(), pEncoder is NULL!");
    m_pEncoder.reset();
    spfuncCreate = nullptr;
    spfuncDestroy = nullptr;
    m_Library.Release();

    m_pPriorityGenerator.Reset();
    m_Options.m_dwAppType = 0;
    m_Options.m_SourceInfo = {};
    m_bSharing = false;
    m_pPictureFitter.reset();
    m_PendingROI.waiting = false;
    m_PendingRect.kind = 0;
    ResetSinks();
    m_bInitialized = false;
    m_Options.downsampling = false;
    m_pScaler.reset();
    KivLogThis(3, "CKivH264SvcEncoder::UnInit end");
    KivLog(2, "CKivH264SvcEncoder::UnInit,", m_Speaker);
    return ZEL_S_OK;
}

KivResult CKivH264SvcEncoder::SetDataSink(IKivDataSink* sink) {
    Guard guard(m_EncoderLock);
    return CKivVideoEncoder::SetDataSink(sink);
}

KivResult CKivH264SvcEncoder::SetEncodeParam(const KivEncodeParam* param) {
    Guard guard(m_EncoderLock);
    if (!param || !m_bInitialized) return ZEL_E_POINTER;
    if (!IsValid(*param)) return ZEL_E_INVALIDARG;
    UpdateParamInfo(*param);
    m_uStatisticsTime = 0;
    m_Translator.SetRecord(*param);
    ResetBitrateStatistics();
    m_bReinitPending = true;
    return ZEL_S_OK;
}

KivResult CKivH264SvcEncoder::SetStatistics(const KivEncoderStatistics* statistics) {
    Guard guard(m_EncoderLock);
    if (!statistics || !m_bInitialized) return ZEL_E_POINTER;
    m_Statistics = *statistics;
    return ZEL_S_OK;
}

KivResult CKivH264SvcEncoder::GetStatistics(KivEncoderStatistics* statistics) {
    Guard guard(m_EncoderLock);
    if (!statistics || !m_bInitialized) return ZEL_E_POINTER;
    std::copy(std::begin(m_Statistics.layers), std::end(m_Statistics.layers), statistics->layers);
    return ZEL_S_OK;
}

// Fits the codec to the record, the options and the pictures that arrive. Fails without a change to the pending
// flag, so that the next picture tries again.
KivResult CKivH264SvcEncoder::UpdateEncodeParam() {
    m_Translator.Translate(m_Input, m_Options, m_VideoStrategies, m_uMaxRoiCount != 0);
    const CodecEncodeParam& codec = m_Translator.CodecParam();
    if (!m_pEncoder) {
        if (const KivResult result = CreateCodec(); result != ZEL_S_OK) return result;
    } else if (m_pEncoder->SetParam(ENCODER_OPTION_SVC_ENCODE_PARAM, &codec) != 0) {
        KivLogEveryOf(
            m_Failures.params, 30, 0,
            "CKivH264SvcEncoder::UpdateEncodeParam, setoption(ENCODER_OPTION_SVC_ENCODE_PARAM) failed, "
            "m_pSvcEncodingParam=",
            static_cast<const void*>(&codec), ",", m_Speaker);
        return ZEL_E_FAIL;
    }
    m_bReinitPending = false;
    m_CodedRecord = m_Translator.FittedRecord();
    m_CodedParam = codec;
    m_FrameRateFilter.Reset(codec.frame_rate);
    m_pPriorityGenerator->Init(&codec);

    const KivEncodeParam& record = m_CodedRecord;
    const bool holds_top_stream = record.mode_num == record.stream_count || record.is_top_stream == 1;
    if (holds_top_stream && codec.spatial_layer_num > 0) {
        const CodecLayerParam& top = codec.layers[codec.spatial_layer_num - 1];
        m_pEncoderSink->OnEncodeParamChanged(top.width, top.height, top.frame_rate, 0, 0, 0);
    }
    return ZEL_S_OK;
}

KivResult CKivH264SvcEncoder::CreateCodec() {
    CodecEncoder* created = nullptr;
    spfuncCreate(&created);
    KivLog(2, "CKivH264SvcEncoder::UpdateEncodeParam() spfuncCreate(&m_pEncoder , this),m_pEncoder=",
           static_cast<const void*>(created), ",", KivSourceTag(m_Options.m_SourceInfo.nType), ",", m_Speaker);
    if (!created) return ZEL_E_FAIL;
    const std::shared_ptr<CodecEncoder> codec(created, [this, destroy = spfuncDestroy](CodecEncoder* encoder) {
        if (const int32_t result = encoder->Close(); result != 0) {
            KivLogThis(1, "CKivH264SvcEncoder::UnInit(), encoder uninitialize failed, lret=", result);
        }
        destroy(encoder);
    });

    if (const int32_t result = KivTraceCodec(*codec, &m_Speaker).sink; result != 0) {
        KivLog(
            1,
            "CKivH264SvcEncoder::UpdateEncodeParam, SetOption(ENCODER_OPTION_EXTERNAL_TRACE_SINK) failed, ret=",
            result, KivThis{this});
    }
    const CodecEncodeParam& param = m_Translator.CodecParam();
    if (codec->Open(&param) != 0) {
        KivLogEveryOf(
            m_Failures.opening, 30, 0,
            "CKivH264SvcEncoder::UpdateEncodeParam, Initialize m_pEncoder failed m_pSvcEncodingParam=",
            static_cast<const void*>(&param), ",", m_Speaker);
        return ZEL_E_FAIL;
    }
    m_Feedback.Reset();
    m_pEncoder = codec;
    m_FrameRateMonitor.SetFps(m_Input.frame_rate);
    return ZEL_S_OK;
}

}  // namespace torva
