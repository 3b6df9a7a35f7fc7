/*
 * Reads from its arguments the two numbers that name a link to the engine, opens that link and
 * runs the host on it.
 */
#include <cstdio>
#include <cstdlib>
#include <string_view>

#include "CModelHost.h"
#include "HostCrash.h"

// zmlhost.exe PID=<engine's process> MID=<number of this launch> [DEV=CPU]

int main(int count, char** arguments) {
    uint32_t engine = 0, launch = 0;
    for (int i = 1; i < count; ++i) {
        const std::string_view argument = arguments[i];
        const auto read = [&](std::string_view name, uint32_t& number) {
            if (argument.starts_with(name))
                number = static_cast<uint32_t>(std::strtoul(arguments[i] + name.size(), nullptr, 10));
        };
        read("PID=", engine);
        read("MID=", launch);
    }
    // Before the host is made, so that a crash while it is made or opened also leaves a report.
    ReportCrashes(engine, launch);
    CModelHost host(ipc::GetLinkName(engine, launch));
    if (host.Open()) host.Run();
    std::fprintf(stderr, "zmlhost: no engine %u waits for launch %u\n", engine, launch);
    return 1;
}
