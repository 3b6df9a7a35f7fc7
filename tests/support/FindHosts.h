#pragma once

#include <sys/types.h>

#include <charconv>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

namespace kivtest {

// The models' processes that this engine process launched and that still run.
inline std::vector<pid_t> FindHosts(uint32_t engine_process) {
    std::vector<pid_t> hosts;
    const std::string argument = "PID=" + std::to_string(engine_process);
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator("/proc", error)) {
        const std::string name = entry.path().filename();
        pid_t process = 0;
        if (std::from_chars(name.data(), name.data() + name.size(), process).ec != std::errc()) continue;
        std::ifstream file(entry.path() / "cmdline");
        std::string line;
        std::getline(file, line);  // throws nothing if the process ends just now
        if (line.find(argument + '\0') != std::string::npos) hosts.push_back(process);
    }
    return hosts;
}

}  // namespace kivtest
