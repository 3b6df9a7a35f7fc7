#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "KoTimer.h"

namespace torva {

class KivVideoReceivingBuffer;

// A thread that decodes for many channels. It has one timer for all their buffers, as waking up costs more than
// most of them have to do.
class CDecodeThread final : public std::enable_shared_from_this<CDecodeThread>, private CKoTimerWrapperIDSink {
public:
    static constexpr uint32_t kTickMs = 15;

    // There is one for each core, and as many for shared screens; buffers take them in turn. Null: it can't
    // start.
    static std::shared_ptr<CDecodeThread> Take(bool screen_share);

    explicit CDecodeThread(std::string name) : m_name(std::move(name)) {}
    ~CDecodeThread() override;
    void Add(std::weak_ptr<KivVideoReceivingBuffer> buffer);
    // For the buffers, on this thread: consumers held it up for so long.
    void OnHeldUp(uint64_t microseconds) { m_held_up_us += microseconds; }

private:
    void OnTimer(CKoTimerWrapperID* timer) override;
    std::shared_ptr<KivVideoReceivingBuffer> GetBuffer(size_t index);

    const std::string m_name;
    CKoTimerWrapperID m_timer;
    uint64_t m_last_tick = 0;   // ms; the thread's, as the next one is
    uint64_t m_held_up_us = 0;  // since then

    std::mutex m_mutex;  // guards the list
    std::vector<std::weak_ptr<KivVideoReceivingBuffer>> m_buffers;
};

}  // namespace torva
