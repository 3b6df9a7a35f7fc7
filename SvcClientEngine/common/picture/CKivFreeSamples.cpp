#include "CKivFreeSamples.h"

#include <utility>

#include "CKivVideoSample.h"
#include "KoTime.h"

namespace torva {

namespace {

uint32_t Now() {
    return static_cast<uint32_t>(KivNowMs());
}

}  // namespace

CKivFreeSamples::CKivFreeSamples(uint32_t reduce_interval, uint32_t max_idle)
    : m_reduceInterval(reduce_interval), m_maxIdle(max_idle), m_lastReduce(Now()) {}

CKivVideoSample* CKivFreeSamples::Take(const CKivVideoSampleList::Measure& measure, bool they_grow) {
    std::lock_guard lock(m_mutex);
    return m_samples.TakeBestFit(measure, they_grow);
}

bool CKivFreeSamples::Add(CKivVideoSample* sample) {
    CKivVideoSampleList unwanted;  // goes when the lock is free again
    std::lock_guard lock(m_mutex);
    uint32_t now = 0;
    if (m_reduceInterval != 0 && m_maxIdle != 0) {
        now = Now();
        if (now - m_lastReduce >= m_reduceInterval) {
            m_lastReduce = now;
            m_samples.MoveIdle(now, m_maxIdle, unwanted);
        }
    }
    return (sample->IsAbandoned() ? unwanted : m_samples).Add(sample, now);
}

void CKivFreeSamples::Clear() {
    CKivVideoSampleList unwanted;
    std::lock_guard lock(m_mutex);
    m_samples.MoveAll(unwanted);
}

}  // namespace torva
