#include "CKivCaptureWatch.h"

#include <utility>

#include "KivCatchNoMemory.h"
#include "KivDriverCall.h"
#include "KivLog.h"

namespace torva {

namespace {

constexpr uint32_t kJudgeEvery = 500;  // ms
constexpr uint32_t kLookEvery = 1000;

constexpr int32_t kShutterOpen = 0;
constexpr int32_t kShutterClosed = 1;

}  // namespace

CKivCaptureWatch::CKivCaptureWatch(const Rules& rules, IPnUnknown* engine, CKivCaptureFrames& frames,
                                   CKivHostLink<IKivVideoCapEngineSink>& sink, CKivBaseVideoCapDevice& device)
    : m_engine(engine),
      m_rules(rules),
      m_frames(frames),
      m_sink(sink),
      m_device(device),
      m_has_shutter(device.HasShutter()) {}

KivResult CKivCaptureWatch::Begin() {
    return Repeat(m_start_timer, kJudgeEvery, &CKivCaptureWatch::OnStartTimer);
}

CKivCallGate::End CKivCaptureWatch::End() {
    m_start_timer.KillTimer();
    m_keep_alive_timer.KillTimer();
    return m_gate.Close(kKivLongestCallMs);
}

// A timer doesn't keep the watch. One that is set at the moment of the end finds the gate closed.
KivResult CKivCaptureWatch::Repeat(CMyTimer& timer, uint32_t interval_ms, void (CKivCaptureWatch::*call)()) {
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        return timer.SetTimer(interval_ms, [watch = weak_from_this(), call] {
            const auto self = watch.lock();
            if (self && !self->m_gate.IsClosed()) (self.get()->*call)();
        });
    });
}

void CKivCaptureWatch::OnStartTimer() {
    KivResult result = ZEL_S_OK;
    const Verdict verdict = JudgeStart(&result);
    if (verdict == Verdict::kOpen) return;
    m_start_timer.KillTimer();
    if (verdict == Verdict::kRestarted) return;
    if (result == ZEL_S_OK) {
        Repeat(m_keep_alive_timer, kLookEvery, &CKivCaptureWatch::OnKeepAliveTimer);
        AskForShutter();
    }
    TellHost([&](IKivVideoCapEngineSink& host) { host.OnStartResult(&m_device, result); });
}

void CKivCaptureWatch::OnKeepAliveTimer() {
    const int32_t shutter = m_shutter;
    TellOfShutter(shutter);
    AskForShutter();
    const uint64_t count = m_frames.GetCount();
    m_is_silent = std::exchange(m_last_count, count) == count;
    if (!m_is_silent) {
        m_silent_seconds = 0;
        m_revived = m_told_silence = false;
    } else if (shutter == kShutterClosed || (m_rules.spares_consumers && m_frames.IsDelivering())) {
        m_silent_seconds = 1;  // no fault of the camera's
    } else if (++m_silent_seconds == m_rules.silent_seconds) {
        OnSilence();
    }
}

// For the next time: the driver may take long to answer, or for ever.
void CKivCaptureWatch::AskForShutter() {
    if (!m_has_shutter || m_asks_for_shutter.exchange(true)) return;
    const HANDLE thread = KivCatchNoMemory(HANDLE{}, [&] {
        return KivBeginDriverThread([self = shared_from_this()] {
            self->m_shutter = self->m_device.GetShutter();
            self->m_asks_for_shutter = false;
        });
    });
    if (thread) {
        CloseHandle(thread);
    } else {
        m_asks_for_shutter = false;
    }
}

// Closing is told of once pictures stay away, opening once they are back.
void CKivCaptureWatch::TellOfShutter(int32_t shutter) {
    const bool news = shutter == (m_is_silent ? kShutterClosed : kShutterOpen);
    if (!news || shutter == m_told_shutter) return;
    KivLogThis(2, m_rules.engine, "::OnTimer, notify shutter ", shutter == kShutterClosed ? "close" : "open");
    const KivCaptureEvent event{0, static_cast<uint32_t>(shutter)};
    if (TellHost([&](IKivVideoCapEngineSink& host) { host.OnCaptureEvent(&event); })) m_told_shutter = shutter;
}

// A restart begins to count anew, also one that the driver hangs in.
void CKivCaptureWatch::OnSilence() {
    if (m_told_silence) return;
    const bool delivering = m_frames.IsDelivering();
    if (!m_revived && Revive()) {
        KivLogThis(1, m_rules.engine,
                   "::OnTimer, KeepAlive trigger, try to restart, deliveryFlag=", delivering);
        m_revived = true;
        m_silent_seconds = 0;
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
