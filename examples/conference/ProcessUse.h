#pragma once

#include <malloc.h>
#include <unistd.h>

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <map>
#include <string>
#include <utility>

// What this process takes of the machine.
struct ProcessUse {
    double resident_mb = 0;
    double heap_mb = 0;  // that somebody holds; 0: a sanitizer has the heap
    uint32_t threads = 0;
    std::string thread_names;
    struct Times {  // seconds on a core, and those in which the thread waited for one
        double running = 0, waiting = 0;
    };
    std::map<std::string, Times> times;  // by thread

    static ProcessUse Get() {
        ProcessUse use;
        uint64_t all = 0, resident = 0;
        std::ifstream("/proc/self/statm") >> all >> resident;
        use.resident_mb = static_cast<double>(resident) * static_cast<double>(sysconf(_SC_PAGESIZE)) / 1e6;
        const struct mallinfo2 heap = mallinfo2();
        use.heap_mb = static_cast<double>(heap.uordblks + heap.hblkhd) / 1e6;
        for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
            double running = 0, waiting = 0;
            std::string name;
            std::ifstream(thread.path() / "schedstat") >> running >> waiting;
            std::getline(std::ifstream(thread.path() / "comm"), name);
            use.times[thread.path().filename()] = {running / 1e9, waiting / 1e9};
            use.thread_names += " " + name;
            ++use.threads;
        }
        return use;
    }
};

// Tells when the machine has too much to do: then pictures come late, and that is nobody's fault.
class MachineWatch {
public:
    bool IsBusy(uint64_t now) {
        if (now >= m_next_look) {
            m_next_look = now + 500;
            ProcessUse use = ProcessUse::Get();
            double running = 0, waiting = 0;
            for (const auto& [thread, times] : use.times) {
                const ProcessUse::Times& last = m_last.times[thread];
                running += times.running - last.running;
                waiting += times.waiting - last.waiting;
            }
            // This program's threads waited for a core as long as they had one.
            if (waiting > running) m_busy_until = now + 3000;
            m_last = std::move(use);
        }
        return now < m_busy_until;
    }

private:
    ProcessUse m_last;
    uint64_t m_next_look = 0;
    uint64_t m_busy_until = 0;
};
