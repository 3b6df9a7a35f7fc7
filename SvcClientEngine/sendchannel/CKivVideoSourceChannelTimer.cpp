#include <algorithm>

#include "CKivVideoSourceChannel.h"
#include "KivLog.h"
#include "KivSourceTag.h"

namespace torva {

void CKivVideoSourceChannel::OnTimer(CKoTimerWrapperID*) {
    if (m_left_to_timer) {
        if (m_own_work.Close(0) == CKivCallGate::End::kIdle) delete this;
        return;
    }
    const CKivCallGate::Call work(m_own_work);
    if (work) Try([&] { return Tick(); });
}

KivResult CKivVideoSourceChannel::Tick() {
    TellShareDpcStatus();
    if (m_source.started) {
        CheckHwEncoderStatus();
        CheckMinute();
        CheckVideoContentTypeChangedEvent();
        m_switch.Retry();
        if (m_notifier.HasSink()) {
            ReportEncoding();
            ReportRates();
        }
    }
    m_notifier.HandOut();
    return ZEL_S_OK;
}

void CKivVideoSourceChannel::TellShareDpcStatus() {
    if (m_source.share_dpc_status == 0) return;
    if (!m_notifier.HasSink()) {
        KivLogEvery(33, 1, "CKivVideoSourceChannel::OnTimer, OnNewShareDpcStatus Failed");
        return;
    }
    const uint32_t status = m_source.share_dpc_status.exchange(0);
    const uint64_t time = m_source.share_dpc_time;
    m_notifier.Tell(CHostNotifier::kShareDpcStatus,
                    [=](IKivVideoSourceChannelNotifySink& sink) { sink.OnNewShareDpcStatus(status, time); });
}

// A hardware encoder that failed, and every avatar's, gives way to software for the rest of the channel's life.
void CKivVideoSourceChannel::CheckHwEncoderStatus() {
    if (!m_source.hardware || (m_source.source_type != KIV_SOURCE_AVATAR && !m_source.hardware_failed)) return;
    m_source.hardware = false;
    m_content_changed = true;  // the worker tells the encoder
    KivLogThis(2, "CKivVideoSourceChannel::CheckHwEncoderStatus, fallback to sw, m_bEnableHardwareAccelerator=",
               false);
}

void CKivVideoSourceChannel::CheckMinute() {
    const uint64_t now = KivNowMs();
    if (now - m_minute < 60000) return;
    m_minute = now;
    if (!m_notifier.HasSink()) return;  // one that comes later would hear of this minute beside its own
    m_notifier.Tell(CHostNotifier::kMinutePassed,
                    [](IKivVideoSourceChannelNotifySink& sink) { sink.OnMinutePassed(); });
}

void CKivVideoSourceChannel::TellParameter(CHostNotifier::Kind notice, KivSourceChannelParameter parameter,
                                           uint32_t value) {
    m_notifier.Tell(notice, [id = GetSourceId(), parameter, value](IKivVideoSourceChannelNotifySink& sink) {
        sink.OnSourceParameterChanged(id, parameter, value);
    });
}

void CKivVideoSourceChannel::ReportEncoding() {
    const auto capture = m_capture_format.Use([](auto& format) { return std::exchange(format, std::nullopt); });
    if (capture) {
        m_notifier.Tell(CHostNotifier::kCaptureFormat, [=](IKivVideoSourceChannelNotifySink& sink) {
            sink.OnCaptureFormatChanged(&*capture);
        });
    }
    const TopStream top = m_top_stream.Get();
    const uint32_t resolution = (top.height & 0xFFFF) << 16 | (top.width & 0xFFFF);
    const uint32_t input_fps = m_input_fps;
    const KivEncodeLimit limit = m_encode_limit.Get();
    struct {
        bool resolution, input_fps, max_fps, limit;
    } changed;
    m_told.Use([&](Told& told) {
        changed = {.resolution = top.width != 0 && top.height != 0 && told.resolution.ChangesTo(resolution),
                   .input_fps = input_fps != 0 && told.input_fps.ChangesTo(input_fps),
                   .max_fps = top.frame_rate != 0 && told.max_fps.ChangesTo(top.frame_rate),
                   .limit = std::exchange(told.limit, limit) != limit};
    });
    if (changed.resolution) {
        KivLogThis(2, "CKivVideoSourceChannel::OnTimer, new res ->ulCurrentResolution = ", resolution);
        TellParameter(CHostNotifier::kResolution, KIV_SOURCE_CHANNEL_RESOLUTION, resolution);
        m_statistics.Tell([=](VideoStatInfo& entity) { entity.SetResolution(resolution); });
    }
    if (changed.input_fps) {
        KivLogThis(3, "CKivVideoSourceChannel::OnInputFrameRateChanged,m_dwFps=", input_fps);
        TellParameter(CHostNotifier::kInputFrameRate, KIV_SOURCE_CHANNEL_INPUT_FRAME_RATE, input_fps);
    }
    if (changed.max_fps) {
        TellParameter(CHostNotifier::kMaxFrameRate, KIV_SOURCE_CHANNEL_MAX_FRAME_RATE, top.frame_rate);
    }
    if (changed.limit) {
        m_notifier.Tell(CHostNotifier::kEncodeLimit, [=](IKivVideoSourceChannelNotifySink& sink) {
            sink.OnEncodeLimit(limit.subscribed, limit.encoded, limit.reason);
        });
        m_statistics.Tell([=](VideoStatInfo& entity) {
            entity.SetEncodeLimits(limit.subscribed, limit.encoded, limit.reason);
        });
    }

    if (!m_controller || !m_new_param_to_tell.exchange(false)) return;
    KivEncodeParam param{};
    if (m_controller->GetEncodeConfiguration(&param) != ZEL_S_OK) return;
    KivLogThis(2,
               "CKivVideoSourceChannel::OnTimer, will notify "
               "OnSourceParameterChanged(KIV_SOURCE_CHANNEL_ENCODED_PARAMETER), m_bWillSendAV1=",
               m_source.will_send_av1.load(), "CanUseAV1: ", m_encoder.GetCurrentCodecType() == KIV_CODEC_AV1,
               ", nNumVids:", param.vids[0].nNumVids);
    std::array<uint32_t, kMaxEncodeStreams> profiles{};
    const uint32_t count = std::clamp(param.mode_num, 0, kMaxEncodeStreams);
    for (uint32_t i = 0; i < count; ++i) profiles[i] = param.uProfileLevelIdc[i] >> 16 & 0xFF;
    m_statistics.Tell([&](VideoStatInfo& entity) { entity.SetStreamWords(profiles.data(), count); });
    TellEncodedParam(param);
}

void CKivVideoSourceChannel::ReportRates() {
    const uint32_t longest_full = m_sending_buffer.UpdateLongestFull(m_source.source_type);
    CSendStatistics::Rates rates;
    const KivEncodeParam param = m_encoder.Param().Get();
    if (m_statistics.UpdateRates(param, &rates)) {
        m_notifier.Tell(CHostNotifier::kBitRates, [=](IKivVideoSourceChannelNotifySink& sink) {
            sink.OnBitRates(rates.bit_rate, rates.average_bit_rate);
        });
        TellParameter(CHostNotifier::kFrameRate, KIV_SOURCE_CHANNEL_FRAME_RATE,
                      static_cast<uint32_t>(rates.encoded_fps));
        if (!m_told.Use([](Told& told) { return std::exchange(told.throughput, true); })) {
            TellParameter(CHostNotifier::kThroughput, KIV_SOURCE_CHANNEL_THROUGHPUT, 0);
        }
        // Without a viewer no encoder gives anything.
        if (std::exchange(m_had_streams, param.mode_num > 0)) CheckHwConsecutiveOutput(rates);
        m_statistics.ReportQualityStreak(m_input_fps, m_top_stream.Get().frame_rate);
        if (rates.minute) {
            KivLogThis(2, "CKivVideoSourceChannel::OnTimer, [bps]instant_bps=", rates.bit_rate,
                       ", average_bps=", rates.average_bit_rate, " m_fEncodedFrameRate=", rates.encoded_fps,
                       ",[CheckPoint],", KivSourceTag(m_source.source_type));
        }
    }
    CSendStatistics::KeyFrames key_frames;
    if (!m_statistics.TakeKeyFrames(&key_frames)) return;
    m_notifier.Tell(CHostNotifier::kKeyFrameStatistics, [=](IKivVideoSourceChannelNotifySink& sink) {
        sink.OnKeyFrameStatistics(key_frames.requests, key_frames.sent, key_frames.last_length);
    });
    m_statistics.Tell([&](VideoStatInfo& entity) {
        const CPicturePreparation::Times times = m_preparation.TakeTimes();
        entity.SetProcessingTimes(times.denoise, times.downsample);
        const int32_t top = std::clamp(param.mode_num, 1, kMaxEncodeStreams) - 1;
        entity.SetRates(m_statistics.GetInputFps(), m_statistics.GetDeliveredFps(), m_packer.GetOversizeCount(),
                        param.codec_array[top], longest_full, key_frames.largest, m_source.av1_speed_word);
    });
    if (const std::optional<float> fps = m_statistics.TakeLongInputFps()) {
        DownScalingAv1InsufficientBandWidth(*fps);
    }
}

// A hardware encoder that takes pictures and gives nothing has failed.
void CKivVideoSourceChannel::CheckHwConsecutiveOutput(const CSendStatistics::Rates& rates) {
    if (!m_source.hardware || rates.encoded_fps >= 0.1f || rates.input_fps <= 1) return;
    m_source.hardware_failed = true;
    KivLogThis(2, "CKivVideoSourceChannel::CheckHwConsecutiveOutput m_fEncodedFrameRate=", rates.encoded_fps,
               ", m_fFeedToEncoderFps=", rates.input_fps);
}

// An AV1 encoder that is too slow for a shared screen's size gets a smaller one, for two minutes at least.
void CKivVideoSourceChannel::DownScalingAv1InsufficientBandWidth(float encoded_fps) {
    if (!m_encoder.Exists() || !m_controller || !m_source.IsSharing() || !AllowsAV1()) return;
    const uint64_t now = KivNowMs();
    bool on = false;
    m_controller->GetAV1InsufficientBandwidth(&on);
    if (on && (now - m_downscaled_since < 120000 || encoded_fps < 25)) return;
    const TopStream top = m_top_stream.Get();
    const bool too_slow = encoded_fps > 0 && encoded_fps < 5 && top.width >= 1280 && top.height >= 720;
    if (too_slow) {
        m_downscaled_since = now;
        m_av1_downscaled = true;
        KivLogThis(2, "CKivVideoSourceChannel::DownScalingAv1InsufficientBandWidth, EncoderFps=", encoded_fps,
                   ", picWidth", top.width, ", picHeight", top.height);
    }
    m_controller->SetAV1InsufficientBandwidth(too_slow);
}

}  // namespace torva
