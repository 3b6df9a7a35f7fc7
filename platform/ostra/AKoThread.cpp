#include "KoThread.h"

#include <pthread.h>

#include <system_error>

#include "KivFaults.h"
#include "KoThreadManager.h"
#include "KoTrace.h"

KivResult AKoThread::Create(const char* name, int32_t priority, int32_t, bool detached) {
    if (detached) return ZEL_E_NOTIMPL;
    if (m_thread.joinable()) return ZEL_E_FAIL;
    if (const KivResult fault = KivTakeFault("AKoThread::Create")) return fault;
    m_name = name ? name : "";
    SetPriority(priority);
    std::promise<KivResult> ready;
    std::future<KivResult> result = ready.get_future();
    try {
        std::lock_guard lock(m_thread_lock);
        m_thread = std::thread(&AKoThread::Run, this, std::move(ready));
    } catch (const std::system_error&) {
        return ZEL_E_OUTOFMEMORY;
    }
    const KivResult answer = result.get();
    if (answer != ZEL_S_OK) m_thread.join();
    return answer;
}

void AKoThread::Run(std::promise<KivResult> ready) {
    const uint32_t id = CKoThreadManager::GetThreadSelfId();
    m_id.store(id, std::memory_order_relaxed);
    zel_set_thread_name(m_name.c_str());
    CKoThreadManager::Instance().AddThread(id, this);

    const KivResult answer = OnThreadInit();
    ready.set_value(answer);
    if (answer == ZEL_S_OK) OnThreadRun();

    CKoThreadManager::Instance().RemoveThread(id);
    m_id.store(0, std::memory_order_relaxed);  // the system may give the id to another thread
    if (CKoTimerQueueBase* timers = GetTimerQueue()) timers->Stop();
    if (!IsDetached()) return;
    {
        std::lock_guard lock(m_thread_lock);
        m_thread.detach();
    }
    delete this;
}

KivResult AKoThread::Stop() {
    SetStop(true);
    return ZEL_S_OK;
}

KivResult AKoThread::Join() {
    if (IsEqualCurrentThread()) return ZEL_E_FAIL;
    if (m_thread.joinable()) m_thread.join();
    return ZEL_S_OK;
}

void AKoThread::Destory() {
    if (Join() == ZEL_S_OK) {
        delete this;
    } else {
        m_detached.store(true, std::memory_order_relaxed);
    }
}

bool AKoThread::IsEqualCurrentThread() const {
    return CKoThreadManager::IsEqualCurrentThread(GetThreadId());
}

void zel_set_thread_name(const char* name) {
    constexpr size_t kMost = 15;
    pthread_setname_np(pthread_self(), std::string(name).substr(0, kMost).c_str());
}

CKoThreadManager& CKoThreadManager::Instance() {
    static KivLasting<CKoThreadManager> manager;
    return *manager;
}

void CKoThreadManager::AddThread(uint32_t id, AKoThread* thread) {
    CKoMutexGuardT guard(m_reference_lock);
    m_threads[id] = thread;
}

void CKoThreadManager::RemoveThread(uint32_t id) {
    CKoMutexGuardT guard(m_reference_lock);
    m_threads.erase(id);
}

AKoThread* CKoThreadManager::FindThread(uint32_t id) {
    CKoMutexGuardT guard(m_reference_lock);
    const auto thread = m_threads.find(id);
    return thread != m_threads.end() ? thread->second : nullptr;
}

AKoThread* GetThreadById(uint32_t id) {
    return CKoThreadManager::Instance().FindThread(id);
}

void CKoEnsureSingleThread::EnsureSingleThread() const {
    if (m_owner != std::this_thread::get_id())
        KoReportAssertion("AKoThread", __LINE__, "m_owner == current thread");
}
