#pragma once

#include <atomic>
#include <cstdint>
#include <functional>

namespace torva {

constexpr uint32_t kKivGestures = 9;
constexpr uint32_t kKivNoGesture = 1;
extern const char* const gesture_names[kKivGestures];

// Recognises gestures in the pictures of one camera, by a model that its owner runs. For one thread at a time;
// only SetReportAll may come from another.
class KivGestureDetector {
public:
    static constexpr uint32_t kSide = 224;  // of the picture that the model sees, which is gray and square

    // Fills the scores from rows of kSide bytes; false: the model failed, and this picture counts for nothing.
    using Inference = std::function<bool(const uint8_t* picture, float (&scores)[kKivGestures])>;
    using Report = std::function<void(uint32_t gesture)>;  // kKivNoGesture: the last one has ended

    // The model sees every `interval`th picture.
    KivGestureDetector(uint32_t interval, Inference inference, Report report);

    void Detect(const uint8_t* picture);
    void SetReportAll(bool all);  // what each picture scores best, whatever it is

private:
    void OnScores(const float (&scores)[kKivGestures]);
    void OnConfident(uint32_t gesture);
    void ReportNone();

    const uint32_t m_interval;
    const Inference m_inference;
    const Report m_report;
    std::atomic<bool> m_report_all{false};

    uint32_t m_pictures = 0;
    uint32_t m_last_accepted = 0;  // ms
    uint32_t m_accepted = 0;       // results since the last report
    bool m_seen = false;           // a gesture, since "none" was reported
    uint32_t m_candidate = 0;      // seen in the last `m_confirmed` confident results
    uint32_t m_confirmed = 0;
};

}  // namespace torva
