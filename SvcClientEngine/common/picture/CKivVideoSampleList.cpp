#include "CKivVideoSampleList.h"

#include <utility>

#include "CKivVideoSample.h"
#include "KivLog.h"

namespace torva {

CKivVideoSampleList::~CKivVideoSampleList() {
    while (m_head) delete Unlink(&m_head);
}

bool CKivVideoSampleList::Add(CKivVideoSample* sample, uint32_t now) {
    if (sample->m_free) {
        KivLog(1, "CKivVideoSampleAllocator::CKivVideoSampleList::Add Sample is added repeatedly, pSample = ",
               static_cast<void*>(sample), ", listHead = ", static_cast<void*>(m_head));
        return false;
    }
    sample->m_free = true;
    sample->m_lastUse = now;
    sample->m_next = m_head;
    m_head = sample;
    return true;
}

CKivVideoSample* CKivVideoSampleList::TakeBestFit(const Measure& measure, bool they_grow) {
    CKivVideoSample** best = nullptr;
    CKivVideoSample** smallest = nullptr;
    int64_t best_spare = 0, smallest_spare = 0;
    for (CKivVideoSample** link = &m_head; *link; link = &(*link)->m_next) {
        const int64_t spare = measure(**link);
        if (spare == 0) return Unlink(link);
        if (spare > 0 && (!best || spare < best_spare)) {
            best = link;
            best_spare = spare;
        }
        if (!smallest || spare < smallest_spare) {
            smallest = link;
            smallest_spare = spare;
        }
    }
    if (!best && they_grow) best = smallest;
    return best ? Unlink(best) : nullptr;
}

void CKivVideoSampleList::MoveIdle(uint32_t now, uint32_t max_idle, CKivVideoSampleList& idle) {
    CKivVideoSample** link = &m_head;
    while (CKivVideoSample* sample = *link) {
        if (sample->IsAbandoned() || now - sample->m_lastUse > max_idle) {
            idle.Add(Unlink(link), now);
        } else {
            link = &sample->m_next;
        }
    }
}

void CKivVideoSampleList::MoveAll(CKivVideoSampleList& others) {
    std::swap(m_head, others.m_head);
}

CKivVideoSample* CKivVideoSampleList::Unlink(CKivVideoSample** link) {
    CKivVideoSample* sample = *link;
    *link = sample->m_next;
    sample->m_free = false;
    return sample;
}

}  // namespace torva
