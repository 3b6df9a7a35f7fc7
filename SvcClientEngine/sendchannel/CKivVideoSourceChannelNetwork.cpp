#include <algorithm>
#include <string>

#include "CKivVideoSourceChannel.h"
#include "KivLog.h"
#include "KivSourceTag.h"
#include "KivSpeaker.h"
#include "KivUplinkStat.h"

namespace torva {

KivResult CKivVideoSourceChannel::ForceKeyFrame(bool force, uint32_t resolution_idx, uint32_t rtp_time_stamp,
                                                int32_t reason) {
    if (reason < 0 || reason >= CEncoderRequests::kReasons) reason = KIV_KEY_FRAME_UNKNOWN;
    const KivEncodeParam param = m_encoder.Param().Get();
    const int32_t streams = std::clamp(param.mode_num, 0, kMaxEncodeStreams);
    const bool all = resolution_idx == kAllResolutions;
    CEncoderRequests::Streams meant, accepted;
    for (int32_t i = 0; i < streams; ++i) {
        // Viewers of two classes may get the same size, each from a stream of their own.
        if (!all && param.resolution_idx[i] != resolution_idx) continue;
        meant.set(i);
        if (m_requests.ForceKeyFrame(i, force, rtp_time_stamp, reason)) {
            accepted.set(i);
            KivLogThis(2, "CKivVideoSourceChannel::ForceKeyFrame, Resolution=", param.encode_width[i], "x",
                       param.encode_height[i], ", DID=", i, ", force=", force, ",[CheckPoint]",
                       KivSourceTag(m_source.source_type), ", reason=", reason);
        } else if (!all) {
            KivLogThis(2, "CKivVideoSourceChannel::ForceKeyFrame IDR request ignored, request timestamp = ",
                       rtp_time_stamp, ", reason=", reason);
        }
    }
    if (!all && meant.none()) {
        KivLogEvery(30, 1,
                    "CKivVideoSourceChannel::ForceKeyFrame, DID of IDR request is not found, uResolutionIdx=",
                    resolution_idx, ", force=", force, ",[CheckPoint], reason=", reason, KivThis{this});
        return ZEL_E_FAIL;
    }
    m_statistics.OnKeyFrameRequest(meant, accepted, streams);
    return ZEL_S_OK;
}

KivResult CKivVideoSourceChannel::HandleKeyFrameLost() {
    if (!m_encoder.Exists()) return ZEL_E_POINTER;
    if (m_source.config_kind == zel::ZelRelayedUnit) return ZEL_S_OK;
    ForceKeyFrame(false, kAllResolutions, 0, KIV_KEY_FRAME_PLI);
    return ZEL_S_OK;
}

KivResult CKivVideoSourceChannel::HandleLTRrecoveryRequest(const uint8_t* request) {
    if (m_source.config_kind == zel::ZelRelayedUnit) {
        KivLogThis(2, "CKivVideoSourceChannel::HandleLTRrecoveryRequest, call HandleKeyFrameLost instead");
        HandleKeyFrameLost();
        return ZEL_S_OK;
    }
    if (!m_encoder.Exists() || !request) return ZEL_E_POINTER;
    m_requests.PostRecoveryRequest(request);
    return ZEL_S_OK;
}

KivResult CKivVideoSourceChannel::HandleLTRMarkingFeedback(const uint8_t* feedback) {
    if (!m_encoder.Exists() || !feedback) return ZEL_E_POINTER;
    m_requests.PostMarkFeedback(feedback);
    return ZEL_S_OK;
}

// No encoder reads such messages, and nobody says how long they are: they end here.
KivResult CKivVideoSourceChannel::HandleEncoderFeedback(const void* feedback) {
    return m_encoder.Exists() && feedback ? ZEL_S_OK : ZEL_E_POINTER;
}

KivResult CKivVideoSourceChannel::UpdateUpLinkStat(const KivUplinkStat* statistics, uint32_t unused) {
    if (!statistics) return ZEL_E_INVALIDARG;
    return Try([&] {
        if (m_source.source_type == KIV_SOURCE_SHARE && m_source.high_fidelity_share) {
            if (const std::optional<bool> high = m_sending_buffer.SwitchShare(statistics->bandwidth)) {
                m_share_strategy = *high ? KIV_SHARE_HIGH_FIDELITY : KIV_SHARE_NORMAL;
                if (m_controller) m_controller->SetModelReferenceBitrate(*high ? 0x400000 : 0x200000);
                KivLogThis(2, "torva::CKivVideoSourceChannel::UpdateUpLinkStat uplinkBandwidth=",
                           statistics->bandwidth,
                           *high ? " switch to high fidelity share" : " switch to normal share");
            }
        }
        if (m_controller) m_controller->UpdateUpLinkStat(statistics, unused);
        return ZEL_S_OK;
    });
}

KivResult CKivVideoSourceChannel::UpdateLinksStat(const KivLinkStat* statistics) {
    if (!statistics || !statistics->vids) return ZEL_E_INVALIDARG;
    if (!m_controller) return ZEL_S_OK;
    const uint64_t bandwidth = std::min<uint64_t>(uint64_t{statistics->byte_rate} * 8, UINT32_MAX);
    return Try([&] {
        return m_controller->UpdateLinksStat(statistics->stream_index, statistics->vid_count, statistics->vids,
                                             static_cast<uint32_t>(bandwidth));
    });
}

KivResult CKivVideoSourceChannel::Reserved24(uint32_t value1, uint32_t value2) {
    return m_controller ? m_controller->Reserved1(value1, value2) : ZEL_S_OK;
}

KivResult CKivVideoSourceChannel::OnDataDropped(uint32_t kind, uint32_t value, const KivDataDropInfo* info,
                                                uint32_t length) {
    if (!info || length != sizeof(*info)) return ZEL_E_INVALIDARG;
    if (kind > 1) return ZEL_S_OK;
    if (m_controller) m_controller->OnDataDropped(info->extra, kind, value, info->drop_size, 0);
    if (kind == 1 && m_encoder.Exists()) m_requests.PostDataDrop(*info);
    return ZEL_S_OK;
}

KivResult CKivVideoSourceChannel::UpdateSendingBufferStatus(uint32_t used, uint32_t level, uint32_t capacity,
                                                            uint32_t stream_index) {
    const int32_t source_type = m_source.source_type;
    if (source_type == KIV_SOURCE_SHARE) {
        m_sending_buffer.UpdateShare(used, level, source_type);
        return ZEL_S_OK;
    }
    const std::optional<uint32_t> factor = m_sending_buffer.UpdateStream(used, capacity, stream_index);
    if (stream_index >= kMaxEncodeStreams) return ZEL_S_OK;
    return Try([&] {
        if (factor && m_controller)
            m_controller->SetBitrateScaleFactor(static_cast<int32_t>(stream_index), *factor);
        m_statistics.Tell([&](VideoStatInfo& entity) {
            entity.SetSendingBuffer(m_sending_buffer.GetRatios().data(), stream_index);
        });
        return ZEL_S_OK;
    });
}

KivResult CKivVideoSourceChannel::SetCaptureCameraCapability(int32_t count,
                                                             const KivCameraCapability* capabilities) {
    return Answer([&] {
        return m_controller ? m_controller->SetCaptureCameraCapability(count, capabilities) : ZEL_S_OK;
    });
}

KivResult CKivVideoSourceChannel::GetCaptureCapability(int32_t count, const KivCameraCapability* capabilities,
                                                       KivCameraCapability* chosen) {
    if (!m_controller) return ZEL_S_OK;
    return Try([&] {
        const KivResult result = m_controller->GetCaptureCapability(count, capabilities, chosen);
        if (result == ZEL_S_OK && chosen) UpdateDenoiseType(*chosen);
        return result;
    });
}

KivResult CKivVideoSourceChannel::OnEncodeParamModified() {
    m_new_param = m_new_param_to_tell = true;
    KivEncodeParam param{};
    m_controller->GetEncodeConfiguration(&param);
    m_statistics.OnStreamsChanged(m_encoder.Param().Get(), param);
    // With AV1 it is the channel's own record that hosts ask for, and they don't wait for a picture.
    if (m_source.IsAV1Subscribed() && MayChangeCodec()) m_encoder.Param().Set(param);
    SetRequriedMinMaxBw();
    NotifyStreamBandwidthChanged(param);
    KivLogThis(2, "CKivVideoSourceChannel::OnEncodeParamModified");
    return ZEL_S_OK;
}

KivResult CKivVideoSourceChannel::NotifyCaptureFormatChange(const KivCameraCapability* capability) {
    KivLogThis(2, "CKivVideoSourceChannel::NotifyCaptureFormatChange");
    m_capture_format.Set(*capability);
    return ZEL_S_OK;
}

KivResult CKivVideoSourceChannel::NotifyEncodeResolutionLimit(uint32_t subscribed, uint32_t encoded,
                                                              uint32_t reason) {
    m_encode_limit.Set({subscribed, encoded, reason});
    return ZEL_S_OK;
}

void CKivVideoSourceChannel::SetRequriedMinMaxBw() {
    uint32_t minimum = 0;
    uint32_t maximum = 0;
    uint32_t subscribed = 0;
    m_controller->GetMinMaxLevelBitrate(&minimum, &maximum, &subscribed);
    // The RTP stack's own share comes on top.
    const auto with_headers = [](uint32_t bitrate) {
        return static_cast<uint32_t>(std::min(bitrate * 1.05, 4294967295.0));
    };
    maximum = with_headers(maximum);
    subscribed = with_headers(subscribed);
    KivLogThis(2, "CKivVideoSourceChannel::SetRequriedMinMaxBw, dwScalingAverageBw = ", maximum,
               ", dwMinValue = ", minimum, ", dwMaxValue = ", maximum,
               ", dwSubscribeRequiredMaxBw = ", subscribed);
    m_notifier.Tell(CHostNotifier::kRequiredBandwidth, [=](IKivVideoSourceChannelNotifySink& sink) {
        sink.OnRequiredBandwidthChanged(minimum / 8, maximum / 8, subscribed / 8);
    });
}

void CKivVideoSourceChannel::NotifyStreamBandwidthChanged(const KivEncodeParam& param) {
    const auto list_streams = [&] {
        std::string text;
        for (int32_t i = 0; i < std::clamp(param.mode_num, 0, kMaxEncodeStreams); ++i) {
            text += ", Bandwidth[" + std::to_string(i) +
                    "]=" + std::to_string(param.bandwidth_to_smoothsend[i] / 8) +
                    ", resolutionIndex=" + std::to_string(param.resolution_idx[i]);
        }
        return text;
    };
    KivLogThis(2, "[CheckPoint]", KivSourceTag(m_source.source_type),
               "CKivVideoSourceChannel::NotifyStreamBandwidthChanged , cparam.mode_num=", param.mode_num,
               list_streams());
    m_notifier.Tell(CHostNotifier::kStreamBandwidth, [param](IKivVideoSourceChannelNotifySink& sink) {
        const int32_t count = std::clamp(param.mode_num, 0, kMaxEncodeStreams);
        uint32_t max_mbps = 0;
        if (count > 0) {
            const uint32_t macroblocks =
                (param.encode_width[count - 1] + 15) / 16 * ((param.encode_height[count - 1] + 15) / 16);
            max_mbps =
                static_cast<uint32_t>(static_cast<float>(macroblocks) * param.encode_frame_rate[count - 1]);
        }
        const bool scalable = param.codec_array[0] == KIV_CODEC_H264_SCALABLE;
        std::array<std::array<uint8_t, 255>, kMaxEncodeStreams> vids{};
        std::array<KivStreamBandwidth, kMaxEncodeStreams> streams{};
        for (int32_t i = 0; i < count; ++i) {
            const KivStreamVids& served = param.vids[i];
            const uint8_t vid_count = std::min<uint8_t>(served.nNumVids, kMaxStreamVids);
            std::copy_n(served.aVidArray, vid_count, vids[i].begin());
            streams[i] = {.stream_index = static_cast<uint8_t>(i),
                          .vids = vids[i].data(),
                          .vid_count = vid_count,
                          .byte_rate = param.bandwidth_to_smoothsend[i] / 8,
                          .resolution_idx = param.resolution_idx[i],
                          .max_mbps = max_mbps,
                          .codec = scalable ? KIV_RTP_H264_SCALABLE : ConvertCodeType(param.codec_array[i])};
        }
        sink.NotifyStreamBandwidthChanged(static_cast<uint32_t>(count), streams.data());
    });
}

}  // namespace torva
