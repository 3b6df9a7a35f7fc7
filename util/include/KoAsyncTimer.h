#pragma once

#include <memory>
#include <mutex>

#include "KoThread.h"

class CKoAsyncTimerSink {
public:
    virtual void OnAsyncTimer() = 0;
    virtual ~CKoAsyncTimerSink() = default;
};

// A timer that is cancelled without waiting for its thread. It lives in a shared pointer. A call that is
// running may outlast a Cancel from another thread: the sink must live until the timer's thread gets to its
// next event.
class CKoAsyncTimer final : public IKoTimerHandler, public std::enable_shared_from_this<CKoAsyncTimer> {
public:
    ~CKoAsyncTimer() override;

    // On the thread itself. `check_thread`: it may end before the timer is cancelled.
    KivResult Schedule(AKoThread* thread, CKoAsyncTimerSink* sink, const CKoTimeValue& interval,
                       bool check_thread);
    KivResult Cancel();  // from any thread

private:
    void OnTimeOut() override;

    std::mutex m_lock;  // guards all below
    CKoAsyncTimerSink* m_sink = nullptr;
    AKoThread* m_thread = nullptr;
    uint32_t m_thread_id = 0;
    bool m_check_thread = false;
};
