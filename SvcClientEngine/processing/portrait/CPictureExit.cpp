#include "CPictureExit.h"

#include <utility>

#include "IKivVideoProcessing.h"
#include "KivCatchNoMemory.h"

namespace torva {

void CPictureExit::SetSink(IKivBgSubSink* sink) {
    Waiting dropped;
    const std::lock_guard lock(m_mutex);
    if (std::exchange(m_sink, sink) != sink) Drop(dropped);
}

void CPictureExit::DropAll() {
    Waiting dropped;
    const std::lock_guard lock(m_mutex);
    Drop(dropped);
}

void CPictureExit::Drop(Waiting& dropped) {
    m_last = m_newest;
    m_waiting.swap(dropped);
    m_count = 0;
}

uint32_t CPictureExit::TakeNumber() {
    const std::lock_guard lock(m_mutex);
    return ++m_newest;
}

void CPictureExit::Deliver(uint32_t number, KivPtr<IKivVideoSample> picture) {
    // Whatever holds a sample may be the host's: it goes without the lock.
    std::unique_lock lock(m_mutex);
    if (static_cast<int32_t>(number - m_last) <= 0) {
        lock.unlock();
        return;
    }
    m_last = number;
    if (m_count == m_waiting.size()) {
        m_first = (m_first + 1) % m_waiting.size();
        --m_count;
    }
    std::swap(m_waiting[(m_first + m_count++) % m_waiting.size()], picture);
    if (m_busy) {
        lock.unlock();
        return;
    }
    m_busy = true;
    while (m_count > 0) {
        KivPtr<IKivVideoSample> next = std::move(m_waiting[m_first]);
        m_first = (m_first + 1) % m_waiting.size();
        --m_count;
        IKivBgSubSink* const sink = m_sink;
        lock.unlock();
        if (sink) KivCatchNoMemory([&] { sink->Process(next.Get()); });
        next.Reset();
        lock.lock();
    }
    m_busy = false;
}

}  // namespace torva
