#include "CMyTimer.h"

#include <atomic>

#include "KivLog.h"
#include "KoThread.h"

namespace torva {

// One setting of the timer. It lives until its thread has no call of it any more.
class CMyTimer::Arming : public CKoTimerWrapperIDSink, public std::enable_shared_from_this<Arming> {
public:
    explicit Arming(std::function<void()> call) : m_call(std::move(call)) {}

    KivResult Begin(AKoThread* thread, uint32_t interval_ms) {
        const KivResult result = m_timer.ScheduleInThread(
            thread, this, CKoTimeValue::FromMicroseconds(uint64_t{interval_ms} * 1000), 0);
        if (result == ZEL_S_OK) {
            KivLog(2, "ScheduleTimer succeeded, sink=", static_cast<const void*>(this));
        } else {
            KivLog(0, "ScheduleTimer failed, result=", result, ", sink=", static_cast<const void*>(this));
        }
        return result;
    }
    void End() {
        m_ended = true;
        m_timer.Cancel(false);
    }

private:
    void OnTimer(CKoTimerWrapperID*) override {
        const auto self = shared_from_this();  // the call may kill the timer
        if (!m_ended) m_call();
    }

    const std::function<void()> m_call;
    std::atomic<bool> m_ended{false};
    CKoTimerWrapperID m_timer;
};

KivResult CMyTimer::SetTimer(uint32_t interval_ms, std::function<void()> call) {
    AKoThread* const thread = GetThread(0);
    auto arming = thread ? std::make_shared<Arming>(std::move(call)) : nullptr;
    const KivResult result = arming ? arming->Begin(thread, interval_ms) : ZEL_S_OK;
    Replace(result == ZEL_S_OK ? std::move(arming) : nullptr);
    return result;
}

void CMyTimer::KillTimer() {
    Replace(nullptr);
}

void CMyTimer::Replace(std::shared_ptr<Arming> arming) {
    {
        std::lock_guard lock(m_mutex);
        m_arming.swap(arming);
    }
    if (!arming) return;
    arming->End();
    // Destroying a timer waits for its call, but not on its own thread.
    if (AKoThread* thread = GetThread(0)) KoPostInvoke(thread, [arming = std::move(arming)] {});
}

}  // namespace torva
