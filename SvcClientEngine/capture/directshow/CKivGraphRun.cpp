#include "CKivGraphRun.h"

#include <algorithm>

#include "KivCatchNoMemory.h"
#include "KivDriverCall.h"
#include "KivLasting.h"
#include "KivLog.h"
#include "KivProcessState.h"

namespace torva {

namespace {

constexpr CKivCaptureWatch::Rules kRules{"CKivVideoCapEngine", 3, true};
constexpr int32_t kFirstPictureLimit = 5000;  // ms
constexpr DWORD kOthersLimit = 5000;
constexpr uint32_t kMediaFoundation = 2;

// All runs that may still have a camera.
struct Runs {
    std::mutex mutex;
    std::vector<std::weak_ptr<CKivGraphRun>> list;  // guarded by mutex
};
Runs& GetRuns() {
    static KivLasting<Runs> runs;
    return *runs;
}

std::vector<std::shared_ptr<CKivGraphRun>> ListRuns() {
    Runs& runs = GetRuns();
    std::vector<std::shared_ptr<CKivGraphRun>> found;
    std::lock_guard lock(runs.mutex);
    for (const auto& one : runs.list) found.push_back(one.lock());
    std::erase(found, nullptr);
    return found;
}

// If nobody has chosen a way to the cameras, the next one takes the other.
bool LeaveDirectShow() {
    uint32_t undecided = 0;
    return KivGetProcessState().init_cap_framework.compare_exchange_strong(undecided, kMediaFoundation);
}

}  // namespace

CKivGraphRun::CKivGraphRun(const Setup& setup)
    : CKivCaptureWatch(kRules, setup.engine, *setup.frames, *setup.sink, *setup.device),
      m_setup(setup),
      m_camera(setup.device->GetUniqueNameString()),
      m_graph({setup.device, setup.allocator, setup.format, this}),
      m_begin_tick(GetTickCount()) {}

CKivGraphRun::~CKivGraphRun() {
    if (m_thread) CloseHandle(m_thread);
}

KivResult CKivGraphRun::CreateEvents() {
    const struct {
        CKivEvent& event;
        const char* name;
    } events[] = {{m_started, "EventStartResult"},
                  {m_stop, "EventStop"},
                  {m_restart, "EventRestart"},
                  {m_ended, "EventEnd"}};
    for (const auto& one : events) {
        if (one.event.Create()) continue;
        KivLog(0, "CKivVideoCapEngine::Start() Failed to CreateEvent(", one.name,
               ").   errorcode=", GetLastError());
        return ZEL_E_VIDEO_CAMERA;
    }
    return ZEL_S_OK;
}

KivResult CKivGraphRun::StartThread() {
    const auto self = std::static_pointer_cast<CKivGraphRun>(shared_from_this());
    {
        Runs& runs = GetRuns();
        std::lock_guard lock(runs.mutex);
        std::erase_if(runs.list, [](const auto& one) { return one.expired(); });
        runs.list.push_back(self);
    }
    m_thread = KivBeginDriverThread([self] { self->RunGraph(); });
    if (m_thread) return ZEL_S_OK;
    KivLog(0, "CKivVideoCapEngine::Start() Failed to _beginthreadex.   errorcode=", GetLastError());
    return ZEL_E_VIDEO_CAMERA;
}

KivResult CKivGraphRun::WaitForStart() {
    m_is_left = !KivAwaitDriver(m_started.Get(), kStartLimit);
    return m_is_left ? ZEL_E_VIDEO_CAMERA : m_result.load();
}

void CKivGraphRun::Stop() {
    RequestStop();
    if (End() == CKivCallGate::End::kIdle && m_thread && !m_is_left) KivAwaitDriver(m_thread, kStopLimit);
}

void CKivGraphRun::RunGraph() {
    KivLogThis(2, "CKivVideoCapEngine::OnAsyncStart() begin");
    const KivResult result = StartGraph();
    m_start_tick = GetTickCount();
    m_result = result;
    m_started.Set();
    KivLogThis(2, "CKivVideoCapEngine::OnAsyncStart() end, ret=", result);
    OnStartThreadExit();
    m_graph.TearDown();
    m_ended.Set();
}

KivResult CKivGraphRun::StartGraph() {
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] { return AwaitOthers() ? m_graph.Start() : ZEL_E_FAIL; });
}

