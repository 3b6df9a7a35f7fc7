#include "CSendEncoder.h"

#include <algorithm>
#include <cstring>

#include "KivLog.h"
#include "KivSourceTag.h"

namespace torva {
namespace {

bool HasAV1(const KivEncodeParam& param) {
    const uint32_t* const end = param.codec_array + std::clamp(param.mode_num, 0, kMaxEncodeStreams);
    return std::find(param.codec_array, end, KIV_CODEC_AV1) != end;
}

}  // namespace

KivCodecChoice CSendEncoder::DecideCodecXWareType(bool log) const {
    // Not by IsAV1Subscribed: encode control may stay with H.264 for receivers who all take AV1, as for several
    // sizes, and give AV1 to a thumbnail's viewer, who isn't counted there.
    const bool can_use_av1 = m_source.enable_av1 && m_source.will_send_av1 && m_av1_in_record;
    const bool hardware = m_source.hardware;
    const uint32_t content = m_source.content_type;
    if (log) {
        KivLogThis(2, "CKivVideoSourceChannel::DecideCodecXWareType begin, IsShare = ", m_source.IsSharing(),
                   ", IsVideo = ", m_source.IsCamera(), ", bEnableAV1= ", m_source.enable_av1.load(),
                   ", bWillSendAV1= ", m_source.will_send_av1.load(),
                   ", bSubscribeAV1= ", m_source.IsAV1Subscribed(), ", CanUseAV1= ", can_use_av1,
                   ", bHW= ", hardware, ", ContentType= ", content);
    }
    KivCodecChoice choice;
    if (m_source.IsSharing() || m_source.IsCamera()) {
        if (can_use_av1) {
            choice.codecType = KIV_CODEC_AV1;
        } else {
            choice.bHW = hardware && (m_source.IsCamera() || content == KIV_CONTENT_MOTION);
        }
    } else {
        choice.bHW = hardware;
        if (!hardware && can_use_av1) choice.codecType = KIV_CODEC_AV1;
    }
    if (log) {
        KivLogThis(2, "CKivVideoSourceChannel::DecideCodecXWareType end, xWareType = ", KIV_ENCODER_MULTI_SIMUL,
                   " ,codecType = ", choice.codecType, " ,_bHW = ", choice.bHW);
    }
    return choice;
}

KivResult CSendEncoder::SetOption(KivEncoderOption option, const void* value) {
    return m_encoder ? m_encoder->SetOption(option, value) : ZEL_E_FAIL;
}

KivResult CSendEncoder::SetStrategy(KivVideoStrategy strategy) {
    CKivVideoEncoder::SetStrategy(m_kept.strategies, strategy);
    return SetOption(ENCODER_CONFIG_VIDEO_STRATEGY, &strategy);
}

void CSendEncoder::BuildDataFlow() {
    const uint32_t kind = m_source.config_kind;
    if (kind == zel::ZelEncodedInput || kind == zel::ZelRelayedUnit) {
        KivLogThis(2, "CKivVideoSourceChannel::BuildDataFlow for encoded input ", kind);
    } else if (m_encoder) {
        m_encoder->SetDataSink(m_data_sink);
    }
}

KivResult CSendEncoder::CreateEncoder(bool av1_simulcast) {
    m_given = m_param.Get();
    m_av1_in_record = HasAV1(m_given);
    const KivCodecChoice choice = DecideCodecXWareType(true);
    const CKivEncoderCreateParam create{choice.codecType == KIV_CODEC_AV1, m_source.hardware, av1_simulcast};
    uint32_t ware_type = KIV_ENCODER_MULTI_SIMUL;
    ReleaseEncoder();
    m_encoder = KivAdopt(
        KivVideoEncoderFactory::GetInstance()->CreateVideoEncoder(&m_given, &ware_type, &m_sink, &create));
    m_made = m_encoder;
    m_exists = m_created = static_cast<bool>(m_encoder);
    KivLogThis(2,
               "CKivVideoSourceChannel::CreateEncoder pEncoder = ", static_cast<const void*>(m_encoder.Get()),
               ", bEnableAV1ForSimul = ", av1_simulcast);
    if (!m_encoder) return ZEL_E_OUTOFMEMORY;
    ReapplyEncoderParams();
    BuildDataFlow();
    return ZEL_S_OK;
}

void CSendEncoder::ReapplyEncoderParams() {
    if (!m_encoder) return;
    const uint64_t identity = m_source.identity;
    const KivSourceInfo source_info = m_source_info.Get();
    const std::pair<KivEncoderOption, const void*> options[]{
        {ENCODER_CONFIG_IDENTITY, &identity},
        {ENCDOER_CONFIG_SIMULCAST_AVC, &m_kept.simulcast_avc},
        {ENCODER_CONFIG_ENTROPY_MODE, &m_kept.entropy_mode},
        {ENCODER_CONFIG_SOURCE_INFO, &source_info},
        {ENCODER_CONFIG_CONTENT_DETECTION, &m_kept.content_detection},
        {ENCDOER_CONFIG_TEMPORAL_LAYER_NUM, &m_kept.temporal_layers},
        {ENCDOER_CONFIG_MULTI_THREAD, &m_kept.threads},
        {ENCODER_CONFIG_AS_STRATEGY, &m_kept.screen_strategy},
        {ENCODER_CONFIG_AV1_ENCODER_SPEED, &m_kept.av1_speed},
        {ENCODER_CONFIG_AV1_RGB_ENCODING, &m_rgb},
        {ENCODER_CONFIG_ENABLE_ADAPTIVE_FPS_ADJUSTMENT, &m_kept.adaptive_fps},
        {ENCODER_CONFIG_DISABLE_QSTAR, &m_kept.disable_qstar},
        {ENCODER_CONFIG_VIDEO_SIMULCAST_AV1, &m_kept.simulcast_av1},
    };
    for (const auto& [option, value] : options) m_encoder->SetOption(option, value);
    GiveParam(KivEncodeParam(m_given));
    for (const KivVideoStrategy& strategy : m_kept.strategies) {
        if (strategy.id == 0) break;
        m_encoder->SetOption(ENCODER_CONFIG_VIDEO_STRATEGY, &strategy);
    }
}

CEncoderRequests::Streams CSendEncoder::GiveParam(const KivEncodeParam& param) {
    CEncoderRequests::Streams new_receivers;
    if (!m_encoder) return new_receivers;
    m_av1_in_record = HasAV1(param);
    const KivCodecChoice choice = DecideCodecXWareType();
    const uint8_t av1 = choice.codecType == KIV_CODEC_AV1;
    const uint8_t hardware = choice.bHW;
    m_encoder->SetOption(ENCODER_CONFIG_ENABLE_AV1, &av1);
    m_encoder->SetOption(ENCODER_CONFIG_ENABLE_ACCLERATOR, &hardware);
    m_encoder->SetEncodeParam(&param);
    for (int32_t i = 0; i < std::min(param.mode_num, kMaxEncodeStreams); ++i) {
        const KivStreamVids before = i < m_given.mode_num ? m_given.vids[i] : KivStreamVids{};
        const KivStreamVids& now = param.vids[i];
        const auto serves = [](const KivStreamVids& vids, uint8_t vid) {
            return std::memchr(vids.aVidArray, vid, std::min<size_t>(vids.nNumVids, kMaxStreamVids)) != nullptr;
        };
        for (int32_t k = 0; k < std::min<int32_t>(now.nNumVids, kMaxStreamVids); ++k) {
            if (!serves(before, now.aVidArray[k])) new_receivers.set(i);
        }
    }
    m_given = param;
    return new_receivers;
}

bool CSendEncoder::LacksAV1() const {
    uint32_t codec_type = KIV_CODEC_AV1;
    return m_encoder && HasAV1(m_given) && m_encoder->GetCodecType(&codec_type) == ZEL_S_OK &&
           codec_type != KIV_CODEC_AV1;
}

bool CSendEncoder::SetAV1RGB(bool on) {
    if (m_rgb == on) return false;
    m_rgb = on;
    SetOption(ENCODER_CONFIG_AV1_RGB_ENCODING, &m_rgb);
    return true;
}

void CSendEncoder::AttachEncoder(IKivEncoder* encoder) {
    const KivPtr<IKivEncoder> before = std::exchange(m_encoder, KivPtr(encoder));
    if (before) before->SetDataSink(nullptr);  // its owner may go on with it
    m_exists = encoder != nullptr;
    ReapplyEncoderParams();
    BuildDataFlow();
}

void CSendEncoder::ReleaseEncoder() {
    const KivPtr<IKivEncoder> made = std::move(m_made);
    IKivEncoder* encoder = m_encoder.Detach();
    m_exists = false;
    if (made && made != encoder) made->Uninit();
    if (encoder) encoder->SetDataSink(nullptr);  // the host may go on with its own
    KivVideoEncoderFactory::GetInstance()->ReleaseVideoEncoder(&encoder);
}

}  // namespace torva
