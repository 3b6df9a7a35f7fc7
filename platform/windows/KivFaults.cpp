#include "KivFaults.h"

#include <atomic>
#include <map>
#include <mutex>
#include <string>

#include "KivLasting.h"

namespace {

struct Fault {
    uint32_t code;
    uint32_t count;
};

std::atomic<bool> g_ordered{false};
std::mutex g_lock;
std::map<std::string, Fault, std::less<>> g_faults;  // guarded by g_lock

}  // namespace

uint32_t KivTakeFault(const char* call) {
    if (!g_ordered.load(std::memory_order_relaxed)) return 0;
    std::lock_guard lock(g_lock);
    const auto fault = g_faults.find(call);
    if (fault == g_faults.end()) return 0;
    const uint32_t code = fault->second.code;
    if (--fault->second.count == 0) g_faults.erase(fault);
    return code;
}

void KivOrderFault(const char* call, uint32_t code, uint32_t count) {
    std::lock_guard lock(g_lock);
    if (count == 0) {
        g_faults.erase(call);
        return;
    }
    g_faults[call] = {code, count};
    g_ordered.store(true, std::memory_order_relaxed);
}

void KivClearFaults() {
    {
        std::lock_guard lock(g_lock);
        g_faults.clear();
        g_ordered.store(false, std::memory_order_relaxed);
    }
    KivEndHangs();
}

std::atomic<KivRuntimeWatch>& KivGetRuntimeWatch() {
    static std::atomic<KivRuntimeWatch> watch{nullptr};
    return watch;
}

KivHangs& KivGetHangs() {
    static KivLasting<KivHangs> hangs;
    return *hangs;
}

void KivEndHangs() {
    KivHangs& hangs = KivGetHangs();
    std::unique_lock lock(hangs.lock);
    ++hangs.ended;
    hangs.changed.notify_all();
    hangs.changed.wait(lock, [&] { return hangs.waiting == 0; });
}
