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
    // Null: pictures go nowhere. A new one gets those behind the newest alone. It doesn't wait for a running
    // call.
    void SetSink(IKivBgSubSink* sink, uint32_t newest);

    // Numbers grow with the time; a picture that is older than one that went out comes too late.
    void Deliver(uint32_t number, KivPtr<IKivVideoSample> picture);

private:
    std::mutex m_mutex;  // guards all below
    IKivBgSubSink* m_sink = nullptr;
    uint32_t m_last = 0;
    bool m_busy = false;
    std::array<KivPtr<IKivVideoSample>, 6> m_waiting;  // for a slow sink; the oldest gives way
    size_t m_first = 0;
    size_t m_count = 0;
};

}  // namespace torva
