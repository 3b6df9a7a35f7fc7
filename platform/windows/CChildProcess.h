#pragma once

#include <sys/types.h>

#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "SharedSignal.h"
#include "SystemObject.h"

// A process that this one has started, and that never outlives it.
class CChildProcess final : public SystemObject {
public:
    using Texts = std::vector<std::string>;

    // Null and a last error: the program, which is the first argument, can't be run.
    static std::shared_ptr<CChildProcess> Start(const Texts& arguments, const Texts& environment);

    DWORD Wait(DWORD milliseconds) override { return m_ended.Wait(milliseconds, false); }
    pid_t GetId() const { return m_id; }
    void Kill();
    // Calls it on another thread when the process has ended. False: there is none.
    bool CallAtEnd(std::function<void()> call);

private:
    int Run(const Texts& arguments, const Texts& environment);
    void WaitForEnd();

    pid_t m_id = 0;
    SharedSignal m_ended;
    std::mutex m_lock;  // guards all below
    bool m_runs = false;
    std::vector<std::function<void()>> m_calls;
};
