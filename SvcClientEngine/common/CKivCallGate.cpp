#include "CKivCallGate.h"

#include "KivCatchNoMemory.h"
#include "KoTimedWait.h"

namespace torva {

namespace {

thread_local CKivCallGate::Call* t_innermost = nullptr;

}  // namespace

CKivCallGate::Call::Call(CKivCallGate& gate) : m_gate(gate), m_entered(gate.Enter()), m_outer(t_innermost) {
    if (m_entered) t_innermost = this;
}

CKivCallGate::Call::~Call() {
    if (!m_entered) return;
    t_innermost = m_outer;
    m_gate.Leave();
}

CKivCallGate::End CKivCallGate::Close(uint32_t limit_ms) {
    uint32_t own = 0;
    for (const Call* call = t_innermost; call; call = call->m_outer) own += &call->m_gate == this;

    std::unique_lock lock(m_mutex);
    const bool again = (m_calls.fetch_or(kClosed) & kClosed) != 0;
    if (again && own != 0) return End::kInOwnCall;  // the first to close may be waiting for this very call
    // The clock may need memory for one more who waits. Ends go on without.
    const bool ended = KivCatchNoMemory(false, [&] {
        return KoTimedWait(m_ended, lock, uint64_t{limit_ms} * 1000,
                           [&] { return m_calls.load() == (kClosed | own); });
    });
    if (!ended) return End::kTimedOut;
    return own == 0 ? End::kIdle : End::kInOwnCall;
}

bool CKivCallGate::Enter() {
    uint32_t calls = m_calls.load(std::memory_order_relaxed);
    while ((calls & kClosed) == 0) {
        if (m_calls.compare_exchange_weak(calls, calls + 1, std::memory_order_acquire)) return true;
    }
    return false;
}

void CKivCallGate::Leave() {
    uint32_t calls = m_calls.load(std::memory_order_relaxed);
    while ((calls & kClosed) == 0) {
        if (m_calls.compare_exchange_weak(calls, calls - 1, std::memory_order_release)) return;
    }
    // Whoever closed the gate may destroy it as soon as it sees the last call gone, so not before this is done.
    std::lock_guard lock(m_mutex);
    m_calls.fetch_sub(1);
    m_ended.notify_all();
}

}  // namespace torva
