#include "KivGestureDetector.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "KivLog.h"
#include "KoTime.h"

namespace torva {

const char* const gesture_names[kKivGestures] = {"clap",  "none",       "one", "swipe", "three",
                                                 "thumb", "thumb_down", "two", "wave"};

namespace {

constexpr uint32_t kPauseMs = 500;      // between results that count
constexpr uint32_t kConfirmations = 3;  // until a gesture is reported, and without any until it has ended
constexpr float kConfident = 0.7f;

bool is_reportable_gesture(uint32_t gesture) {
    return gesture == 0 || gesture == 5 || gesture == 6 || gesture == 8;
}

}  // namespace

KivGestureDetector::KivGestureDetector(uint32_t interval, Inference inference, Report report)
    : m_interval(interval), m_inference(std::move(inference)), m_report(std::move(report)) {}

void KivGestureDetector::SetReportAll(bool all) {
    KivLogThis(2, "KivGestureDetector::setReportAllGestures bEnable", all);
    m_report_all.store(all, std::memory_order_relaxed);
}

void KivGestureDetector::Detect(const uint8_t* picture) {
    if (++m_pictures % m_interval != 0) return;
    float scores[kKivGestures]{};
    if (m_inference(picture, scores)) OnScores(scores);
}

void KivGestureDetector::OnScores(const float (&scores)[kKivGestures]) {
    const float* const best = std::ranges::max_element(scores);
    const auto gesture = static_cast<uint32_t>(best - scores);
    if (m_report_all.load(std::memory_order_relaxed)) return m_report(gesture);

    const auto now = static_cast<uint32_t>(timer_fact<low_tick_policy>::now() / 1000);
    if (const uint32_t elapsed = now - m_last_accepted; elapsed < kPauseMs) {
        KivLogThis(2, "KivGestureDetector: Reporting last gesture = ", gesture, ", time passed = ", elapsed);
        return;
    }
    m_last_accepted = now;
    ++m_accepted;
    float sum = 0;
    for (const float score : scores) sum += std::exp(score - *best);
    const float probability = 1 / sum;
    if (is_reportable_gesture(gesture) && probability > kConfident) {
        KivLogThis(2, "KivGestureDetector-index:GESTURE-INDEX Reporting gesture[", gesture,
                   "] = ", gesture_names[gesture], " prob = ", probability);
        m_seen = true;
        OnConfident(gesture);
    } else if (m_accepted >= kConfirmations) {
        if (std::exchange(m_seen, false)) ReportNone();
        m_accepted = 0;
    }
}

void KivGestureDetector::OnConfident(uint32_t gesture) {
    const bool same = m_confirmed == 0 || gesture == m_candidate;
    if (same && m_confirmed == kConfirmations - 1) {
        KivLogThis(2, "KivGestureDetector-index:GESTURE-INDEX-TO-UI Reporting gesture[", gesture,
                   "] = ", gesture_names[gesture]);
        m_confirmed = m_accepted = 0;
        return m_report(gesture);
    }
    m_confirmed = same ? m_confirmed + 1 : 0;
    m_candidate = gesture;
    if (m_accepted < kConfirmations) return;
    m_accepted = 0;
    ReportNone();
}

void KivGestureDetector::ReportNone() {
    KivLogThis(2, "KivGestureDetector-index:GESTURE-INDEX-TO-UI Reporting gesture[", kKivNoGesture,
               "] = ", gesture_names[kKivNoGesture]);
    m_report(kKivNoGesture);
}

}  // namespace torva
