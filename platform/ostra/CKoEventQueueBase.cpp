#include <memory>

#include "KoClockwork.h"
#include "KoEvent.h"
#include "KoTimedWait.h"

void CKoEventList::Push(IKoEvent* event) {
    event->m_next = nullptr;
    (m_last ? m_last->m_next : m_first) = event;
    m_last = event;
    ++m_count;
}

IKoEvent* CKoEventList::Pop() {
    IKoEvent* event = m_first;
    if (!event) return nullptr;
    m_first = event->m_next;
    if (!m_first) m_last = nullptr;
    --m_count;
    return event;
}

void CKoEventList::Swap(CKoEventList& other) {
    std::swap(m_first, other.m_first);
    std::swap(m_last, other.m_last);
    std::swap(m_count, other.m_count);
}

void CKoEventList::Clear() {
    while (IKoEvent* event = Pop()) event->OnDestorySelf();
}

KivResult CKoEventQueueBase::PostEvent(IKoEvent* event, uint32_t, uint32_t* id) {
    if (!event) return ZEL_E_INVALIDARG;
    {
        std::lock_guard lock(m_mutex);
        if (m_state != State::kStopped) {
            m_events.Push(event);
            m_idle = false;
            if (id) *id = ++m_last_id;
            // Under the lock: the event may be the one that leads to the end of this queue.
            m_posted.notify_one();
            return ZEL_S_OK;
        }
    }
    event->OnDestorySelf();
    return ZEL_E_FAIL;
}

namespace {

// What the sender and the queue's thread share of an event that somebody waits for. Whoever takes the event out
// runs or destroys it.
struct Sending {
    std::mutex lock;
    std::condition_variable changed;
    IKoEvent* event;
    KivResult answer = ZEL_E_FAIL;
    bool done = false;

    explicit Sending(IKoEvent* sent) : event(sent) {}
    IKoEvent* Take() {
        std::lock_guard guard(lock);
        return std::exchange(event, nullptr);
    }
    void Finish(KivResult result) {
        std::lock_guard guard(lock);
        answer = result;
        done = true;
        changed.notify_one();
    }
};

KivResult Run(IKoEvent* event) {
    const KivResult answer = event->OnEventFire();
    event->OnDestorySelf();
    return answer;
}

class CSentEvent : public IKoEvent {
public:
    explicit CSentEvent(std::shared_ptr<Sending> sending) : m_sending(std::move(sending)) {}
    KivResult OnEventFire() override {
        if (IKoEvent* event = m_sending->Take()) m_sending->Finish(Run(event));
        return ZEL_S_OK;
    }
    ~CSentEvent() override {
        IKoEvent* event = m_sending->Take();
        if (!event) return;
        event->OnDestorySelf();
        m_sending->Finish(ZEL_E_FAIL);
    }

private:
    const std::shared_ptr<Sending> m_sending;
};

}  // namespace

KivResult CKoEventQueueBase::SendEvent(IKoEvent* event, const CKoTimeValue* timeout) {
    if (!event) return ZEL_E_INVALIDARG;
    std::unique_lock lock(m_mutex);
    const bool here = m_consumer == std::this_thread::get_id();
    const bool running = m_state == State::kRunning;
    lock.unlock();
    if (here) return Run(event);
    if (!running) {
        event->OnDestorySelf();
        return ZEL_E_FAIL;
    }

    const auto sending = std::make_shared<Sending>(event);
    PostEvent(new CSentEvent(sending));
    const auto done = [&] { return sending->done; };
    std::unique_lock answer(sending->lock);
    if (timeout && !KoTimedWait(sending->changed, answer, timeout->GetMicroseconds(), done)) {
        if (IKoEvent* withdrawn = std::exchange(sending->event, nullptr)) {
            answer.unlock();
            withdrawn->OnDestorySelf();
            return ZEL_E_FAIL;
        }
    }
    sending->changed.wait(answer, done);
    return sending->answer;
}

uint32_t CKoEventQueueBase::GetPendingEventsCount() {
    std::lock_guard lock(m_mutex);
    return m_events.GetCount();
}

KivResult CKoEventQueueBase::Start() {
    std::lock_guard lock(m_mutex);
    m_state = State::kRunning;
    m_consumer = std::this_thread::get_id();
    KoClockwork::Get().AddQueue({this, m_consumer});
    return ZEL_S_OK;
}

void CKoEventQueueBase::Stop() {
    std::lock_guard lock(m_mutex);
    m_state = State::kStopped;
}

bool CKoEventQueueBase::IsRunning() {
    std::lock_guard lock(m_mutex);
    return m_state == State::kRunning;
}

void CKoEventQueueBase::ProcessEvents(CKoEventList& events) {
    while (IKoEvent* event = events.Pop()) {
        if (m_hook) m_hook(event);
        Run(event);
    }
}

void CKoEventQueueBase::DestoryPendingEvents() {
    CKoEventList events;
    std::lock_guard lock(m_mutex);
    m_state = State::kStopped;
    m_consumer = {};
    KoClockwork::Get().RemoveQueue(*this);
    events.Swap(m_events);
}

KivResult CKoEventQueueUsingConditionVariable::PopOrWaitPendingEvents(CKoEventList& events,
                                                                      const CKoTimeValue* timeout,
                                                                      uint32_t most) {
    std::unique_lock lock(m_mutex);
    const auto posted = [&] { return m_events.GetCount() != 0; };
    m_idle = !posted();
    if (!timeout) {
        if (!posted()) KoClockwork::Get().OnIdle();
        m_posted.wait(lock, posted);
    } else if (!posted()) {
        KoSleeper sleeper(m_posted, timeout->GetMicroseconds(), true);
        while (!posted() && sleeper.Sleep(lock)) {
        }
    }
    if (!posted()) return ZEL_E_FAIL;
    for (uint32_t i = 0; i < most && posted(); ++i) events.Push(m_events.Pop());
    return ZEL_S_OK;
}
