#include "CGestureWorker.h"

#include <string>
#include <utility>

#include "KivGuarded.h"
#include "KivLog.h"
#include "KoThread.h"
#include "KoTime.h"
#include "KoTrace.h"

namespace torva {
namespace {

struct Cost {
    uint64_t ms = 0;
    uint32_t pictures = 0;
};

// Of all filters in the process.
void CountCost(uint64_t ms) {
    static KivGuarded<Cost> total;
    const Cost due = total.Use([=](Cost& cost) {
        cost.ms += ms;
        return ++cost.pictures < 1000 ? Cost{} : std::exchange(cost, Cost{});
    });
    if (due.pictures == 0) return;
    KivLog(2, "CKivVideoGestureFilter::Process time: 1000 frames cost tick = ", due.ms,
           ", average 1 frame cost = ", due.ms / due.pictures);
}

}  // namespace

CGestureWorker::CGestureWorker()
    : m_detector(
          1,
          [this](const uint8_t* picture, float (&scores)[kKivGestures]) { return RunModel(picture, scores); },
          [this](uint32_t gesture) {
              m_sink.Call([=](IKivGestureSink& sink) { sink.ReportGesture(gesture); });
          }) {
    if (CreateUserTaskThread("gesture_filter_thread", &m_thread) != ZEL_S_OK) {
        m_thread = nullptr;
        KivLogThis(2, "CKivWinVideoGestureFilter::CreateThread(), CreateUserTaskThread() fail.");
        return;
    }
    KivLogThis(2, "CKivWinVideoGestureFilter::CreateThread(), CreateUserTaskThread() success, m_pThread = ",
               static_cast<const void*>(m_thread));
}

bool CGestureWorker::Show(Picture& picture) {
    std::unique_lock lock(m_lock);
    if (!m_thread) return false;
    m_next.swap(picture);
    m_waiting = true;
    if (!m_posted) PostSelf(std::move(lock));
    return true;
}

void CGestureWorker::End() {
    m_sink.Set(nullptr);
    m_stat_sink.Set(nullptr);
    std::unique_lock lock(m_lock);
    m_ended = true;
    if (m_thread && !m_posted) PostSelf(std::move(lock));
}

void CGestureWorker::PostSelf(std::unique_lock<std::mutex> lock) {
    if (!m_posted) m_posted = shared_from_this();
    IKoEventQueue* const queue = m_thread->GetEventQueue();
    lock.unlock();  // a queue that has ended destroys the event at once
    queue->PostEvent(this);
}

KivResult CGestureWorker::OnEventFire() {
    bool ended = false;
    {
        const std::lock_guard lock(m_lock);
        m_fired = true;
        ended = m_ended;
        if (std::exchange(m_waiting, false)) m_shown.swap(m_next);
    }
    if (ended) {
        EndThread();
    } else {
        Recognize();
    }
    return ZEL_S_OK;
}

// Also when the queue has ended: then it stays unposted.
void CGestureWorker::OnDestorySelf() {
    std::shared_ptr<CGestureWorker> self;  // goes after the lock
    std::unique_lock lock(m_lock);
    if (std::exchange(m_fired, false) && m_thread && (m_waiting || m_ended)) {
        PostSelf(std::move(lock));
    } else {
        self = std::move(m_posted);
    }
}

// Nobody joins the thread: whoever released the filter may hold a lock that the host's sink waits for.
void CGestureWorker::EndThread() {
    m_model.reset();
    AKoThread* thread = nullptr;
    {
        const std::lock_guard lock(m_lock);
        thread = std::exchange(m_thread, nullptr);
    }
    const void* const shown = thread;
    KivLogThis(2, "CKivWinVideoGestureFilter::DestroyThread(), begin. m_pThread == ", shown);
    thread->Stop();
    KivLogThis(2, "CKivWinVideoGestureFilter::DestroyThread(), m_pThread(", shown, ")->Stop() success.");
    thread->Destory();
    KivLogThis(2, "CKivWinVideoGestureFilter::DestroyThread(), m_pThread(", shown, ")->Detroy() success.");
}

void CGestureWorker::Recognize() {
    if (!m_model) m_ready = InitModel();
    if (!m_ready) return;
    const uint64_t begin = KivNowMs();
    m_detector.Detect(m_shown.data());
    const uint64_t ms = KivNowMs() - begin;
    CountCost(ms);
    m_stat_sink.Call([=](IKivGestureStatSink& sink) { sink.ReportStat(0, std::to_string(ms).c_str()); });
}

bool CGestureWorker::InitModel() {
    const CKoUtilFuncTracer tracer(true, false, "GESTURE", "CKivWinVideoGestureFilter::InitMLEngine", "");
    constexpr uint32_t kAnyDevice = 0, kProcessor = 2;
    const uint32_t device = m_device.load(std::memory_order_relaxed);
    const KivResult result = m_model.emplace().Init(device);
    if (result == ZEL_S_OK) return true;
    KivLogThis(0, "CKivWinVideoGestureFilter::Init, init model failed, ret=", result);
    if (result != ZEL_E_MODEL_INIT || device != kAnyDevice) return false;
    const bool ready = m_model->Init(kProcessor) == ZEL_S_OK;
    KivLogThis(2, "CKivWinVideoGestureFilter::Init, fallback to cpu mode, ret=", ready);
    return ready;
}

bool CGestureWorker::RunModel(const uint8_t* picture, float (&scores)[kKivGestures]) {
    constexpr uint32_t kSide = KivGestureDetector::kSide, kBgra = 16;
    ModelInputDescriptor input{};
    input.format = kBgra;
    input.pitch = kSide * 4;
    input.width = input.height = kSide;
    IKivMLModel& model = *m_model->GetModel();
    model.GetInputBuffer(&input);
    if (input.buffer) {
        uint8_t* pixel = input.buffer;
        for (uint32_t i = 0; i < kSide * kSide; ++i, pixel += 4) pixel[0] = pixel[1] = pixel[2] = picture[i];
        if (model.Run(scores, kKivGestures) == 0) return true;
    }
    KivLogThis(0, "CKivWinVideoGestureFilter::RunInference, failed !!");
    return false;
}

}  // namespace torva
