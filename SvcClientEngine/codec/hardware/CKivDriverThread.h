#pragma once

#include <memory>

#include "KivHardwareWait.h"
#include "windows.h"

namespace torva {

// What one codec has of its driver, and whatever the driver's calls read and write.
class KivDriverWork {
public:
    KivDriverWork() = default;
    KivDriverWork(const KivDriverWork&) = delete;
    KivDriverWork& operator=(const KivDriverWork&) = delete;
    virtual ~KivDriverWork() = default;
};

// Runs a codec's calls to its driver, some of which never return. The work has a thread of its own, which takes
// one step at a time and ends the work, too. Who has waited for it in vain goes on without it: both stay
// behind, and go when the call returns after all.
class CKivDriverThread {
public:
    explicit CKivDriverThread(std::unique_ptr<KivDriverWork> work);
    CKivDriverThread(const CKivDriverThread&) = delete;
    CKivDriverThread& operator=(const CKivDriverThread&) = delete;
    ~CKivDriverThread();

    // False: it couldn't begin, or is left behind.
    explicit operator bool() const { return m_thread != nullptr; }
    // Calls that method of the work, and waits. What it throws comes out here. False: it didn't return in time,
    // now or before, or there is no thread: nobody else may touch the work any more.
    template <class Work>
    bool Run(void (Work::*step)(), uint32_t limit_ms = kKivHardwareWaitMs) {
        return RunStep(static_cast<Step>(step), limit_ms);
    }

private:
    using Step = void (KivDriverWork::*)();
    struct Shared;

    static void RunSteps(Shared& shared);
    bool RunStep(Step step, uint32_t limit_ms);
    bool Await(HANDLE event, uint32_t limit_ms);

    const std::shared_ptr<Shared> m_shared;  // with the thread
    HANDLE m_thread = nullptr;               // null: there is none, or it is left behind
};

}  // namespace torva
