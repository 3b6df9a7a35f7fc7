#pragma once

#include <functional>
#include <memory>
#include <string>

#include "ProcessHandleMonitor.h"

namespace torva {

// A host process that was launched, and ends with this object.
class CHostProcess {
public:
    // Null: GetLastError says why. Its exit may be told before this returns.
    static std::unique_ptr<CHostProcess> launch(const std::string& command_line, std::function<void()> on_exit);
    ~CHostProcess();

    uint32_t id() const { return m_id; }
    void end();  // gives it a second to end by itself

private:
    CHostProcess(const PROCESS_INFORMATION& launched, std::function<void()> on_exit);

    const HANDLE m_process;
    const uint32_t m_id;
    ProcessHandleMonitor m_monitor;
};

}  // namespace torva
