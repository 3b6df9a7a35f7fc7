/*
 * Connects pins in pairs, settles the media type and the allocator between them, and moves samples
 * from output to input. Connect runs on one pin and tries types through TryConnect, which calls
 * ReceiveConnection on the other; each side keeps its own counted pointer to its peer and its own
 * copy of the type. CheckConnect, SetMediaType, CompleteConnect and BreakConnect are the steps
 * that derived pins extend. An output pin uses them to fetch the peer's IMemInputPin and agree on
 * an allocator, which Active and Inactive later commit and decommit. Connections change only while
 * the filter is stopped.
 */
#include <algorithm>
#include <string_view>

#include "CEnumerator.h"
#include "streams.h"

CBasePin::CBasePin(CBaseFilter* filter, CCritSec* lock, LPCWSTR name, PIN_DIRECTION direction)
    : m_pFilter(filter), m_pLock(lock), m_dir(direction) {
    // copy() writes no terminator and cuts a long name, so m_name must already hold zeros.
    std::basic_string_view<WCHAR>(name).copy(m_name, std::size(m_name) - 1);
}

CBasePin::~CBasePin() {
    if (m_Connected) m_Connected->Release();
}

HRESULT CBasePin::GetMediaType(int, CMediaType*) {
    return S_FALSE;
}
HRESULT CBasePin::SetMediaType(const CMediaType* type) {
    m_mt = *type;
    return S_OK;
}
HRESULT CBasePin::CheckConnect(IPin* pin) {
    PIN_DIRECTION direction;
    pin->QueryDirection(&direction);
    return direction != m_dir ? S_OK : VFW_E_INVALID_DIRECTION;
}
HRESULT CBasePin::CompleteConnect(IPin*) {
    return S_OK;
}
HRESULT CBasePin::BreakConnect() {
    return S_OK;
}
HRESULT CBasePin::Active() {
    return S_OK;
}
HRESULT CBasePin::Inactive() {
    return S_OK;
}

HRESULT CBasePin::QueryInterface(REFIID id, void** out) {
    if (!out) return E_POINTER;
    if (id == IID_IPin || id == IID_IUnknown) return GetInterface(static_cast<IPin*>(this), out);
    *out = nullptr;
    return E_NOINTERFACE;
}

// The first type that both sides take, those offered by this pin before the receiver's.
HRESULT CBasePin::Connect(IPin* receiver, const AM_MEDIA_TYPE* type) {
    if (!receiver) return E_POINTER;
    const CAutoLock lock(m_pLock);
    if (m_Connected) return VFW_E_ALREADY_CONNECTED;
    if (!m_pFilter->IsStopped()) return VFW_E_NOT_STOPPED;
    HRESULT result = CheckConnect(receiver);
    if (FAILED(result)) {
        BreakConnect();
        return result;
    }
    // A type with a format is complete and is the only one tried; without one it merely narrows
    // the search by its major type, where GUID_NULL lets every type through.
    if (type && type->formattype != GUID_NULL) {
        result = TryConnect(receiver, *type);
        if (FAILED(result)) BreakConnect();
        return result;
    }
    HRESULT failure = VFW_E_NO_ACCEPTABLE_TYPES;
    for (IPin* const side : {static_cast<IPin*>(this), receiver}) {
        KivPtr<IEnumMediaTypes> types;
        if (FAILED(side->EnumMediaTypes(types.Out()))) continue;
        AM_MEDIA_TYPE* offered = nullptr;
        while (types->Next(1, &offered, nullptr) == S_OK) {
            const CMediaType candidate(*offered);
            DeleteMediaType(offered);
            if (type && type->majortype != GUID_NULL && type->majortype != candidate.majortype) continue;
            result = TryConnect(receiver, candidate);
            if (SUCCEEDED(result)) return result;
            // What isn't about the type is worth more to the caller.
            if (result != VFW_E_TYPE_NOT_ACCEPTED && result != E_FAIL && result != E_INVALIDARG)
                failure = result;
        }
    }
    // Waits until all types have failed: CheckConnect ran once, and the IMemInputPin that an
    // output pin fetched there serves each attempt.
    BreakConnect();
    return failure;
}

// Returns with the connection complete or with m_Connected and m_mt reset, so that the next type
// starts afresh. A CheckMediaType answer of S_FALSE counts as a refusal although it is no failure
// code.
HRESULT CBasePin::TryConnect(IPin* receiver, const CMediaType& type) {
    HRESULT result = CheckMediaType(&type);
    if (result != S_OK) return FAILED(result) ? result : VFW_E_TYPE_NOT_ACCEPTED;
    // Set first, so the steps below already see the peer.
    m_Connected = KivPtr(receiver).Detach();
    result = SetMediaType(&type);
    if (SUCCEEDED(result)) result = receiver->ReceiveConnection(this, &type);
    if (SUCCEEDED(result)) {
        result = CompleteConnect(receiver);
        if (SUCCEEDED(result)) return result;
        // The receiver has finished its half by now and must be told to undo it.
        receiver->Disconnect();
    }
    m_Connected->Release();
    m_Connected = nullptr;
    m_mt = {};
    return result;
}

