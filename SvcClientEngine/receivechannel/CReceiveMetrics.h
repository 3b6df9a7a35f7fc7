#pragma once

#include <array>
#include <atomic>
#include <mutex>
#include <optional>
#include <string>

#include "CStatCounter.h"
#include "KivListenSettings.h"
#include "KivListenStatistics.h"
#include "KivPacketNode.h"

namespace torva {

// How smoothly a stream plays: standstills, damaged pictures and their reasons, delays, rates. All parts
// report, hosts ask. One leaf lock; rates are atomics.
class CReceiveMetrics {
public:
    explicit CReceiveMetrics(const KivListenSettings& settings);

    void Start();
    void Stop();

    // The RTP thread
    void OnUnit(const KivEncodedUnit& unit);
    void OnKeyFrameReceived();
    void OnUnitAccepted();  // after both

    // The decode thread, for each frame
    struct Decoded {
        bool shown;           // the decoder gave a picture, and it wasn't hidden
        bool picture;         // it gave one
        bool dropped_before;  // the buffer had dropped a frame that it may depend on
        uint32_t bytes;
        bool synchronised;  // with the sound: then nobody measures the pace
    };
    void OnFrameDecoded(const KivFrameInfo& frame, const Decoded& decoded);
    void OnSizeChanged();  // the largest frame counts anew

    // The decoder's thread, for each picture
    void OnPicture(bool with_errors);
    void OnPictureHidden();
    void OnPictureShown() { ++m_shown; }
    uint32_t GetShownFrames() const { return m_shown; }
    bool IsFirstPicture() const { return m_shown == 1; }
    void OnConcealed() { m_concealed.Add(1); }
    void OnUnsupported() { m_unsupported.Add(1); }
    void OnEnlarged(uint32_t elapsed_ms);
    void OnFlickerAnalysed(uint64_t elapsed_us, bool started);

    // The timer
    struct Rates {
        bool decoded_changed;
        float decoded_fps;
    };
    Rates UpdateRates();
    void CountDecoded() { m_decoded.Add(1); }
    void AccountSynchronisation(uint64_t now_ms);
    uint32_t OnKeyFrameRequested() { return ++m_requests; }  // so far
    bool IsLastFrameDecoded() const { return m_last_decoded; }

    // Hosts
    void SetConcealmentMetricStatus(uint32_t status);  // 1 measures standstills
    KivResult Query(uint32_t kind, char* buffer, uint32_t size);
    void Fill(KivListenStatistics& statistics, bool delta);
    KivMediaState TakeMediaState();

private:
    static constexpr size_t kSteps = 8;  // of the lengths that reports tell apart
    using Lengths = std::array<uint32_t, kSteps>;

    // Times of all content, and of a shared screen's two kinds.
    enum Content { kAll, kSharp, kMotion, kContents };
    template <class T>
    using ByContent = std::array<T, kContents>;

    struct Delays {
        uint32_t count = 0;
        uint64_t sum = 0;
        uint32_t largest = 0;
        uint32_t smallest = 0;

        void Add(uint32_t delay);
        KivDelayStatistics Get() const;
    };
    struct Standstills {  // since the last report
        ByContent<uint32_t> total_ms{};
        ByContent<uint32_t> concealed_ms{};
        ByContent<Lengths> intervals{};
        ByContent<Lengths> concealed{};
        ByContent<Lengths> packet_loss{};
        ByContent<Lengths> internal_drop{};
        ByContent<std::array<uint32_t, 6>> reasons{};
        std::array<uint32_t, 5> pace{};
        uint32_t longest_concealment = 0;
    };
    struct Freeze {  // the longest time without an intact picture
        uint32_t duration = 0;
        uint32_t ssrc = 0;
        uint64_t end = 0;
    };
    struct Lateness {  // from arrival to picture, since the last report
        Lengths lengths{};
        uint32_t frames = 0;
        uint32_t late = 0;  // by more than 500 ms
        uint32_t largest = 0;
    };

