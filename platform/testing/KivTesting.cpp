#include "KivTesting.h"

#include <mutex>
#include <utility>

#include "KivCameras.h"
#include "KivFaults.h"
#include "KivHardware.h"
#include "KivScreen.h"
#include "KoClockwork.h"
#include "SystemControl.h"
#include "TraceControl.h"
#include "ostra.h"

namespace KivTesting {

namespace {

std::mutex g_log_lock;
std::string g_log;  // guarded by g_log_lock

}  // namespace

void SetTime(uint64_t microseconds) {
    set_mock_time(microseconds);
}
void AdvanceTime(uint64_t microseconds) {
    KoClockwork::Get().Advance(microseconds);
}

void FailNext(const char* call, uint32_t code, uint32_t count) {
    KivOrderFault(call, code, count);
}

void PumpMessages() {
    MSG message;
    while (PeekMessageW(&message, nullptr, 0, 0, PM_REMOVE)) DispatchMessageW(&message);
}

void KeepLog(int32_t mask) {
    TakeLog();
    KoSetTraceMask(mask);
    KoSetTraceWriter([](int32_t level, const char* tag, std::string_view text) {
        std::lock_guard lock(g_log_lock);
        g_log.append(std::to_string(level)).append(" ").append(tag).append(" ").append(text).append("\n");
    });
}

std::string TakeLog() {
    std::lock_guard lock(g_log_lock);
    return std::exchange(g_log, {});
}

void SetSystemValue(const char* name, const char* value) {
    KoSetSystemValue(name, value);
}

void SetSigned(const char* path, bool is_signed) {
    KoSetSigned(path, is_signed);
}

std::string TakeCrashReports() {
    std::string reports;
    for (const KoCrashReport& one : KoTakeCrashReports()) {
        reports.append(one.tag).append(" ").append(one.dump_path).append(" ").append(one.text).append("\n");
    }
    return reports;
}

void Reset() {
    KoSetTraceWriter({});
    KoSetTraceMask(kKoDefaultTraceMask);
    TakeLog();
    TakeCrashReports();
    KivClearFaults();
    SetCameras({Camera{}});
    SetMonitors({Monitor{}}, {"Graphics adapter"});
    SwitchDrawing(true);
    KoClearSystemValues();
    RemoveRuntimes();
    ResetStores();
    set_mock_time(UINT64_MAX);
}

}  // namespace KivTesting
