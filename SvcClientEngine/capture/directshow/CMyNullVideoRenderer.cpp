#include "CMyNullVideoRenderer.h"

#include "DShowTypes.h"
#include "KivLog.h"
#include "KivString.h"

namespace torva {

namespace {

// It never brings an allocator of its own into the graph.
class CMyNullRendererInputPin final : public CRendererInputPin {
public:
    using CRendererInputPin::CRendererInputPin;

    HRESULT GetAllocator(IMemAllocator** allocator) override {
        if (!allocator) return E_POINTER;
        const CAutoLock lock(m_pLock);
        *allocator = KivPtr(m_pAllocator).Detach();
        return m_pAllocator ? S_OK : VFW_E_NO_ALLOCATOR;
    }
};

}  // namespace

CMyNullVideoRenderer::CMyNullVideoRenderer(HRESULT* result)
    : CBaseVideoRenderer(GUID_NULL, nullptr, nullptr, result) {}

HRESULT CMyNullVideoRenderer::CreateInstance(IGraphBuilder* graph, IBaseFilter** out) {
    HRESULT result = S_OK;
    KivPtr<IBaseFilter> renderer(new CMyNullVideoRenderer(&result));
    if (SUCCEEDED(result)) result = graph->AddFilter(renderer.Get(), KIV_W("My Null Video Renderer"));
    if (FAILED(result)) {
        KivLog(0, " Failed to Add My Null Video Renderer.  ,hr=", result);
        return result;
    }
    *out = renderer.Detach();
    return S_OK;
}

CBasePin* CMyNullVideoRenderer::GetPin(int index) {
    if (index != 0) return nullptr;
    const CAutoLock lock(&m_InterfaceLock);
    HRESULT result = S_OK;
    if (!m_pInputPin) m_pInputPin = std::make_unique<CMyNullRendererInputPin>(this, &result, KIV_W("In"));
    return m_pInputPin.get();
}

// No sample ever waits for its time.
HRESULT CMyNullVideoRenderer::GetSampleTimes(IMediaSample* sample, REFERENCE_TIME* start, REFERENCE_TIME* end) {
    if (FAILED(sample->GetTime(start, end))) return S_OK;
    if (*end < *start) return VFW_E_START_TIME_AFTER_END;
    if (!m_pClock) return S_OK;
    const HRESULT result = ShouldDrawSampleNow(sample, start, end);
    *start = *end = 0;
    return result;
}

}  // namespace torva
