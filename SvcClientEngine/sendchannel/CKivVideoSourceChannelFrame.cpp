#include <algorithm>

#include "CKivDataDumpManager.h"
#include "CKivVideoSourceChannel.h"
#include "KivLog.h"
#include "KivSourceTag.h"

namespace torva {

bool CKivVideoSourceChannel::HoldsPictures() {
    const bool hold = m_source.source_type == KIV_SOURCE_SHARE && m_sending_buffer.IsCongested();
    if (hold) {
        KivLogThis(3, "CKivVideoSourceChannel::DataSwitch_Thread_Func,m_uUsedBufferSize = ",
                   m_sending_buffer.GetUsed(), ",m_List_DataSwitch.size = ", m_switch.GetWaiting(),
                   ",[CheckPoint],", KivSourceTag(m_source.source_type));
        m_delivery_flag = false;
    }
    return hold;
}

KivResult CKivVideoSourceChannel::InputMediaFrame(IKivVideoSample* sample) {
    if (!m_source.started || m_source.suspended) return ZEL_S_OK;
    const bool first = m_statistics.OnInput() == 1;
    if (first) {
        KivLogThis(2, "[CheckPoint]", KivSourceTag(m_source.source_type),
                   "CKivVideoSourceChannel::InputMediaFrame, Input First Frame.");
    }
    KivVideoFormat format;
    sample->GetVideoFormat(&format);
    uint32_t time_stamp = format.timestamp;
    m_av_sync.Call([&](IKivAVSyncSourceController& controller) { time_stamp = controller.GetTimeStamp(); });
    {
        const std::lock_guard lock(m_encoder.Lock());
        if (first) m_people.ResendRegions();
        if (m_source.started && m_requests.MayBeginAnew() && m_content_changed.exchange(false))
            RecreateEncoder();
        if (m_encoder.Get()) EncodePicture(sample, time_stamp);
    }
    m_notifier.HandOut();
    return ZEL_S_OK;
}

void CKivVideoSourceChannel::EncodePicture(IKivVideoSample* delivered, uint32_t time_stamp) {
    if (m_requests.MayBeginAnew()) CarryOutRequests();

    KivVideoFormat format;
    delivered->GetVideoFormat(&format);
    if (m_encoder.SourceInfo().Get().nType != KIV_SOURCE_SVS) {
        if (m_time_stamps.IsStandstillNew(time_stamp)) {
            KivLogThis(
                1,
                "CKivVideoSourceChannel::InputMediaFrame, time stamps stand still or aren't milliseconds: "
                "most pictures are left out, timestamp = ",
                time_stamp);
        }
        time_stamp = m_time_stamps.Correct(time_stamp, m_source.rotation_in_time_stamp ? 4 : 1);
    }

    FollowCamera(format);
    HandStatisticsToController(time_stamp);
    // Who comes from another stream gets no picture of this one before its key frame.
    if (m_controller && m_requests.MayBeginAnew() && m_new_param.exchange(false))
        ApplyNewParam(format.video_type);
    if (!m_encoder.Get()) return;  // the stack, told of a codec, stopped the channel

    KivPtr<IKivVideoSample> picture(delivered);
    if (m_source.IsSharing()) {
        if (VideoProcessForSharing(picture) != ZEL_S_OK) {
            KivLogThis(0, "CKivVideoSourceChannel::InputMediaFrame, VideoProcessForSharing failed");
            return;
        }
    }
    m_mask.Attach(delivered, *m_encoder.Get());

    const KivEncodeParam& param = m_encoder.GetGiven();
    KivPtr<IKivVideoSample> smaller;
    if (param.mode_num > 0 && m_source.source_type != KIV_SOURCE_SVS &&
        m_source.source_type != KIV_SOURCE_AVATAR) {
        const int32_t top = param.mode_num - 1;
        smaller =
            m_preparation.DownsampleFrame(picture.Get(), {param.encode_width[top], param.encode_height[top]});
    }
    if (smaller) picture = smaller;
    if (m_source.IsCamera()) Denoise(picture.Get(), static_cast<bool>(smaller));

    if (time_stamp != format.timestamp) {
        if (picture == delivered && m_preparation.Copy(picture) != ZEL_S_OK) return;
        picture->GetVideoFormat(&format);
        format.timestamp = time_stamp;
        picture->SetVideoFormat(&format);
    }

    if (m_source.IsCamera() || m_source.source_type == KIV_SOURCE_FILE) SetRoiInfoToEncForMeta(picture.Get());
    FillMediaSourceInfo(picture.Get());
    m_consumers.DoDeliverImage(picture.Get());
    Encode(picture.Get(), time_stamp);
}

void CKivVideoSourceChannel::CarryOutRequests() {
    const int32_t streams = m_encoder.GetGiven().mode_num;
    // A dump of the encoded streams begins with key frames.
    constexpr uint32_t kDumpBegins = KIV_DUMP_ENCODED_TO_RTP | KIV_DUMP_FORCE_KEY_FRAMES;
    if (CKivDataDumpManager::IsDataDumpFlagSet(kDumpBegins) == kDumpBegins) {
        AskForKeyFrames(m_requests.TakeAllKeyFrames(streams));
        CKivDataDumpManager::ClearDataDumpFlag(KIV_DUMP_FORCE_KEY_FRAMES);
    }
    AskForKeyFrames(m_requests.TakeKeyFrames(streams, m_source.source_type == KIV_SOURCE_SHARE ? 1500 : 500));
    if (m_requests.HasMessages()) m_requests.DeliverMessages(*m_encoder.Get());
    if (m_av1_failed.exchange(false) && m_source.enable_av1) {
        const uint8_t anew = true;
        m_encoder.SetOption(ENCODER_CONFIG_RECREATE_ENCODER, &anew);
    }
    if (const uint32_t value = m_share_strategy.exchange(0))
        m_encoder.SetStrategy({KIV_STRATEGY_SHARE_QUALITY, value});
}

void CKivVideoSourceChannel::AskForKeyFrames(CEncoderRequests::Streams streams) {
    for (int32_t i = 0; i < kMaxEncodeStreams; ++i) {
        if (streams[i]) m_encoder.Get()->EncodeKeyFrame(1, i);
    }
    if (streams.any()) m_people.ResendRegions();
}

// A camera that was turned, or reopened in another aspect, tells so by its pictures.
void CKivVideoSourceChannel::FollowCamera(const KivVideoFormat& format) {
    if (!m_source.IsCamera()) return;
    KivSourceInfo info = m_encoder.SourceInfo().Get();
    if (uint64_t{format.width} * info.nHeight == uint64_t{format.height} * info.nWidth) return;
    info = {KIV_SOURCE_VIDEO, static_cast<int32_t>(format.width), static_cast<int32_t>(format.height), 30};
    SetSourceInfo(info);
}

void CKivVideoSourceChannel::HandStatisticsToController(uint32_t time_stamp) {
    if (!m_controller) return;
    if (m_source.wants_encoder_statistics && m_source.IsCamera() &&
        time_stamp - m_statistics_time_stamp >= 10000) {
        m_statistics_time_stamp = time_stamp;
        KivEncoderStatistics statistics{};
        if (m_encoder.Get()->GetStatistics(&statistics) == ZEL_S_OK)
            m_controller->SetEncoderStatistics(&statistics);
    }
    bool downscaling = false;
    if (m_source.source_type == KIV_SOURCE_SHARE_HIGH_FPS && m_av1_downscaled &&
        m_encoder.GetCurrentCodecType() == KIV_CODEC_AV1 &&
        m_controller->GetAV1InsufficientBandwidth(&downscaling) == ZEL_S_OK && downscaling) {
        m_controller->UpdateAV1Stat(m_source.will_send_av1);
        m_av1_downscaled = false;
    }
}

void CKivVideoSourceChannel::ApplyNewParam(uint32_t video_type) {
    KivEncodeParam param{};
    if (m_controller->GetEncodeConfiguration(&param) != ZEL_S_OK) {
        m_new_param = true;
        return;
    }
    param.reserved0 = video_type;
    const bool codec_changed = param.codec_array[0] != m_encoder.GetGiven().codec_array[0];
    m_packer.SetMaxPayloadSize(param.max_nalu_size);
    m_encoder.Param().Set(param);
    const CEncoderRequests::Streams new_receivers = m_encoder.GiveParam(param);
    if (m_encoder.LacksAV1() && !m_source.av1_missing.exchange(true)) {
        UpdateSendAV1();  // so the controller has another record, for H.264
        ApplyNewParam(video_type);
        if (m_encoder.Get()) m_encoder.Get()->EncodeKeyFrame(1, -1);
        return;
    }
    // The receivers' stack knows the codec before its first unit.
    TellCodecs(param);
    if (!m_encoder.Get()) return;
    if (codec_changed) updateEnableChangeSharingResolutionForUplink();

    bool rgb = false;
    if (m_source.av1_rgb_wanted && m_source.source_type == KIV_SOURCE_SHARE && m_source.will_send_av1 &&
        param.codec_array[0] == KIV_CODEC_AV1) {
        m_controller->GetAV1RGBEncoding(&rgb);
    }
    if (m_encoder.SetAV1RGB(rgb)) {
        m_notifier.Tell(CHostNotifier::kAV1RGBEncoding,
                        [=](IKivVideoSourceChannelNotifySink& sink) { sink.OnAV1RGBEncoding(rgb); });
    }
    uint8_t& scales = m_encoder.Kept().simulcast_av1;
    scales = m_source.IsSharing() || (m_store.GetFeatureToggle(zelStore::EnableAV1MainVideo) &&
                                      m_store.GetFeatureToggle(zelStore::EnableAV1VideoSimul));
    m_encoder.SetOption(ENCODER_CONFIG_VIDEO_SIMULCAST_AV1, &scales);
    TellEncodeStreams(param);

    // Streams run in step, so a receiver who comes from another one would take the next picture for intact.
    for (int32_t i = 0; i < param.mode_num; ++i) {
        if (new_receivers[i]) m_requests.ForceKeyFrame(i, true, 0, KIV_KEY_FRAME_OTHER_LAYER);
    }
    AskForKeyFrames(m_requests.TakeKeyFrames(param.mode_num, ~0u));
}

void CKivVideoSourceChannel::TellCodecs(const KivEncodeParam& param) {
    const KivPtr<IKivRtpChannel> stack = m_rtp_channel;  // may detach itself in these calls
    m_tells_codecs |= MayChangeCodec();
    if (!stack || !m_tells_codecs) return;
    if (param.codec_array[0] == KIV_CODEC_H264_SCALABLE) {
        stack->UpdateVideoCodecType(0, KIV_RTP_H264_SCALABLE);
        return;
    }
    for (int32_t i = 0; i < param.mode_num; ++i) {
        const KivStreamVids& vids = param.vids[i];
        for (int32_t k = 0; k < std::min<int32_t>(vids.nNumVids, kMaxStreamVids); ++k) {
            if (m_rtp_channel != stack) return;
            const KivRtpCodec codec = ConvertCodeType(param.codec_array[i]);
            KivLogThis(2, "CKivVideoSourceChannel::TellCodecs, UpdateVideoCodecType, iVid =", vids.aVidArray[k],
                       ",codec_type=", codec);
            stack->UpdateVideoCodecType(vids.aVidArray[k], codec);
        }
    }
}

// Pictures that go out in their full size aren't denoised: it would take too long.
void CKivVideoSourceChannel::Denoise(IKivVideoSample* picture, bool smaller) {
    const bool allowed = IsDenoiseAllowed();
    const bool bypass = !smaller && allowed;
    if (bypass != m_denoise_bypassed) {
        m_denoise_bypassed = bypass;
        if (!bypass) m_preparation.ResetDenoiser();
        m_notifier.Tell(CHostNotifier::kDenoiseBypassed,
                        [=](IKivVideoSourceChannelNotifySink& sink) { sink.OnDenoiseBypassed(bypass); });
    }
    if (!smaller || !allowed) return;
    uint32_t noise = 0;
    if (m_preparation.DenoiseFrame(picture, &noise) == ZEL_S_OK) {
        m_statistics.Tell([=](VideoStatInfo& entity) { entity.SetNoiseLevel(noise); });
    }
}

void CKivVideoSourceChannel::FillMediaSourceInfo(IKivVideoSample* picture) {
    KivRect rects[4];
    uint32_t count = 4;
    uint32_t tag = 0;
    if (picture->GetRectListA(rects, &count, &tag) != ZEL_S_OK) tag = 0;
    // The tag has four bits on the wire.
    m_packer.SetMediaSourceInfo({.remoteClientType = 4,
                                 .remoteOsType = 10,
                                 .field3 = 0,
                                 .field4 = 0,
                                 .remoteDownSampler = 3,
                                 .frame_tag = std::min(tag, 14u) + 1,
                                 .not_sent = 0});
}

void CKivVideoSourceChannel::Encode(IKivVideoSample* picture, uint32_t time_stamp) {
    // Whoever was shown the picture may have stopped the channel, and whoever gets its units may yet do so.
    const KivPtr<IKivEncoder> encoder(m_encoder.Get());
    if (!encoder) return;
    KivLogThis(4, "CKivVideoSourceChannel::InputMediaFrame m_bDeliveryFlag=", m_delivery_flag.load(),
               " timestamp = ", time_stamp);
    const uint8_t lanczos = m_source.lanczos;
    m_encoder.SetOption(ENCODER_CONFIG_DOWNSAMPLING, &lanczos);
    if (m_source.source_type == KIV_SOURCE_SHARE) {
        if (time_stamp - m_share_time_stamp < 150) m_delivery_flag = true;
        m_share_time_stamp = time_stamp;
        const uint8_t flag = m_delivery_flag.exchange(true);
        m_encoder.SetOption(ENCODER_CONFIG_DELIVERY_FLAG, &flag);
    }
    const KivResult result = encoder->EncodeFrame(picture);
    if (result == ZEL_E_VIDEO_HW_ENCODE) m_source.hardware_failed = true;
    if (result == ZEL_E_VIDEO_AV1_ENCODE) m_av1_failed = true;
    if (result != ZEL_S_OK && m_notifier.HasSink()) {  // one that comes later needn't hear of old ones
        m_notifier.Tell(CHostNotifier::kEncoderFailure, [=](IKivVideoSourceChannelNotifySink& sink) {
            sink.OnEncoderFailure(ZEL_E_VIDEO_AV1_ENCODE, result);
        });
    }
}

}  // namespace torva
