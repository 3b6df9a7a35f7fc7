#pragma once

#include "KivPtr.h"
#include "streams.h"

// Finds a camera's pins in a graph and joins them to others. Pins are joined as they are: there are no
// converters to put in between.
class CCaptureGraph final : public CUnknown, public ICaptureGraphBuilder2 {
public:
    DECLARE_IUNKNOWN

    CCaptureGraph() : CUnknown(nullptr, nullptr) {}
    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override;

    HRESULT SetFiltergraph(IGraphBuilder* graph) override;
    HRESULT FindInterface(const GUID* category, const GUID* type, IBaseFilter* filter, REFIID id,
                          void** out) override;
    HRESULT RenderStream(const GUID* category, const GUID* type, IUnknown* source, IBaseFilter* intermediate,
                         IBaseFilter* sink) override;
    HRESULT FindPin(IUnknown* source, PIN_DIRECTION direction, const GUID* category, const GUID* type,
                    BOOL unconnected, int index, IPin** pin) override;

private:
    void AddCrossbar(IBaseFilter* filter);

    KivPtr<IGraphBuilder> m_graph;
};
