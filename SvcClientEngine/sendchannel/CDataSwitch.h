#pragma once

#include <array>
#include <atomic>
#include <mutex>

#include "CKivCallGate.h"
#include "ComTaskThread.h"
#include "IKivVideoSample.h"
#include "KivPtr.h"

namespace torva {

// Takes pictures from producers to the channel's worker. Producers never wait: when more pictures lie here than
// may, the oldest one is dropped.
class CDataSwitch {
public:
    class Sink {
    public:
        virtual bool HoldsPictures() = 0;  // they stay here; Retry comes back to them
        virtual void OnPicture(IKivVideoSample* sample) = 0;

    protected:
        ~Sink() = default;
    };

    // Once the gate is closed the sink gets nothing more. What lies here goes with the switch.
    CDataSwitch(Sink& sink, CKivCallGate& gate) : m_sink(sink), m_gate(gate), m_event(*this) {}
    CDataSwitch(const CDataSwitch&) = delete;
    CDataSwitch& operator=(const CDataSwitch&) = delete;
    ~CDataSwitch() { Stop(); }

    KivResult Create(const char* name);
    void Stop();  // on return the worker has ended and nothing lies here
    bool HasWorker() const { return m_thread != nullptr; }

    KivResult Deliver(IKivVideoSample* sample);
    void SetLimit(uint32_t pictures) { m_limit = pictures; }  // at most kMaxPictures
    uint32_t GetLimit() const { return m_limit; }
    void Flush();
    void Retry();  // called every 30 ms: comes back to pictures that were held, every half a second
    uint32_t GetWaiting();
    void ClearDropped() { m_dropped = 0; }

    static constexpr uint32_t kMaxPictures = 5;

private:
    // Runs one picture and posts itself again while more lie here. There is one for the channel's whole life.
    class DataSwitch_ThreadEvent final : public IKoEvent {
    public:
        explicit DataSwitch_ThreadEvent(CDataSwitch& owner) : m_owner(owner) {}
        KivResult OnEventFire() override;
        void OnDestorySelf() override;

    private:
        CDataSwitch& m_owner;
        bool m_fired = false;
    };

    KivResult Post();
    KivPtr<IKivVideoSample> Take();  // the caller holds the lock; null: none
    void DataSwitch_Thread_Func();

    Sink& m_sink;
    CKivCallGate& m_gate;
    std::unique_ptr<KIVUTIL::ComTaskThread> m_thread;
    DataSwitch_ThreadEvent m_event;
    std::atomic<bool> m_posted{false};  // cleared under the lock
    std::atomic<bool> m_held{false};    // the sink held the pictures when the worker last looked
    uint32_t m_ticks_held = 0;          // the timer's
    std::atomic<uint32_t> m_limit{1};
    std::atomic<uint32_t> m_dropped{0};
    std::mutex m_mutex;  // guards the ring
    std::array<KivPtr<IKivVideoSample>, kMaxPictures> m_ring;
    uint32_t m_first = 0;
    uint32_t m_count = 0;
};

}  // namespace torva
