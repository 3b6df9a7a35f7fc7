/*
 * Provides the reference counting behind COM objects and the filter's half of a DirectShow graph:
 * state, clock, pins and place in the graph. Starting and stopping go from the state methods
 * through ForConnectedPins to the pins' Active and Inactive, under m_pLock. Pins are activated
 * only on the way from stopped to paused, so Run on a stopped filter passes through Pause.
 * Interfaces handed to callers carry a reference that is theirs to release.
 */
#include <algorithm>
#include <string_view>

#include "CEnumerator.h"
#include "streams.h"

namespace {

using WideView = std::basic_string_view<WCHAR>;

}  // namespace

HRESULT CUnknown::NonDelegatingQueryInterface(REFIID, void** out) {
    if (!out) return E_POINTER;
    *out = nullptr;
    return E_NOINTERFACE;
}
ULONG CUnknown::NonDelegatingAddRef() {
    return ++m_cRef;
}
// The count is kept in a local because m_cRef is gone once the object has deleted itself.
ULONG CUnknown::NonDelegatingRelease() {
    const ULONG left = --m_cRef;
    if (left == 0) delete this;
    return left;
}

// Takes the reference that the caller must release. Callers cast to the wanted interface first,
// since the pointer is passed on as it is.
HRESULT GetInterface(LPUNKNOWN object, void** out) {
    if (!out) return E_POINTER;
    object->AddRef();
    *out = object;
    return S_OK;
}

CBaseFilter::CBaseFilter(LPCSTR name, LPUNKNOWN outer, CCritSec* lock, REFCLSID class_id)
    : CUnknown(name, outer), m_pLock(lock), m_clsid(class_id) {}

CBaseFilter::~CBaseFilter() {
    if (m_pClock) m_pClock->Release();
}

HRESULT CBaseFilter::NonDelegatingQueryInterface(REFIID id, void** out) {
    if (id == IID_IBaseFilter || id == IID_IMediaFilter || id == IID_IPersist || id == IID_IUnknown)
        return GetInterface(static_cast<IBaseFilter*>(this), out);
    return CUnknown::NonDelegatingQueryInterface(id, out);
}

HRESULT CBaseFilter::GetClassID(CLSID* class_id) {
    *class_id = m_clsid;
    return S_OK;
}

HRESULT CBaseFilter::ForConnectedPins(HRESULT (CBasePin::*call)()) {
    for (int i = 0; i < GetPinCount(); ++i) {
        CBasePin* const pin = GetPin(i);
        if (!pin || !pin->IsConnected()) continue;
        const HRESULT result = (pin->*call)();
        if (FAILED(result)) return result;
    }
    return S_OK;
}

HRESULT CBaseFilter::Stop() {
    const CAutoLock lock(m_pLock);
    const HRESULT result = m_State == State_Stopped ? S_OK : ForConnectedPins(&CBasePin::Inactive);
    // The state becomes stopped even when a pin fails; the first failure is still returned.
    m_State = State_Stopped;
    return result;
}

HRESULT CBaseFilter::Pause() {
    const CAutoLock lock(m_pLock);
    if (m_State == State_Stopped) {
        const HRESULT result = ForConnectedPins(&CBasePin::Active);
        if (FAILED(result)) return result;
    }
    m_State = State_Paused;
    return S_OK;
}

HRESULT CBaseFilter::Run(REFERENCE_TIME) {
    const CAutoLock lock(m_pLock);
    if (m_State == State_Stopped) {
        // Pause is virtual and takes m_pLock a second time, so the lock must be recursive.
        const HRESULT result = Pause();
        if (FAILED(result)) return result;
    }
    m_State = State_Running;
    return S_OK;
}

HRESULT CBaseFilter::GetState(DWORD, FILTER_STATE* state) {
    *state = m_State;
    return S_OK;
}

HRESULT CBaseFilter::SetSyncSource(IReferenceClock* clock) {
    const CAutoLock lock(m_pLock);
    // The new clock gains its reference before the old one loses its own, so setting the same
    // clock again can't destroy it.
    if (clock) clock->AddRef();
    if (m_pClock) m_pClock->Release();
    m_pClock = clock;
    return S_OK;
}

HRESULT CBaseFilter::GetSyncSource(IReferenceClock** clock) {
    const CAutoLock lock(m_pLock);
    if (m_pClock) m_pClock->AddRef();
    *clock = m_pClock;
    return S_OK;
}

HRESULT CBaseFilter::EnumPins(IEnumPins** pins) {
    if (!pins) return E_POINTER;
    std::vector<KivPtr<IPin>> list;
    for (int i = 0; i < GetPinCount(); ++i) list.emplace_back(static_cast<IPin*>(GetPin(i)));
    *pins = KivPtr<IEnumPins>(new CEnumerator<IEnumPins, IPin>(IID_IEnumPins, std::move(list))).Detach();
    return S_OK;
}

HRESULT CBaseFilter::FindPin(LPCWSTR id, IPin** pin) {
    *pin = nullptr;
    for (int i = 0; i < GetPinCount(); ++i) {
        LPWSTR other = nullptr;
        GetPin(i)->QueryId(&other);
        const bool found = WideView(other) == id;
        CoTaskMemFree(other);
        if (!found) continue;
        *pin = KivPtr<IPin>(GetPin(i)).Detach();
        return S_OK;
    }
    return VFW_E_NOT_FOUND;
}

HRESULT CBaseFilter::QueryFilterInfo(FILTER_INFO* info) {
    const CAutoLock lock(m_pLock);
    std::copy(std::begin(m_name), std::end(m_name), info->achName);
    info->pGraph = KivPtr(m_pGraph).Detach();
    return S_OK;
}

HRESULT CBaseFilter::JoinFilterGraph(IFilterGraph* graph, LPCWSTR name) {
    const CAutoLock lock(m_pLock);
    // Not counted: the graph holds its filters, and a reference back would keep both alive for
    // good.
    m_pGraph = graph;
    const WideView text = name ? name : WideView();
    std::fill(std::begin(m_name), std::end(m_name), 0);
    // Stops one short of the end, so a long name is cut and the zeros filled in above still end
    // it.
    text.copy(m_name, std::size(m_name) - 1);
    return S_OK;
}

HRESULT CBaseFilter::QueryVendorInfo(LPWSTR*) {
    return E_NOTIMPL;
}
