#include "CSendStatistics.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "CJsonValue.h"
#include "KivLog.h"
#include "KivMediaUtil.h"
#include "KivSourceTag.h"
#include "KoTime.h"

namespace torva {
namespace {

constexpr uint32_t kStreakOff = 0x7FFFFFFF;

// The reports tell key frames apart by the macroblocks of their stream.
uint32_t GetResolutionClass(uint32_t width, uint32_t height) {
    const uint32_t macroblocks = (width + 15) / 16 * ((height + 15) / 16);
    return macroblocks <= 200 ? 0 : macroblocks <= 500 ? 1 : macroblocks <= 1000 ? 2 : 3;
}

}  // namespace

uint32_t CSendStatistics::OnDelivered() {
    const uint32_t count = ++m_delivered;
    Tell([=](VideoStatInfo& entity) { entity.SetDeliveredFrames(count); });
    return count;
}

uint32_t CSendStatistics::OnInput() {
    const uint32_t count = ++m_input;
    Tell([=](VideoStatInfo& entity) { entity.SetInputFrames(count); });
    return count;
}

void CSendStatistics::Add(Window& window, uint32_t bytes, uint64_t now, bool first_counts) {
    if (window.start > now) window = {};  // the clock fell back
    const bool first = window.start == 0;
    if (first) window.start = now;
    if (!first || first_counts) window.bytes += bytes;
}

void CSendStatistics::OnEncoderOutput(const KivOutputBytesInfo& info, CEncoderRequests& requests) {
    const uint32_t index = info.stream_index;
    if (index >= kMaxEncodeStreams) return;
    const uint64_t now = KivNowMs();
    const bool key_frame = info.frame_type == KIV_FRAME_IDR;
    bool resized = false;
    bool first = false;
    int32_t reason = -1;
    uint32_t frames = 0;
    uint32_t roi_area = 0;
    {
        const std::lock_guard lock(m_mutex);
        VideoStreamStat& stream = m_streams[index];
        StreamCounts& counts = m_counts[index];
        resized = stream.width != info.width || stream.height != info.height;
        if (resized) {
            stream = {.width = info.width, .height = info.height};
            counts = {.window = {}, .codec_reasons = counts.codec_reasons};
        }
        if (info.nTotalLen != 0) {
            Add(m_window, info.nTotalLen, now, true);
            Add(counts.window, info.nTotalLen, now, false);
            stream.bytes = counts.window.bytes;
            if (info.vcl) {
                first = ++stream.frames == 1;
                ++counts.frames;
                stream.codec_type = info.codec_type;
                if (info.temporal_id < counts.qp.size()) {
                    counts.qp[info.temporal_id] += info.average_frame_qp;
                    ++counts.temporal[info.temporal_id];
                } else {
                    KivLogThis(
                        0,
                        "CKivVideoSourceChannel::OnEncoderOutputBytesInfo, encoder output has more than 3 "
                        "temporals ");
                }
                if (key_frame) {
                    ++stream.key_frames;
                    reason = TakeCodecReason(info);
                }
            }
        }
        m_frame_size += info.nTotalLen;
        if (info.vcl) {
            if (index + 1 == info.stream_count) ++m_frames;
            if (m_frame_size >= stream.max_frame_size) {
                stream.max_frame_size = m_frame_size;
                stream.max_frame_is_key = key_frame;
            }
            m_frame_size = 0;
        }

        counts.word44 += info.codec_word44;
        ++counts.word48[info.codec_word48 < counts.word48.size() ? info.codec_word48 : 0];
        stream.suggested_fps = info.suggested_fps;
        stream.suggested_word100 = info.suggested_word100;
        stream.codec_word104 = info.codec_word104;
        stream.codec_word108 = info.codec_word108;
        stream.average_frame_qp = info.average_frame_qp;
        stream.max_roi_count = std::max(stream.max_roi_count, info.roi_count);
        const uint32_t span = info.encode_end - info.encode_start;
        if (span > stream.max_span) {
            stream.max_span = span;
            stream.max_span_begin = info.encode_start;
            stream.max_span_end = info.encode_end;
        }
        if (info.encode_start != 0 && info.encode_end != 0) {
            const float count = static_cast<float>(stream.mean_count++);
            stream.mean_span = (count * stream.mean_span + static_cast<float>(span)) / (count + 1);
        }
        if (info.roi_area_percent != 0) {
            const uint64_t count = m_roi_count++;
            m_roi_area =
                static_cast<uint32_t>((count / 2 + count * m_roi_area + info.roi_area_percent) / (count + 1));
        }
        stream.avg_encode_ms = info.avg_encode_ms;
        stream.peak_encode_ms = std::max(stream.peak_encode_ms, info.peak_encode_ms);
        stream.hardware_encoded = info.hardware_encoded != 0;
        frames = m_frames;
        roi_area = m_roi_area;
    }
    if (info.nTotalLen != 0 && info.vcl) {
        const auto stream = static_cast<int32_t>(index);
        requests.OnPictureCoded(stream, key_frame, info.temporal_id, info.time_stamp * 90);
        if (reason >= 0) requests.SetReason(stream, reason);
    }
    if (first) {
        KivLogThis(2, "[CheckPoint]", KivSourceTag(m_source.source_type),
                   "CKivVideoSourceChannel::OnEncode first frame encoded,w=", info.width, ",h=", info.height,
                   ",index=", index, ",isIDR=", key_frame ? 1 : 0);
    }
    Tell([&](VideoStatInfo& entity) {
        if (info.roi_area_percent != 0) entity.SetRoiArea(roi_area, info.roi_area_percent);
        if (info.codec_type == KIV_CODEC_AV1) {
            entity.SetCodec(info.av1_speed_setting, info.encoder_text, info.encoder_note);
        } else {
            entity.SetCodec(0, "", m_av1_reason);
        }
        entity.OnStreamEncoded(GetStreams().data(), index, resized, frames);
    });
}

// The encoder counts why it made key frames by itself: the counter that has grown is the reason.
int32_t CSendStatistics::TakeCodecReason(const KivOutputBytesInfo& info) {
    struct Reason {
        uint32_t count;
        int32_t reason;
        const char* text;
    };
    // Each one above its KivKeyFrameReason: that is how the statistics tell the encoder's own reasons.
    const Reason reasons[]{
        {info.param_change_idr_count, KIV_KEY_FRAME_CLIENT, "param change"},
        {info.scene_change_idr_count, KIV_KEY_FRAME_PARAM, "scene change"},
        {info.periodic_idr_count, KIV_KEY_FRAME_START_UP, "periodic"},
        {info.layer_change_idr_count, 9, "layer index change"},
    };
    std::array<uint32_t, 4>& told = m_counts[info.stream_index].codec_reasons;
    const auto grown = std::ranges::find_if(
        reasons, [&](const Reason& reason) { return reason.count == told[&reason - reasons] + 1; });
    for (size_t i = 0; i < told.size(); ++i) told[i] = reasons[i].count;
    if (grown == std::end(reasons)) return -1;
    KivLogThis(2, "CKivVideoSourceChannel::OnEncoderOutputBytesInfo, codec callback idr reason(", grown->text,
               ")");
    return grown->reason;
}

void CSendStatistics::OnFramePassed() {
    uint32_t frames = 0;
    {
        const std::lock_guard lock(m_mutex);
        frames = ++m_frames;
    }
    Tell([=](VideoStatInfo& entity) { entity.SetEncodedFrames(frames); });
}

void CSendStatistics::OnKeyFrame(uint32_t index, uint32_t length, CEncoderRequests& requests) {
    if (index >= kMaxEncodeStreams) return;
    const CEncoderRequests::Reasons reasons =
        m_source.started ? requests.TakeReasons(static_cast<int32_t>(index)) : CEncoderRequests::Reasons{};
    KeyFrames numbers;
    uint32_t since_report = 0;
    uint32_t codec_type = 0;
    {
        const std::lock_guard lock(m_mutex);
        VideoStreamStat& stream = m_streams[index];
        stream.key_frame_length = m_key_frames.last_length = length;
        m_key_frames.largest = std::max(m_key_frames.largest, length);
        if (reasons.counted.none()) return;  // sending has ended
        ++m_key_frames.sent;
        since_report = ++m_key_frames_since_report;
        for (int32_t i = 0; i < CEncoderRequests::kReasons; ++i) {
            if (!reasons.counted[i]) continue;
            ++m_reasons[GetResolutionClass(stream.width, stream.height)][i];
            ++stream.key_frame_reasons[i];
        }
        numbers = m_key_frames;
        codec_type = stream.codec_type;
    }
    Tell([&](VideoStatInfo& entity) { entity.OnKeyFrameSent(numbers.sent, GetStreams().data(), index); });
    KivLogThis(2, "CKivVideoSourceChannel::OnEncoderIDRFrame, m_uIDRSentNum=", numbers.sent,
               " m_uIdrTxNum=", since_report, " reason=", reasons.told, " codecType=", codec_type,
               " layer=", index, " [CheckPoint],", KivSourceTag(m_source.source_type));
}

void CSendStatistics::OnKeyFrameRequest(CEncoderRequests::Streams meant, CEncoderRequests::Streams accepted,
                                        int32_t streams) {
    uint32_t requests = 0;
    {
        const std::lock_guard lock(m_mutex);
        for (int32_t i = 0; i < kMaxEncodeStreams; ++i) m_streams[i].key_frame_requests += accepted[i];
        requests = ++m_key_frames.requests;
    }
    // The store reads the record of one stream, or all.
    const bool one = meant.count() == 1;
    const int32_t count_or_index = one ? std::countr_zero(meant.to_ulong()) : streams;
    Tell([&](VideoStatInfo& entity) {
        entity.OnKeyFrameRequest(requests, GetStreams().data(), count_or_index, !one);
    });
}

void CSendStatistics::OnStreamsChanged(const KivEncodeParam& before, const KivEncodeParam& now) {
    const uint32_t count = std::clamp(now.mode_num, 0, kMaxEncodeStreams);
    {
        const std::lock_guard lock(m_mutex);
        for (uint32_t i = 0; i < count; ++i) {
            m_streams[i].param_changes +=
                now.encode_width[i] != before.encode_width[i] ||
                now.encode_height[i] != before.encode_height[i] ||
                now.max_target_bitrate[i] != before.max_target_bitrate[i] ||
                now.resolution_idx[i] != before.resolution_idx[i] ||
                now.uProfileLevelIdc[i] != before.uProfileLevelIdc[i] ||
                now.max_bitrate[i] != before.max_bitrate[i] ||
                std::abs(now.encode_frame_rate[i] - before.encode_frame_rate[i]) >= 0.5f;
        }
    }
    Tell([&](VideoStatInfo& entity) {
        entity.OnStreamsChanged(GetStreams().data(), count);
        entity.SetFrameRates(now.encode_frame_rate, count);
    });
}

bool CSendStatistics::IsSoftwareAtWork() {
    const std::lock_guard lock(m_mutex);
    return m_frames != 0 && std::ranges::none_of(m_streams, &VideoStreamStat::hardware_encoded);
}

void CSendStatistics::Reset() {
    m_delivered = m_input = 0;
    m_input_fps = m_delivered_fps = 0;
    {
        const std::lock_guard lock(m_mutex);
        m_streams = {};
        m_counts = {};
        m_window = {};
        m_frames = m_frame_size = m_last_frames = m_last_input = m_last_delivered = 0;
        m_long_tick = m_long_input = 0;
        m_key_frames = {};
        m_key_frames_told = 0;
    }
    Tell([](VideoStatInfo& entity) { entity.Reset(); });
}

// The rate since the last computation, at least a second ago, and since the first unit.
bool CSendStatistics::Compute(Window& window, uint64_t now, uint32_t* bit_rate, uint32_t* average,
                              float* seconds) {
    if (window.tick == 0 || window.tick > now) {
        window.tick = now;
        window.last_bytes = window.bytes;
        return false;
    }
    const uint64_t elapsed = now - window.tick;
    if (elapsed < 1000) return false;
    const uint64_t bytes = window.bytes - std::min(window.last_bytes, window.bytes);
    *bit_rate = *average = static_cast<uint32_t>(bytes * 8000 / elapsed);
    if (window.start != 0 && now > window.start) {
        *average = static_cast<uint32_t>(window.bytes * 8000 / (now - window.start));
    }
    *seconds = static_cast<float>(elapsed) / 1000;
    window.tick = now;
    window.last_bytes = window.bytes;
    return true;
}

bool CSendStatistics::UpdateRates(const KivEncodeParam& param, Rates* rates) {
    const uint64_t now = KivNowMs();
    {
        const std::lock_guard lock(m_mutex);
        for (int32_t i = 0; i < std::min(param.mode_num, kMaxEncodeStreams); ++i) UpdateStream(i, param, now);
        float seconds = 0;
        if (!Compute(m_window, now, &rates->bit_rate, &rates->average_bit_rate, &seconds)) return false;
        const auto rate = [=](uint32_t count, uint32_t& last) {
            return static_cast<float>(count - std::exchange(last, count)) / seconds;
        };
        rates->encoded_fps = rate(m_frames, m_last_frames);
        m_input_fps = rates->input_fps = rate(m_input, m_last_input);
        m_delivered_fps = rate(m_delivered, m_last_delivered);
        rates->minute = m_seconds++ % 60 == 0;
    }
    Tell([&](VideoStatInfo& entity) {
        entity.SetBitrate(rates->bit_rate, rates->average_bit_rate, rates->encoded_fps);
        entity.SetStreams(GetStreams().data());
    });
    return true;
}

void CSendStatistics::UpdateStream(uint32_t index, const KivEncodeParam& param, uint64_t now) {
    VideoStreamStat& stream = m_streams[index];
    StreamCounts& counts = m_counts[index];
    float seconds = 0;
    if (!Compute(counts.window, now, &stream.bit_rate, &stream.average_bit_rate, &seconds)) return;
    const float rate = static_cast<float>(stream.bit_rate);
    stream.frame_rate = static_cast<float>(counts.frames) / seconds;
    stream.from_average = rate / (static_cast<float>(stream.average_bit_rate) + 0.0001f) - 1;
    stream.from_target = rate / (static_cast<float>(param.max_target_bitrate[index]) + 0.0001f) - 1;
    if (counts.frames != 0) {
        stream.mean_word44 = static_cast<uint32_t>(counts.word44 / counts.frames);
        stream.usual_word48 =
            static_cast<uint32_t>(std::ranges::max_element(counts.word48) - counts.word48.begin());
    }
    for (size_t i = 0; i < counts.qp.size(); ++i) {
        stream.temporal_qp[i] =
            counts.temporal[i] != 0 ? static_cast<int32_t>(counts.qp[i] / counts.temporal[i]) : -1;
    }
    counts = {.window = counts.window, .codec_reasons = counts.codec_reasons};
}

bool CSendStatistics::TakeKeyFrames(KeyFrames* numbers) {
    const uint64_t now = KivNowMs();
    const std::lock_guard lock(m_mutex);
    if (now - m_key_frames_told < 1000) return false;
    m_key_frames_told = now;
    *numbers = m_key_frames;
    return true;
}

std::optional<float> CSendStatistics::TakeLongInputFps() {
    const uint64_t now = KivNowMs();
    const std::lock_guard lock(m_mutex);
    const uint64_t elapsed = now - m_long_tick;
    if (m_long_tick != 0 && elapsed < 10000) return {};
    const bool first = std::exchange(m_long_tick, now) == 0;
    const uint32_t input = m_input;
    const uint32_t pictures = input - std::exchange(m_long_input, input);
    if (first || elapsed > 15000) return {};  // the machine slept
    return static_cast<float>(pictures) * 1000 / static_cast<float>(elapsed);
}

void CSendStatistics::ReportQualityStreak(uint32_t input_fps, uint32_t max_fps) {
    uint32_t before = 0;
    uint32_t now = 0;
    {
        const std::lock_guard lock(m_mutex);
        if (m_quality_streak == kStreakOff) return;
        before = now = m_quality_streak;
        const bool good = input_fps <= 2 * max_fps && std::ranges::all_of(m_streams, [](const auto& stream) {
                              return stream.avg_encode_ms < 34;
                          });
        if (!good) now = ++m_quality_streak;
    }
    Tell([=](VideoStatInfo& entity) { entity.SetQualityStreak(now, before); });
}

KivResult CSendStatistics::GetMetricsCommon(char* buffer, uint32_t size) {
    if (!buffer || size < 1) {
        KivLogThis(0, "CKivVideoSourceChannel::GetMetricsCommon, param invalid!");
        return ZEL_E_INVALIDARG;
    }
    // The last two have no name of their own: one field tells their sum.
    static constexpr const char* kNames[CEncoderRequests::kReasons] = {
        "PLI", "DropT0", "OtherLayer", "Scene", "Param", "Client", "Periodic", "StartUp", "Unknown", "", ""};
    const std::lock_guard lock(m_mutex);
    CJsonValue::Array classes;
    for (const auto& counts : m_reasons) {
        CJsonValue::Object reasons;
        for (int32_t i = 0; i < CEncoderRequests::kReasons; ++i) {
            CJsonValue& member = reasons.Member(kNames[i]);
            member = CJsonValue(member.AsUint() + counts[i]);
        }
        classes.emplace_back(std::move(reasons));
    }
    CJsonValue::Object report;
    report.Member("IDRReasonTx") = CJsonValue(std::move(classes));
    report.Member("nKeyFramesTx") = CJsonValue(m_key_frames_since_report);
    const std::string text = CJsonValue::WriteObject(CJsonValue(std::move(report)));
    if (KivCopyText(text, buffer, size)) {  // who got a part of it asks again
        m_reasons = {};
        m_key_frames_since_report = 0;
    }
    return ZEL_S_OK;
}

KivResult CSendStatistics::createVendraEntity() {
    const zel::ZELIdentity identity = m_source.Identity();
    const uint32_t type = identity.GetSessionType();
    const uint32_t kind = type == 1 || type == 2 ? type : 17;
    if (const std::shared_ptr<Entity> entity = GetEntity()) {
        if (entity->object->GetCallId() == identity.GetCallID()) {
            KivLogThis(2, "CKivVideoSourceChannel::createVendraEntity, same CallId to create. Do nothing");
            return ZEL_E_PLATFORM;
        }
        ReleaseEntity();
        KivLogThis(2, "CKivVideoSourceChannel::createVendraEntity, release old VideoStatInfo");
    }
    VideoStatInfo* object = nullptr;
    const auto result = static_cast<KivResult>(::createVendraEntity(kind, identity.GetCallID(), &object));
    const bool failed = (result & 0xF000) != 0;  // the store has answers that are neither 0 nor failures
    if (failed || !object) {
        KivLogThis(0, "CKivVideoSourceChannel::Initialize, create VendraEntity callId=", identity.GetCallID(),
                   " failed!");
        return failed ? result : ZEL_E_FAIL;
    }
    KivLogThis(
        2, "CKivVideoSourceChannel::createVendraEntity, create videoStatInfo on callId=", identity.GetCallID());
    const std::lock_guard lock(m_entity_mutex);
    m_entity.reset(new Entity{kind, identity.GetCallID(), object});
    return result;
}

// Goes when the last call to it has returned.
void CSendStatistics::ReleaseEntity() {
    std::shared_ptr<Entity> entity;
    const std::lock_guard lock(m_entity_mutex);
    entity.swap(m_entity);
}

}  // namespace torva
