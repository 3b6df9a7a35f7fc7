/*
 * Passes samples from one input to one output and lets Transform change them where they lie. If
 * both pins use the same allocator, the incoming sample itself goes on; otherwise Copy first moves
 * it into a buffer of the output's. Both pins check types against CheckInputType, and the output
 * offers the type the input has. m_csFilter guards state and connections, m_csReceive the sample
 * under way; Stop takes them in that order.
 */
#include <algorithm>
#include <cstring>

#include "KivPtr.h"
#include "streams.h"

CTransInPlaceFilter::CTransInPlaceFilter(LPCSTR name, LPUNKNOWN outer, REFCLSID class_id, HRESULT*, bool)
    : CBaseFilter(name, outer, &m_csFilter, class_id) {}

// The output's DecideAllocator makes them equal by passing the input's allocator on. They can
// differ if the output connected first or upstream switched allocators later.
bool CTransInPlaceFilter::UsingDifferentAllocators() const {
    return m_pInput->PeekAllocator() != m_pOutput->PeekAllocator();
}

// The allocators go first: their end wakes whoever waits for a buffer with m_csReceive held.
HRESULT CTransInPlaceFilter::Stop() {
    const CAutoLock lock(&m_csFilter);
    if (m_State == State_Stopped) return S_OK;
    for (CBasePin* const pin :
         {static_cast<CBasePin*>(m_pInput.get()), static_cast<CBasePin*>(m_pOutput.get())}) {
        if (pin->IsConnected()) pin->Inactive();
    }
    // Waits for the sample under way, so none is in Transform once the state is stopped.
    const CAutoLock receive_lock(&m_csReceive);
    m_State = State_Stopped;
    return S_OK;
}

HRESULT CTransInPlaceFilter::Receive(IMediaSample* sample) {
    const CAutoLock lock(&m_csReceive);
    // Names the base class because the pin's own Receive calls back into this method.
    HRESULT result = m_pInput->CBaseInputPin::Receive(sample);
    if (result != S_OK) return result;
    KivPtr<IMediaSample> passed(sample);
    if (m_pOutput->IsConnected() && UsingDifferentAllocators()) {
        result = Copy(sample, passed.Out());
        if (FAILED(result)) return result;
    }
    result = Transform(passed.Get());
    // S_FALSE from Transform means that the sample is dropped, which isn't an error for the
    // sender.
    if (result == S_FALSE || !m_pOutput->IsConnected()) return S_OK;
    return FAILED(result) ? result : m_pOutput->Deliver(passed.Get());
}

HRESULT CTransInPlaceFilter::Copy(IMediaSample* source, IMediaSample** copy) {
    const HRESULT result = m_pOutput->GetDeliveryBuffer(copy, 0);
    if (FAILED(result)) return result;
    IMediaSample& target = **copy;
    REFERENCE_TIME start, end;
    const HRESULT has_time = source->GetTime(&start, &end);
    // With VFW_S_NO_STOP_TIME the end is made up, so the copy gets only the start.
    if (SUCCEEDED(has_time)) target.SetTime(&start, has_time == S_OK ? &end : nullptr);
    target.SetSyncPoint(source->IsSyncPoint() == S_OK);
    target.SetDiscontinuity(source->IsDiscontinuity() == S_OK);
    target.SetPreroll(source->IsPreroll() == S_OK);
    BYTE *from = nullptr, *to = nullptr;
    source->GetPointer(&from);
    target.GetPointer(&to);
    // A source of 5000 bytes is cut to 4096 if the target holds no more.
    const LONG length = std::min(source->GetActualDataLength(), target.GetSize());
    if (from && to && length > 0) std::memcpy(to, from, length);
    return target.SetActualDataLength(length);
}

CTransInPlaceInputPin::CTransInPlaceInputPin(LPCSTR, CTransInPlaceFilter* filter, HRESULT*, LPCWSTR name)
    : CBaseInputPin(filter, &filter->m_csFilter, name), m_pTIPFilter(filter) {}

HRESULT CTransInPlaceInputPin::CheckMediaType(const CMediaType* type) {
    return m_pTIPFilter->CheckInputType(type);
}
HRESULT CTransInPlaceInputPin::Receive(IMediaSample* sample) {
    return m_pTIPFilter->Receive(sample);
}

CTransInPlaceOutputPin::CTransInPlaceOutputPin(LPCSTR, CTransInPlaceFilter* filter, HRESULT*, LPCWSTR name)
    : CBaseOutputPin(filter, &filter->m_csFilter, name), m_pTIPFilter(filter) {}

HRESULT CTransInPlaceOutputPin::CheckMediaType(const CMediaType* type) {
    return m_pTIPFilter->CheckInputType(type);
}

HRESULT CTransInPlaceOutputPin::GetMediaType(int position, CMediaType* type) {
    // Before the input is connected there is nothing to offer, so Connect goes on to the
    // receiver's types.
    if (position != 0 || !m_pTIPFilter->m_pInput->IsConnected()) return S_FALSE;
    *type = m_pTIPFilter->m_pInput->CurrentMediaType();
    return S_OK;
}

// Buffers like those that come in.
HRESULT CTransInPlaceOutputPin::DecideBufferSize(IMemAllocator* allocator, ALLOCATOR_PROPERTIES* properties) {
    IMemAllocator* const incoming = m_pTIPFilter->m_pInput->PeekAllocator();
    if (incoming) incoming->GetProperties(properties);
    ALLOCATOR_PROPERTIES actual;
    const HRESULT result = allocator->SetProperties(properties, &actual);
    if (FAILED(result)) return result;
    return actual.cbBuffer >= properties->cbBuffer ? S_OK : E_FAIL;
}

HRESULT CTransInPlaceOutputPin::DecideAllocator(IMemInputPin* receiver, IMemAllocator** allocator) {
    IMemAllocator* const incoming = m_pTIPFilter->m_pInput->PeekAllocator();
    if (!incoming) return CBaseOutputPin::DecideAllocator(receiver, allocator);
    // A receiver that refuses the incoming allocator fails the connection, as no other is tried.
    const HRESULT result = receiver->NotifyAllocator(incoming, FALSE);
    if (SUCCEEDED(result)) *allocator = KivPtr(incoming).Detach();
    return result;
}
