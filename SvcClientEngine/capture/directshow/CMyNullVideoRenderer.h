#pragma once

#include "streams.h"

namespace torva {

// Ends a graph: takes any video and throws it away at once.
class CMyNullVideoRenderer final : public CBaseVideoRenderer {
public:
    static HRESULT CreateInstance(IGraphBuilder* graph, IBaseFilter** out);

    CBasePin* GetPin(int index) override;
    HRESULT CheckMediaType(const CMediaType*) override { return S_OK; }
    HRESULT DoRenderSample(IMediaSample*) override { return S_OK; }
    HRESULT GetSampleTimes(IMediaSample* sample, REFERENCE_TIME* start, REFERENCE_TIME* end) override;

private:
    explicit CMyNullVideoRenderer(HRESULT* result);
};

}  // namespace torva
