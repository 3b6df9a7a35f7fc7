/*
 * Declares one object that builds the graph, controls it and passes on its events. Two locks split
 * its state: one covers the filter list and the walks over it, the other the event queue.
 * Reporting an event therefore doesn't wait for filters that are just being started or stopped.
 */
#pragma once

#include <deque>
#include <vector>

#include "KivPtr.h"
#include "streams.h"

// Filters that are joined by their pins, and start and stop together.
class CFilterGraph final : public CUnknown,
                           public IGraphBuilder,
                           public IMediaControl,
                           public IMediaEventEx,
                           public IMediaEventSink {
public:
    DECLARE_IUNKNOWN

    CFilterGraph() : CUnknown(nullptr, nullptr) {}
    ~CFilterGraph() override;
    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override;

    HRESULT AddFilter(IBaseFilter* filter, LPCWSTR name) override;
    HRESULT RemoveFilter(IBaseFilter* filter) override;
    HRESULT EnumFilters(IEnumFilters** filters) override;
    HRESULT Disconnect(IPin* pin) override;

    HRESULT Run() override;
    HRESULT Stop() override;

    HRESULT GetEvent(LONG* code, LONG_PTR* first, LONG_PTR* second, LONG milliseconds) override;
    HRESULT FreeEventParams(LONG code, LONG_PTR first, LONG_PTR second) override;
    // Accepts a window but tells it nothing; events have to be fetched with GetEvent.
    HRESULT SetNotifyWindow(OAHWND, LONG, LONG_PTR) override { return S_OK; }
    HRESULT Notify(LONG code, LONG_PTR first, LONG_PTR second) override;

private:
    using Filters = std::vector<KivPtr<IBaseFilter>>;
    struct Event {
        LONG code;
        // For EC_DEVICE_LOST the first is a counted object: Notify takes over the sender's
        // reference without adding one.
        LONG_PTR first, second;
    };

    // Call it with m_lock held, as it reads m_filters without locking.
    Filters GetFromTheEnd() const;
    static void AddFromTheEnd(IBaseFilter* filter, Filters& ordered);

    CCritSec m_lock;
    Filters m_filters;  // guarded by m_lock
    std::mutex m_events_lock;
    std::deque<Event> m_events;  // guarded by m_events_lock
};
