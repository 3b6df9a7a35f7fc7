#pragma once

#include <gtest/gtest.h>

#include <string>

#include "KivString.h"
#include "ostra.h"

namespace kivtest {

// A program that lies beside the test's own. It ends with this object at the latest, and with the test's
// process however that ends.
class ChildProgram {
public:
    ChildProgram(const std::string& name, const std::string& arguments) {
        static const char here = 0;
        char folder[MAX_PATH];
        zel_get_module_path(&here, folder, sizeof(folder));
        KivWString line = KivStringToWString("\"" + std::string(folder) + "\\" + name + "\" " + arguments);
        STARTUPINFOW startup{};
        startup.cb = sizeof(startup);
        EXPECT_TRUE(CreateProcessW(nullptr, line.data(), nullptr, nullptr, FALSE, 0, nullptr, nullptr, &startup,
                                   &m_process))
            << name;
    }
    ChildProgram(const ChildProgram&) = delete;
    ChildProgram& operator=(const ChildProgram&) = delete;
    ~ChildProgram() {
        Kill();
        CloseHandle(m_process.hThread);
        CloseHandle(m_process.hProcess);
    }

    uint32_t GetId() const { return m_process.dwProcessId; }
    bool EndsWithin(uint32_t milliseconds) const {
        return WaitForSingleObject(m_process.hProcess, milliseconds) == WAIT_OBJECT_0;
    }
    void Kill() {
        TerminateProcess(m_process.hProcess, 0);
        WaitForSingleObject(m_process.hProcess, INFINITE);
    }

private:
    PROCESS_INFORMATION m_process{};
};

}  // namespace kivtest
