#pragma once

#include <cstdint>

#include "KivPtr.h"
#include "dshow.h"

namespace torva {

// Holds a filter graph and what controls it.
class CBaseGraph {
public:
    CBaseGraph() = default;
    CBaseGraph(const CBaseGraph&) = delete;
    CBaseGraph& operator=(const CBaseGraph&) = delete;
    virtual ~CBaseGraph();

    HRESULT CreateGraph();  // what it made before a failure stays until ReleaseGraph
    HRESULT Play();
    void Stop();  // returns when no picture is on its way any more
    void ReleaseGraph();

    enum Event : int32_t {
        kNoEvent = 1,
        kOtherEvent = 2,
        kComplete = 3,
        kUserAbort = 4,
        kErrorAbort = 5,
        kDeviceLost = 6,
        kBuffering = 7,
    };
    // From kComplete on the parameters belong to the caller, who gives them to FreeGraphEvent.
    virtual Event GetGraphEvent(LONG_PTR* first, LONG_PTR* second);
    virtual void FreeGraphEvent(Event event, LONG_PTR first, LONG_PTR second);

protected:
    KivPtr<IGraphBuilder> m_pGraph;
    KivPtr<ICaptureGraphBuilder2> m_builder;

private:
    KivPtr<IMediaControl> m_control;
    KivPtr<IMediaEventEx> m_events;
};

}  // namespace torva
