/*
 * Draws samples as they arrive, leaving the drawing itself to DoRenderSample. The input pin passes
 * its connection steps and samples to the renderer and shares its lock. Each sample goes from the
 * pin's state check through GetSampleTimes, which can have it dropped.
 */
#include "streams.h"

CBaseVideoRenderer::CBaseVideoRenderer(REFCLSID class_id, LPCSTR name, LPUNKNOWN outer, HRESULT*)
    : CBaseFilter(name, outer, &m_InterfaceLock, class_id) {}

HRESULT CBaseVideoRenderer::Pause() {
    // Set before the pins become active. Run on a stopped renderer gets here too, and pausing a
    // running one sets it again.
    m_is_first = true;
    return CBaseFilter::Pause();
}

HRESULT CBaseVideoRenderer::GetSampleTimes(IMediaSample* sample, REFERENCE_TIME* start, REFERENCE_TIME* end) {
    // Without a time or a clock there is nothing to be late for, so the sample is drawn.
    if (FAILED(sample->GetTime(start, end)) || !m_pClock) return S_OK;
    return *end < *start ? VFW_E_START_TIME_AFTER_END : ShouldDrawSampleNow(sample, start, end);
}

// Live pictures are never early, so none waits here.
HRESULT CBaseVideoRenderer::Receive(IMediaSample* sample) {
    if (m_is_first.exchange(false)) OnReceiveFirstSample(sample);
    REFERENCE_TIME start = 0, end = 0;
    // A dropped sample still returns S_OK, so the sender keeps going.
    return FAILED(GetSampleTimes(sample, &start, &end)) ? S_OK : DoRenderSample(sample);
}

CRendererInputPin::CRendererInputPin(CBaseVideoRenderer* renderer, HRESULT*, LPCWSTR name)
    : CBaseInputPin(renderer, &renderer->m_InterfaceLock, name), m_pRenderer(renderer) {}

HRESULT CRendererInputPin::CheckMediaType(const CMediaType* type) {
    return m_pRenderer->CheckMediaType(type);
}
HRESULT CRendererInputPin::SetMediaType(const CMediaType* type) {
    const HRESULT result = CBaseInputPin::SetMediaType(type);
    return FAILED(result) ? result : m_pRenderer->SetMediaType(type);
}
HRESULT CRendererInputPin::CompleteConnect(IPin* pin) {
    return m_pRenderer->CompleteConnect(pin);
}
HRESULT CRendererInputPin::BreakConnect() {
    m_pRenderer->BreakConnect();
    return CBaseInputPin::BreakConnect();
}
HRESULT CRendererInputPin::Receive(IMediaSample* sample) {
    const HRESULT result = CBaseInputPin::Receive(sample);
    return result != S_OK ? result : m_pRenderer->Receive(sample);
}
