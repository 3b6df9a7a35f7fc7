#include "CKivAV1Encoder.h"

#include <cstdio>

#include "KivAV1Callbacks.h"
#include "KivSpeaker.h"
#include "KoTrace.h"

// Life cycle of the encoder and of the library's.

namespace torva {
namespace {

// The life of the first encoders is told in detail.
class LifeTracer {
public:
    LifeTracer(std::atomic<uint32_t>& calls, const char* function, const void* object, const void* argument)
        : m_tracer(calls < 150 && calls++ < 150, false, KivGetTraceModuleName(nullptr), function,
                   Describe(m_text, object, argument)) {}

private:
    static const char* Describe(char (&text)[64], const void* object, const void* argument) {
        std::snprintf(text, sizeof(text), "%p,%p", object, argument);
        return text;
    }

    char m_text[64];
    CKoUtilFuncTracer m_tracer;
};

}  // namespace

IKivEncoder* CreateKivAV1Encoder(const KivEncodeParam* param, IKivEncoderSink* sink) {
    KivPtr<IKivEncoder> encoder(new CKivAV1Encoder);
    return encoder->Init(param, sink) == ZEL_S_OK ? encoder.Detach() : nullptr;
}

CKivAV1Encoder::~CKivAV1Encoder() {
    static std::atomic<uint32_t> calls{0};
    const LifeTracer tracer(calls, "torva::CKivAV1Encoder::~CKivAV1Encoder", this, nullptr);
    CKivAV1Encoder::Uninit();
}

KivResult CKivAV1Encoder::Init(const KivEncodeParam* param, IKivEncoderSink* sink) {
    Guard guard(m_ApiLock);
    if (m_bInitialized) return ZEL_S_OK;
    static std::atomic<uint32_t> calls{0};
    const LifeTracer tracer(calls, "torva::CKivAV1Encoder::Init", param, sink);
    if (const KivResult result = CKivVideoEncoder::Init(param, sink); result != ZEL_S_OK) return result;
    const KivResult result = Open(*param);
    if (result != ZEL_S_OK) Close();
    m_bInitialized = result == ZEL_S_OK;
    return result;
}

KivResult CKivAV1Encoder::Open(const KivEncodeParam& param) {
    if (const KivResult result = m_Library.Load(); result != ZEL_S_OK) {
        if (result == ZEL_E_OUTOFMEMORY) {
            KivLogThis(0, " CKivAV1Encoder::Init(),  Init encode module failed, g_pAV1EncModule=NULL");
        }
        return result;
    }
    if (CreateVideoSampleAllocator(kAV1BlockWidth, m_pAllocator.Out()) != ZEL_S_OK) return ZEL_E_OUTOFMEMORY;
    try {
        m_pInput = std::make_unique<CKivAV1Input>(m_pAllocator, this);
        m_pPriorityGenerator = KivPtr(new CKivPriorityGeneratorDS);
        m_Output.Reserve();
    } catch (const std::bad_alloc&) {
        KivLogThis(0, "CKivAV1Encoder::Init memory alloc failed");
        return ZEL_E_FAIL;
    }
    m_Translator.SetRecord(param);
    m_Source = {};
    m_FrameRateMonitor = {};
    m_FrameRateFilter.Reset(24);
    m_bParamChanged = true;
    return m_Jobs.Start();  // last, since threads are the dearest to undo
}

// Gives back whatever is there.
void CKivAV1Encoder::Close() {
    m_Jobs.Stop();
    m_Library.Unload();
    m_Output.Clear();  // its memory may be in the hands of the sink that called
    m_PeopleFocus.clear();
    m_uPeopleFocusSequence = 0;
    m_Immersive.clear();
    m_Options.m_bAV1VideoSimulcast = false;
    m_Options.m_SourceInfo = {};
    m_pPriorityGenerator.Reset();
    m_pInput.reset();
    m_pAllocator.Reset();
    m_Dumps.Close();
    ResetSinks();
}

KivResult CKivAV1Encoder::Uninit() {
    Guard guard(m_ApiLock);
    if (!m_bInitialized) return ZEL_S_OK;
    static std::atomic<uint32_t> calls{0};
    const LifeTracer tracer(calls, "torva::CKivAV1Encoder::Uninit", this, nullptr);
    Close();
    m_bInitialized = false;
    KivLogThis(2, "CKivAV1Encoder::UnInit");
    return ZEL_S_OK;
}

KivResult CKivAV1Encoder::SetDataSink(IKivDataSink* sink) {
    Guard guard(m_ApiLock);
    return CKivVideoEncoder::SetDataSink(sink);
}

KivResult CKivAV1Encoder::SetEncodeParam(const KivEncodeParam* param) {
    Guard guard(m_ApiLock);
    if (!param || !IsValid(*param)) return ZEL_E_INVALIDARG;
    if (!m_bInitialized) return ZEL_E_POINTER;
    UpdateParamInfo(*param);
    m_Translator.SetRecord(*param);
    ResetBitrateStatistics();
    m_bParamChanged = true;
    return ZEL_S_OK;
}

// Fits the library to the record, the options and the pictures that arrive.
KivResult CKivAV1Encoder::UpdateEncodeParam() {
    if (!m_Library.HasEncoder()) {
        const KivResult result =
            m_Library.CreateEncoder(KivMakeAV1Callbacks(*m_pAllocator, m_Jobs), m_Param, this);
        if (result != ZEL_S_OK) return result;
        m_bKeyFrameRequested = true;  // with it the receivers hear again what the content is
    }
    m_Translator.Translate(m_Source, m_Options, m_VideoStrategies, m_Param);
    const KivEncodeParam& record = m_Translator.FittedRecord();
    const float frame_rate = record.encode_frame_rate[0];
    const uint32_t width = record.encode_width[0];
    const uint32_t height = record.encode_height[0];
    KivLogThis(2, "CKivAV1Encoder::UpdateEncodeParam, actual encode param:m_SourceInfo.nType=",
               m_Options.m_SourceInfo.nType, ", width = ", width, ", height = ", height, ", fps = ", frame_rate,
               ", encoder_speed = ", m_Param.speed_setting,
               ", content_detection_level = ", m_Param.content_detection_level,
               ", content_setting = ", m_Param.content_setting,
               ", bitrate(kbps) = ", m_Translator.Bitrate() / 1000, ", vid = ", record.vids[0].aVidArray[0]);

    m_FrameRateMonitor.SetFps(m_Source.frame_rate);
    m_FrameRateFilter.Reset(frame_rate);
    CodecEncodeParam layers{};
    layers.spatial_layer_num = 1;
    layers.temporal_layer_num = static_cast<int32_t>(m_Param.num_tl);
    layers.frame_rate = layers.layers[0].frame_rate = std::min(m_Source.frame_rate, frame_rate);
    m_pPriorityGenerator->Init(&layers);

    KivLogEvery(300, 2, "CKivAV1Encoder::UpdateEncodeParams Init Encoder m_SourceInfo.nType = ",
                m_Options.m_SourceInfo.nType, ", encoder_speed = ", m_Param.speed_setting,
                ", profile = ", m_Param.profile, ", level = ", m_Param.level, ", num_sl = ", m_Param.num_sl,
                ", num_tl = ", m_Param.num_tl, ", speed_setting = ", m_Param.speed_setting,
                ", content_setting = ", m_Param.content_setting, ", encode_width[0] = ", width,
                ", encode_height[0] = ", height, ", fps = ", frame_rate,
                ", bitrate(kbps) = ", record.max_target_bitrate[0] / 1000,
                ", vid = ", record.vids[0].aVidArray[0], KivThis{this});
    // Last: the sink may change or end all of this.
    if (m_pEncoderSink) m_pEncoderSink->OnEncodeParamChanged(0, 0, 0, width, height, frame_rate);
    return ZEL_S_OK;
}

}  // namespace torva
