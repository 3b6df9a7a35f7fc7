#include "CDrawingLock.h"

namespace torva {

namespace {

thread_local CDrawingLock::Hold* t_innermost = nullptr;

}  // namespace

CDrawingLock::Hold::Hold(CDrawingLock& lock)
    : m_renderer(&lock.m_renderer), m_lock(lock), m_outer(t_innermost) {
    m_lock.Lock();
    t_innermost = this;
}

CDrawingLock::Hold::~Hold() {
    t_innermost = m_outer;
    m_lock.UnLock();
}

CDrawingLock::Pause::Pause() {
    for (Hold* hold = t_innermost; hold; hold = hold->m_outer) {
        if (hold->m_pause || !hold->m_lock.m_drawers.IsAnyBusy()) continue;
        hold->m_pause = this;
        hold->m_lock.UnLock();
    }
}

CDrawingLock::Pause::~Pause() {
    for (Hold* hold = t_innermost; hold; hold = hold->m_outer) {
        if (hold->m_pause != this) continue;
        hold->m_lock.Lock();
        hold->m_pause = nullptr;
    }
}

}  // namespace torva
