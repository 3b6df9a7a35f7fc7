#include "DShowPins.h"

#include "DShowTypes.h"

namespace torva {

void NukeDownstream(IGraphBuilder* graph, IBaseFilter* filter) {
    KivPtr<IEnumPins> pins;
    if (!graph || !filter || FAILED(filter->EnumPins(pins.Out())) || !pins) return;
    pins->Reset();
    KivPtr<IPin> pin;
    while (pins->Next(1, pin.Out(), nullptr) == S_OK) {
        KivPtr<IPin> downstream;
        PIN_INFO info{};
        if (FAILED(pin->ConnectedTo(downstream.Out())) || !downstream) continue;
        if (FAILED(downstream->QueryPinInfo(&info))) return;
        const KivPtr<IBaseFilter> owner = KivAdopt(info.pFilter);
        if (info.dir != PINDIR_INPUT) continue;
        NukeDownstream(graph, owner.Get());
        graph->Disconnect(downstream.Get());
        graph->Disconnect(pin.Get());
    }
}

bool IsFilterConnected(IBaseFilter* filter) {
    KivPtr<IEnumPins> pins;
    if (!filter || FAILED(filter->EnumPins(pins.Out())) || !pins) return false;
    KivPtr<IPin> pin;
    while (pins->Next(1, pin.Out(), nullptr) == S_OK) {
        KivPtr<IPin> other;
        if (SUCCEEDED(pin->ConnectedTo(other.Out())) && other) return true;
    }
    return false;
}

// Its filter lists the inputs first.
HRESULT GetCrossbarIndexFromIPin(IAMCrossbar* crossbar, LONG* index, IPin* pin) {
    if (!crossbar || !index || !pin) return E_POINTER;
    LONG outputs = 0, inputs = 0;
    if (FAILED(crossbar->get_PinCounts(&outputs, &inputs))) return E_FAIL;
    const auto filter = KivQueryObject<IBaseFilter>(crossbar, IID_IBaseFilter);
    KivPtr<IEnumPins> pins;
    if (!filter || FAILED(filter->EnumPins(pins.Out())) || !pins) return E_FAIL;
    KivPtr<IPin> candidate;
    for (LONG position = 0; pins->Next(1, candidate.Out(), nullptr) == S_OK; ++position) {
        if (candidate == pin) {
            *index = position - inputs;
            return S_OK;
        }
    }
    return E_FAIL;
}

}  // namespace torva
