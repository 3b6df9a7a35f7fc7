#include "CDecodeThread.h"

#include <algorithm>
#include <atomic>
#include <map>

#include "KivLasting.h"
#include "KivLog.h"
#include "KivVideoReceivingBuffer.h"
#include "KoCoreCount.h"
#include "KoThread.h"
#include "KoTime.h"

namespace torva {
namespace {

uint32_t GetCoreCount() {
    static const uint32_t count = KoGetCoreCount();
    return count != 0 ? count : 4;
}

}  // namespace

std::shared_ptr<CDecodeThread> CDecodeThread::Take(bool screen_share) {
    static std::atomic<uint32_t> video_buffers{0}, share_buffers{0};
    const uint32_t number = (screen_share ? share_buffers : video_buffers)++ % GetCoreCount();
    const std::string name = (screen_share ? "kivdec_s_" : "kivdec_v_") + std::to_string(number);

    static std::mutex mutex;
    static KivLasting<std::map<std::string, std::weak_ptr<CDecodeThread>>> threads;  // guarded by it
    const std::lock_guard lock(mutex);
    std::weak_ptr<CDecodeThread>& known = (*threads)[name];
    if (std::shared_ptr<CDecodeThread> running = known.lock()) return running;
    AKoThread* const thread = AKoThreadSingletonFactory::GetSingletonThread(name.c_str());
    if (!thread) {
        KivLog(2, "KivVideoReceivingBuffer::init, CreateUserTaskThread() fail.");
        return nullptr;
    }
    KivLog(2, "KivVideoReceivingBuffer::init, CreateUserTaskThread() success, m_pThread = ",
           static_cast<const void*>(thread), ",sThreadName=", name);
    auto made = std::make_shared<CDecodeThread>(name);
    made->m_last_tick = KivNowMs();
    if (made->m_timer.ScheduleInThread(thread, made.get(), CKoTimeValue(0, kTickMs * 1000), 0) != ZEL_S_OK)
        return nullptr;
    known = made;
    return made;
}

CDecodeThread::~CDecodeThread() {
    m_timer.Cancel(true);
    AKoThreadSingletonFactory::ResleseSingletonThread(m_name.c_str());
}

void CDecodeThread::Add(std::weak_ptr<KivVideoReceivingBuffer> buffer) {
    const std::lock_guard lock(m_mutex);
    m_buffers.push_back(std::move(buffer));
}

std::shared_ptr<KivVideoReceivingBuffer> CDecodeThread::GetBuffer(size_t index) {
    const std::lock_guard lock(m_mutex);
    while (index < m_buffers.size()) {
        if (std::shared_ptr<KivVideoReceivingBuffer> buffer = m_buffers[index].lock()) return buffer;
        m_buffers.erase(m_buffers.begin() + static_cast<ptrdiff_t>(index));
    }
    return nullptr;
}

void CDecodeThread::OnTimer(CKoTimerWrapperID*) {
    const auto self = weak_from_this().lock();  // the last buffer may go in a call of its sink
    if (!self) return;
    const uint64_t now = KivNowMs();
    const auto passed = static_cast<int64_t>(now - std::exchange(m_last_tick, now));
    const auto ticks = static_cast<uint32_t>(std::clamp<int64_t>(passed / kTickMs, 1, 1000));
    // Negative where a tick makes up for a late one before it.
    const int64_t delay = std::min<int64_t>(passed - kTickMs, std::exchange(m_held_up_us, 0) / 1000);
    const auto held_up = static_cast<int32_t>(std::clamp<int64_t>(delay, -int64_t{kTickMs}, 60000));
    for (size_t i = 0; const std::shared_ptr<KivVideoReceivingBuffer> buffer = GetBuffer(i); ++i) {
        buffer->OnTick(ticks, held_up);
    }
}

}  // namespace torva
