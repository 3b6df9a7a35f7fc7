#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <optional>

#include "CEncoderRequests.h"
#include "IKivEncoder.h"
#include "KivSourceSettings.h"
#include "vendra.h"

// What the configuration store reads of one stream. The encoder's words keep its order.
struct VideoStreamStat {
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t avg_encode_ms = 0;
    uint32_t peak_encode_ms = 0;
    uint64_t bytes = 0;  // behind the stream's first unit
    uint32_t frames = 0;
    uint32_t key_frames = 0;
    uint32_t key_frame_requests = 0;
    uint32_t key_frame_length = 0;  // of the last one
    uint32_t param_changes = 0;
    uint32_t max_frame_size = 0;
    bool max_frame_is_key = false;
    bool hardware_encoded = false;
    uint32_t codec_type = 0;
    std::array<uint32_t, 11> key_frame_reasons{};

    // Rates of the last second, and since the stream's first unit
    uint32_t bit_rate = 0;
    uint32_t average_bit_rate = 0;
    float frame_rate = 0;
    float from_average = 0;  // how far the last second's rate lies off, as a part of the average
    float from_target = 0;   // and of the wanted rate

    uint32_t suggested_fps = 0;
    uint32_t suggested_word100 = 0;
    uint32_t codec_word104 = 0;
    uint32_t codec_word108 = 0;
    uint32_t max_roi_count = 0;
    uint32_t average_frame_qp = 0;
    std::array<int32_t, 4> temporal_qp{-1, -1, -1, -1};  // mean of the last second; -1: no picture
    uint32_t mean_word44 = 0;                            // of the last second
    uint32_t usual_word48 = 0;                           // the most frequent one
    uint32_t max_span = 0;                               // of coding one picture
    uint32_t max_span_begin = 0;
    uint32_t max_span_end = 0;
    float mean_span = 0;
    uint32_t mean_count = 0;
};

namespace torva {

// Counts what a channel sends: rates for the host and the configuration store, key frames and their reasons.
// The encoder adds on the worker, the timer reads, hosts ask. The store is told without the lock.
class CSendStatistics {
public:
    using Streams = std::array<VideoStreamStat, kMaxEncodeStreams>;

    struct Rates {  // of the last second
        uint32_t bit_rate;
        uint32_t average_bit_rate;  // since the first unit
        float encoded_fps;
        float input_fps;
        bool minute;  // the first ones, and then once a minute
    };
    struct KeyFrames {
        uint32_t requests;
        uint32_t sent;
        uint32_t last_length;
        uint32_t largest;
    };

    explicit CSendStatistics(const KivSourceSettings& source) : m_source(source) {}
    ~CSendStatistics() { ReleaseEntity(); }

    uint32_t OnDelivered();  // the count
    uint32_t OnInput();      // the same, of pictures that reached the worker
    void OnEncoderOutput(const KivOutputBytesInfo& info, CEncoderRequests& requests);
    void OnFramePassed();  // coded by the host
    void OnKeyFrame(uint32_t stream, uint32_t length, CEncoderRequests& requests);
    // A request for some of so many streams.
    void OnKeyFrameRequest(CEncoderRequests::Streams meant, CEncoderRequests::Streams accepted,
                           int32_t streams);
    void OnStreamsChanged(const KivEncodeParam& before, const KivEncodeParam& now);
    void Reset();

    // The timer. False: a second isn't over yet.
    bool UpdateRates(const KivEncodeParam& param, Rates* rates);
    bool TakeKeyFrames(KeyFrames* numbers);  // once a second
    float GetInputFps() const { return m_input_fps; }
    float GetDeliveredFps() const { return m_delivered_fps; }
    // Every ten seconds: how many pictures a second the encoder took since the last time.
    std::optional<float> TakeLongInputFps();
    // All streams are coded fast, and pictures come in no more often than they should.
    void ReportQualityStreak(uint32_t input_fps, uint32_t max_fps);

    // Pictures were coded, and none by a graphics adapter, whose driver may have refused to start.
    bool IsSoftwareAtWork();

    KivResult GetMetricsCommon(char* buffer, uint32_t size);

    // The store's record of the call, made for the identity that the host set. Any thread may tell it
    // something.
    KivResult createVendraEntity();
    void ReleaseEntity();
    template <class Function>
    void Tell(Function function) {
        if (const std::shared_ptr<Entity> entity = GetEntity()) function(*entity->object);
    }
    void SetAV1Reason(const char* reason) { m_av1_reason = reason; }  // why AV1 isn't sent; a literal

private:
    struct Entity {
        uint32_t kind;
        uint32_t call_id;
        VideoStatInfo* object;
        ~Entity() { releaseVendraEntity(kind, call_id, object); }
    };
    // What a rate is computed from.
    struct Window {
        uint64_t start = 0;  // ms: of the first unit; 0: none yet
        uint64_t bytes = 0;
        uint64_t tick = 0;  // ms: of the last computation
        uint64_t last_bytes = 0;
    };
    struct StreamCounts {  // since the last computation
        Window window;
        uint32_t frames = 0;
        uint64_t word44 = 0;
        std::array<uint32_t, 5> word48{};
        std::array<uint64_t, 4> qp{};
        std::array<uint32_t, 4> temporal{};
        std::array<uint32_t, 4> codec_reasons{};  // the encoder's own counters, as it last told them
    };

    Streams GetStreams() {
        const std::lock_guard lock(m_mutex);
        return m_streams;
    }
    std::shared_ptr<Entity> GetEntity() {
        const std::lock_guard lock(m_entity_mutex);
        return m_entity;
    }
    static void Add(Window& window, uint32_t bytes, uint64_t now, bool first_counts);
    static bool Compute(Window& window, uint64_t now, uint32_t* bit_rate, uint32_t* average, float* seconds);
    int32_t TakeCodecReason(const KivOutputBytesInfo& info);  // -1: the encoder was asked
    void UpdateStream(uint32_t index, const KivEncodeParam& param, uint64_t now);

    const KivSourceSettings& m_source;
    std::atomic<float> m_input_fps{0};
    std::atomic<float> m_delivered_fps{0};
    std::atomic<const char*> m_av1_reason{""};
    std::atomic<uint32_t> m_delivered{0};
    std::atomic<uint32_t> m_input{0};

    std::mutex m_mutex;  // guards all below, but for the entity
    Streams m_streams;
    std::array<StreamCounts, kMaxEncodeStreams> m_counts;
    Window m_window;
    uint32_t m_frames = 0;
    uint32_t m_frame_size = 0;  // of the picture that is being coded
    uint32_t m_roi_area = 0;    // mean
    uint32_t m_roi_count = 0;
    uint32_t m_last_frames = 0, m_last_input = 0, m_last_delivered = 0;
    uint64_t m_long_tick = 0;  // ms: when the last ten seconds began; 0: not yet
    uint32_t m_long_input = 0;
    uint32_t m_seconds = 0;
    uint32_t m_quality_streak = 0;
    KeyFrames m_key_frames{};
    uint64_t m_key_frames_told = 0;  // ms
    uint32_t m_key_frames_since_report = 0;
    std::array<std::array<uint32_t, CEncoderRequests::kReasons>, 6> m_reasons{};  // by size of the stream

    std::mutex m_entity_mutex;
    std::shared_ptr<Entity> m_entity;
};

}  // namespace torva
