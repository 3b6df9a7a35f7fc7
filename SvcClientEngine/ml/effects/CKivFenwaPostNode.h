#pragma once

#include "CBrbState.h"
#include "CGestureVote.h"
#include "CRelighting.h"

namespace torva {

// What a portrait filter makes of the effects model's answers: gestures, "be right back", a relit picture.
// Settings come from any thread, pictures from one.
class CKivFenwaPostNode {
public:
    // Reports come from the thread that `post` leads to.
    explicit CKivFenwaPostNode(CEffectReports::Post post);
    ~CKivFenwaPostNode();

    void SetSink(IKivFenwaFilterSink* sink);
    void SetReportAll(bool all);  // each picture, also without news
    void SetGestureMode(bool enable);
    KivResult SetBrbMode(const KivBrbParam* param) { return m_brb.SetMode(param); }
    KivResult ResetBrbStatus() { return m_brb.Reset(); }
    KivResult SetRelightingMode(bool enable) { return m_relighting.SetRelightingMode(enable); }
    void SetRelightingDetectorMode(bool enable) { m_relighting.SetRelightingDetectorMode(enable); }
    KivResult SetTouchupMode(const KivTouchupParam* param) { return m_relighting.SetTouchupMode(param); }
    void ResetRelighting() { m_relighting.Reset(); }
    KivFenwaStatistics GetStatistics() { return m_relighting.GetStatistics(); }

    // For answers that are new, also without a sink: relighting looks at them too. ZEL_E_FAIL: there is none,
    // so nothing else was looked for.
    KivResult Process(const KivFenwaModelOutput& output);
    // Relights and touches up the picture in work: as CRelighting::Process.
    KivResult ProcessPAR(const KivFenwaModelOutput& output, const KivPictureView& picture) {
        return m_relighting.Process(output, picture);
    }

private:
    void ProcessGesture(const KivFenwaModelOutput& output, bool report_all);

    CFenwaUse m_sdk;
    CEffectReports m_reports;
    CBrbState m_brb{m_sdk, m_reports};
    CRelighting m_relighting{m_sdk};

    std::atomic<bool> m_report_all{false};
    std::atomic<bool> m_gestures{false};
    std::atomic<bool> m_gestures_ended{false};  // since the last picture
    CGestureVote m_vote;                        // the pictures' thread's
};

}  // namespace torva
