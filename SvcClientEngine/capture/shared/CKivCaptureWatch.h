#pragma once

#include "CKivBaseVideoCapDevice.h"
#include "CKivCallGate.h"
#include "CKivCaptureFrames.h"
#include "CKivLateRelease.h"
#include "CMyTimer.h"

namespace torva {

// Watches a camera from one start to its stop: judges the start, notices silence and the privacy shutter, and
// tells the host. Its timers run on the utility library's own thread, where nobody asks a driver anything. Each
// start has a watch of its own, so that nothing left over from an earlier one can touch it.
//
// It keeps the engine to its own end, which may come on any thread.
class CKivCaptureWatch : public std::enable_shared_from_this<CKivCaptureWatch> {
public:
    struct Rules {
        const char* engine;       // the class, which begins the log lines
        uint32_t silent_seconds;  // after which a camera counts as stalled
        bool spares_consumers;    // not while one of them keeps a picture
    };
    // In ms, for what a driver may hang in. Then the call goes on without the host.
    static constexpr uint32_t kStartLimit = 15000;
    static constexpr uint32_t kStopLimit = 10000;

    CKivCaptureWatch(const CKivCaptureWatch&) = delete;
    CKivCaptureWatch& operator=(const CKivCaptureWatch&) = delete;
    virtual ~CKivCaptureWatch() = default;

    KivResult Begin();  // from now on the start is judged
    // For Stop: on return no picture and no report is on its way to the host, but for a call that this is made
    // in, or one that takes more than 1.2 s. kIdle: the caller may wait for the camera's own thread too.
    CKivCallGate::End End();

    // Every picture passes here on its way to the host and the consumers; not after the end.
    CKivCallGate& GetGate() { return m_gate; }
    void ForgetSilence() { m_silent_seconds = 0; }

protected:
    // All that is referred to belongs to the engine.
    CKivCaptureWatch(const Rules& rules, IPnUnknown* engine, CKivCaptureFrames& frames,
                     CKivHostLink<IKivVideoCapEngineSink>& sink, CKivBaseVideoCapDevice& device);

    enum class Verdict {
        kOpen,       // ask again in half a second
        kDecided,    // the result is for the host
        kRestarted,  // another start has taken this one's place, and tells the host
    };
    virtual Verdict JudgeStart(KivResult* result) = 0;
    // The camera is silent. True: it is being restarted, so the host needn't know yet. Asked once, until
    // pictures come again. ForgetSilence tells that it is done.
    virtual bool Revive() { return false; }

private:
    KivResult Repeat(CMyTimer& timer, uint32_t interval_ms, void (CKivCaptureWatch::*call)());
    void OnStartTimer();
    void OnKeepAliveTimer();
    void AskForShutter();
    void TellOfShutter(int32_t shutter);
    void OnSilence();
    template <class Function>
    bool TellHost(Function function);  // false: there is none

    const CKivLateRelease m_engine;
    const Rules m_rules;
    CKivCaptureFrames& m_frames;
    CKivHostLink<IKivVideoCapEngineSink>& m_sink;
    CKivBaseVideoCapDevice& m_device;
    const bool m_has_shutter;
    CKivCallGate m_gate;
    std::atomic<uint32_t> m_silent_seconds{0};
    std::atomic<int32_t> m_shutter{-1};  // as the camera last told it
    std::atomic<bool> m_asks_for_shutter{false};
    // On the timers' thread only.
    uint64_t m_last_count = 0;
    bool m_is_silent = false;
    int32_t m_told_shutter = -1;
    bool m_revived = false;
    bool m_told_silence = false;
    CMyTimer m_start_timer;
    CMyTimer m_keep_alive_timer;
};

}  // namespace torva
