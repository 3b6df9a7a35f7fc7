#include "CListenNotifier.h"

#include <bit>
#include <numeric>

#include "KivCatchNoMemory.h"
#include "KivLog.h"
#include "KoTime.h"

namespace torva {
namespace {

constexpr uint64_t kLeastMsBetweenLosses = 500;
constexpr uint64_t kKeyFrameTimeoutMs = 180000;
constexpr uint64_t kPositionTimeoutMs = 5000;  // the sender repeats it with every picture
constexpr uint32_t kNothing = 0xFFFFFFFF;
constexpr KivSharedRegionRecord kNowhere{-1, -1, 0, 0, 0, 0, kNothing};  // as hosts hear it

constexpr uint32_t Pack(uint32_t width, uint32_t height) {
    return (height & 0xFFFF) << 16 | (width & 0xFFFF);
}

}  // namespace

CListenNotifier::CListenNotifier(const KivListenSettings& settings, CReceiveMetrics& metrics)
    : m_settings(settings), m_metrics(metrics) {
    for (auto& value : m_monitor) value = kNothing;
    m_told_monitor.fill(kNothing);
}

KivResult CListenNotifier::Start(std::weak_ptr<void> owner) {
    const uint64_t now = KivNowMs();
    m_begins = true;  // a tick of the last run may still be in a call to the host
    {
        const std::lock_guard lock(m_mutex);
        m_last_picture = now;
        m_size = {};
        m_position = {};
        m_position_time = now;
        m_immersive = false;
    }
    {
        const std::lock_guard lock(m_owner_mutex);
        m_owner = std::move(owner);
    }
    m_running = true;
    KivResult result = m_timer.ScheduleInThread(0, this, CKoTimeValue(0, 50000), 0);
    if (result != ZEL_S_OK) {
        KivLogThis(0, "CKivVideoListenChannel::CreateResources, Schedule Notification Timer Fail");
        return result;
    }
    result = m_immersive_timer.ScheduleInThread(0, this, CKoTimeValue(0, 500000), 0);
    if (result != ZEL_S_OK) {
        KivLogThis(0, "CKivVideoListenChannel::CreateResources, Schedule Immersive Notification Timer Fail");
    }
    return result;
}

void CListenNotifier::Stop() {
    m_running = false;
    m_timer.Cancel(false);
    m_immersive_timer.Cancel(false);
    m_key_frame_lost = false;
    bool left = false;
    {
        const std::lock_guard lock(m_mutex);
        m_later_loss = false;
        m_iBlockStatus = -1;
        m_block_changed = false;
        if (std::exchange(m_immersive, false)) m_overlay_ended = true;
        left = m_overlay_ended || m_flicker;
    }
    if (left) TellLate();
}

// What comes up while the channel stands. Without memory the next run tells it.
void CListenNotifier::TellLate() {
    if (m_running) return;
    KivCatchNoMemory([this] { m_late_timer.ScheduleInThread(0, this, CKoTimeValue(0, 1000), 1); });
}

bool CListenNotifier::SetSink(IKivVideoListenChannelNotifySink* sink) {
    KivLogThis(2, "CKivVideoListenChannel::SetNotifySink(),m_uSourceId=", m_settings.source_id.load(),
               ",pSink=", static_cast<const void*>(sink));
    return m_sink.Set(sink);
}

void CListenNotifier::OnTimer(CKoTimerWrapperID* timer) {
    std::shared_ptr<void> owner;  // its last reference may go in a call to the host
    {
        const std::lock_guard lock(m_owner_mutex);
        owner = m_owner.lock();
    }
    if (!owner) return;
    if (!m_running || timer == &m_late_timer) {
        TellFlickerWord();
        OnImmersiveNotificationTimer();
    } else if (timer == &m_immersive_timer) {
        OnImmersiveNotificationTimer();
    } else {
        OnNotificationTimer();
    }
}

void CListenNotifier::OnNotificationTimer() {
    if (!m_sink.Call([](auto&) {})) return;
    const uint64_t now = KivNowMs();
    if (m_begins.exchange(false)) {
        m_windows.fill({now, 0});
        m_requesting_since = 0;
        m_units = 0;
    }
    RequestKeyFrames(now);
    TellSize();
    TellRenderState(now);
    TellRates(now);
    TellFlickerWord();
    m_metrics.AccountSynchronisation(now);
}

void CListenNotifier::OnKeyFrameLost() {
    const uint64_t now = KivNowMs();
    const uint32_t test_gap = m_settings.key_frame_gap_for_test;
    const std::lock_guard lock(m_mutex);
    const uint64_t since = now - m_last_loss;
    const uint64_t least = test_gap != 0 ? test_gap : m_host_request != 0 ? 0 : kLeastMsBetweenLosses;
    if (test_gap != 0) m_request = {static_cast<uint32_t>(now), m_request.ssrc, true};
    if (m_last_loss != 0 && since < least) {
        KivLogThis(3, "CKivVideoListenChannel::OnKeyFrameLost(), Lost Ignored Due to Small Diff(", since, "<",
                   least, "),m_uSourceId=", m_settings.source_id.load());
        m_later_loss = test_gap == 0;
        return;
    }
    m_later_loss = false;
    m_key_frame_lost = true;
    m_last_loss = now;
    // Losses that the host wants to hear of come with each picture.
    KivLogEvery(m_host_request != 0 ? 30 : 1, 2,
                "CKivVideoListenChannel::HandleKeyFrameLost, m_uReqKeyFrameIntervalForTest = ", test_gap, ",",
                m_settings.Tag(), ",[CheckPoint] [this=", static_cast<const void*>(this), "]");
}

void CListenNotifier::OnKeyFrameReceived() {
    m_key_frame_lost = false;
    m_last_key_frame = KivNowMs();
    const std::lock_guard lock(m_mutex);
    m_later_loss = false;
}

void CListenNotifier::SetRequest(uint32_t rtp_time_stamp, uint32_t ssrc, bool ssrc_changed) {
    const std::lock_guard lock(m_mutex);
    m_request = {rtp_time_stamp, ssrc, m_request.ssrc_changed || ssrc_changed};  // since the last tick
}

void CListenNotifier::ClearRequest() {
    const std::lock_guard lock(m_mutex);
    m_request = {};
}

// A damaged key frame may be the last picture for long, when a shared screen stands still.
bool CListenNotifier::TakeLaterLoss(uint64_t now) {
    const std::lock_guard lock(m_mutex);
    if (!m_later_loss || now - m_last_loss < kLeastMsBetweenLosses) return false;
    m_later_loss = false;
    if (m_metrics.IsLastFrameDecoded()) return false;
    m_last_loss = now;
    return true;
}

void CListenNotifier::RequestKeyFrames(uint64_t now) {
    const bool host_request = m_host_request != 0;
    bool due = m_key_frame_lost.exchange(false) || TakeLaterLoss(now);
    if (m_settings.force_key_frames) {
        // Every half a second, or as often as the host wants it.
        if (host_request || m_forced_ticks % 10 == 0) {
            due = true;
            m_forced_ticks = 0;
        }
        ++m_forced_ticks;
    }
    Request request;
    {
        const std::lock_guard lock(m_mutex);
        request = m_request;
        m_request.ssrc_changed = false;
    }
    if (due) {
        const uint32_t requests = m_metrics.OnKeyFrameRequested();
        KivLogThis(3, "CKivVideoListenChannel::OnTimer, m_uIDRReqNum=", requests);
        if (m_requesting_since == 0) m_requesting_since = now;
        m_sink.Call([&](IKivVideoListenChannelNotifySink& sink) {
            sink.OnRequestKeyFrame(request.rtp_time_stamp, request.ssrc, request.ssrc_changed,
                                   reinterpret_cast<uint8_t*>(&m_host_request));
        });
    }
    if (m_metrics.IsLastFrameDecoded()) m_requesting_since = 0;
    if (host_request && m_requesting_since != 0 && m_last_key_frame < m_requesting_since &&
        now - m_requesting_since > kKeyFrameTimeoutMs) {
        m_requesting_since = 0;
        m_sink.Call([](IKivVideoListenChannelNotifySink& sink) { sink.OnKeyFrameRequestTimeout(); });
    }
}

void CListenNotifier::Notify(KivStreamNotice notice, uint32_t value) {
    m_sink.Call([&](IKivVideoListenChannelNotifySink& sink) {
        sink.OnStreamNotify(m_settings.source_id, notice, value);
    });
}

void CListenNotifier::OnSizeChanged(uint32_t width, uint32_t height, uint32_t rotation, bool turned) {
    const std::lock_guard lock(m_mutex);
    const bool sideways = rotation % 180 != 0;
    const bool resized = width != m_size.width || height != m_size.height;
    m_size = {width, height, rotation, m_size.changed || resized,
              m_size.turned || turned || (resized && sideways)};
}

void CListenNotifier::TellSize() {
    Size size;
    {
        const std::lock_guard lock(m_mutex);
        size = m_size;
        m_size.changed = m_size.turned = false;
    }
    if (size.changed) Notify(KIV_STREAM_DECODED_SIZE, Pack(size.width, size.height));
    if (!size.turned) return;
    const bool sideways = size.rotation % 180 != 0;
    Notify(KIV_STREAM_DISPLAYED_SIZE, sideways ? Pack(size.height, size.width) : Pack(size.width, size.height));
}

void CListenNotifier::OnPicture() {
    const uint64_t now = KivNowMs();
    const std::lock_guard lock(m_mutex);
    m_last_picture = now;
    if (m_iBlockStatus == 0) return;
    m_iBlockStatus = 0;
    m_block_changed = true;
    KivLogThis(2, "CKivVideoListenChannel::OnDecoded, Render Block Status changed and m_iBlockStatus=", 0);
}

void CListenNotifier::ResetRenderBlock() {
    const std::lock_guard lock(m_mutex);
    m_iBlockStatus = -1;
}

void CListenNotifier::RequestRenderIndication(bool request) {
    const std::lock_guard lock(m_mutex);
    m_wants_indication = request;
    m_indication_request = KivNowMs();
}

void CListenNotifier::TellRenderState(uint64_t now) {
    if (!m_settings.has_decoder) return;
    bool changed = false;
    bool blocked = false;
    bool indicate = false;
    {
        const std::lock_guard lock(m_mutex);
        const uint64_t since = now - std::min(now, m_last_picture);
        if (m_iBlockStatus != 1 && since > m_settings.render_block_timeout) {
            m_iBlockStatus = 1;
            m_block_changed = true;
            KivLogThis(2,
                       "CKivVideoListenChannel::OnTimer, Render Block Status Changed and m_iBlockStatus = ", 1);
        }
        blocked = m_iBlockStatus == 1;
        changed = std::exchange(m_block_changed, false);
        if (changed) {
            KivLogThis(2, "CKivVideoListenChannel::OnTimer, RenderBlockChange,Now=", now,
                       ",m_dwLastRenderTime=", m_last_picture, ",dwDiff=", since,
                       ",m_iBlockStatus=", m_iBlockStatus, ",[CheckPoint],", m_settings.Tag());
        }
        indicate = m_wants_indication && m_iBlockStatus == 0 && m_last_picture > m_indication_request &&
                   m_last_picture > m_last_indication;
        if (indicate) m_last_indication = m_last_picture;
    }
    const uint32_t source_id = m_settings.source_id;
    if (changed) {
        m_sink.Call([&](IKivVideoListenChannelNotifySink& sink) {
            sink.OnRenderBlocked(source_id, blocked, m_settings.csi);
        });
    }
    if (indicate) {
        m_sink.Call([=](IKivVideoListenChannelNotifySink& sink) { sink.OnRenderIndication(source_id); });
    }
}

void CListenNotifier::OnRtpMonitor(int32_t kind, uint32_t value) {
    if (kind >= 0 && kind < 4) m_monitor[kind] = value;
}

void CListenNotifier::TellRates(uint64_t now) {
    const CReceiveMetrics::Rates rates = m_metrics.UpdateRates();
    if (rates.decoded_changed) Notify(KIV_STREAM_DECODED_FPS, static_cast<uint32_t>(rates.decoded_fps));

    // The units of five windows, of which the oldest gives way every three seconds.
    m_windows[m_window].units += m_units.exchange(0);
    if (now - m_windows[m_window].start < 3000) return;
    const size_t next = (m_window + 1) % m_windows.size();
    if (now - m_windows[next].start < 1000) return;
    const uint32_t units =
        std::accumulate(m_windows.begin(), m_windows.end(), 0u,
                        [](uint32_t sum, const Window& window) { return sum + window.units; });
    const uint32_t rate = units / static_cast<uint32_t>((now - m_windows[next].start) / 1000);
    m_window = next;
    m_windows[next] = {now, 0};
    if (m_told_rate != rate) {
        m_told_rate = rate;
        Notify(KIV_STREAM_RECEIVE_RATE, rate);
    }
    for (const KivStreamNotice notice : {KIV_STREAM_MONITOR_1, KIV_STREAM_MONITOR_3, KIV_STREAM_MONITOR_2}) {
        if (rate == 0) m_monitor[notice] = 0;
        const uint32_t value = m_monitor[notice];
        if (rate != 0 && value == m_told_monitor[notice]) continue;
        m_told_monitor[notice] = value;
        Notify(notice, value);
    }
}

void CListenNotifier::OnPosition(const KivSharedRegionRecord& position) {
    const std::lock_guard lock(m_mutex);
    m_position = position;
    m_position_time = KivNowMs();
    const bool somewhere = position.reference_width != -1 || position.reference_height != -1;
    if (m_immersive && !somewhere) m_overlay_ended = true;
    m_immersive = m_running && somewhere;
}

KivSharedRegionRecord CListenNotifier::GetPosition() {
    const std::lock_guard lock(m_mutex);
    return m_position;
}

void CListenNotifier::OnImmersiveNotificationTimer() {
    KivSharedRegionRecord position = kNowhere;
    {
        const std::lock_guard lock(m_mutex);
        bool ended = std::exchange(m_overlay_ended, false);
        if (m_immersive && KivNowMs() - m_position_time > kPositionTimeoutMs) {
            m_immersive = false;
            m_position = {-1, -1, 0, 0, 0, 0, 0};
            ended = true;
            KivLogThis(2, "CKivVideoListenChannel::OnTimer, immersive OnVideoOverlapShareFramePos timeout!!!");
        }
        if (m_immersive) {
            position = m_position;
        } else if (!ended) {
            return;
        }
    }
    m_sink.Call([&](IKivVideoListenChannelNotifySink& sink) {
        const auto words = std::bit_cast<std::array<int32_t, 7>>(position);
        const int32_t reserved = -1;
        sink.OnVideoOverlapShareFramePos(words.data(), &reserved);
    });
}

// The last word counts: the host hears it, whatever came between.
void CListenNotifier::TellFlicker(bool flickering, uint32_t session_type) {
    {
        const std::lock_guard lock(m_mutex);
        // "No" ends what the host was told of, under the ids that it knows.
        m_flicker = !flickering && m_told.flickering
                        ? m_told
                        : Flicker{flickering, session_type, m_settings.vid, m_settings.csi};
        m_flicker->flickering = flickering;
    }
    TellLate();
}

void CListenNotifier::EndFlicker() {
    {
        const std::lock_guard lock(m_mutex);
        m_flicker.reset();
        if (!m_told.flickering) return;
        m_flicker = m_told;
        m_flicker->flickering = false;
    }
    TellLate();
}

void CListenNotifier::TellFlickerWord() {
    std::optional<Flicker> word;
    {
        const std::lock_guard lock(m_mutex);
        word = std::exchange(m_flicker, {});
        if (!word) return;
        m_told = *word;
    }
    m_sink.Call([&](IKivVideoListenChannelNotifySink& sink) {
        sink.OnDetectFlickering(word->flickering, word->session_type, word->vid, word->csi);
    });
}

}  // namespace torva
