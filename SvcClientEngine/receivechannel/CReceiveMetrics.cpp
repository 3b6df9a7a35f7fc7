/*
 * Collects what a listening channel tells about receiving, decoding and showing video, and gives
 * it out as rates, statistics and JSON reports. Units, decoded frames and pictures come in through
 * the On methods; Fill and Query read the sums. One lock guards the sums, and the private helpers
 * expect their caller to hold it. Concealment and the intervals between pictures are measured only
 * while the status is kMeasuring. For a frame that ends a concealment, OnPicture has to come
 * before OnFrameDecoded, which clears m_concealing and with it the sign that a concealment is to
 * be closed.
 */
#include "CReceiveMetrics.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>

#include "CJsonValue.h"
#include "KivLog.h"
#include "KivMediaUtil.h"
#include "KoTime.h"
#include "windows.h"

namespace torva {
namespace {

constexpr uint32_t kMeasuring = 1;

// A bound belongs to the step above it: 34 gives 0, 35 gives 1, and 5000 or more gives 7, the last
// of eight.
size_t StepOf(uint64_t milliseconds) {
    static constexpr uint32_t kBounds[] = {35, 100, 200, 500, 1000, 2000, 5000};
    return static_cast<size_t>(std::ranges::upper_bound(kBounds, milliseconds) - kBounds);
}

// WriteDelays names these steps, so the bounds and its names have to change together: 100 is
// counted under less_500ms.
size_t LatenessStepOf(uint32_t milliseconds) {
    static constexpr uint32_t kBounds[] = {100, 500, 1000, 2000, 3000, 4000, 5000};
    return static_cast<size_t>(std::ranges::upper_bound(kBounds, milliseconds) - kBounds);
}

template <class Numbers>
CJsonValue ToArray(const Numbers& numbers) {
    CJsonValue::Array array;
    for (const uint32_t number : numbers) array.emplace_back(number);
    return array;
}

template <class Numbers>
float Sum(const Numbers& numbers) {
    return static_cast<float>(std::accumulate(numbers.begin(), numbers.end(), uint64_t{0}));
}

// Before anything was measured the ratios are 0 rather than NaN, which JSON can't express.
float Ratio(float part, float whole) {
    return whole > 0 ? part / whole : 0;
}

}  // namespace

void CReceiveMetrics::Delays::Add(uint32_t delay) {
    largest = count == 0 ? delay : std::max(largest, delay);
    smallest = count == 0 ? delay : std::min(smallest, delay);
    sum += delay;
    ++count;
}

KivDelayStatistics CReceiveMetrics::Delays::Get() const {
    return {count != 0 ? static_cast<uint32_t>(sum / count) : 0, largest, smallest};
}

CReceiveMetrics::CReceiveMetrics(const KivListenSettings& settings) : m_settings(settings) {}

void CReceiveMetrics::Start() {
    {
        const std::lock_guard lock(m_mutex);
        m_standstills = {};
        m_freeze = {};
        m_freeze_run = m_conceal_run = m_conceal_start = m_conceal_period = 0;
        m_concealing = m_dropped_before = false;
        // Differs from 0 and kMeasuring, so that either is a change for the next
        // SetConcealmentMetricStatus and sets the marks anew.
        m_status = 0xFFFFFFFF;
        m_receive_to_decode = m_end_to_end = m_end_to_end_key = {};
        m_lateness = {};
        m_accounted = 0;
    }
    for (CStatCounter* counter : {&m_bits, &m_decoded, &m_concealed, &m_unsupported, &m_enlarged}) {
        counter->SetInterval(1000);
        // From bytes or events a millisecond to bits or events a second.
        counter->SetScale(counter == &m_bits ? 8000 : 1000);
        counter->Start();
    }
}

void CReceiveMetrics::Stop() {
    for (CStatCounter* counter : {&m_bits, &m_decoded, &m_concealed, &m_unsupported, &m_enlarged}) {
        counter->Reset();
    }
    // Takes the lock itself, so it has to come before the lock below. Status 0 closes the interval
    // and the concealment that still run.
    SetConcealmentMetricStatus(0);
    m_decoded_fps = m_concealed_fps = m_enlarged_fps = 0;
    m_shown = m_requests = 0;
    const std::lock_guard lock(m_mutex);
    UpdateFreezeRecord(0, true);  // the time until the next Start is nobody's loss
    // The last values go back together with the counters above; otherwise Fill would subtract the
    // larger old number and its difference would wrap.
    m_missing = m_last_requests = m_last_shown = m_in_sync_ms = m_out_of_sync_ms = 0;
}

void CReceiveMetrics::OnUnit(const KivEncodedUnit& unit) {
    // Units of a higher layer than the array holds are left out here, but their bytes still count.
    if (unit.temporal_id < m_temporal_units.size()) ++m_temporal_units[unit.temporal_id];
    m_codec = unit.codec;
    m_bits.Add(static_cast<int32_t>(std::min<uint32_t>(unit.length, INT32_MAX)));
}

void CReceiveMetrics::OnKeyFrameReceived() {
    ++m_key_frames;
    const std::lock_guard lock(m_mutex);
    ++m_key_frames_since_report;
}

void CReceiveMetrics::OnUnitAccepted() {
    const std::lock_guard lock(m_mutex);
    // Only the first unit decides. It counts as a key frame if exactly one was counted so far, so
    // OnKeyFrameReceived has to run before this for the same unit.
    if (std::exchange(m_first_unit_seen, true)) return;
    m_first_is_key = m_key_frames == 1;
}

// Books an amount for all content and, when sharing, a second time for the kind shown at this
// moment. An interval during which the kind changed goes whole to the new one.
template <class Add>
void CReceiveMetrics::ForContent(Add add) {
    add(kAll);
    if (m_settings.is_share) add(m_settings.motion_content ? kMotion : kSharp);
}

// The steps below read m_concealing as the frame before left it, so it is set only after them:
// CalculateIdrReason learns from it whether a key frame ended a concealment, and the failure
// branch whether a new one begins.
void CReceiveMetrics::OnFrameDecoded(const KivFrameInfo& frame, const Decoded& decoded) {
    const uint64_t now = KivNowMs();
    const std::lock_guard lock(m_mutex);
    if (decoded.picture) {
        if (m_status == kMeasuring && !decoded.synchronised) VideoPlayMetric(frame, now);
        UpdateDelayStatistics(frame, now);
        if (decoded.bytes >= m_largest_frame) {
            m_largest_frame = decoded.bytes;
            m_largest_is_key = frame.key_frame;
        }
        if (frame.key_frame) CalculateIdrReason(frame);
    } else if (m_status == kMeasuring && !m_concealing) {
        m_conceal_start = now;
        m_dropped_before = decoded.dropped_before;
        CountReason(frame.loss_reason);
    }
    if (!decoded.shown) ++m_missing;
    m_last_ssrc = frame.ssrc;
    m_concealing = !decoded.picture;
    m_last_decoded = decoded.picture;
    // Waiting for the first picture is no freeze. The key frames received until then are kept for
    // the first frame's report, unless that was given out already.
    if (m_first_picture_seen) {
        UpdateFreezeRecord(frame.loss_reason, decoded.picture);
    } else if (decoded.picture) {
        m_first_picture_seen = true;
        if (!m_first_told) m_keys_before_picture = m_key_frames;
    }
}

// Measures the wall clock and the system's ticks, which the store's reader compares with its own.
void CReceiveMetrics::UpdateFreezeRecord(uint32_t loss_reason, bool decoded) {
    // Nothing to do unless the state turns: a failed frame while freezing and a decoded one while
    // not both return here.
    if (decoded == !m_media_state.freezing) return;
    m_media_state.freezing = !decoded;
    // Ticks have 32 bits and wrap; the unsigned difference still holds: from 0xFFFFFFF0 to 0x10 is
    // 32 ms.
    const uint32_t tick = GetTickCount();
    if (!decoded) {
        const CKoTimeValue time = CKoTimeValue::GetTimeOfDay();
        m_media_state.start_tick = tick;
        m_media_state.start = {loss_reason, time.GetSec(), time.GetUsec()};
    } else if (const uint32_t duration = tick - m_media_state.start_tick; duration > m_media_state.longest_ms) {
        m_media_state.longest_ms = duration;
        m_media_state.longest = m_media_state.start;
    }
}

KivMediaState CReceiveMetrics::TakeMediaState() {
    const std::lock_guard lock(m_mutex);
    const KivMediaState state = m_media_state;
    // A freeze that still lasts keeps its start, and is measured whole when it ends.
    m_media_state.longest_ms = 0;
    return state;
}

// How far the pace of the pictures is off the sender's.
void CReceiveMetrics::VideoPlayMetric(const KivFrameInfo& frame, uint64_t now) {
    // Another source has time stamps of its own.
    if (std::exchange(m_pace_csi, frame.csi) != frame.csi) m_pace_time_stamp.reset();
    // The first picture of a source has nothing to compare with and counts as deviation 0.
    // Otherwise, sent 40 ms apart and decoded 95 ms apart gives 55, the fourth step, above 50 and
    // up to 100. Time stamps that run backwards count as no distance.
    int32_t deviation = 0;
    if (m_pace_time_stamp) {
        const int32_t sent = std::max(static_cast<int32_t>(frame.time_stamp - *m_pace_time_stamp), 0);
        deviation = std::abs(static_cast<int32_t>(now - m_pace_arrival) - sent);
    }
    m_pace_time_stamp = frame.time_stamp;
    m_pace_arrival = now;
    static constexpr int32_t kBounds[] = {10, 30, 50, 100};
    ++m_standstills.pace[std::ranges::lower_bound(kBounds, deviation) - kBounds];
}

void CReceiveMetrics::UpdateDelayStatistics(const KivFrameInfo& frame, uint64_t now) {
    const uint32_t delay = static_cast<uint32_t>(now) - frame.arrival_time;
    m_receive_to_decode.Add(delay);
    ++m_lateness.lengths[LatenessStepOf(delay)];
    ++m_lateness.frames;
    const bool latest = delay > m_lateness.largest;
    if (latest) m_lateness.largest = delay;
    if (delay > 500 && (++m_lateness.late % 300 == 0 || latest)) {
        KivLogThis(2, "CKivVideoListenChannel::Delay take 500+ms delay=", delay, ",ts=", frame.time_stamp,
                   ",seq=", frame.sequence_number, ",times=", m_lateness.late, ",max=", m_lateness.largest);
    }

    if (frame.capture_tick == 0 || frame.ntp_delta == 0) return;
    const auto end_to_end =
        static_cast<uint32_t>(now - frame.capture_tick - static_cast<uint64_t>(frame.ntp_delta));
    // A clock difference that puts the capture after now wraps to a huge number, which is left out
    // here: -5 becomes 4294967291. Delays of a minute or more go the same way.
    if (end_to_end >= 60000) return;
    m_end_to_end.Add(end_to_end);
    if (frame.key_frame) m_end_to_end_key.Add(end_to_end);
}

void CReceiveMetrics::CalculateIdrReason(const KivFrameInfo& frame) {
    KeyFrameReasons& reasons = m_status == kMeasuring ? m_measured_key_frames : m_other_key_frames;
    // A change of source wins over the end of a concealment. The entries are those
    // WriteStandstills names: 0 for a key frame after a failed frame, 1 for a new source, 2 for
    // the rest.
    if (frame.ssrc != m_key_frame_ssrc) {
        KivLogThis(2, "CKivVideoListenChannel::CalculateIdrReason, ssrc change, last ssrc=", m_key_frame_ssrc,
                   " current ssrc=", frame.ssrc);
        m_key_frame_ssrc = frame.ssrc;
        ++reasons[1];
    } else {
        ++reasons[m_concealing ? 0 : 2];
    }
}

void CReceiveMetrics::CountReason(uint32_t reason) {
    // Entry 0 is for reason 0 after an internal drop and entry 1 for OnPictureHidden, so the table
    // holds neither: reason 0 otherwise goes to 5, and 1 to 3 go to 2 to 4. Higher reasons aren't
    // counted.
    static constexpr size_t kEntries[] = {5, 2, 3, 4};
    if (reason >= std::size(kEntries)) return;
    const size_t entry = reason == 0 && m_dropped_before ? 0 : kEntries[reason];
    ForContent([&](Content content) { ++m_standstills.reasons[content][entry]; });
}

void CReceiveMetrics::OnPictureHidden() {
    const std::lock_guard lock(m_mutex);
    ForContent([&](Content content) { ++m_standstills.reasons[content][1]; });
}

void CReceiveMetrics::OnPicture(bool with_errors) {
    const uint64_t now = KivNowMs();
    const std::lock_guard lock(m_mutex);
    if (m_status != kMeasuring) return;
    const auto since = [=](uint64_t& last) {
        const uint64_t before = std::exchange(last, now);
        return before != 0 && before < now ? now - before : 0;
    };
    uint64_t interval = since(m_last_picture);
    ForContent([&](Content content) { m_standstills.total_ms[content] += static_cast<uint32_t>(interval); });
    // A picture with errors counts for the total time but doesn't move the intact mark. Intact at
    // 1000, broken at 1100, intact at 1300: the total grows by 100 and 200, and the interval
    // handed on is 300.
    if (with_errors) return;
    if (const uint64_t intact = since(m_last_intact_picture)) interval = intact;
    UpdateConcealStatistics(interval, now);
}

void CReceiveMetrics::UpdateConcealStatistics(uint64_t interval, uint64_t now) {
    if (interval == 0) return;
    // While concealing, the time comes from m_conceal_start, not from the interval. Failure at
    // 1040 between pictures at 1000 and 1400: 360 ms are concealment, and the 400 appear only in
    // the total.
    if (m_concealing) {
        AddConcealment(now, true);
        return;
    }
    ForContent([&](Content content) {
        m_standstills.intervals[content][StepOf(interval)] += static_cast<uint32_t>(interval);
    });
    // Concealments gathered so far and the ordinary interval after them form one freeze: 360 and
    // 40 give 400. The longest is kept with the time of its end.
    const uint64_t freeze = std::exchange(m_freeze_run, 0) + interval;
    if (freeze > m_freeze.duration) m_freeze = {static_cast<uint32_t>(freeze), m_last_ssrc, now};
}

void CReceiveMetrics::AddConcealment(uint64_t now, bool end) {
    calculConcealTime(now, end);
    const size_t step = StepOf(m_conceal_period);
    const auto period = static_cast<uint32_t>(m_conceal_period);
    // Each period is booked under concealed and again under its cause, in milliseconds and not as
    // a count: 360 adds 360 to the step from 200 to 500.
    ForContent([&](Content content) {
        m_standstills.concealed[content][step] += period;
        (m_dropped_before ? m_standstills.internal_drop : m_standstills.packet_loss)[content][step] += period;
    });
    m_freeze_run += m_conceal_period;
}

void CReceiveMetrics::calculConcealTime(uint64_t now, bool end) {
    if (m_conceal_start == 0 || m_conceal_start > now) {
        KivLogThis(1, "CKivVideoListenChannel::calculConcealTime videoconceal dwTickNow: ", now,
                   " m_concealVideoFirstDecodeFailedTime: ", m_conceal_start);
        m_conceal_period = 0;
    } else {
        m_conceal_period = now - m_conceal_start;
        // Reports cut a long concealment into periods; the run joins them. Start at 1000, report
        // at 3000, picture at 3500: periods of 2000 and 500, and a longest concealment of 2500 in
        // the second report.
        m_conceal_run += m_conceal_period;
        m_standstills.longest_concealment =
            std::max(m_standstills.longest_concealment, static_cast<uint32_t>(m_conceal_run));
        ForContent([&](Content content) {
            m_standstills.concealed_ms[content] += static_cast<uint32_t>(m_conceal_period);
        });
        if (end) m_conceal_run = 0;
    }
    m_conceal_start = end ? 0 : now;
}

void CReceiveMetrics::SetConcealmentMetricStatus(uint32_t status) {
    const uint64_t now = KivNowMs();
    const std::lock_guard lock(m_mutex);
    if (status == kMeasuring) m_ever_measured = true;
    if (status == m_status) return;
    KivLogThis(
        2,
        "CKivVideoListenChannel::SetOption(ListenChannelOption_ConcealmentMetricStatus), concealment metric "
        "status changed from ",
        m_status, " to ", status);
    const bool measured = m_status == kMeasuring;
    m_status = status;
    m_pace_time_stamp.reset();
    if (status == 0) {
        // Leaving kMeasuring for 0 counts the time since the last picture and closes a running
        // concealment before the marks are cleared; cleared first, that time would be lost.
        if (measured && m_last_picture != 0 && now >= m_last_picture) {
            ForContent([&](Content content) {
                m_standstills.total_ms[content] += static_cast<uint32_t>(now - m_last_picture);
            });
            UpdateConcealStatistics(now - m_last_intact_picture, now);
        }
        m_conceal_start = m_last_picture = m_last_intact_picture = 0;
    } else {
        m_last_picture = m_last_intact_picture = now;
    }
    m_concealing = false;
}

void CReceiveMetrics::OnSizeChanged() {
    const std::lock_guard lock(m_mutex);
    m_largest_frame = 0;
    m_largest_is_key = false;
}

void CReceiveMetrics::OnEnlarged(uint32_t elapsed_ms) {
    constexpr uint32_t kPictures = 100;  // that count together, but for the first
    m_enlarged.Add(1);
    const std::lock_guard lock(m_mutex);
    m_enlarging.Add(elapsed_ms <= 5000 ? elapsed_ms : 50);  // the machine slept
    if (m_enlarge_ms != 0 && m_enlarging.count < kPictures) return;
    // At least 1, since 0 stands for no mean yet and would end each group after a single picture.
    m_enlarge_ms = std::max(m_enlarging.Get().mean, 1u);
    m_enlarging = {};
}

void CReceiveMetrics::OnFlickerAnalysed(uint64_t elapsed_us, bool started) {
    const std::lock_guard lock(m_mutex);
    ++m_flicker_detections;
    // Summed in microseconds and divided only in Fill: ten runs of 300 us make 3 ms, while each
    // alone would give 0.
    m_flicker_us += elapsed_us;
    m_flicker_starts += started;
}

CReceiveMetrics::Rates CReceiveMetrics::UpdateRates() {
    m_bits.Update();
    Rates rates{false, m_decoded_fps};
    if (m_decoded.Update()) {
        rates.decoded_fps = m_decoded.GetCurrentRate();
        rates.decoded_changed = m_decoded_fps.exchange(rates.decoded_fps) != rates.decoded_fps;
        KivLogThis(3, "CKivVideoListenChannel::OnTimer, decoded FPS:", rates.decoded_fps,
                   ", m_uSourceId=", m_settings.source_id.load(), ",[CheckPoint],", m_settings.Tag());
    }
    if (m_concealed.Update()) m_concealed_fps = m_concealed.GetCurrentRate();
    if (m_enlarged.Update()) {
        m_enlarged_fps = m_enlarged.GetCurrentRate();
        m_max_enlarged_fps = std::max(m_max_enlarged_fps.load(), m_enlarged_fps.load());
        KivLogThis(3, "CKivVideoListenChannel::OnTimer, m_fSuperResFps:", m_enlarged_fps.load(),
                   ", m_fMaxSuperResFps", m_max_enlarged_fps.load(),
                   ", m_uSourceId=", m_settings.source_id.load(), ",[CheckPoint],", m_settings.Tag());
    }
    return rates;
}

void CReceiveMetrics::AccountSynchronisation(uint64_t now_ms) {
    const std::lock_guard lock(m_mutex);
    // The whole time since the last call goes to the state found now, so a failure just before the
    // call counts for the full span. The first call after Start only sets the mark.
    const uint64_t last = std::exchange(m_accounted, now_ms);
    if (last != 0) (m_last_decoded ? m_in_sync_ms : m_out_of_sync_ms) += static_cast<uint32_t>(now_ms - last);
}

void CReceiveMetrics::Fill(KivListenStatistics& statistics, bool delta) {
    statistics.decoded_fps = m_decoded_fps;
    statistics.bit_rate = m_bits.GetCurrentRate();
    statistics.average_bit_rate = m_bits.GetAverageRate();
    statistics.key_frame_requests = m_requests;
    statistics.key_frames = m_key_frames;
    statistics.shown_frames = m_shown;
    statistics.concealed_frames = static_cast<uint32_t>(m_concealed.GetTotal());
    statistics.unsupported_units = static_cast<uint32_t>(m_unsupported.GetTotal());
    statistics.concealed_fps = m_concealed_fps;
    std::ranges::copy(m_temporal_units, statistics.temporal_units);
    statistics.codec = m_codec;
    statistics.super_resolution_fps = m_enlarged_fps;
    statistics.max_super_resolution_fps = m_max_enlarged_fps;

    const std::lock_guard lock(m_mutex);
    statistics.last_frame_failed = m_concealing;
    statistics.out_of_sync_ms = m_out_of_sync_ms;
    statistics.in_sync_ms = m_in_sync_ms;
    statistics.missing_frames += m_missing;
    statistics.super_resolution_ms = m_enlarge_ms;
    statistics.flicker_starts = m_flicker_starts;
    statistics.flicker_detections = m_flicker_detections;
    statistics.flicker_detection_ms = static_cast<uint32_t>(m_flicker_us / 1000);
    // What follows moves the marks for the next difference, so only one reader should ask with
    // delta; a second would take away part of its numbers.
    if (!delta) return;
    statistics.delta_key_frame_requests =
        statistics.key_frame_requests - std::exchange(m_last_requests, statistics.key_frame_requests);
    statistics.delta_shown_frames =
        statistics.shown_frames - std::exchange(m_last_shown, statistics.shown_frames);
    statistics.end_to_end = m_end_to_end.Get();
    statistics.end_to_end_key_frame = m_end_to_end_key.Get();
    statistics.receive_to_decode = m_receive_to_decode.Get();
    statistics.largest_frame = m_largest_frame;
    statistics.largest_frame_is_key = m_largest_is_key;
}

KivResult CReceiveMetrics::Query(uint32_t kind, char* buffer, uint32_t size) {
    if (kind > 2) return ZEL_S_OK;
    const uint32_t least = kind == 0 ? 1 : 16;
    if (!buffer || size < least) {
        if (kind == 0) KivLogThis(0, "CKivVideoListenChannel::GetMetricsCommon, param invalid!");
        return kind == 0 ? ZEL_E_INVALIDARG : ZEL_E_FAIL;
    }
    const uint64_t now = KivNowMs();
    const std::lock_guard lock(m_mutex);
    // No delay above 0 was seen, so there is no report. WriteDelays relies on this: a largest
    // above 0 means at least one frame to divide by.
    if (kind == 1 && m_lateness.largest == 0) {
        std::fill_n(buffer, size, char{0});
        m_lateness = {};
        return ZEL_E_FAIL;
    }
    const std::string text = kind == 0 ? WriteStandstills(now) : kind == 1 ? WriteDelays() : WriteFirstFrame();
    // Who got a part of it asks again.
    if (!KivCopyText(text, buffer, size)) return ZEL_S_OK;
    // Cleared only after the whole text was handed over. The longest freeze isn't among it and is
    // kept until the next Start.
    if (kind == 0) {
        m_standstills = {};
        m_measured_key_frames = m_other_key_frames = {};
        m_key_frames_since_report = 0;
        m_end_to_end = m_end_to_end_key = {};
    } else if (kind == 1) {
        m_lateness = {};
    } else {
        m_first_is_key.reset();
        m_keys_before_picture.reset();
        // The first frame is told once: these flags keep OnUnitAccepted and OnFrameDecoded from
        // filling the values again.
        m_first_told = m_first_unit_seen = true;
    }
    return ZEL_S_OK;
}

// A standstill that still lasts counts up to the report, and goes on in the next.
void CReceiveMetrics::BringUpToDate(uint64_t now) {
    if (m_status != kMeasuring) return;
    // Moving the mark makes the next OnPicture count only the rest. m_last_intact_picture stays,
    // so an ordinary interval across the report is booked whole in the next one.
    if (m_last_picture != 0 && m_last_picture < now) {
        ForContent([&](Content content) {
            m_standstills.total_ms[content] += static_cast<uint32_t>(now - m_last_picture);
        });
        m_last_picture = now;
    }
    if (m_concealing) AddConcealment(now, false);
}

std::string CReceiveMetrics::WriteStandstills(uint64_t now) {
    BringUpToDate(now);
    CJsonValue::Object report;
    const auto put = [&](const char* name, CJsonValue value) { report.Member(name) = std::move(value); };
    const auto reasons = [](const KeyFrameReasons& counts) {
        CJsonValue::Object object;
        object.Member("Recover") = counts[0];
        object.Member("FirstFrame") = counts[1];
        object.Member("Other") = counts[2];
        return CJsonValue(std::move(object));
    };
    put("IDRReasonRx", reasons(m_measured_key_frames));
    put("NonIDRReasonRx", reasons(m_other_key_frames));
    put("nKeyFramesRx", m_key_frames_since_report);
    // Until the status was kMeasuring once, a report holds only the key frames.
    if (!m_ever_measured) return CJsonValue::WriteObject(CJsonValue(std::move(report)));

    const Standstills& all = m_standstills;
    struct Names {
        Content content;
        const char* ending;
    };
    static constexpr Names kNames[] = {{kAll, ""}, {kSharp, "ShareNormal"}, {kMotion, "ShareHigh"}};
    for (const auto& [content, ending] : kNames) {
        if (content != kAll && !m_settings.is_share) break;
        const auto add = [&, ending = ending](const char* name, CJsonValue value) {
            put((std::string(name) + ending).c_str(), std::move(value));
        };
        const auto total = static_cast<int32_t>(all.total_ms[content]);
        const int32_t concealed = std::min(static_cast<int32_t>(all.concealed_ms[content]), total);
        const float ratio = Ratio(static_cast<float>(concealed), static_cast<float>(total));
        // The two causes share the ratio by their times: 300 ms lost and 100 dropped at a ratio of
        // 0.2 give 0.15 and 0.05.
        const float lost = Sum(all.packet_loss[content]);
        const float dropped = Sum(all.internal_drop[content]);
        add("videoTotalDecodeTime", total);
        add("videoConcealmentTime", concealed);
        add("videoConcealmentRatio", ratio);
        add("videoConcealPackageLossRatio", Ratio(lost, lost + dropped) * ratio);
        add("videoConcealInternalDropRatio", Ratio(dropped, lost + dropped) * ratio);
        add("videoDecodeInfoArray", ToArray(all.intervals[content]));
        add("videoConcealArray", ToArray(all.concealed[content]));
        add("videoConcealInternalDropArray", ToArray(all.internal_drop[content]));
        add("videoConcealPackageLossArray", ToArray(all.packet_loss[content]));
        add("videoConcealReason", ToArray(all.reasons[content]));
    }
    put("videoPlayDevArray", ToArray(all.pace));
    put("maxVideoConcealmentTime", static_cast<int32_t>(all.longest_concealment));
    CJsonValue::Object freeze;
    freeze.Member("videoMaxConcealDuration") = m_freeze.duration;
    freeze.Member("videoMaxConcealSSRC") = m_freeze.ssrc;
    freeze.Member("videoMaxConcealEndTick") = std::to_string(m_freeze.end);
    put("videoMaxConceal", std::move(freeze));
    return CJsonValue::WriteObject(CJsonValue(std::move(report)));
}

std::string CReceiveMetrics::WriteDelays() {
    static constexpr const char* kNames[kSteps] = {"less_100ms", "less_500ms", "less_1s", "less_2s",
                                                   "less_3s",    "less_4s",    "less_5s", "more_5s"};
    CJsonValue::Object lengths;
    for (size_t i = 0; i < kSteps; ++i) lengths.Member(kNames[i]) = static_cast<int32_t>(m_lateness.lengths[i]);
    CJsonValue::Object report;
    report.Member("max_duration") = m_lateness.largest;
    report.Member("500ms_ratio") = static_cast<double>(m_lateness.late) / m_lateness.frames;
    report.Member("duration_bucket") = std::move(lengths);
    return CJsonValue::WriteObject(CJsonValue(std::move(report)));
}

std::string CReceiveMetrics::WriteFirstFrame() {
    CJsonValue::Object report;
    // 0xFFFFFFFF says that no first unit is known, or that it was told before.
    report.Member("firstFIsIDR") = m_first_is_key.value_or(0xFFFFFFFF);
    report.Member("rxIDRNumFistRender") = m_keys_before_picture.value_or(0);
    return CJsonValue::WriteObject(CJsonValue(std::move(report)));
}

}  // namespace torva
