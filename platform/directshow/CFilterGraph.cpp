/*
 * Keeps a list of filters and starts and stops them in an order worked out from their pin
 * connections. AddFilter and RemoveFilter maintain the list, while Run and Stop walk it from the
 * receivers back to the sources. Events take a path of their own: Notify queues them and GetEvent
 * hands them out under a separate lock, so that a filter can report one while another thread holds
 * the graph's lock.
 */
#include "CFilterGraph.h"

#include <algorithm>

#include "CEnumerator.h"
#include "Fault.h"
#include "PinList.h"

CFilterGraph::~CFilterGraph() {
    Stop();
    while (!m_filters.empty()) RemoveFilter(m_filters.back().Get());
    // Events that nobody fetched still own what came with them, for EC_DEVICE_LOST a reference to
    // an object.
    for (const Event& event : m_events) FreeEventParams(event.code, event.first, event.second);
}

HRESULT CFilterGraph::NonDelegatingQueryInterface(REFIID id, void** out) {
    // IUnknown is inherited through several bases, so one of them is fixed here: COM compares this
    // pointer to tell whether two interfaces belong to one object.
    if (id == IID_IGraphBuilder || id == IID_IFilterGraph || id == IID_IUnknown)
        return GetInterface(static_cast<IGraphBuilder*>(this), out);
    if (id == IID_IMediaControl) return GetInterface(static_cast<IMediaControl*>(this), out);
    if (id == IID_IMediaEventEx) return GetInterface(static_cast<IMediaEventEx*>(this), out);
    if (id == IID_IMediaEventSink) return GetInterface(static_cast<IMediaEventSink*>(this), out);
    return CUnknown::NonDelegatingQueryInterface(id, out);
}

HRESULT CFilterGraph::AddFilter(IBaseFilter* filter, LPCWSTR name) {
    if (!filter) return E_POINTER;
    if (const HRESULT fault = TakeFault("IFilterGraph::AddFilter")) return fault;
    const CAutoLock lock(&m_lock);
    m_filters.emplace_back(filter);
    return filter->JoinFilterGraph(this, name);
}

HRESULT CFilterGraph::RemoveFilter(IBaseFilter* filter) {
    if (const HRESULT fault = TakeFault("IFilterGraph::RemoveFilter")) return fault;
    const CAutoLock lock(&m_lock);
    const auto found = std::find(m_filters.begin(), m_filters.end(), filter);
    if (found == m_filters.end()) return VFW_E_NOT_IN_GRAPH;
    for (const PIN_DIRECTION direction : {PINDIR_INPUT, PINDIR_OUTPUT}) {
        for (const auto& pin : ListPins(filter, direction)) {
            // Each pin keeps its own record of a connection, so both ends have to be disconnected.
            if (const KivPtr<IPin> peer = GetPeer(*pin)) peer->Disconnect();
            pin->Disconnect();
        }
    }
    // Holds a reference past the erase, which may drop the list's last one, so that
    // JoinFilterGraph still has an object to be called on.
    const KivPtr<IBaseFilter> removed = *found;
    m_filters.erase(found);
    return removed->JoinFilterGraph(nullptr, nullptr);
}

HRESULT CFilterGraph::EnumFilters(IEnumFilters** filters) {
    if (!filters) return E_POINTER;
    const CAutoLock lock(&m_lock);
    using Enumerator = CEnumerator<IEnumFilters, IBaseFilter>;
    *filters = KivPtr<IEnumFilters>(new Enumerator(IID_IEnumFilters, m_filters)).Detach();
    return S_OK;
}

HRESULT CFilterGraph::Disconnect(IPin* pin) {
    return pin ? pin->Disconnect() : E_POINTER;
}

// Adds whatever the filter sends to before the filter itself. A chain of source, transform and
// renderer gives renderer, transform, source, whichever of them is visited first; the search keeps
// a filter that is reached by two paths from being listed twice.
void CFilterGraph::AddFromTheEnd(IBaseFilter* filter, Filters& ordered) {
    if (std::find(ordered.begin(), ordered.end(), filter) != ordered.end()) return;
    for (const auto& pin : ListPins(filter, PINDIR_OUTPUT))
        if (const KivPtr<IPin> peer = GetPeer(*pin)) AddFromTheEnd(GetFilter(*peer).Get(), ordered);
    ordered.emplace_back(filter);
}

// Whoever receives starts first, so that nobody sends to a filter that isn't ready, and stops first, so that
// nobody waits for it.
CFilterGraph::Filters CFilterGraph::GetFromTheEnd() const {
    Filters ordered;
    for (const auto& filter : m_filters) AddFromTheEnd(filter.Get(), ordered);
    return ordered;
}

HRESULT CFilterGraph::Run() {
    if (const HRESULT fault = TakeFault("IMediaControl::Run")) return fault;
    const CAutoLock lock(&m_lock);
    const Filters filters = GetFromTheEnd();
    HRESULT result = S_OK;
    // Every filter is paused before the first one runs. After a failure the remaining calls are
    // skipped and that result is returned; a success code such as S_FALSE lets the loops go on.
    for (const auto& filter : filters)
        if (SUCCEEDED(result)) result = filter->Pause();
    for (const auto& filter : filters)
        if (SUCCEEDED(result)) result = filter->Run(0);
    return result;
}

HRESULT CFilterGraph::Stop() {
    const CAutoLock lock(&m_lock);
    for (const auto& filter : GetFromTheEnd()) filter->Stop();
    return S_OK;
}

HRESULT CFilterGraph::Notify(LONG code, LONG_PTR first, LONG_PTR second) {
    const std::lock_guard lock(m_events_lock);
    m_events.push_back({code, first, second});
    return S_OK;
}

// Doesn't wait, whatever time is asked for. What the event owns passes to the caller, who gives it
// back through FreeEventParams.
HRESULT CFilterGraph::GetEvent(LONG* code, LONG_PTR* first, LONG_PTR* second, LONG) {
    const std::lock_guard lock(m_events_lock);
    if (m_events.empty()) return E_ABORT;
    *code = m_events.front().code;
    *first = m_events.front().first;
    *second = m_events.front().second;
    m_events.pop_front();
    return S_OK;
}

HRESULT CFilterGraph::FreeEventParams(LONG code, LONG_PTR first, LONG_PTR) {
    if (code == EC_DEVICE_LOST && first) reinterpret_cast<IUnknown*>(first)->Release();
    return S_OK;
}
