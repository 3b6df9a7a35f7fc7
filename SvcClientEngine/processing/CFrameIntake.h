#pragma once

#include <functional>
#include <memory>
#include <mutex>

#include "CFrameRateFilter.h"
#include "IKivVideoSample.h"
#include "KivGuarded.h"
#include "KivPtr.h"

class AKoThread;

namespace torva {

// Decides which pictures are taken in, and takes them to a thread of its own where the host wants one.
// Producers never wait: the oldest picture goes when the thread is too slow.
class CFrameIntake {
public:
    explicit CFrameIntake(const void* owner) : m_owner(owner) { SetFrameRate(30); }  // for the log
    CFrameIntake(const CFrameIntake&) = delete;
    CFrameIntake& operator=(const CFrameIntake&) = delete;
    ~CFrameIntake();

    void SetFrameRate(float frame_rate);
    bool IsDue(uint32_t timestamp);

    // What the thread does with each picture. It must find whoever does the work without keeping him: this
    // object may end in it, on that thread.
    using Work = std::function<void(IKivVideoSample*)>;
    void CreateThread(Work work);  // once is enough
    // False: there is no thread.
    bool Queue(IKivVideoSample* sample);
    // For a host that doesn't want the thread any more. It may still have one picture in work, and those that
    // would overtake it are dropped: true.
    void DropWaiting();
    bool DropIfBusy();
    uint64_t GetDropped() const;

    static constexpr uint32_t kMostWaiting = 6;

private:
    class Waiting;

    static std::shared_ptr<Waiting> MakeWaiting();
    void DestroyThread();

    const void* const m_owner;
    KivGuarded<CFrameRateFilter> m_rate;
    const std::shared_ptr<Waiting> m_waiting = MakeWaiting();
    std::mutex m_thread_lock;  // guards the making of the thread
    AKoThread* m_thread = nullptr;
};

}  // namespace torva
