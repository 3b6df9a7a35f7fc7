#include "CKivMultiEncoder.h"

#include "KivEncoderOption.h"
#include "KivSpeaker.h"

namespace torva {
namespace {

constexpr int32_t kNoStream = -1;

// Adds a stream of one record to another. The fields that only the H.264 codec reads stay behind.
void CopyStream(const KivEncodeParam& from, int32_t s, KivEncodeParam& to, int32_t p) {
    ++to.mode_num;
    to.stream_count = from.mode_num;
    to.mode_idx[p] = from.mode_idx[s];
    to.stream_index[p] = from.stream_index[s];
    to.encode_width[p] = from.encode_width[s];
    to.encode_height[p] = from.encode_height[s];
    to.encode_frame_rate[p] = from.encode_frame_rate[s];
    to.max_target_bitrate[p] = from.max_target_bitrate[s];
    to.max_bitrate[p] = from.max_bitrate[s];
    to.vids[p] = from.vids[s];
    to.codec_array[p] = from.codec_array[s];
    to.uTier[p] = from.uTier[s];
    to.uProfile[p] = from.uProfile[s];
    to.uLevel[p] = from.uLevel[s];
}

void CopyWholeStream(const KivEncodeParam& from, int32_t s, KivEncodeParam& to, int32_t p) {
    CopyStream(from, s, to, p);
    to.reserved0 = from.reserved0;
    to.layer_qp[p] = from.layer_qp[s];
    to.min_qp[p] = from.min_qp[s];
    to.max_qp[p] = from.max_qp[s];
    to.bandwidth_to_smoothsend[p] = from.bandwidth_to_smoothsend[s];
    to.resolution_idx[p] = from.resolution_idx[s];
    to.uProfileLevelIdc[p] = from.uProfileLevelIdc[s];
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

int32_t FirstAV1Stream(const KivEncodeParam& record) {
    for (int32_t s = 0; s < record.mode_num; ++s) {
        if (record.codec_array[s] == KIV_CODEC_AV1) return s;
    }
    return kNoStream;
}

int32_t LastAV1Stream(const KivEncodeParam& record) {
    for (int32_t s = record.mode_num - 1; s >= 0; --s) {
        if (record.codec_array[s] == KIV_CODEC_AV1) return s;
    }
    return kNoStream;
}

}  // namespace

IKivEncoder* CreateKivMultiEncoder(const KivEncodeParam* param, IKivEncoderSink* sink,
                                   const CKivEncoderCreateParam* create_param) {
    if (!create_param) return nullptr;
    KivPtr<IKivEncoder> encoder(new CKivMultiEncoder(*create_param));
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
    if (const int32_t stream = LastAV1Stream(*param); m_iAV1LayerNum == 0 && stream != kNoStream) {
        if (MakeBackwardCompat(*param, stream)) {
            KivLogThis(2, "CKivMultiEncoder::Init(), Created backward-compatible single AV1 encoder");
        } else {
            KivLogThis(1, "CKivMultiEncoder::Init(), Create fallback AV1 encoder failed");
        }
    }
    for (size_t i = 0; i < m_pH264Encoder.size(); ++i) {
        m_pH264Encoder[i] = Make(m_Makers.h264, m_H264StreamParam[i]);
    }
    m_bInitialized = true;
    KivLogThis(2, "CKivMultiEncoder::Init end, AV1 layers=", m_iAV1LayerNum, ", H264 layers=", m_iH264LayerNum);
    return ZEL_S_OK;
}

KivResult CKivMultiEncoder::Uninit() {
    KivLogThis(2, "CKivMultiEncoder::Uninit begin");
    if (!m_bInitialized) return ZEL_S_OK;
    m_pHardWareEncoder.Reset();
    m_pAV1Encoder = {};
    m_pH264Encoder = {};
    ResetSinks();
    m_bInitialized = false;
    m_iH264LayerNum = 0;
    m_iAV1LayerNum = 0;
    KivLogThis(2, "CKivMultiEncoder::Uninit end");
    return ZEL_S_OK;
}

KivPtr<IKivEncoder> CKivMultiEncoder::Make(KivEncoderMaker maker, const KivEncodeParam& param) {
    KivPtr<IKivEncoder> encoder = KivAdopt(maker(&param, m_pEncoderSink));
    if (encoder && m_pDataSink) encoder->SetDataSink(m_pDataSink);
    return encoder;
}

// Gives each stream to the encoder that will code it, and makes the AV1 and hardware encoders that are missing.
void CKivMultiEncoder::SplitMultiEncodeParam(const KivEncodeParam& record) {
    m_H264StreamParam = {};
    m_AV1StreamParam = {};
    HardWareEncodeParam = {};
    for (KivEncodeParam& param : m_AV1StreamParam) param.nAV1Speed = record.nAV1Speed;

    int32_t av1_count = 0;
    int32_t h264_count = 0;
    for (int32_t s = 0; s < record.mode_num; ++s) {
        const bool top = s == record.mode_num - 1;
        if (record.codec_array[s] == KIV_CODEC_AV1 && m_bEnableAV1 && (top || m_bEnableAV1ForSimul) &&
            GiveToAV1(record, s, av1_count)) {
            ++av1_count;
        } else if (top && m_bHardWareAccelerator && !m_bHardWareEncoderFailed) {
            CopyWholeStream(record, s, HardWareEncodeParam, HardWareEncodeParam.mode_num);
        } else {
            CopyWholeStream(record, s, m_H264StreamParam[h264_count], 0);
            m_H264StreamParam[h264_count].is_top_stream = top;
            ++h264_count;
        }
    }
    SplitHardware(&h264_count);

    // An encoder that lost its stream stays, with nothing to do.
    for (int32_t i = h264_count; i < m_iH264LayerNum; ++i) {
        if (m_pH264Encoder[i]) m_pH264Encoder[i]->SetEncodeParam(&m_H264StreamParam[i]);
    }
    m_iH264LayerNum = h264_count;
    for (int32_t i = 0; i < h264_count; ++i) CopySettings(record, m_H264StreamParam[i]);
    SettleAV1(record, av1_count);
    TraceSplit(record);
}

bool CKivMultiEncoder::GiveToAV1(const KivEncodeParam& record, int32_t stream, int32_t index) {
    KivEncodeParam& param = m_AV1StreamParam[index];
    CopyWholeStream(record, stream, param, 0);
    param.stream_count = 1;
    if (!m_pAV1Encoder[index]) m_pAV1Encoder[index] = Make(m_Makers.av1, param);
    if (m_pAV1Encoder[index]) return true;
    param.mode_num = 0;
    if (stream == record.mode_num - 1) {
        KivLogThis(1, "CKivMultiEncoder::SplitMultiEncodeParam(), Create AV1 encoder[", index,
                   "] failed, will try fallback");
    } else {
        KivLogThis(1, "CKivMultiEncoder::SplitMultiEncodeParam(), Create AV1 encoder[", index,
                   "] failed for non-max layer, will try H.264 fallback");
    }
    return false;
}

void CKivMultiEncoder::SplitHardware(int32_t* h264_count) {
    if (!m_bHardWareAccelerator) {
        m_pHardWareEncoder.Reset();
        return;
    }
    if (m_pHardWareEncoder || m_bHardWareEncoderFailed) return;
    m_pHardWareEncoder = Make(m_Makers.hardware, HardWareEncodeParam);
    if (m_pHardWareEncoder) return;
    m_bHardWareEncoderFailed = true;
    for (int32_t s = 0; s < HardWareEncodeParam.mode_num; ++s) {
        CopyWholeStream(HardWareEncodeParam, s, m_H264StreamParam[(*h264_count)++], 0);
    }
    KivLogThis(1, "CKivMultiEncoder::SplitMultiEncodeParam(), Create Hardware encoder failed, h264 mode_num = ",
               *h264_count);
}

void CKivMultiEncoder::SettleAV1(const KivEncodeParam& record, int32_t av1_count) {
    if (av1_count > 0) {
        m_iAV1LayerNum = av1_count;
    } else if (FirstAV1Stream(record) == kNoStream) {
        ReleaseAV1Encoders();
        m_bAV1BackwardCompat = false;
        KivLogThis(
            2, "CKivMultiEncoder::SplitMultiEncodeParam(), no AV1 in new params, ",
            "released AV1 encoders and cleared AV1 state (m_iAV1LayerNum=0, m_bAV1BackwardCompat=false)");
    } else if (!m_bEnableAV1 && !m_bAV1BackwardCompat) {
        ReleaseAV1Encoders();
    }
}

void CKivMultiEncoder::ReleaseAV1Encoders() {
    for (int32_t i = 0; i < m_iAV1LayerNum; ++i) m_pAV1Encoder[i].Reset();
    m_iAV1LayerNum = 0;
}

void CKivMultiEncoder::FillBackwardCompat(const KivEncodeParam& record, int32_t stream) {
    KivEncodeParam& param = m_AV1StreamParam[0];
    param = {};
    CopyStream(record, stream, param, 0);
    param.stream_count = 1;
    param.stream_index[0] = 0;
}

bool CKivMultiEncoder::MakeBackwardCompat(const KivEncodeParam& record, int32_t stream) {
    FillBackwardCompat(record, stream);
    m_pAV1Encoder[0] = Make(m_Makers.av1, m_AV1StreamParam[0]);
    if (!m_pAV1Encoder[0]) return false;
    m_iAV1LayerNum = 1;
    m_bAV1BackwardCompat = true;
    return true;
}

void CKivMultiEncoder::UpdateBackwardCompat(const KivEncodeParam& record) {
    const int32_t stream = FirstAV1Stream(record);
    if (stream == kNoStream) return;
    if (!m_bEnableAV1 && m_iAV1LayerNum == 0) {
        if (MakeBackwardCompat(record, stream)) {
            KivLogThis(
                2,
                "CKivMultiEncoder::SetEncodeParam(), created backward compat AV1 encoder (was not created in "
                "Init due to mode_num=0)");
        } else {
            KivLogThis(1, "CKivMultiEncoder::SetEncodeParam(), failed to create backward compat AV1 encoder");
        }
    } else if (m_bAV1BackwardCompat && m_iAV1LayerNum >= 1) {
        FillBackwardCompat(record, stream);
        KivLogThis(2, "CKivMultiEncoder::SetEncodeParam(), updated backward compat AV1 encoder params");
    }
}

KivResult CKivMultiEncoder::SetEncodeParam(const KivEncodeParam* param) {
    if (!param || !IsValid(*param)) return ZEL_E_INVALIDARG;
    KivLogThis(2, "CKivMultiEncoder::SetEncodeParam(), mode_num= ", param->mode_num,
               ", codecType = ", param->codec_array[0]);
    UpdateParamInfo(*param);
    SplitMultiEncodeParam(*param);
    UpdateBackwardCompat(*param);

    KivResult result = ZEL_S_OK;
    for (int32_t i = 0; UsesAV1() && i < m_iAV1LayerNum; ++i) {
        if (!m_pAV1Encoder[i]) continue;
        result = m_pAV1Encoder[i]->SetEncodeParam(&m_AV1StreamParam[i]);
        if (result != ZEL_S_OK) {
            KivLogThis(1, "CKivMultiEncoder::SetEncodeParam() failed for AV1 encoder[", i, "], error=", result);
        }
    }
    if (m_pHardWareEncoder && m_bHardWareAccelerator) {
        result = m_pHardWareEncoder->SetEncodeParam(&HardWareEncodeParam);
    }
    for (int32_t i = 0; i < m_iH264LayerNum; ++i) {
        if (m_pH264Encoder[i]) result = m_pH264Encoder[i]->SetEncodeParam(&m_H264StreamParam[i]);
    }
    if (result != ZEL_S_OK) KivLogThis(1, "CKivMultiEncoder::SetEncodeParam() failed!");
    return result;
}

KivResult CKivMultiEncoder::GetCodecType(uint32_t* codec_type) {
    if (!codec_type) return ZEL_E_POINTER;
    const bool av1 = m_iAV1LayerNum >= 1 && m_pAV1Encoder[0] && m_AV1StreamParam[0].mode_num >= 1;
    *codec_type = av1 ? KIV_CODEC_AV1 : KIV_CODEC_H264;
    return ZEL_S_OK;
}

KivResult CKivMultiEncoder::SetDataSink(IKivDataSink* sink) {
    CKivVideoEncoder::SetDataSink(sink);
    if (m_pHardWareEncoder) m_pHardWareEncoder->SetDataSink(sink);
    for (size_t i = 0; i < m_pAV1Encoder.size(); ++i) {
        if (m_pAV1Encoder[i]) m_pAV1Encoder[i]->SetDataSink(sink);
        if (m_pH264Encoder[i]) m_pH264Encoder[i]->SetDataSink(sink);
    }
    return ZEL_S_OK;
}

KivResult CKivMultiEncoder::EncodeFrame(IKivVideoSample* sample) {
    if (!m_bHasStreams) return ZEL_S_OK;
    if (!sample) return ZEL_E_INVALIDARG;
    KivResult result = ZEL_S_OK;
    if (UsesAV1()) {
        for (int32_t i = 0; i < m_iAV1LayerNum; ++i) {
            if (!m_pAV1Encoder[i]) continue;
            const KivResult failure = m_pAV1Encoder[i]->EncodeFrame(sample);
            if (failure == ZEL_S_OK) continue;
            result = failure;
            KivLogThis(1, "CKivMultiEncoder::EncodeFrame() failed, AV1 encoder[", i, "], error=", failure);
        }
    } else if (m_bHardWareAccelerator && m_pHardWareEncoder) {
        result = m_pHardWareEncoder->EncodeFrame(sample);
        if (result != ZEL_S_OK) {
            KivLogThis(1,
                       "CKivMultiEncoder::EncodeFrame(IKivVideoSample *pVideoSample) failed, hardware encoder "
                       "kivRet=",
                       result);
        }
    }
    for (int32_t i = 0; i < m_iH264LayerNum; ++i) {
        if (m_pH264Encoder[i] && m_pH264Encoder[i]->EncodeFrame(sample) != ZEL_S_OK) {
            KivLogThis(1,
                       "CKivMultiEncoder::EncodeFrame(IKivVideoSample *pVideoSample) failed, m_pH264Encoder[",
                       i, "] encoder");
        }
    }
    return result;
}

// Layers are positions in the complete set here; -1 asks all.
KivResult CKivMultiEncoder::EncodeKeyFrame(uint32_t flag, int32_t layer) {
    const auto meant = [layer](const KivEncodeParam& param) {
        return layer == -1 || param.stream_index[0] == layer;
    };
    KivResult result = ZEL_S_OK;
    if (UsesAV1()) {
        for (int32_t i = 0; i < m_iAV1LayerNum; ++i) {
            if (!m_pAV1Encoder[i] || !meant(m_AV1StreamParam[i])) continue;
            const KivResult failure =
                m_pAV1Encoder[i]->EncodeKeyFrame(flag, m_AV1StreamParam[i].stream_index[0]);
            if (failure == ZEL_S_OK) continue;
            result = failure;
            KivLogThis(1, "CKivMultiEncoder::EncodeKeyFrame() failed, AV1 encoder[", i, "], iDid = ", layer);
        }
    } else if (m_bHardWareAccelerator && m_pHardWareEncoder && meant(HardWareEncodeParam)) {
        result = m_pHardWareEncoder->EncodeKeyFrame(flag, layer);
        if (result != ZEL_S_OK) {
            KivLogThis(
                1,
                "CKivMultiEncoder::EncodeKeyFrame(IKivVideoSample *pVideoSample) failed, hardware encoder, "
                "iDid = ",
                layer);
        }
    }
    for (int32_t i = 0; i < m_iH264LayerNum; ++i) {
        if (!m_pH264Encoder[i] || !meant(m_H264StreamParam[i])) continue;
        result = m_pH264Encoder[i]->EncodeKeyFrame(flag, 0);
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
    switch (option) {
        case ENCODER_CONFIG_ENABLE_AV1: {
            const bool enable = *static_cast<const uint8_t*>(value) != 0;
            if (std::exchange(m_bEnableAV1, enable) != enable) {
                KivLogThis(2,
                           "CKivMultiEncoder::SetOption(ENCODER_CONFIG_ENABLE_AV1): m_bEnableAV1 = ", enable);
            }
            return ZEL_S_OK;
        }
        case ENCODER_CONFIG_ENABLE_ACCLERATOR: {
            const bool enable = *static_cast<const uint8_t*>(value) != 0;
            if (std::exchange(m_bHardWareAccelerator, enable) != enable) {
                KivLogThis(
                    2,
                    "CKivMultiEncoder::SetOption(ENCODER_CONFIG_ENABLE_ACCLERATOR): m_bHardWareAccelerator = ",
                    enable);
            }
            return ZEL_S_OK;
        }
        case ENCODER_CONFIG_AV1_ENCODER_SPEED:
            m_AV1StreamParam[0].nAV1Speed = static_cast<int32_t>(*static_cast<const uint32_t*>(value));
            for (int32_t i = 0; i < m_iAV1LayerNum; ++i) {
                if (m_pAV1Encoder[i] && m_pAV1Encoder[i]->SetOption(option, value) == ZEL_S_OK) {
                    KivLogThis(3,
                               "CKivMultiEncoder::SetOption(ENCODER_CONFIG_AV1_ENCODER_SPEED): m_pAV1Encoder[",
                               i, "] return ZEL_S_OK");
                }
            }
            return ZEL_S_OK;
        default:
            break;
    }

    KivResult result = ZEL_S_OK;
    for (int32_t i = 0; i < m_iAV1LayerNum; ++i) {
        if (m_pAV1Encoder[i] && m_pAV1Encoder[i]->SetOption(option, value) == ZEL_S_OK) {
            KivLogThis(3, "CKivMultiEncoder::SetOption(): opt_id = ", option, ", m_pAV1Encoder[", i,
                       "] return ZEL_S_OK");
        }
    }
    if (m_pHardWareEncoder) result = m_pHardWareEncoder->SetOption(option, value);
    for (size_t i = 0; i < m_pH264Encoder.size(); ++i) {
        if (m_pH264Encoder[i] && m_pH264Encoder[i]->SetOption(option, value) == ZEL_S_OK) {
            result = ZEL_S_OK;
            KivLogThis(3, "CKivMultiEncoder::SetOption(): opt_id = ", option, ",m_pH264Encoder[", i,
                       "] return ZEL_S_OK");
        }
    }
    return result;
}

KivResult CKivMultiEncoder::GetOption(uint32_t option, void* value) {
    if (!value) return ZEL_E_INVALIDARG;
    if (m_iAV1LayerNum > 0 && m_pAV1Encoder[0]) return m_pAV1Encoder[0]->GetOption(option, value);
    if (option == ENCODER_CONFIG_AV1_ENCODER_SPEED)
        *static_cast<int32_t*>(value) = m_AV1StreamParam[0].nAV1Speed;
    return ZEL_S_OK;
}

void CKivMultiEncoder::TraceSplit(const KivEncodeParam& record) const {
    const auto summary = [](const Records& records, int32_t count) {
        std::string text = "{";
        for (int32_t i = 0; i < count; ++i) {
            text += "Layer_" + std::to_string(i) + ": " + std::to_string(records[i].encode_width[0]) + "x" +
                    std::to_string(records[i].encode_height[0]) + " ";
        }
        return text + "}";
    };
    KivLogThis(2, "CKivMultiEncoder::SplitMultiEncodeParam(), total mode_num= ", record.mode_num,
               ", AV1LayerNum = ", m_iAV1LayerNum, " ", summary(m_AV1StreamParam, m_iAV1LayerNum),
               ", HardWareEncodeParam.mode_num = ", HardWareEncodeParam.mode_num,
               ", HardWareEncodeResolution = ", HardWareEncodeParam.encode_width[0], "x",
               HardWareEncodeParam.encode_height[0], ", H264LayerNum = ", m_iH264LayerNum, " ",
               summary(m_H264StreamParam, m_iH264LayerNum));
}

}  // namespace torva
