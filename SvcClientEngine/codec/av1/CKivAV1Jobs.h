#pragma once

#include <array>
#include <condition_variable>
#include <functional>
#include <mutex>

#include "KivResult.h"
#include "KoThread.h"

namespace torva {

// Shares the jobs of one picture among two threads. The lock is never held while a job runs.
class CKivAV1Jobs {
public:
    // Does one job: 0, or why it failed.
    explicit CKivAV1Jobs(std::function<int32_t()> job) : m_job(std::move(job)) {}
    ~CKivAV1Jobs() { Stop(); }

    KivResult Start();
    void Stop();  // with no job running

    void Prepare();                 // for a new picture. Its jobs wait for Run
    void Announce(uint32_t count);  // so many wait now. From any thread, also from inside a job
    // Returns when no job runs any more: 0, or what the first one that failed gave. Nobody begins one after
    // that.
    int32_t Run();

    static constexpr uint32_t kThreads = 2;

private:
    class Worker final : public AKoThread {
    public:
        explicit Worker(CKivAV1Jobs& jobs) : m_jobs(jobs) {}
        void OnThreadRun() override { m_jobs.Work(); }

    private:
        CKivAV1Jobs& m_jobs;
    };
    void Work();

    const std::function<int32_t()> m_job;
    std::array<AKoThread*, kThreads> m_workers{};

    std::mutex m_lock;  // guards what follows
    std::condition_variable m_changed;
    uint32_t m_waiting = 0;
    uint32_t m_running = 0;
    int32_t m_failure = 0;
    bool m_open = false;
    bool m_stop = false;
};

}  // namespace torva
