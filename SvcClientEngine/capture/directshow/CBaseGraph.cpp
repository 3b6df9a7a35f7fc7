#include "CBaseGraph.h"

#include "DShowTypes.h"
#include "KivLog.h"

namespace torva {

namespace {

struct EventCode {
    CBaseGraph::Event event;
    LONG code;
};
constexpr EventCode kEventCodes[] = {
    {CBaseGraph::kComplete, EC_COMPLETE},        {CBaseGraph::kUserAbort, EC_USERABORT},
    {CBaseGraph::kErrorAbort, EC_ERRORABORT},    {CBaseGraph::kDeviceLost, EC_DEVICE_LOST},
    {CBaseGraph::kBuffering, EC_BUFFERING_DATA},
};

}  // namespace

CBaseGraph::~CBaseGraph() {
    Stop();
    ReleaseGraph();
}

HRESULT CBaseGraph::CreateGraph() {
    const auto check = [](HRESULT result, const char* failure) {
        if (FAILED(result)) KivLog(0, failure, ",hr=", result);
        return SUCCEEDED(result);
    };
    HRESULT result =
        CoCreateInstance(CLSID_FilterGraph, nullptr, CLSCTX_INPROC, IID_IGraphBuilder, KivOut(m_pGraph));
    if (!check(result, " Failed to create FilterGraph.")) return result;
    result = CoCreateInstance(CLSID_CaptureGraphBuilder2, nullptr, CLSCTX_INPROC, IID_ICaptureGraphBuilder2,
                              KivOut(m_builder));
    if (!check(result, " Failed to create CaptureGraphBuilder2.")) return result;
    result = m_builder->SetFiltergraph(m_pGraph.Get());
    if (!check(result, " Failed to SetFiltergraph.")) return result;
    result = m_pGraph->QueryInterface(IID_IMediaControl, KivOut(m_control));
    if (!check(result, " Failed to QI IMediaControl.")) return result;
    result = m_pGraph->QueryInterface(IID_IMediaEventEx, KivOut(m_events));
    check(result, " Failed to QI IMediaEventEx.");
    return result;
}

HRESULT CBaseGraph::Play() {
    if (!m_control) return S_FALSE;
    const HRESULT result = m_control->Run();
    if (SUCCEEDED(result)) return result;
    KivLog(0, "CBaseGraph::Play, IMediaControl->Run() Failed.   hr=", result);
    m_control->Stop();
    return result;
}

void CBaseGraph::Stop() {
    if (m_control) m_control->Stop();
}

void CBaseGraph::ReleaseGraph() {
    if (m_events) m_events->SetNotifyWindow(0, 0, 0);
    m_events.Reset();
    m_control.Reset();
    m_builder.Reset();
    if (!m_pGraph) return;
    KivLogThis(2, "CBaseGraph::ReleaseGraph m_pGraph.");
    m_pGraph.Reset();
    KivLogThis(2, "CBaseGraph::ReleaseGraph m_pGraph done.");
}

CBaseGraph::Event CBaseGraph::GetGraphEvent(LONG_PTR* first, LONG_PTR* second) {
    LONG code = 0;
    if (!m_events || FAILED(m_events->GetEvent(&code, first, second, 0))) return kNoEvent;
    const bool came_back = code == EC_DEVICE_LOST && *second != 0;
    for (const EventCode& known : kEventCodes)
        if (known.code == code && !came_back) return known.event;
    m_events->FreeEventParams(code, *first, *second);
    return kOtherEvent;
}

void CBaseGraph::FreeGraphEvent(Event event, LONG_PTR first, LONG_PTR second) {
    for (const EventCode& known : kEventCodes)
        if (m_events && known.event == event) m_events->FreeEventParams(known.code, first, second);
}

}  // namespace torva
