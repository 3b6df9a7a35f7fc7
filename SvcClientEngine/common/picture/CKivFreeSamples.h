#pragma once

#include <functional>
#include <mutex>

#include "CKivVideoSampleList.h"

namespace torva {

// The free samples of one kind in a pool, each with one reference. Those that nobody wanted for long go when
// another comes back. Any thread may use it.
class CKivFreeSamples {
public:
    CKivFreeSamples(uint32_t reduce_interval, uint32_t max_idle);  // ms; 0 for either: they stay

    // The best one, as CKivVideoSampleList says; null: there is none.
    CKivVideoSample* Take(const CKivVideoSampleList::Measure& measure, bool they_grow);
    // False: it is there already. A sample whose memory is lost isn't kept.
    bool Add(CKivVideoSample* sample);
    void Clear();

private:
    const uint32_t m_reduceInterval;
    const uint32_t m_maxIdle;

    std::mutex m_mutex;  // guards all below
    CKivVideoSampleList m_samples;
    uint32_t m_lastReduce;
};

}  // namespace torva
