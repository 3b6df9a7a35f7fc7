#pragma once

#include "CKivCaptureGraph.h"
#include "CKivCaptureWatch.h"
#include "CKivFramePath.h"

namespace torva {

class CKivEvent {
public:
    CKivEvent() = default;
    CKivEvent(const CKivEvent&) = delete;
    CKivEvent& operator=(const CKivEvent&) = delete;
    ~CKivEvent() {
        if (m_handle) CloseHandle(m_handle);
    }
    bool Create() { return (m_handle = CreateEventW(nullptr, TRUE, FALSE, nullptr)) != nullptr; }
    HANDLE Get() const { return m_handle; }
    void Set() { SetEvent(m_handle); }
    void Reset() { ResetEvent(m_handle); }
    bool IsSet() const { return WaitForSingleObject(m_handle, 0) == WAIT_OBJECT_0; }

private:
    HANDLE m_handle = nullptr;
};

// One start of a camera, up to its stop. Its graph has a thread of its own, which keeps it alive: a graph whose
// last picture is still with a slow consumer ends when that has done.
class CKivGraphRun final : public CKivCaptureWatch, private IMVSGCallBack {
public:
    struct Setup {
        IPnUnknown* engine;  // whose parts these are
        CKivCaptureFrames* frames;
        CKivHostLink<IKivVideoCapEngineSink>* sink;
        CKivFramePath* path;
        KivPtr<CKivVideoCapDevice> device;
        KivPtr<IKivVideoSampleAllocator> allocator;
        std::optional<KivVideoFormat> format{};  // none: the camera's own
        // Puts another run, without a format, in the place of this one. Null: this one is that other already.
        std::function<KivResult(CKivGraphRun& failed)> restart{};
    };
    explicit CKivGraphRun(const Setup& setup);
    ~CKivGraphRun() override;

    KivResult CreateEvents();  // first
    KivResult StartThread();
    KivResult WaitForStart();  // gives the start's result
    void RequestStop() { m_stop.Set(); }
    void Stop();  // waits for the graph, unless a picture is still being delivered

    const CKivCaptureGraph& GetGraph() const { return m_graph; }

private:
    void RunGraph();
    KivResult StartGraph();
    bool AwaitOthers();
    void OnStartThreadExit();
    KivResult JudgeSilentStart() const;

    Verdict JudgeStart(KivResult* result) override;
    bool Revive() override;
    bool IsFrameAccepted(const CKivFrameDistances::Distances& distances) override;
    void MVSGCallBack(const MVSGFrameInfo& frame) override;

    const Setup m_setup;
    const KivWString m_camera;  // its unique name
    CKivCaptureGraph m_graph;
    CKivEvent m_started;  // the result is there
    CKivEvent m_stop;
    CKivEvent m_restart;
    CKivEvent m_ended;  // the camera is free
    HANDLE m_thread = nullptr;
    std::atomic<bool> m_is_left{false};  // somebody has waited for its start in vain
    const uint32_t m_begin_tick;
    std::atomic<KivResult> m_result{ZEL_E_FAIL};
    std::atomic<uint32_t> m_start_tick{0};
};

}  // namespace torva
