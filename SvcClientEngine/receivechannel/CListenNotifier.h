#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <optional>

#include "CKivHostLink.h"
#include "CReceiveMetrics.h"
#include "IKivVideoListenChannelNotifySink.h"
#include "KivListenSettings.h"
#include "KivSampleSideData.h"
#include "KoTimer.h"

namespace torva {

// Tells the host in its own time what happened to a stream: every 50 ms what is new, every 500 ms where a
// shared screen shows the camera picture. All parts leave word here; only the timers call the host.
class CListenNotifier final : private CKoTimerWrapperIDSink {
public:
    CListenNotifier(const KivListenSettings& settings, CReceiveMetrics& metrics);

    // `owner` lives while a timer's call runs, and no call begins once it is gone.
    KivResult Start(std::weak_ptr<void> owner);
    void Stop();  // doesn't wait; what is left is told by one more tick
    bool SetSink(IKivVideoListenChannelNotifySink* sink);  // false: a call to the one before still runs
    template <class Function>
    bool Tell(Function function) {
        return m_sink.Call(function);
    }

    // Key frames
    void OnKeyFrameLost();
    void OnKeyFrameReceived();
    void SetRequest(uint32_t rtp_time_stamp, uint32_t ssrc, bool ssrc_changed);  // what the next one says
    void ClearRequest();

    // Pictures
    void OnPicture();  // shown
    void ResetRenderBlock();
    void OnSizeChanged(uint32_t width, uint32_t height, uint32_t rotation, bool turned);
    void RequestRenderIndication(bool request);

    void OnPosition(const KivSharedRegionRecord& position);  // of the camera picture on the shared screen
    KivSharedRegionRecord GetPosition();
    void TellFlicker(bool flickering, uint32_t session_type);
    void EndFlicker();  // "no", if "yes" was the last word
    void OnUnit() { ++m_units; }
    void OnRtpMonitor(int32_t kind, uint32_t value);

private:
    struct Size {
        uint32_t width = 0;
        uint32_t height = 0;
        uint32_t rotation = 0;
        bool changed = false;
        bool turned = false;
    };
    struct Request {
        uint32_t rtp_time_stamp = 0;
        uint32_t ssrc = 0;
        bool ssrc_changed = false;
    };
    struct Flicker {
        bool flickering;
        uint32_t session_type;
        uint32_t vid;
        uint32_t csi;
    };

    void OnTimer(CKoTimerWrapperID* timer) override;
    void OnNotificationTimer();
    void OnImmersiveNotificationTimer();
    void RequestKeyFrames(uint64_t now);
    bool TakeLaterLoss(uint64_t now);
    void TellSize();
    void TellRenderState(uint64_t now);
    void TellRates(uint64_t now);
    void TellFlickerWord();
    void Notify(KivStreamNotice notice, uint32_t value);
    void TellLate();

    const KivListenSettings& m_settings;
    CReceiveMetrics& m_metrics;
    CKivHostLink<IKivVideoListenChannelNotifySink> m_sink;
    std::mutex m_owner_mutex;
    std::weak_ptr<void> m_owner;  // guarded by it
    CKoTimerWrapperID m_timer;
    CKoTimerWrapperID m_immersive_timer;
    CKoTimerWrapperID m_late_timer;  // while the others stand

    std::atomic<bool> m_running{false};
    std::atomic<bool> m_begins{false};
    std::atomic<bool> m_key_frame_lost{false};
    std::atomic<uint8_t> m_host_request{0};  // the host writes it at any time
    static_assert(sizeof(m_host_request) == 1);
    std::atomic<uint64_t> m_last_key_frame{0};  // ms
    std::atomic<uint32_t> m_units{0};
    std::array<std::atomic<uint32_t>, 4> m_monitor;  // all ones: nothing yet

    std::mutex m_mutex;         // guards these
    uint64_t m_last_loss = 0;   // ms: accepted
    bool m_later_loss = false;  // too soon after it; maybe no more frames come to tell of it again
    Request m_request;
    uint64_t m_last_picture = 0;  // ms
    int32_t m_iBlockStatus = -1;  // 0 pictures flow, 1 blocked
    bool m_block_changed = false;
    Size m_size;
    KivSharedRegionRecord m_position{};
    uint64_t m_position_time = 0;  // ms
    bool m_immersive = false;
    bool m_overlay_ended = false;      // by Stop or the sender; the host has to hear it
    std::optional<Flicker> m_flicker;  // to be told
    Flicker m_told{};                  // the last word
    bool m_wants_indication = false;
    uint64_t m_indication_request = 0;  // ms
    uint64_t m_last_indication = 0;

    // The timer's
    uint32_t m_forced_ticks = 0;
    uint64_t m_requesting_since = 0;  // ms; 0: no request is open
    struct Window {
        uint64_t start = 0;
        uint32_t units = 0;
    };
    std::array<Window, 5> m_windows;
    size_t m_window = 0;
    std::optional<uint32_t> m_told_rate;
    std::array<uint32_t, 4> m_told_monitor;
};

}  // namespace torva
