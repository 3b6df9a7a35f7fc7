#include <algorithm>
#include <cstring>

#include "CKivVideoSourceChannel.h"
#include "KivLog.h"
#include "KivSourceTag.h"

namespace torva {

void CKivVideoSourceChannel::SetSourceType(int32_t type) {
    const std::lock_guard lock(m_encoder.Lock());
    const int32_t before = m_source.source_type;
    if (type != before) {
        m_time_stamps.BeginSource();
        m_sending_buffer.BeginSource();
        m_source.source_type = type;  // the controller's reports go by it
    }
    if (m_source.app_type == 0 && !m_controller) {
        m_controller = KivAdopt(CreateEncodeController(KIV_ENCODE_CONTROLLER_SIMULCAST));
        KivLogThis(2, "CKivVideoSourceChannel::SetSourceType, newSourceType = ", type,
                   " preSourceType = ", before,
                   " m_pEncodeController = ", static_cast<const void*>(m_controller.Get()), ",[CheckPoint]");
        if (m_controller) m_controller->SetEncodeControllerSink(this);
    }
    if (m_controller) m_controller->SetSourceType(type);
    if (type != before) {
        KivLogThis(2, "[CheckPoint]", KivSourceTag(type),
                   "CKivVideoSourceChannel::SetSourceType newSourceType = ", type, " preSourceType = ", before);
        const KivSourceInfo info = m_encoder.SourceInfo().Use([=](KivSourceInfo& source) {
            source.nType = type;
            return source;
        });
        if (m_encoder.Get()) {
            m_encoder.SetOption(ENCODER_CONFIG_SOURCE_INFO, &info);
            UpdateSendAV1();
        }
    }
    m_packer.SetSharpness(type == KIV_SOURCE_SHARE ? 100 : 0);
}

void CKivVideoSourceChannel::SetSourceInfo(const KivSourceInfo& info) {
    const std::lock_guard lock(m_encoder.Lock());  // the worker compares the camera's pictures with it
    m_encoder.SourceInfo().Set(info);
    SetSourceType(info.nType);
    m_encoder.SetOption(ENCODER_CONFIG_SOURCE_INFO, &info);
    m_requests.ExpectKeyFrames();  // of the other shape, whose record comes with its first picture
    if (m_controller) m_controller->SetSourceInfo(&info);
    KivLogThis(2, "CKivVideoSourceChannel::SetSourceInfo, [Encode Control]SourceInfo  fFrameRate = ",
               info.nFrameRate, "SourceType = ", info.nType);
}

bool CKivVideoSourceChannel::MakesAV1() const {
    return !m_source.av1_missing;
}

bool CKivVideoSourceChannel::AllowsAV1() const {
    if (!m_source.enable_av1 || m_source.av1_vetoed || !MakesAV1()) return false;
    switch (m_source.source_type) {
        case KIV_SOURCE_SHARE:
            return !m_source.av1_share_vetoed;
        case KIV_SOURCE_SHARE_HIGH_FPS:
            return true;
        case KIV_SOURCE_VIDEO:
            return static_cast<bool>(m_store.GetFeatureToggle(zelStore::EnableAV1MainVideo));
        default:
            return false;
    }
}

// Others send one codec for as long as they live, and nobody needs to hear of it.
bool CKivVideoSourceChannel::MayChangeCodec() const {
    return m_source.IsSharing() ||
           (m_source.IsCamera() && m_store.GetFeatureToggle(zelStore::EnableAV1MainVideo));
}

// Receivers can't record AV1: while somebody records, the channel stays with H.264.
void CKivVideoSourceChannel::UpdateSendAV1() {
    const bool can = AllowsAV1();
    const bool recording = can && static_cast<bool>(m_store.GetZelConfig("LocalRecordStateForAV1", 6));
    const bool will = can && !recording;
    if (m_source.will_send_av1.exchange(will) == will) return;
    m_statistics.SetAV1Reason(!m_source.enable_av1          ? "NotEnabled"
                              : recording                   ? "RecordingOn"
                              : m_source.av1_vetoed         ? "DPCDisableAV1"
                              : !will                       ? "SPCDisableAV1"
                              : !m_source.IsAV1Subscribed() ? "RemoteNotSubscribed"
                                                            : "");
    KivLogThis(2, "CKivVideoSourceChannel::UpdateSendAV1, IsShare = ", m_source.IsSharing(),
               ", IsVideo = ", m_source.IsCamera(), ", bEnableAV1= ", m_source.enable_av1.load(),
               ", bDPCDisableAV1= ", m_source.av1_vetoed.load(), ", bWillSendAV1= ", will,
               ", bSubscribeAV1= ", m_source.IsAV1Subscribed(),
               ", CanUseAV1= ", will && m_source.IsAV1Subscribed(), ", bHW= ", m_source.hardware.load(),
               ", ContentType= ", m_source.content_type.load());
    if (m_controller) m_controller->UpdateAV1Stat(will);
    m_new_param = true;  // the encoder hears of the codec with its next record
}

KivResult CKivVideoSourceChannel::CreateEncoder() {
    UpdateSendAV1();
    // Encode control asks for AV1 in several sizes only where the host allows it, which may change meanwhile.
    return m_encoder.CreateEncoder(static_cast<bool>(m_controller));
}

// One encoder serves all codecs, so that a change of the codec doesn't replace it.
void CKivVideoSourceChannel::RecreateEncoder() {
    if (!m_encoder.Get()) {
        CreateEncoder();
        return;
    }
    KivLogThis(
        2, "[CheckPoint]", KivSourceTag(m_source.source_type),
        "CKivVideoSourceChannel::RecreateEncoder, NewCodec = ", m_encoder.DecideCodecXWareType(true).codecType);
    UpdateSendAV1();
    m_encoder.ReapplyEncoderParams();
    m_encoder.BuildDataFlow();
    m_new_param = true;
    const int32_t streams = m_encoder.Param().Get().mode_num;
    if (streams > 0) m_encoder.Get()->EncodeKeyFrame(1, streams - 1);
    m_encoder.SetCreatedMark();
}

// For channels that no controller tells how to encode.
void CKivVideoSourceChannel::SetEncodeParam(KivEncodeParam param) {
    const std::lock_guard lock(m_encoder.Lock());
    const KivEncodeParam before = m_encoder.Param().Get();
    if (std::memcmp(&param, &before, sizeof(param)) == 0) return;
    m_encoder.Param().Set(param);
    if (!m_encoder.Get() && CreateEncoder() != ZEL_S_OK) return;
    m_encoder.GiveParam(param);
    if (m_encoder.LacksAV1()) {
        m_source.av1_missing = true;
        std::ranges::replace(param.codec_array, uint32_t{KIV_CODEC_AV1}, uint32_t{KIV_CODEC_H264});
        m_encoder.Param().Set(param);
        m_encoder.GiveParam(param);
    }
    TellEncodedParam(param);
    TellEncodeStreams(param);
    KivLogThis(2,
               "CKivVideoSourceChannel::SetEncodeParam, m_pEncoder=", static_cast<const void*>(m_encoder.Get()),
               ",m_dwAppType = ", m_source.app_type.load(), ",ulCodecType=", param.codec_array[0]);
}

void CKivVideoSourceChannel::TellEncodeStreams(const KivEncodeParam& param) {
    m_statistics.Tell([&](VideoStatInfo& entity) {
        entity.SetEncodeStreams(static_cast<uint32_t>(param.mode_num), param.codec_array[0]);
    });
}

void CKivVideoSourceChannel::TellEncodedParam(const KivEncodeParam& param) {
    m_notifier.Tell(CHostNotifier::kEncodedParameter,
                    [id = m_source.source_id.load(), param](IKivVideoSourceChannelNotifySink& sink) {
                        sink.OnSourceParameterChanged(id, KIV_SOURCE_CHANNEL_ENCODED_PARAMETER,
                                                      reinterpret_cast<uintptr_t>(&param));
                    });
}

void CKivVideoSourceChannel::updateEnableChangeSharingResolutionForUplink() {
    if (!m_controller) return;
    const uint32_t codec_type = m_encoder.Param().Get().codec_array[0];
    const bool enable = m_source.resolution_follows_uplink && codec_type != KIV_CODEC_AV1;
    m_controller->SetChangeSharingResolutionForUplink(enable);
    KivLogThis(2, "CKivVideoSourceChannel::updateEnableChangeSharingResolutionForUplink bEnable=", enable,
               ",codec_type=", codec_type);
}

// Small cameras aren't denoised: their noise is measured only.
void CKivVideoSourceChannel::UpdateDenoiseType(const KivCameraCapability& capability) {
    if (!m_source.IsCamera()) return;
    const int32_t mode = capability.width >= 1280 && capability.height >= 720 ? 0 : -1;
    const std::lock_guard lock(m_encoder.Lock());
    if (IVideoProcess* library = m_preparation.GetLibrary()) {
        library->SetOption(VP_METHOD_DENOISE, VP_OPTION_DENOISE_MODE, &mode);
        KivLogThis(2, "CKivVideoSourceChannel::UpdateDenoiseType, VPDenoiseMode=", mode);
    }
}

bool CKivVideoSourceChannel::IsDenoiseAllowed() const {
    return !m_source.denoise_disabled && !m_encoder.DecideCodecXWareType().bHW;
}

}  // namespace torva
