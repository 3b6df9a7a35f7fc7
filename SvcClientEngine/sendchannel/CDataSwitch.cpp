#include "CDataSwitch.h"

#include "KivLog.h"

namespace torva {

KivResult CDataSwitch::Create(const char* name) {
    m_thread = std::make_unique<KIVUTIL::ComTaskThread>();
    const KivResult result = m_thread->Create(name, 1, 1);
    if (result != ZEL_S_OK) m_thread.reset();
    return result;
}

void CDataSwitch::Stop() {
    if (m_thread) {
        m_thread->Stop();
        m_thread->Join();
        m_thread.reset();
    }
    Flush();
}

KivResult CDataSwitch::Deliver(IKivVideoSample* sample) {
    std::array<KivPtr<IKivVideoSample>, kMaxPictures> dropped;
    uint32_t count = 0;
    {
        const std::lock_guard lock(m_mutex);
        while (m_count >= m_limit) dropped[count++] = Take();
        m_ring[(m_first + m_count++) % kMaxPictures] = KivPtr(sample);
    }
    for (; count > 0; --count) {
        const uint32_t total = ++m_dropped;
        if (total == 1 || total % 10 == 0)
            KivLogThis(1, "CKivVideoSourceChannel::DeliverImage, m_dropCnt=", total);
    }
    return Post();
}

void CDataSwitch::Flush() {
    std::array<KivPtr<IKivVideoSample>, kMaxPictures> flushed;
    const std::lock_guard lock(m_mutex);
    m_ring.swap(flushed);
    m_count = 0;
}

void CDataSwitch::Retry() {
    if (!m_held) {
        m_ticks_held = 0;
    } else if (++m_ticks_held % 17 == 0) {
        KivLogThis(3, "CKivVideoSourceChannel::OnTimer: RePost data Event");
        Post();
    }
}

uint32_t CDataSwitch::GetWaiting() {
    const std::lock_guard lock(m_mutex);
    return m_count;
}

KivResult CDataSwitch::Post() {
    if (m_posted.exchange(true)) return ZEL_S_OK;
    return m_thread->GetEventQueue()->PostEvent(&m_event);
}

KivPtr<IKivVideoSample> CDataSwitch::Take() {
    if (m_count == 0) return nullptr;
    --m_count;
    const uint32_t first = m_first;
    m_first = (m_first + 1) % kMaxPictures;
    return std::move(m_ring[first]);
}

void CDataSwitch::DataSwitch_Thread_Func() {
    const CKivCallGate::Call call(m_gate);  // until the sample is given back, too: it may be the host's own
    m_held = !call || m_sink.HoldsPictures();
    if (m_held) return;
    KivPtr<IKivVideoSample> sample;
    {
        const std::lock_guard lock(m_mutex);
        sample = Take();
    }
    if (sample) m_sink.OnPicture(sample.Get());
}

KivResult CDataSwitch::DataSwitch_ThreadEvent::OnEventFire() {
    m_fired = true;
    m_owner.DataSwitch_Thread_Func();
    return ZEL_S_OK;
}

void CDataSwitch::DataSwitch_ThreadEvent::OnDestorySelf() {
    const bool fired = std::exchange(m_fired, false);  // else the worker is ending
    {
        const std::lock_guard lock(m_owner.m_mutex);
        if (!fired || m_owner.m_count == 0 || m_owner.m_held) {
            m_owner.m_posted = false;
            return;
        }
    }
    m_owner.m_thread->GetEventQueue()->PostEvent(this);
}

}  // namespace torva