// The receiving half of TryConnect, called while the connecting pin still holds its own lock. It
// checks direction and type for itself; once past the state checks, a failure at any step leaves
// m_Connected empty and runs BreakConnect.
HRESULT CBasePin::ReceiveConnection(IPin* connector, const AM_MEDIA_TYPE* type) {
    if (!connector || !type) return E_POINTER;
    const CAutoLock lock(m_pLock);
    if (m_Connected) return VFW_E_ALREADY_CONNECTED;
    if (!m_pFilter->IsStopped()) return VFW_E_NOT_STOPPED;
    const CMediaType offered(*type);
    HRESULT result = CheckConnect(connector);
    if (SUCCEEDED(result)) result = CheckMediaType(&offered);
    if (result == S_OK) {
        m_Connected = KivPtr(connector).Detach();
        result = SetMediaType(&offered);
        if (SUCCEEDED(result)) result = CompleteConnect(connector);
        if (SUCCEEDED(result)) return result;
        m_Connected->Release();
        m_Connected = nullptr;
    }
    BreakConnect();
    // S_FALSE from CheckMediaType gets here too and must not look like success.
    return FAILED(result) ? result : VFW_E_TYPE_NOT_ACCEPTED;
}

// Undoes this side only; the peer needs a Disconnect of its own. BreakConnect runs while
// m_Connected is still set, so overrides can reach the peer.
HRESULT CBasePin::Disconnect() {
    const CAutoLock lock(m_pLock);
    if (!m_pFilter->IsStopped()) return VFW_E_NOT_STOPPED;
    if (!m_Connected) return S_FALSE;
    BreakConnect();
    m_Connected->Release();
    m_Connected = nullptr;
    return S_OK;
}

HRESULT CBasePin::ConnectedTo(IPin** pin) {
    if (!pin) return E_POINTER;
    *pin = KivPtr(m_Connected).Detach();
    return m_Connected ? S_OK : VFW_E_NOT_CONNECTED;
}

HRESULT CBasePin::ConnectionMediaType(AM_MEDIA_TYPE* type) {
    if (!type) return E_POINTER;
    const CAutoLock lock(m_pLock);
    return m_Connected ? CopyMediaType(type, &m_mt) : VFW_E_NOT_CONNECTED;
}

HRESULT CBasePin::QueryPinInfo(PIN_INFO* info) {
    if (!info) return E_POINTER;
    info->pFilter = KivPtr<IBaseFilter>(m_pFilter).Detach();
    info->dir = m_dir;
    std::copy(std::begin(m_name), std::end(m_name), info->achName);
    return S_OK;
}

HRESULT CBasePin::QueryDirection(PIN_DIRECTION* direction) {
    if (!direction) return E_POINTER;
    *direction = m_dir;
    return S_OK;
}

HRESULT CBasePin::QueryId(LPWSTR* id) {
    if (!id) return E_POINTER;
    *id = static_cast<LPWSTR>(CoTaskMemAlloc(sizeof(m_name)));
    if (!*id) return E_OUTOFMEMORY;
    // The whole array goes over, terminator included; the caller frees it with CoTaskMemFree.
    std::copy(std::begin(m_name), std::end(m_name), *id);
    return S_OK;
}

HRESULT CBasePin::QueryAccept(const AM_MEDIA_TYPE* type) {
    if (!type) return E_POINTER;
    const CMediaType asked(*type);
    return CheckMediaType(&asked) == S_OK ? S_OK : S_FALSE;
}

HRESULT CBasePin::EnumMediaTypes(IEnumMediaTypes** types) {
    if (!types) return E_POINTER;
    std::vector<CMediaType> list;
    CMediaType type;
    // Positions are asked from 0 until one doesn't return S_OK, so a gap would hide the types
    // after it.
    for (int i = 0; GetMediaType(i, &type) == S_OK; ++i) list.push_back(type);
    using Enumerator = CEnumerator<IEnumMediaTypes, AM_MEDIA_TYPE, CMediaType>;
    *types = KivPtr<IEnumMediaTypes>(new Enumerator(IID_IEnumMediaTypes, std::move(list))).Detach();
    return S_OK;
}

CBaseOutputPin::CBaseOutputPin(CBaseFilter* filter, CCritSec* lock, LPCWSTR name)
    : CBasePin(filter, lock, name, PINDIR_OUTPUT) {}

HRESULT CBaseOutputPin::CheckConnect(IPin* pin) {
    const HRESULT result = CBasePin::CheckConnect(pin);
    if (FAILED(result)) return result;
    // The reference lands in m_pInputPin and stays until BreakConnect, which Connect therefore
    // calls on failure too.
    return pin->QueryInterface(IID_IMemInputPin, reinterpret_cast<void**>(&m_pInputPin));
}

