#include "HostCrash.h"

#include <execinfo.h>
#include <fcntl.h>
#include <unistd.h>

#include <csignal>
#include <string>

#include "LocalFiles.h"
#include "windows.h"

namespace {

std::string& g_path = *new std::string;

void WriteStack(int signal) {
    const int file = open(g_path.c_str(), O_WRONLY | O_CREAT | O_TRUNC, S_IRUSR | S_IWUSR);
    void* stack[64];
    backtrace_symbols_fd(stack, backtrace(stack, 64), file);
    close(file);
    std::signal(signal, SIG_DFL);
    raise(signal);
}

}  // namespace

void ReportCrashes(uint32_t engine_process, uint32_t launch) {
    char folder[2048];
    if (GetTempPathA(sizeof(folder), folder) >= sizeof(folder)) return;
    g_path = KivLocalPath(folder) + "zmlhost_crash_" + std::to_string(engine_process) + "_" +
             std::to_string(launch) + "_" + std::to_string(GetCurrentProcessId()) + ".txt";
    void* stack[1];
    backtrace(stack, 1);  // loads what it needs, which a crashed process couldn't
    for (const int signal : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT}) std::signal(signal, WriteStack);
}
