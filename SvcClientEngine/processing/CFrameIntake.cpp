#include "CFrameIntake.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <utility>

#include "KivCatchNoMemory.h"
#include "KivLog.h"
#include "KoThread.h"

namespace torva {

// The pictures that wait, and the event that comes for them: one for all, so that none allocates. It works on
// one picture and posts itself again while more are there. While it is posted it keeps itself.
class CFrameIntake::Waiting final : public IKoEvent, public std::enable_shared_from_this<Waiting> {
public:
    void Start(IKoEventQueue* queue, Work work) {
        const std::lock_guard lock(m_lock);
        m_work = std::move(work);
        m_queue = queue;
    }

    // Both answer how many there were.
    uint32_t Drop() {
        std::array<KivPtr<IKivVideoSample>, kMostWaiting> left;
        const std::lock_guard lock(m_lock);  // given back before the pictures go
        m_ring.swap(left);
        return std::exchange(m_count, 0);
    }
    uint32_t End() {
        {
            const std::lock_guard lock(m_lock);
            m_queue = nullptr;
        }
        return Drop();
    }

    bool Add(IKivVideoSample* sample) {
        KivPtr<IKivVideoSample> dropped;
        std::unique_lock lock(m_lock);
        if (!m_queue) return false;
        if (m_count == kMostWaiting) {
            dropped = TakeFirst();
            CountDropped(1);
        }
        m_ring[(m_first + m_count++) % kMostWaiting] = KivPtr(sample);
        if (m_posted) return true;
        m_posted = shared_from_this();
        IKoEventQueue* const queue = m_queue;
        lock.unlock();
        queue->PostEvent(this);
        return true;
    }

    bool IsBusy() {
        const std::lock_guard lock(m_lock);
        return static_cast<bool>(m_posted);
    }

    void CountDropped(uint32_t pictures) { m_dropped.fetch_add(pictures, std::memory_order_relaxed); }
    uint64_t GetDropped() const { return m_dropped.load(std::memory_order_relaxed); }

private:
    KivResult OnEventFire() override {
        m_fired = true;
        KivPtr<IKivVideoSample> picture;
        {
            const std::lock_guard lock(m_lock);
            if (m_count > 0) picture = TakeFirst();
        }
        return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
            if (picture) m_work(picture.Get());
            return ZEL_S_OK;
        });
    }

    // Also when the queue has ended: then it stays unposted, and so do all later ones.
    void OnDestorySelf() override {
        std::shared_ptr<Waiting> self;
        std::unique_lock lock(m_lock);
        if (!std::exchange(m_fired, false) || m_count == 0 || !m_queue) {
            self = std::move(m_posted);
            return;
        }
        IKoEventQueue* const queue = m_queue;
        lock.unlock();
        queue->PostEvent(this);
    }

    KivPtr<IKivVideoSample> TakeFirst() {
        --m_count;
        return std::move(m_ring[std::exchange(m_first, (m_first + 1) % kMostWaiting)]);
    }

    Work m_work;  // set once, before the first event
    std::atomic<uint64_t> m_dropped{0};
    bool m_fired = false;  // the worker's

    std::mutex m_lock;  // guards the rest
    IKoEventQueue* m_queue = nullptr;
    std::shared_ptr<Waiting> m_posted;
    std::array<KivPtr<IKivVideoSample>, kMostWaiting> m_ring;
    uint32_t m_first = 0;
    uint32_t m_count = 0;
};

std::shared_ptr<CFrameIntake::Waiting> CFrameIntake::MakeWaiting() {
    return std::make_shared<Waiting>();
}

CFrameIntake::~CFrameIntake() {
    DestroyThread();
}

void CFrameIntake::SetFrameRate(float frame_rate) {
    const float rate = std::isfinite(frame_rate) ? std::min(frame_rate, 1000.0f) : 0;
    m_rate.Use([=](CFrameRateFilter& filter) { filter.Reset(rate); });
}

bool CFrameIntake::IsDue(uint32_t timestamp) {
    return m_rate.Use([=](CFrameRateFilter& filter) { return filter.CheckFrame(timestamp); });
}

void CFrameIntake::CreateThread(Work work) {
    const std::lock_guard lock(m_thread_lock);
    if (m_thread) return;
    if (CreateUserTaskThread("video_process", &m_thread) != ZEL_S_OK) {
        m_thread = nullptr;
        KivLog(0, "CKivVideoProcessing::CreateThread(), CreateUserTaskThread() fail. [this=", m_owner, "]");
        return;
    }
    KivLog(2, "CKivVideoProcessing::CreateThread(), CreateUserTaskThread() success, m_pThread=",
           static_cast<const void*>(m_thread), " [this=", m_owner, "]");
    m_waiting->Start(m_thread->GetEventQueue(), std::move(work));
}

bool CFrameIntake::Queue(IKivVideoSample* sample) {
    if (m_waiting->Add(sample)) return true;
    KivLogEvery(30, 0, "CKivVideoProcessing::Invoke() fail, m_pThread is nullptr. [this=", m_owner, "]");
    return false;
}

void CFrameIntake::DropWaiting() {
    m_waiting->CountDropped(m_waiting->Drop());
}

bool CFrameIntake::DropIfBusy() {
    const bool busy = m_waiting->IsBusy();
    if (busy) m_waiting->CountDropped(1);
    return busy;
}

uint64_t CFrameIntake::GetDropped() const {
    return m_waiting->GetDropped();
}

void CFrameIntake::DestroyThread() {
    const void* const thread = m_thread;
    KivLog(2, "CKivVideoProcessing::DestroyThread(), begin. m_pThread == ", thread, " [this=", m_owner, "]");
    if (!m_thread) return;
    const auto tell = [&](int32_t level, const char* step) {
        KivLog(level, "CKivVideoProcessing::DestroyThread(), m_pThread(", thread, ")->", step,
               " [this=", m_owner, "]");
    };
    const uint32_t waiting = m_waiting->End();
    m_thread->Stop();
    tell(2, "Stop() success.");
    if (m_thread->Join() == ZEL_S_OK) {
        tell(2, "Join() success.");
    } else {
        tell(2, "Join() fail.");  // this is the thread itself, which ends behind the running event
    }
    m_thread->Destory();
    tell(2, "Destroy() success.");
    if (waiting > 0) {
        KivLog(1, "CKivVideoProcessing::DestroyThread dropping samples summary: count=", waiting,
               " [this=", m_owner, "]");
    }
}

}  // namespace torva
