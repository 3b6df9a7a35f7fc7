#pragma once

#include <mutex>
#include <optional>

#include "CBaseGraph.h"
#include "CKivCrossbar.h"
#include "CKivVideoCapDevice.h"
#include "IMyVideoSampleGrabber.h"

namespace torva {

// The way of a camera's pictures: its filter, the grabber, and a renderer that ends it. One thread builds, runs
// and ends it; the questions of hosts may come from any other.
class CKivCaptureGraph final : private CBaseGraph {
public:
    struct Plan {
        KivPtr<CKivVideoCapDevice> device;
        KivPtr<IKivVideoSampleAllocator> allocator;
        std::optional<KivVideoFormat> format;  // none: the camera's own
        IMVSGCallBack* callback;               // outlives the graph
    };
    explicit CKivCaptureGraph(const Plan& plan) : m_plan(plan) {}
    ~CKivCaptureGraph() override { TearDown(); }

    KivResult Start();
    void TearDown();

    KivResult GetOutputVideoFormat(KivVideoFormat* format) const;
    std::shared_ptr<CKivCrossbar> GetCrossbar() const;  // null: there is none

private:
    // The filters of a graph in work.
    struct Filters {
        KivPtr<IBaseFilter> camera, grabber, renderer;
        KivPtr<IAMStreamConfig> config;  // may be missing
        bool is_tape = false;            // a camcorder, which can't be asked for a format
    };
    // What hosts ask for. It is read once: the filters' own locks may be held by a thread that waits for a
    // host.
    struct Answers {
        std::optional<KivVideoFormat> output;
        std::shared_ptr<CKivCrossbar> crossbar;
    };

    KivResult InitGraph();
    KivResult AddCamera(Filters& filters);
    KivPtr<IAMStreamConfig> FindStreamConfig(IBaseFilter* camera);
    KivResult AddOwnFilters(Filters& filters, const KivVideoFormat* accepted);
    KivResult Join(const Filters& filters);
    KivResult JoinTape(const Filters& filters);
    HRESULT JoinCapturePin(const Filters& filters, bool* broke);
    void RemoveNeedlessFilters(const Filters& filters);

    const Plan m_plan;
    mutable std::mutex m_mutex;
    Answers m_answers;  // guarded by m_mutex, which is held only to copy and swap
};

}  // namespace torva