HRESULT CBaseOutputPin::CompleteConnect(IPin*) {
    return DecideAllocator(m_pInputPin, &m_pAllocator);
}

HRESULT CBaseOutputPin::BreakConnect() {
    if (m_pAllocator) m_pAllocator->Release();
    if (m_pInputPin) m_pInputPin->Release();
    m_pAllocator = nullptr;
    m_pInputPin = nullptr;
    return S_OK;
}

// Prefers the receiver's allocator and makes one only if it has none to give. The caller's pointer
// is written last, so a failure leaves it untouched and the chosen allocator is released with the
// local.
HRESULT CBaseOutputPin::DecideAllocator(IMemInputPin* receiver, IMemAllocator** allocator) {
    ALLOCATOR_PROPERTIES properties{};
    receiver->GetAllocatorRequirements(&properties);
    // CMemAllocator refuses an alignment of 0; 1 means that any address will do.
    if (properties.cbAlign == 0) properties.cbAlign = 1;
    KivPtr<IMemAllocator> chosen;
    HRESULT result = receiver->GetAllocator(chosen.Out());
    if (FAILED(result)) result = CreateMemoryAllocator(chosen.Out());
    if (SUCCEEDED(result)) result = DecideBufferSize(chosen.Get(), &properties);
    if (SUCCEEDED(result)) result = receiver->NotifyAllocator(chosen.Get(), FALSE);
    if (SUCCEEDED(result)) *allocator = chosen.Detach();
    return result;
}

HRESULT CBaseOutputPin::GetDeliveryBuffer(IMediaSample** sample, DWORD flags) {
    return m_pAllocator ? m_pAllocator->GetBuffer(sample, nullptr, nullptr, flags) : E_NOINTERFACE;
}

HRESULT CBaseOutputPin::Deliver(IMediaSample* sample) {
    return m_pInputPin ? m_pInputPin->Receive(sample) : VFW_E_NOT_CONNECTED;
}

HRESULT CBaseOutputPin::Active() {
    return m_pAllocator ? m_pAllocator->Commit() : VFW_E_NO_ALLOCATOR;
}

HRESULT CBaseOutputPin::Inactive() {
    return m_pAllocator ? m_pAllocator->Decommit() : VFW_E_NO_ALLOCATOR;
}

CBaseInputPin::CBaseInputPin(CBaseFilter* filter, CCritSec* lock, LPCWSTR name)
    : CBasePin(filter, lock, name, PINDIR_INPUT) {}

HRESULT CBaseInputPin::QueryInterface(REFIID id, void** out) {
    if (id == IID_IMemInputPin) return GetInterface(static_cast<IMemInputPin*>(this), out);
    return CBasePin::QueryInterface(id, out);
}

HRESULT CBaseInputPin::BreakConnect() {
    if (m_pAllocator) m_pAllocator->Release();
    m_pAllocator = nullptr;
    return S_OK;
}

// Wakes whoever waits for a buffer upstream.
HRESULT CBaseInputPin::Inactive() {
    return m_pAllocator ? m_pAllocator->Decommit() : VFW_E_NO_ALLOCATOR;
}

// Made on first request and kept, so repeated calls return the same one until NotifyAllocator or
// BreakConnect drops it.
HRESULT CBaseInputPin::GetAllocator(IMemAllocator** allocator) {
    if (!allocator) return E_POINTER;
    const CAutoLock lock(m_pLock);
    if (!m_pAllocator) {
        const HRESULT result = CreateMemoryAllocator(&m_pAllocator);
        if (FAILED(result)) return result;
    }
    *allocator = KivPtr(m_pAllocator).Detach();
    return S_OK;
}

HRESULT CBaseInputPin::NotifyAllocator(IMemAllocator* allocator, BOOL) {
    if (!allocator) return E_POINTER;
    const CAutoLock lock(m_pLock);
    // Holds the old reference until the new one is taken, as the allocator may be the very one
    // that GetAllocator gave out.
    KivPtr<IMemAllocator> replaced = KivAdopt(m_pAllocator);
    m_pAllocator = KivPtr(allocator).Detach();
    return S_OK;
}

HRESULT CBaseInputPin::Receive(IMediaSample* sample) {
    if (!sample) return E_POINTER;
    return m_pFilter->IsStopped() ? VFW_E_WRONG_STATE : S_OK;
}

// Stops at the first sample not answered with S_OK and leaves its index in processed: of three, if
// the second is refused, processed is 1.
HRESULT CBaseInputPin::ReceiveMultiple(IMediaSample** samples, LONG count, LONG* processed) {
    for (*processed = 0; *processed < count; ++*processed) {
        const HRESULT result = Receive(samples[*processed]);
        if (result != S_OK) return result;
    }
    return S_OK;
}
