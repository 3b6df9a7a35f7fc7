#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "CKivHostLink.h"
#include "CKivWinML.h"
#include "IKivGestureSink.h"
#include "IKivGestureStatSink.h"
#include "KivGestureDetector.h"
#include "KoEvent.h"

class AKoThread;

namespace torva {

// Runs the gesture model on a thread of its own and tells the host what it sees. One picture waits at most: the
// newest.
//
// It is the event that comes for the picture, too. While it is posted it keeps itself, so its owner may go at
// any time, also in a call to the host: the thread ends by itself behind the picture in work.
class CGestureWorker final : public IKoEvent, public std::enable_shared_from_this<CGestureWorker> {
public:
    using Picture = std::vector<uint8_t>;  // as the detector takes it
    static Picture MakePicture() { return Picture(KivGestureDetector::kSide * KivGestureDetector::kSide); }

    CGestureWorker();

    // Takes the picture and leaves another one in its place. False: there is no thread.
    bool Show(Picture& picture);
    // To be called once, as the last. On return no sink is called any more, as CKivHostLink tells.
    void End();

    // Counts until the first picture is shown.
    void SetDevice(uint32_t device) { m_device.store(device, std::memory_order_relaxed); }
    void SetReportAll(bool all) { m_detector.SetReportAll(all); }
    void SetSink(IKivGestureSink* sink) { m_sink.Set(sink); }
    void SetStatSink(IKivGestureStatSink* sink) { m_stat_sink.Set(sink); }

private:
    KivResult OnEventFire() override;
    void OnDestorySelf() override;

    void PostSelf(std::unique_lock<std::mutex> lock);
    void EndThread();
    void Recognize();
    bool InitModel();
    bool RunModel(const uint8_t* picture, float (&scores)[kKivGestures]);

    std::atomic<uint32_t> m_device{0};
    CKivHostLink<IKivGestureSink> m_sink;
    CKivHostLink<IKivGestureStatSink> m_stat_sink;

    // The thread's
    KivGestureDetector m_detector;
    std::optional<CKivWinML> m_model;  // from the first picture on
    bool m_ready = false;              // the model is
    Picture m_shown = MakePicture();

    std::mutex m_lock;  // guards the rest
    Picture m_next = MakePicture();
    bool m_waiting = false;  // m_next hasn't been shown to the model
    bool m_ended = false;
    bool m_fired = false;  // the event has run since it was posted
    std::shared_ptr<CGestureWorker> m_posted;
    AKoThread* m_thread = nullptr;
};

}  // namespace torva
