#pragma once

#include <array>
#include <cstdint>
#include <mutex>

#include "IKivVideoSample.h"
#include "KivPtr.h"

namespace torva {

class IKivBgSubSink;

// Where finished pictures leave, from several threads: each once, in their order, one at a time, and without a
// lock. Who comes while another thread is in the sink leaves the picture to that one.
class CPictureExit {
public:
    // Null: pictures go nowhere. Another one gets only those that come in from now on: newer ones than the rest
    // may have found another way. It doesn't wait for a running call.
    void SetSink(IKivBgSubSink* sink);

    // For each picture that comes in, before it is decided what becomes of it.
    uint32_t TakeNumber();
    // None of those that have come in goes out any more, but for one that is in the sink.
    void DropAll();
    // A picture that is older than one that went out comes too late.
    void Deliver(uint32_t number, KivPtr<IKivVideoSample> picture);

private:
    using Waiting = std::array<KivPtr<IKivVideoSample>, 6>;

    void Drop(Waiting& dropped);  // with the lock; they go without it

    std::mutex m_mutex;  // guards all below
    IKivBgSubSink* m_sink = nullptr;
    uint32_t m_newest = 0;  // number
    uint32_t m_last = 0;    // that went out
    bool m_busy = false;
    Waiting m_waiting;  // for a slow sink; the oldest gives way
    size_t m_first = 0;
    size_t m_count = 0;
};

}  // namespace torva