// Stopped runs may still be giving the same camera back. False: this one was stopped meanwhile.
bool CKivGraphRun::AwaitOthers() {
    const DWORD begin = GetTickCount();
    for (const auto& other : ListRuns()) {
        if (other.get() == this || other->m_camera != m_camera || !other->m_stop.IsSet()) continue;
        const DWORD waited = std::min(GetTickCount() - begin, kOthersLimit);
        const HANDLE events[] = {m_stop.Get(), other->m_ended.Get()};
        WaitForMultipleObjects(2, events, FALSE, kOthersLimit - waited);
    }
    return !m_stop.IsSet();
}

void CKivGraphRun::OnStartThreadExit() {
    const HANDLE events[] = {m_stop.Get(), m_restart.Get()};
    for (;;) {
        const DWORD signalled = WaitForMultipleObjects(2, events, FALSE, INFINITE);
        if (signalled != WAIT_OBJECT_0 + 1) break;
        KivLogThis(2, "CKivVideoCapEngine::OnStartThreadExit() restart event trigger");
        KivLogThis(2, "CKivVideoCapEngine::Restart() begin");
        m_graph.TearDown();
        const KivResult result = StartGraph();
        KivLogThis(2, "CKivVideoCapEngine::Restart() end, ret=", result);
        m_restart.Reset();
        ForgetSilence();
    }
    KivLogThis(2, "CKivVideoCapEngine::OnStartThreadExit() stop event trigger");
}

CKivCaptureWatch::Verdict CKivGraphRun::JudgeStart(KivResult* result) {
    if (!m_started.IsSet()) {
        if (GetTickCount() - m_begin_tick < kStartLimit) return Verdict::kOpen;
        KivLogThis(0, "CKivVideoCapEngine::OnStartTimer, the camera's driver doesn't return");
        *result = ZEL_E_VIDEO_CAMERA;
        return Verdict::kDecided;
    }
    *result = m_result;
    switch (*result) {
        case ZEL_S_OK:
            if (m_setup.frames->GetCount() != 0) return Verdict::kDecided;
            if (static_cast<int32_t>(GetTickCount() - m_start_tick) < kFirstPictureLimit) return Verdict::kOpen;
            *result = JudgeSilentStart();
            return Verdict::kDecided;
        case ZEL_E_VIDEO_CAMERA_BUSY:
        case ZEL_E_VIDEO_CAMERA_DENIED:
            return Verdict::kDecided;
        case ZEL_E_VIDEO_CAMERA_NOINTERFACE:
            KivLogThis(1,
                       "CKivVideoCapEngine::OnStartTimer handle ZEL_E_VIDEO_CAMERA_NOINTERFACE case, "
                       "g_eInitCapFramework=",
                       KivGetProcessState().init_cap_framework.load());
            LeaveDirectShow();
            return Verdict::kDecided;
        default:
            *result = ZEL_E_VIDEO_CAMERA;
            if (!m_setup.restart) return Verdict::kDecided;
            return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] { return m_setup.restart(*this); }) == ZEL_S_OK
                       ? Verdict::kRestarted
                       : Verdict::kDecided;
    }
}

KivResult CKivGraphRun::JudgeSilentStart() const {
    KivLogThis(1,
               "CKivVideoCapEngine::OnStartTimer handle ZEL_E_VIDEO_DSHOW_CAMERA_TIMEOUT case, "
               "g_eInitCapFramework=",
               KivGetProcessState().init_cap_framework.load());
    return LeaveDirectShow() ? ZEL_E_VIDEO_DSHOW_CAMERA_TIMEOUT : ZEL_E_VIDEO_CAMERA;
}

bool CKivGraphRun::Revive() {
    m_restart.Set();
    return true;
}

bool CKivGraphRun::IsFrameAccepted(const CKivFrameDistances::Distances& distances) {
    if (GetGate().IsClosed()) return false;
    m_setup.frames->UpdateIntervals(distances);
    return m_setup.frames->IsFrameAccepted();
}

void CKivGraphRun::MVSGCallBack(const MVSGFrameInfo& frame) {
    const CKivCallGate::Call call(GetGate());
    if (call) m_setup.path->MVSGCallBack(frame, GetGate());
}

}  // namespace torva
