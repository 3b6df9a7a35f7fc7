#include "CKivFenwaPostNode.h"

#include "KivLog.h"
#include "KoTime.h"

namespace torva {

CKivFenwaPostNode::CKivFenwaPostNode(CEffectReports::Post post)
    : m_reports(std::move(post)), m_vote(timer_fact<tick_policy>::now()) {}

CKivFenwaPostNode::~CKivFenwaPostNode() {
    KivLogThis(2, "CKivFenwaPostNode::~CKivFenwaPostNode() end");
}

void CKivFenwaPostNode::SetSink(IKivFenwaFilterSink* sink) {
    KivLogThis(2, "CKivFenwaPostNode::SetSink, m_pSink=", static_cast<const void*>(sink));
    m_reports.SetSink(sink);
}

void CKivFenwaPostNode::SetReportAll(bool all) {
    KivLogThis(2, "CKivFenwaPostNode::SetReportAll, m_bReportAll=", all);
    m_report_all = all;
}

void CKivFenwaPostNode::SetGestureMode(bool enable) {
    if (m_gestures.exchange(enable) && !enable) m_gestures_ended = true;
    KivLogThis(2, "CKivFenwaPostNode::SetGestureMode, m_bGestureEnabled=", enable);
}

KivResult CKivFenwaPostNode::Process(const KivFenwaModelOutput& output) {
    m_relighting.OnAnswer(output);
    if (!m_reports.HasSink()) {
        KivLogEvery(300, 2, "CKivFenwaPostNode::Process, pSink == nullptr");
        return ZEL_E_FAIL;
    }
    const bool report_all = m_report_all;
    if (m_gestures_ended.exchange(false)) m_vote.Reset();
    if (m_gestures) ProcessGesture(output, report_all);
    m_brb.Process(output, report_all);
    return ZEL_S_OK;
}

void CKivFenwaPostNode::ProcessGesture(const KivFenwaModelOutput& output, bool report_all) {
    const uint64_t now = timer_fact<tick_policy>::now();
    const uint32_t gesture =
        report_all ? m_vote.Vote(output.gestureScores, now) : m_vote.Decide(output.gestureScores, now);
    if (!report_all && !CGestureVote::IsReportable(gesture)) return;
    const int32_t code = CGestureVote::GetCode(gesture);
    KivLogThis(2, "CKivFenwaPostNode::Process, report gesture: ", code);
    m_reports.ReportGesture(code);
}

}  // namespace torva