    // With the lock held:
    template <class Add>
    void ForContent(Add add);
    void BringUpToDate(uint64_t now);
    void calculConcealTime(uint64_t now, bool end);
    void AddConcealment(uint64_t now, bool end);
    void UpdateConcealStatistics(uint64_t interval, uint64_t now);
    void CountReason(uint32_t reason);
    void CalculateIdrReason(const KivFrameInfo& frame);
    void VideoPlayMetric(const KivFrameInfo& frame, uint64_t now);
    void UpdateDelayStatistics(const KivFrameInfo& frame, uint64_t now);
    void UpdateFreezeRecord(uint32_t loss_reason, bool decoded);
    std::string WriteStandstills(uint64_t now);
    std::string WriteDelays();
    std::string WriteFirstFrame();

    const KivListenSettings& m_settings;
    CStatCounter m_bits;
    CStatCounter m_decoded;
    CStatCounter m_concealed;
    CStatCounter m_unsupported;
    CStatCounter m_enlarged;
    std::atomic<float> m_decoded_fps{0};
    std::atomic<float> m_concealed_fps{0};
    std::atomic<float> m_enlarged_fps{0};
    std::atomic<float> m_max_enlarged_fps{0};
    std::atomic<uint32_t> m_shown{0};
    std::atomic<uint32_t> m_requests{0};
    std::atomic<uint32_t> m_codec{0};  // of the last unit
    std::atomic<uint32_t> m_key_frames{0};
    std::array<std::atomic<uint32_t>, 4> m_temporal_units{};
    std::atomic<bool> m_last_decoded{false};

    std::mutex m_mutex;  // guards all below
    uint32_t m_status = 0xFFFFFFFF;
    bool m_ever_measured = false;
    Standstills m_standstills;
    Freeze m_freeze;
    uint64_t m_freeze_run = 0;      // concealed since the last intact picture
    uint64_t m_conceal_start = 0;   // ms; 0: no standstill
    uint64_t m_conceal_period = 0;  // of the last standstill, or of its last piece
    uint64_t m_conceal_run = 0;     // of the present one
    bool m_concealing = false;      // the last frame gave no picture
    bool m_dropped_before = false;  // because the buffer had dropped one
    uint64_t m_last_picture = 0;    // ms
    uint64_t m_last_intact_picture = 0;
    std::optional<uint32_t> m_pace_time_stamp;
    uint64_t m_pace_arrival = 0;
    uint32_t m_pace_csi = 0;

    using KeyFrameReasons = std::array<uint32_t, 3>;  // "Recover", "FirstFrame", "Other"
    KeyFrameReasons m_measured_key_frames{};
    KeyFrameReasons m_other_key_frames{};  // while nothing was measured
    uint32_t m_key_frame_ssrc = 0;
    uint32_t m_last_ssrc = 0;
    uint32_t m_key_frames_since_report = 0;
    std::optional<uint32_t> m_first_is_key;  // told once
    std::optional<uint32_t> m_keys_before_picture;
    bool m_first_told = false;
    bool m_first_unit_seen = false;
    bool m_first_picture_seen = false;

    Delays m_receive_to_decode;
    Delays m_end_to_end;
    Delays m_end_to_end_key;
    Lateness m_lateness;
    uint32_t m_missing = 0;  // frames that weren't shown
    uint32_t m_largest_frame = 0;
    bool m_largest_is_key = false;
    uint32_t m_last_requests = 0;  // at the last delta query
    uint32_t m_last_shown = 0;
    uint64_t m_accounted = 0;  // ms: up to here time was in or out of synchronisation
    uint32_t m_in_sync_ms = 0;
    uint32_t m_out_of_sync_ms = 0;
    Delays m_enlarging;         // since m_enlarge_ms was computed
    uint32_t m_enlarge_ms = 0;  // for a picture, on average
    uint32_t m_flicker_starts = 0;
    uint32_t m_flicker_detections = 0;
    uint64_t m_flicker_us = 0;
    KivMediaState m_media_state{};
};

}  // namespace torva
