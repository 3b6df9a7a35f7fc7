#include "CKoUserTaskThread.h"

#include <map>
#include <mutex>

KivResult CKoUserTaskThread::OnThreadInit() {
    m_timers.reset(CKoTimerQueueBase::CreateTimerQueue(nullptr, 0));
    SetStop(false);
    return m_events.Start();
}

KivResult CKoUserTaskThread::Stop() {
    if (IKoEvent* const stop = m_stop.release()) m_events.PostEvent(stop);
    m_events.Stop();
    return ZEL_S_OK;
}

void CKoUserTaskThread::OnThreadRun() {
    KoRunEventsAndTimers(*this, m_events, *m_timers);
}

KivResult CreateUserTaskThread(const char* name, AKoThread** out, int32_t priority, int32_t flag, uint32_t) {
    if (!out) return ZEL_E_INVALIDARG;
    auto thread = std::make_unique<CKoUserTaskThread>();
    const KivResult result = thread->Create(name, priority, flag, false);
    *out = result == ZEL_S_OK ? thread.release() : nullptr;
    return result;
}

namespace {

void End(AKoThread* thread) {
    thread->Stop();
    thread->Join();
    thread->Destory();
}

// Ends with the process. The object stays, as others may be about to post to it.
struct MainThread {
    AKoThread* thread = nullptr;
    std::atomic<bool> ended{false};

    MainThread() { CreateUserTaskThread("ostra", &thread); }
    ~MainThread() {
        ended = true;
        if (!thread) return;
        thread->Stop();
        thread->Join();
    }
};

struct Shared {
    AKoThread* thread;
    uint32_t holders;
};
std::mutex g_shared_lock;
// Guarded by g_shared_lock. Never destroyed: threads may still be released while the process ends.
std::map<std::string, Shared, std::less<>>& g_shared = *new std::map<std::string, Shared, std::less<>>;

}  // namespace

AKoThread* GetThread(int32_t kind) {
    static MainThread main;
    return kind == 0 && !main.ended ? main.thread : nullptr;
}

AKoThread* AKoThreadSingletonFactory::GetSingletonThread(const char* name) {
    if (!name) return nullptr;
    std::lock_guard lock(g_shared_lock);
    Shared& shared = g_shared[name];
    if (!shared.thread && CreateUserTaskThread(name, &shared.thread) != ZEL_S_OK) {
        g_shared.erase(name);
        return nullptr;
    }
    ++shared.holders;
    return shared.thread;
}

KivResult AKoThreadSingletonFactory::ResleseSingletonThread(const char* name) {
    if (!name) return ZEL_E_INVALIDARG;
    AKoThread* ending;
    {
        std::lock_guard lock(g_shared_lock);
        const auto shared = g_shared.find(name);
        if (shared == g_shared.end()) return ZEL_E_FAIL;
        if (--shared->second.holders != 0) return ZEL_S_OK;
        ending = shared->second.thread;
        g_shared.erase(shared);
    }
    End(ending);
    return ZEL_S_OK;
}
