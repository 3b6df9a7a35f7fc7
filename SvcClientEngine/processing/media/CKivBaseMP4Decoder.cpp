#include "CKivBaseMP4Decoder.h"

#include <algorithm>

#include "KivLog.h"
#include "KoTime.h"

namespace torva {

namespace {

constexpr uint64_t kLongestPause = 1000;  // ms behind, from which on it isn't worth catching up
constexpr uint64_t kSlow = 50;            // ms for a call: more isn't read then, and the log tells

}  // namespace

CKivBaseMP4Decoder::~CKivBaseMP4Decoder() {
    CKivBaseMP4Decoder::UnInit();
}

IKivVideoSample* CKivBaseMP4Decoder::GetSample(IKivVideoSampleAllocator* allocator) {
    if (!allocator || !m_running) return nullptr;
    if (!m_allocator) m_allocator = KivPtr(allocator);
    const uint64_t now = KivNowMs();
    if (m_interval != 0 && now > m_due + kLongestPause) Seek(0);

    const bool first = m_interval == 0;
    if (first) m_due = now;
    uint32_t count = 0;
    uint64_t spent = 0;
    while (m_due <= now && spent <= kSlow) {
        ReadOneSample();
        count++;
        m_due += m_interval;
        spent = KivNowMs() - now;
        if (m_interval == 0) break;  // no picture yet
    }
    if (m_pending) m_current = std::move(m_pending);

    if (spent > kSlow) {
        // A film that is slow to decode runs slower: half of the time is the caller's.
        m_due = std::max(m_due, now + 2 * spent);
        if (first) {
            KivLogThis(1, "CKivBaseMP4Decoder::GetSample, get first sample cost=", spent);
        } else {
            KivLogThis(1, "CKivBaseMP4Decoder::GetSample, get samples cost=", spent, " num of samples=", count);
        }
    }
    return KivPtr(m_current).Detach();
}

KivResult CKivBaseMP4Decoder::Seek(uint32_t) {
    Forget();
    return ZEL_S_OK;
}

void CKivBaseMP4Decoder::UnInit() {
    KivLogThis(2, "CKivBaseMP4Decoder::UnInit()");
    m_running = false;
    Forget();
    m_allocator.Reset();
}

// A duration of nothing would let the film race on within one call.
void CKivBaseMP4Decoder::SetDuration(int64_t milliseconds) {
    m_interval = static_cast<uint64_t>(std::max<int64_t>(milliseconds, 1));
}

void CKivBaseMP4Decoder::Forget() {
    m_current.Reset();
    m_pending.Reset();
    m_interval = 0;
    m_due = 0;
}

}  // namespace torva
