#include "CKivMultiEncoder.h"

#include "CKivAV1Encoder.h"
#include "CKivH264SvcEncoder.h"
#include "CreateKivHWEncoder.h"
#include "KivEncoderOption.h"
#include "KivOptionValue.h"
#include "KivSpeaker.h"

namespace torva {
namespace {

constexpr int32_t kNoStream = -1;

// A record with one stream of another.
KivEncodeParam TakeStream(const KivEncodeParam& record, int32_t stream) {
    KivEncodeParam part{};
    part.reserved0 = record.reserved0;
    part.mode_num = 1;
    part.stream_count = record.mode_num;
    part.nAV1Speed = record.nAV1Speed;
    part.mode_idx[0] = record.mode_idx[stream];
    part.stream_index[0] = record.stream_index[stream];
    part.encode_width[0] = record.encode_width[stream];
    part.encode_height[0] = record.encode_height[stream];
    part.encode_frame_rate[0] = record.encode_frame_rate[stream];
    part.max_target_bitrate[0] = record.max_target_bitrate[stream];
    part.layer_qp[0] = record.layer_qp[stream];
    part.min_qp[0] = record.min_qp[stream];
    part.max_qp[0] = record.max_qp[stream];
    part.bandwidth_to_smoothsend[0] = record.bandwidth_to_smoothsend[stream];
    part.resolution_idx[0] = record.resolution_idx[stream];
    part.uProfileLevelIdc[0] = record.uProfileLevelIdc[stream];
    part.max_bitrate[0] = record.max_bitrate[stream];
    part.vids[0] = record.vids[stream];
    part.codec_array[0] = record.codec_array[stream];
    part.uTier[0] = record.uTier[stream];
    part.uProfile[0] = record.uProfile[stream];
    part.uLevel[0] = record.uLevel[stream];
    return part;
}

void CopySettings(const KivEncodeParam& from, KivEncodeParam& to) {
    to.codec_array[0] = KIV_CODEC_H264;
    to.rc_mode = from.rc_mode;
    to.padding = from.padding;
    to.enable_periodic_intra = from.enable_periodic_intra;
    to.idr_interval = from.idr_interval;
    to.enable_long_term_reference = from.enable_long_term_reference;
    to.denoise_mode = from.denoise_mode;
    to.max_nalu_size = from.max_nalu_size;
    to.is_split_part = 1;
}

}  // namespace

IKivEncoder* CreateKivMultiEncoder(const KivEncodeParam* param, IKivEncoderSink* sink,
                                   const CKivEncoderCreateParam* create_param) {
    if (!create_param) return nullptr;
    KivPtr<IKivEncoder> encoder(
        new CKivMultiEncoder(*create_param, {CreateKivH264Encoder, CreateKivAV1Encoder, CreateKivHWEncoder}));
    return encoder->Init(param, sink) == ZEL_S_OK ? encoder.Detach() : nullptr;
}

CKivMultiEncoder::CKivMultiEncoder(const CKivEncoderCreateParam& create_param, const KivEncoderMakers& makers)
    : m_Makers(makers),
      m_bEnableAV1(create_param.bEnableAV1 != 0),
      m_bEnableAV1ForSimul(create_param.bEnableAV1ForSimul != 0),
      m_bHardWareAccelerator(create_param.bHardWareAccelerator != 0) {
    KivLogThis(2,
               "CKivMultiEncoder::CKivMultiEncoder(CKivEncoderCreateParam* pCreateParam) constructor succeed, ",
               "bEnableAV1=", m_bEnableAV1, ", bEnableAV1ForSimul=", m_bEnableAV1ForSimul);
}

CKivMultiEncoder::~CKivMultiEncoder() {
    CKivMultiEncoder::Uninit();
    KivLogThis(2, "CKivMultiEncoder::~CKivMultiEncoder() destructor succeed!");
}

KivResult CKivMultiEncoder::Init(const KivEncodeParam* param, IKivEncoderSink* sink) {
    KivLogThis(2, "CKivMultiEncoder::Init begin, pEncodeParam = ", static_cast<const void*>(param));
    if (m_bInitialized) return ZEL_S_OK;
    if (const KivResult result = CKivVideoEncoder::Init(param, sink); result != ZEL_S_OK) return result;
    SplitMultiEncodeParam(*param);
    for (Coder& coder : m_H264) Make(coder, m_Makers.h264);
    const bool sends = m_H264[0].encoder || m_HardWare.encoder || m_iAV1LayerNum > 0;
    if (!sends) return ZEL_E_OUTOFMEMORY;
    m_bInitialized = true;
    KivLogThis(2, "CKivMultiEncoder::Init end, AV1 layers=", m_iAV1LayerNum, ", H264 layers=", m_iH264LayerNum);
    return ZEL_S_OK;
}

KivResult CKivMultiEncoder::Uninit() {
    KivLogThis(2, "CKivMultiEncoder::Uninit begin");
    if (!m_bInitialized) return ZEL_S_OK;
    m_HardWare = {};
    m_AV1 = {};
    m_H264 = {};
    ResetSinks();
    m_bInitialized = false;
    m_iH264LayerNum = 0;
    m_iAV1LayerNum = 0;
    KivLogThis(2, "CKivMultiEncoder::Uninit end");
    return ZEL_S_OK;
}

std::optional<CKivMultiEncoder::Stream> CKivMultiEncoder::GetStream(const KivEncodeParam& part) {
    if (part.mode_num == 0) return std::nullopt;
    return Stream{part.stream_index[0], KivPackResolution(part.encode_width[0], part.encode_height[0])};
}

bool CKivMultiEncoder::Make(Coder& coder, KivEncoderMaker maker) {
    coder.encoder = KivAdopt(maker(&coder.param, m_pEncoderSink));
    if (!coder.encoder) return false;
    coder.stream = GetStream(coder.param);
    coder.failures = 0;
    if (m_pDataSink) coder.encoder->SetDataSink(m_pDataSink);
    m_KeptOptions.GiveTo(*coder.encoder);
    for (const KivVideoStrategy& strategy : m_VideoStrategies) {
        if (strategy.id != 0) coder.encoder->SetOption(ENCODER_CONFIG_VIDEO_STRATEGY, &strategy);
    }
    return true;
}

// Gives each stream to the encoder that will code it, and makes the AV1 and hardware encoders that are missing.
void CKivMultiEncoder::SplitMultiEncodeParam(const KivEncodeParam& record) {
    m_HardWare.param = {};
    for (Coder& coder : m_AV1) coder.param = {};
    for (Coder& coder : m_H264) coder.param = {};
    m_iH264LayerNum = 0;
    m_nAV1Speed = record.nAV1Speed;

    const Streams av1 = SplitAV1(record);
    m_iAV1LayerNum = static_cast<int32_t>(av1.count());
    for (int32_t s = 0; s < record.mode_num; ++s) {
        const bool top = s == record.mode_num - 1;
        if (av1[s]) continue;
        // The hardware encoder gets no pictures beside AV1.
        if (top && av1.none() && m_bHardWareAccelerator && !m_bHardWareEncoderFailed) {
            m_HardWare.param = TakeStream(record, s);
        } else {
            GiveToH264(record, s, top);
        }
    }
    SettleHardware(record);
    for (int32_t i = 0; i < m_iH264LayerNum; ++i) CopySettings(record, m_H264[i].param);
    TraceSplit(record);
}

// Tells which streams AV1 encoders took.
CKivMultiEncoder::Streams CKivMultiEncoder::SplitAV1(const KivEncodeParam& record) {
    Streams taken;
    int32_t largest = kNoStream;
    for (int32_t s = 0; s < record.mode_num; ++s) {
        if (record.codec_array[s] != KIV_CODEC_AV1) continue;
        largest = s;
        const bool top = s == record.mode_num - 1;
        if (!m_bEnableAV1 || !(top || m_bEnableAV1ForSimul)) continue;
        taken[s] = GiveToAV1(record, s, taken.count());
        if (taken[s]) continue;
        KivLogThis(1, "CKivMultiEncoder::SplitMultiEncodeParam(), Create AV1 encoder[", taken.count(),
                   top ? "] failed, will try fallback" : "] failed for non-max layer, will try H.264 fallback");
    }
    if (largest == kNoStream) {
        m_AV1 = {};
        m_bAV1BackwardCompat = false;
        KivLogThis(
            2, "CKivMultiEncoder::SplitMultiEncodeParam(), no AV1 in new params, ",
            "released AV1 encoders and cleared AV1 state (m_iAV1LayerNum=0, m_bAV1BackwardCompat=false)");
    } else if (taken.any()) {
        m_bAV1BackwardCompat = false;
    } else if (!m_bEnableAV1 || m_bAV1BackwardCompat || !m_bInitialized) {
        taken[largest] = m_bAV1BackwardCompat = GiveToBackwardCompat(record, largest);
    }
    return taken;
}

// Owners may ask for AV1 without enabling it. Then one encoder codes the largest such stream all the same.
bool CKivMultiEncoder::GiveToBackwardCompat(const KivEncodeParam& record, int32_t stream) {
    const bool existed = static_cast<bool>(m_AV1[0].encoder);
    if (!GiveToAV1(record, stream, 0)) {
        KivLogThis(1, m_bInitialized
                          ? "CKivMultiEncoder::SetEncodeParam(), failed to create backward compat AV1 encoder"
                          : "CKivMultiEncoder::Init(), Create fallback AV1 encoder failed");
        return false;
    }
    KivLogThis(2, !m_bInitialized ? "CKivMultiEncoder::Init(), Created backward-compatible single AV1 encoder"
                  : existed
                      ? "CKivMultiEncoder::SetEncodeParam(), updated backward compat AV1 encoder params"
                      : "CKivMultiEncoder::SetEncodeParam(), created backward compat AV1 encoder (was not "
                        "created in Init due to mode_num=0)");
    return true;
}

bool CKivMultiEncoder::GiveToAV1(const KivEncodeParam& record, int32_t stream, size_t index) {
    Coder& coder = m_AV1[index];
    coder.param = TakeStream(record, stream);
    coder.param.stream_count = 1;
    if (coder.encoder || Make(coder, m_Makers.av1)) return true;
    coder.param = {};
    return false;
}

void CKivMultiEncoder::GiveToH264(const KivEncodeParam& record, int32_t stream, bool top) {
    KivEncodeParam& param = m_H264[m_iH264LayerNum++].param;
    param = TakeStream(record, stream);
    param.is_top_stream = top;
}

void CKivMultiEncoder::SettleHardware(const KivEncodeParam& record) {
    if (!m_bHardWareAccelerator) {
        m_HardWare.encoder.Reset();
        return;
    }
    if (m_HardWare.encoder || m_bHardWareEncoderFailed || Make(m_HardWare, m_Makers.hardware)) return;
    m_bHardWareEncoderFailed = true;
    if (m_HardWare.param.mode_num > 0) GiveToH264(record, record.mode_num - 1, true);
    KivLogThis(1, "CKivMultiEncoder::SplitMultiEncodeParam(), Create Hardware encoder failed, h264 mode_num = ",
               m_iH264LayerNum);
}

KivResult CKivMultiEncoder::SetEncodeParam(const KivEncodeParam* param) {
    if (!param || !IsValid(*param)) return ZEL_E_INVALIDARG;
    KivLogThis(2, "CKivMultiEncoder::SetEncodeParam(), mode_num= ", param->mode_num,
               ", codecType = ", param->codec_array[0]);
    UpdateParamInfo(*param);
    SplitMultiEncodeParam(*param);

    KivResult result = ZEL_S_OK;
    for (size_t i = 0; i < m_AV1.size(); ++i) {
        const KivResult failure = Update(m_AV1[i]);
        if (failure == ZEL_S_OK) continue;
        result = failure;
        KivLogThis(1, "CKivMultiEncoder::SetEncodeParam() failed for AV1 encoder[", i, "], error=", failure);
    }
    if (const KivResult failure = Update(m_HardWare); failure != ZEL_S_OK) result = failure;
    for (Coder& coder : m_H264) {
        if (const KivResult failure = Update(coder); failure != ZEL_S_OK) result = failure;
    }
    if (result != ZEL_S_OK) KivLogThis(1, "CKivMultiEncoder::SetEncodeParam() failed!");
    return result;
}

// Gives an encoder its part of the new record. A stream that it didn't code before starts with a key frame:
// receivers don't have the pictures that it would refer to. The encoder can't tell by the size, since streams
// larger than the camera's picture are all coded in that one's.
KivResult CKivMultiEncoder::Update(Coder& coder) {
    if (!coder.encoder) return ZEL_S_OK;
    const KivResult result = coder.encoder->SetEncodeParam(&coder.param);
    const std::optional<Stream> stream = GetStream(coder.param);
    const bool changed = std::exchange(coder.stream, stream) != stream;
    if (changed && stream) coder.encoder->EncodeKeyFrame(1, -1);
    return result;
}

KivResult CKivMultiEncoder::GetCodecType(uint32_t* codec_type) {
    if (!codec_type) return ZEL_E_POINTER;
    *codec_type = m_iAV1LayerNum > 0 ? KIV_CODEC_AV1 : KIV_CODEC_H264;
    return ZEL_S_OK;
}

KivResult CKivMultiEncoder::SetDataSink(IKivDataSink* sink) {
    CKivVideoEncoder::SetDataSink(sink);
    if (m_HardWare.encoder) m_HardWare.encoder->SetDataSink(sink);
    for (size_t i = 0; i < m_AV1.size(); ++i) {
        if (m_AV1[i].encoder) m_AV1[i].encoder->SetDataSink(sink);
        if (m_H264[i].encoder) m_H264[i].encoder->SetDataSink(sink);
    }
    return ZEL_S_OK;
}

KivResult CKivMultiEncoder::EncodeFrame(IKivVideoSample* sample) {
    const KivPtr<IKivEncoder> self(this);  // a sink may give back the last reference
    if (!m_bHasStreams) return ZEL_S_OK;
    if (!sample) return ZEL_E_INVALIDARG;
    KivResult result = ZEL_S_OK;
    if (UsesAV1()) {
        for (int32_t i = 0; i < m_iAV1LayerNum; ++i) {
            const KivPtr<IKivEncoder> encoder = m_AV1[i].encoder;  // a sink may set a record without its stream
            const KivResult failure = encoder->EncodeFrame(sample);
            if (failure == ZEL_S_OK) continue;
            result = failure;
            KivLogEveryOf(m_AV1[i].failures, 30, 1, "CKivMultiEncoder::EncodeFrame() failed, AV1 encoder[", i,
                          "], error=", failure, KivThis{this});
        }
    } else if (m_bHardWareAccelerator && m_HardWare.encoder) {
        const KivPtr<IKivEncoder> encoder = m_HardWare.encoder;
        result = encoder->EncodeFrame(sample);
        if (result != ZEL_S_OK) {
            KivLogEveryOf(
                m_HardWare.failures, 30, 1,
                "CKivMultiEncoder::EncodeFrame(IKivVideoSample *pVideoSample) failed, hardware encoder kivRet=",
                result, KivThis{this});
        }
    }
    for (int32_t i = 0; i < m_iH264LayerNum; ++i) {
        if (m_H264[i].encoder && m_H264[i].encoder->EncodeFrame(sample) != ZEL_S_OK) {
            KivLogEveryOf(
                m_H264[i].failures, 30, 1,
                "CKivMultiEncoder::EncodeFrame(IKivVideoSample *pVideoSample) failed, m_pH264Encoder[", i,
                "] encoder", KivThis{this});
        }
    }
    return result;
}

// Layers are positions in the complete set here; -1 asks all.
KivResult CKivMultiEncoder::EncodeKeyFrame(uint32_t flag, int32_t layer) {
    const auto meant = [layer](const Coder& coder) {
        return layer == -1 || coder.param.stream_index[0] == layer;
    };
    KivResult result = ZEL_S_OK;
    if (UsesAV1()) {
        for (int32_t i = 0; i < m_iAV1LayerNum; ++i) {
            const Coder& coder = m_AV1[i];
            if (!meant(coder)) continue;
            const KivResult failure = coder.encoder->EncodeKeyFrame(flag, coder.param.stream_index[0]);
            if (failure == ZEL_S_OK) continue;
            result = failure;
            KivLogThis(1, "CKivMultiEncoder::EncodeKeyFrame() failed, AV1 encoder[", i, "], iDid = ", layer);
        }
    } else if (m_bHardWareAccelerator && m_HardWare.encoder && meant(m_HardWare)) {
        result = m_HardWare.encoder->EncodeKeyFrame(flag, layer);
        if (result != ZEL_S_OK) {
            KivLogThis(
                1,
                "CKivMultiEncoder::EncodeKeyFrame(IKivVideoSample *pVideoSample) failed, hardware encoder, "
                "iDid = ",
                layer);
        }
    }
    for (int32_t i = 0; i < m_iH264LayerNum; ++i) {
        if (!m_H264[i].encoder || !meant(m_H264[i])) continue;
        result = m_H264[i].encoder->EncodeKeyFrame(flag, 0);
        if (result != ZEL_S_OK) {
            KivLogThis(
                1, "CKivMultiEncoder::EncodeKeyFrame(IKivVideoSample *pVideoSample) failed, m_pH264Encoder[", i,
                "], iDid = ", layer);
        }
    }
    return result;
}

KivResult CKivMultiEncoder::SetOption(uint32_t option, const void* value) {
    if (!value) return ~0u;
    m_KeptOptions.Keep(option, value);
    switch (option) {
        case ENCODER_CONFIG_ENABLE_AV1: {
            const bool enable = As<uint8_t>(value) != 0;
            if (std::exchange(m_bEnableAV1, enable) != enable) {
                KivLogThis(2,
                           "CKivMultiEncoder::SetOption(ENCODER_CONFIG_ENABLE_AV1): m_bEnableAV1 = ", enable);
            }
            return ZEL_S_OK;
        }
        case ENCODER_CONFIG_ENABLE_ACCLERATOR: {
            const bool enable = As<uint8_t>(value) != 0;
            if (std::exchange(m_bHardWareAccelerator, enable) != enable) {
                KivLogThis(
                    2,
                    "CKivMultiEncoder::SetOption(ENCODER_CONFIG_ENABLE_ACCLERATOR): m_bHardWareAccelerator = ",
                    enable);
            }
            return ZEL_S_OK;
        }
        case ENCODER_CONFIG_AV1_ENCODER_SPEED:
            m_nAV1Speed = As<int32_t>(value);
            for (size_t i = 0; i < m_AV1.size(); ++i) {
                if (m_AV1[i].encoder && m_AV1[i].encoder->SetOption(option, value) == ZEL_S_OK) {
                    KivLogThis(3,
                               "CKivMultiEncoder::SetOption(ENCODER_CONFIG_AV1_ENCODER_SPEED): m_pAV1Encoder[",
                               i, "] return ZEL_S_OK");
                }
            }
            return ZEL_S_OK;
        case ENCODER_CONFIG_VIDEO_STRATEGY:
            SetStrategy(m_VideoStrategies, As<KivVideoStrategy>(value));
            break;
        default:
            break;
    }

    KivResult result = ZEL_S_OK;
    for (size_t i = 0; i < m_AV1.size(); ++i) {
        if (m_AV1[i].encoder && m_AV1[i].encoder->SetOption(option, value) == ZEL_S_OK) {
            KivLogThis(3, "CKivMultiEncoder::SetOption(): opt_id = ", option, ", m_pAV1Encoder[", i,
                       "] return ZEL_S_OK");
        }
    }
    if (m_HardWare.encoder) result = m_HardWare.encoder->SetOption(option, value);
    for (size_t i = 0; i < m_H264.size(); ++i) {
        if (m_H264[i].encoder && m_H264[i].encoder->SetOption(option, value) == ZEL_S_OK) {
            result = ZEL_S_OK;
            KivLogThis(3, "CKivMultiEncoder::SetOption(): opt_id = ", option, ",m_pH264Encoder[", i,
                       "] return ZEL_S_OK");
        }
    }
    return result;
}

KivResult CKivMultiEncoder::GetOption(uint32_t option, void* value) {
    if (!value) return ZEL_E_INVALIDARG;
    if (m_iAV1LayerNum > 0) return m_AV1[0].encoder->GetOption(option, value);
    if (option == ENCODER_CONFIG_AV1_ENCODER_SPEED) *static_cast<int32_t*>(value) = m_nAV1Speed;
    return ZEL_S_OK;
}

void CKivMultiEncoder::TraceSplit(const KivEncodeParam& record) const {
    const auto summary = [](const Coders& coders, int32_t count) {
        std::string text = "{";
        for (int32_t i = 0; i < count; ++i) {
            text += "Layer_" + std::to_string(i) + ": " + std::to_string(coders[i].param.encode_width[0]) +
                    "x" + std::to_string(coders[i].param.encode_height[0]) + " ";
        }
        return text + "}";
    };
    KivLogThis(2, "CKivMultiEncoder::SplitMultiEncodeParam(), total mode_num= ", record.mode_num,
               ", AV1LayerNum = ", m_iAV1LayerNum, " ", summary(m_AV1, m_iAV1LayerNum),
               ", HardWareEncodeParam.mode_num = ", m_HardWare.param.mode_num,
               ", HardWareEncodeResolution = ", m_HardWare.param.encode_width[0], "x",
               m_HardWare.param.encode_height[0], ", H264LayerNum = ", m_iH264LayerNum, " ",
               summary(m_H264, m_iH264LayerNum));
}

}  // namespace torva
