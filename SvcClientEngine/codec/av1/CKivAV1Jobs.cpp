#include "CKivAV1Jobs.h"

#include <utility>

namespace torva {

KivResult CKivAV1Jobs::Start() {
    m_stop = false;
    for (AKoThread*& worker : m_workers) {
        worker = new Worker(*this);
        if (worker->Create("qorenc", 0, 0, false) == ZEL_S_OK) continue;
        delete std::exchange(worker, nullptr);
        Stop();
        return ZEL_E_OUTOFMEMORY;
    }
    return ZEL_S_OK;
}

void CKivAV1Jobs::Stop() {
    {
        const std::lock_guard guard(m_lock);
        m_stop = true;
        m_changed.notify_all();
    }
    for (AKoThread*& worker : m_workers) {
        if (worker) std::exchange(worker, nullptr)->Destory();
    }
}

void CKivAV1Jobs::Prepare() {
    const std::lock_guard guard(m_lock);
    m_waiting = 0;
    m_failure = 0;
}

void CKivAV1Jobs::Announce(uint32_t count) {
    const std::lock_guard guard(m_lock);
    m_waiting = count;
    m_changed.notify_all();
}

int32_t CKivAV1Jobs::Run() {
    std::unique_lock guard(m_lock);
    m_open = true;
    m_changed.notify_all();
    m_changed.wait(guard, [&] { return m_running == 0 && (m_waiting == 0 || m_failure != 0); });
    m_open = false;
    return m_failure;
}

void CKivAV1Jobs::Work() {
    std::unique_lock guard(m_lock);
    while (true) {
        m_changed.wait(guard, [&] { return m_stop || (m_open && m_waiting > 0 && m_failure == 0); });
        if (m_stop) return;
        --m_waiting;
        ++m_running;
        guard.unlock();
        const int32_t result = m_job();
        guard.lock();
        --m_running;
        if (m_failure == 0) m_failure = result;
        m_changed.notify_all();
    }
}

}  // namespace torva
