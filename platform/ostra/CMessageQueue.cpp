#include "CMessageQueue.h"

#include <algorithm>
#include <mutex>

#include "KoThread.h"
#include "KoThreadManager.h"

namespace {

constexpr size_t kMostMessages = 10'000;

// One for all queues: who sends and who answers look at the same message.
std::mutex g_lock;

}  // namespace

struct CMessageQueue::Sent {
    const MSG& message;
    const HANDLE sender_wake;
    LRESULT answer = 0;
    bool answered = false;

    // Under the lock: the sender may go as soon as it sees the answer.
    void Answer(LRESULT result) {
        answer = result;
        answered = true;
        SetEvent(sender_wake);
    }
};

const std::shared_ptr<CMessageQueue>& CMessageQueue::GetOwn() {
    struct Owner {
        const std::shared_ptr<CMessageQueue> queue = std::make_shared<CMessageQueue>();
        ~Owner() { queue->Close(); }
    };
    static thread_local const Owner owner;
    return owner.queue;
}

void CMessageQueue::Close() {
    std::lock_guard lock(g_lock);
    m_closed = true;
    for (Sent* sent : m_sent) sent->Answer(0);
    m_sent.clear();
}

bool CMessageQueue::Post(const MSG& message) {
    {
        std::lock_guard lock(g_lock);
        if (m_closed || m_posted.size() >= kMostMessages) return false;
        m_posted.push_back(message);
    }
    Wake();
    return true;
}

void CMessageQueue::PostLate(const MSG& message) {
    {
        std::lock_guard lock(g_lock);
        const auto same = [&](const MSG& late) {
            return late.message == message.message && late.wParam == message.wParam;
        };
        if (m_closed || std::any_of(m_late.begin(), m_late.end(), same)) return;
        m_late.push_back(message);
    }
    Wake();
}

LRESULT CMessageQueue::Send(const MSG& message) {
    CMessageQueue& own = *GetOwn();
    Sent sent{message, own.m_wake};
    {
        std::lock_guard lock(g_lock);
        if (m_closed) return 0;
        m_sent.push_back(&sent);
    }
    Wake();
    for (;;) {
        own.RunSent();
        {
            std::lock_guard lock(g_lock);
            if (sent.answered) return sent.answer;
        }
        own.Wait();
    }
}

void CMessageQueue::Wake() {
    SetEvent(m_wake);
    // The utility library's threads look for messages between their events.
    CKoMutexThread* threads;
    CKoThreadManager::Instance().GetReferenceControlMutex(&threads);
    CKoMutexGuardT no_thread_ends(*threads);
    AKoThread* thread = GetThreadById(m_thread);
    if (!thread || !thread->GetEventQueue()) return;
    KoPostInvoke(thread, [] {
        MSG message;
        if (PeekMessageW(&message, nullptr, 0, 0, PM_REMOVE)) DispatchMessageW(&message);
    });
}

void CMessageQueue::RunSent() {
    std::unique_lock lock(g_lock);
    while (!m_sent.empty()) {
        Sent* const sent = m_sent.front();
        m_sent.pop_front();
        const MSG& message = sent->message;
        lock.unlock();
        const LRESULT answer = SendMessageW(message.hwnd, message.message, message.wParam, message.lParam);
        lock.lock();
        sent->Answer(answer);
    }
}

bool CMessageQueue::Take(MSG& message, HWND window, UINT first, UINT last, bool remove) {
    RunSent();
    const auto fits = [&](const MSG& posted) {
        return posted.message == WM_QUIT ||
               ((!window || posted.hwnd == window) &&
                ((first == 0 && last == 0) || (posted.message >= first && posted.message <= last)));
    };
    std::lock_guard lock(g_lock);
    for (std::deque<MSG>* messages : {&m_posted, &m_late}) {
        const auto found = std::find_if(messages->begin(), messages->end(), fits);
        if (found == messages->end()) continue;
        message = *found;
        if (remove) messages->erase(found);
        return true;
    }
    return false;
}

void CMessageQueue::Wait() {
    WaitForSingleObject(m_wake, INFINITE);
}
