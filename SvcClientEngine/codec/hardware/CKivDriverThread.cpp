#include "CKivDriverThread.h"

#include <atomic>
#include <exception>
#include <utility>

#include "KivDriverCall.h"

namespace torva {

struct CKivDriverThread::Shared {
    explicit Shared(std::unique_ptr<KivDriverWork> driver_work) : work(std::move(driver_work)) {}
    Shared(const Shared&) = delete;
    Shared& operator=(const Shared&) = delete;
    ~Shared() {
        if (called) CloseHandle(called);
        if (returned) CloseHandle(returned);
    }

    std::unique_ptr<KivDriverWork> work;
    const HANDLE called = CreateEventW(nullptr, FALSE, FALSE, nullptr);
    const HANDLE returned = CreateEventW(nullptr, FALSE, FALSE, nullptr);
    Step step = nullptr;
    std::exception_ptr failure;  // of the step
    std::atomic<bool> ends{false};
};

CKivDriverThread::CKivDriverThread(std::unique_ptr<KivDriverWork> work)
    : m_shared(std::make_shared<Shared>(std::move(work))) {
    if (m_shared->called && m_shared->returned)
        m_thread = KivBeginDriverThread([shared = m_shared] { RunSteps(*shared); });
}

CKivDriverThread::~CKivDriverThread() {
    if (!m_thread) return;
    m_shared->ends = true;
    SetEvent(m_shared->called);
    if (Await(m_thread, kKivHardwareWaitMs)) CloseHandle(m_thread);
}

void CKivDriverThread::RunSteps(Shared& shared) {
    while (WaitForSingleObject(shared.called, INFINITE) == WAIT_OBJECT_0 && !shared.ends) {
        try {
            ((*shared.work).*shared.step)();
        } catch (...) {
            shared.failure = std::current_exception();
        }
        SetEvent(shared.returned);
    }
    shared.work.reset();
}

bool CKivDriverThread::RunStep(Step step, uint32_t limit_ms) {
    if (!m_thread) return false;
    m_shared->step = step;
    SetEvent(m_shared->called);
    if (!Await(m_shared->returned, limit_ms)) return false;
    if (const std::exception_ptr failure = std::exchange(m_shared->failure, nullptr))
        std::rethrow_exception(failure);
    return true;
}

// False: the thread is left behind.
bool CKivDriverThread::Await(HANDLE event, uint32_t limit_ms) {
    if (KivAwaitDriver(event, limit_ms)) return true;
    m_shared->ends = true;
    SetEvent(m_shared->called);
    CloseHandle(std::exchange(m_thread, nullptr));
    return false;
}

}  // namespace torva
