#include "CMyTimer.h"

#include <atomic>

#include "KivLog.h"
#include "KoThread.h"

namespace torva {

// One setting of the timer. It lives until its thread has no call of it any more: an event of its own takes it
// there, so that no end needs memory.
class CMyTimer::Arming final : public CKoTimerWrapperIDSink,
                               public IKoEvent,
                               public std::enable_shared_from_this<Arming> {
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
    static void End(std::shared_ptr<Arming> arming) {
        Arming& self = *arming;
        self.m_ended = true;
        self.m_timer.Cancel(false);
        self.m_self = std::move(arming);
        // Destroying a timer waits for its call, but not on its own thread.
        AKoThread* const thread = GetThread(0);
        if (thread) {
            KoGetEventQueue(thread)->PostEvent(&self);
        } else {
            self.OnDestorySelf();
        }
    }

private:
    void OnTimer(CKoTimerWrapperID*) override {
        const auto self = shared_from_this();  // the call may kill the timer
        if (!m_ended) m_call();
    }
    KivResult OnEventFire() override { return ZEL_S_OK; }
    void OnDestorySelf() override { const auto self = std::move(m_self); }

    const std::function<void()> m_call;
    std::atomic<bool> m_ended{false};
    CKoTimerWrapperID m_timer;
    std::shared_ptr<Arming> m_self;  // on its way to the thread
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
    if (arming) Arming::End(std::move(arming));
}

}  // namespace torva
