#include "CKivCaptureWatch.h"

#include "KivLog.h"

namespace torva {

namespace {

constexpr uint32_t kJudgeEvery = 500;  // ms
constexpr uint32_t kLookEvery = 1000;

constexpr int32_t kShutterOpen = 0;
constexpr int32_t kShutterClosed = 1;

}  // namespace

KivResult CKivCaptureWatch::Begin() {
    return Repeat(m_start_timer, kJudgeEvery, &CKivCaptureWatch::OnStartTimer);
}

CKivCallGate::End CKivCaptureWatch::End() {
    m_start_timer.KillTimer();
    m_keep_alive_timer.KillTimer();
    return m_gate.Close(1200);
}

// A timer doesn't keep the watch. One that is set at the moment of the end finds the gate closed.
KivResult CKivCaptureWatch::Repeat(CMyTimer& timer, uint32_t interval_ms, void (CKivCaptureWatch::*call)()) {
    return timer.SetTimer(interval_ms, [watch = weak_from_this(), call] {
        const auto self = watch.lock();
        if (self && !self->m_gate.IsClosed()) (self.get()->*call)();
    });
}

void CKivCaptureWatch::OnStartTimer() {
    KivResult result = ZEL_S_OK;
    const Verdict verdict = JudgeStart(&result);
    if (verdict == Verdict::kOpen) return;
    m_start_timer.KillTimer();
    if (verdict == Verdict::kRestarted) return;
    if (result == ZEL_S_OK) Repeat(m_keep_alive_timer, kLookEvery, &CKivCaptureWatch::OnKeepAliveTimer);
    TellHost([&](IKivVideoCapEngineSink& host) { host.OnStartResult(&m_device, result); });
}

void CKivCaptureWatch::OnKeepAliveTimer() {
    const int32_t shutter = CheckShutter();
    const uint64_t count = m_frames.GetCount();
    if (count != m_last_count) {
        m_last_count = count;
        m_silent_seconds = 0;
        m_revived = m_told_silence = false;
    } else {
        const uint32_t silent = ++m_silent_seconds, limit = m_rules.silent_seconds;
        // A restart begins to count anew, unless the driver hangs in it.
        const bool due = silent == limit || (m_revived && silent == 2 * limit);
        if (due && shutter != kShutterClosed) OnSilence();
    }
}

// Closing is told of once pictures stay away, opening once they are back. Without a host the camera isn't
// asked: that may take long.
int32_t CKivCaptureWatch::CheckShutter() {
    if (!TellHost([](IKivVideoCapEngineSink&) {})) return -1;
    const int32_t shutter = m_device.GetShutter();
    const bool silent = m_silent_seconds != 0;
    const bool news = shutter != m_told_shutter &&
                      ((shutter == kShutterClosed && silent) || (shutter == kShutterOpen && !silent));
    if (news) {
        KivLogThis(2, m_rules.engine, "::OnTimer, notify shutter ",
                   shutter == kShutterClosed ? "close" : "open");
        const KivCaptureEvent event{0, static_cast<uint32_t>(shutter)};
        TellHost([&](IKivVideoCapEngineSink& host) { host.OnCaptureEvent(&event); });
        m_told_shutter = shutter;
    }
    return shutter;
}

void CKivCaptureWatch::OnSilence() {
    const bool delivering = m_frames.IsDelivering();
    if (m_told_silence || (delivering && m_rules.spares_consumers)) return;
    if (!m_revived && Revive()) {
        KivLogThis(1, m_rules.engine,
                   "::OnTimer, KeepAlive trigger, try to restart, deliveryFlag=", delivering);
        m_revived = true;
        return;
    }
    KivLogThis(0, m_rules.engine, "::OnTimer, KeepAlive trigger, deliveryFlag=", delivering);
    m_told_silence = true;
    TellHost([&](IKivVideoCapEngineSink& host) {
        host.OnKeepAliveTimeout(&m_device, m_rules.silent_seconds * 1000);
    });
}

template <class Function>
bool CKivCaptureWatch::TellHost(Function function) {
    const CKivCallGate::Call call(m_gate);
    return call && m_sink.Call(function);
}

}  // namespace torva
