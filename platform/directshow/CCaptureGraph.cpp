/*
 * Finds pins on a filter by direction, category, major type and connection, and connects them
 * directly. FindInterface and RenderStream both rest on FindPin. FindInterface also brings in a
 * crossbar for a camera with a free analog input, which works only once SetFiltergraph has given a
 * graph; RenderStream adds none.
 */
#include "CCaptureGraph.h"

#include "CCrossbar.h"
#include "Fault.h"
#include "PinList.h"

namespace {

// Gives null for a null object or a refused interface. The reference from QueryInterface is taken
// over, not counted again. The cast is unchecked, so Interface and id must name the same
// interface.
template <class Interface>
KivPtr<Interface> Query(IUnknown* object, REFIID id) {
    void* found = nullptr;
    if (!object || FAILED(object->QueryInterface(id, &found))) return nullptr;
    return KivAdopt(static_cast<Interface*>(found));
}

// A pin without IKsPropertySet, or one that fails the request, belongs to no category. Property 0
// of the set is the category.
bool IsOfCategory(IPin* pin, const GUID& category) {
    const auto properties = Query<IKsPropertySet>(pin, IID_IKsPropertySet);
    GUID own{};
    return properties &&
           SUCCEEDED(properties->Get(AMPROPSETID_Pin, 0, nullptr, 0, &own, sizeof(own), nullptr)) &&
           own == category;
}

bool Offers(IPin* pin, const GUID& major) {
    KivPtr<IEnumMediaTypes> types;
    AM_MEDIA_TYPE* type = nullptr;
    // Only the first type that the pin lists is compared; a match further down its list does not
    // count.
    if (FAILED(pin->EnumMediaTypes(types.Out())) || types->Next(1, &type, nullptr) != S_OK) return false;
    const bool same = type->majortype == major;
    DeleteMediaType(type);
    return same;
}

HRESULT Join(IPin* output, IBaseFilter* receiver) {
    const auto inputs = ListPins(receiver, PINDIR_INPUT);
    // The receiver's first input is the only one tried, even if it is taken. The null type leaves
    // the pins to agree on one.
    return output && !inputs.empty() ? output->Connect(inputs.front().Get(), nullptr) : VFW_E_CANNOT_CONNECT;
}

}  // namespace

HRESULT CCaptureGraph::NonDelegatingQueryInterface(REFIID id, void** out) {
    if (id == IID_ICaptureGraphBuilder2 || id == IID_IUnknown)
        return GetInterface(static_cast<ICaptureGraphBuilder2*>(this), out);
    return CUnknown::NonDelegatingQueryInterface(id, out);
}

HRESULT CCaptureGraph::SetFiltergraph(IGraphBuilder* graph) {
    if (const HRESULT fault = TakeFault("ICaptureGraphBuilder2::SetFiltergraph")) return fault;
    // A null graph replaces the old one before E_POINTER is returned, and from then on AddCrossbar
    // does nothing.
    m_graph = KivPtr(graph);
    return graph ? S_OK : E_POINTER;
}

HRESULT CCaptureGraph::FindPin(IUnknown* source, PIN_DIRECTION direction, const GUID* category,
                               const GUID* type, BOOL unconnected, int index, IPin** found) {
    if (!source || !found) return E_POINTER;
    *found = nullptr;
    if (const HRESULT fault = TakeFault("ICaptureGraphBuilder2::FindPin")) return fault;
    for (const auto& pin : ListPins(Query<IBaseFilter>(source, IID_IBaseFilter).Get(), direction)) {
        // The index is tested last, so it falls only for pins that pass everything else. With
        // index 1 the first match sees 1 > 0 and is skipped, and the second sees 0 > 0 and is
        // returned.
        if ((category && !IsOfCategory(pin.Get(), *category)) || (type && !Offers(pin.Get(), *type)) ||
            (unconnected && GetPeer(*pin)) || index-- > 0)
            continue;
        *found = KivPtr(pin).Detach();
        return S_OK;
    }
    return E_FAIL;
}

HRESULT CCaptureGraph::FindInterface(const GUID* category, const GUID* type, IBaseFilter* filter, REFIID id,
                                     void** out) {
    if (!filter || !out) return E_POINTER;
    *out = nullptr;
    if (const HRESULT fault = TakeFault("ICaptureGraphBuilder2::FindInterface")) return fault;
    // This comes before the search and reports nothing: if it finds no free analog input, the call
    // goes on as usual.
    AddCrossbar(filter);
    KivPtr<IPin> pin;
    const HRESULT result = FindPin(filter, PINDIR_OUTPUT, category, type, FALSE, 0, pin.Out());
    return FAILED(result) ? result : pin->QueryInterface(id, out);
}

// A capture card's inputs are filters of their own, which come into the graph with the card.
void CCaptureGraph::AddCrossbar(IBaseFilter* filter) {
    KivPtr<IPin> input;
    // Asking for an unconnected input keeps a later FindInterface from adding another crossbar
    // once this one is joined.
    if (!m_graph ||
        FAILED(FindPin(filter, PINDIR_INPUT, &PIN_CATEGORY_ANALOGVIDEOIN, nullptr, TRUE, 0, input.Out())))
        return;
    const KivPtr<CCrossbar> crossbar(new CCrossbar);
    m_graph->AddFilter(crossbar.Get(), u"Crossbar");
    // The crossbar's inputs have indices 0 to 3, so kInputs is the index of its output.
    crossbar->GetPin(CCrossbar::kInputs)->Connect(input.Get(), nullptr);
}

HRESULT CCaptureGraph::RenderStream(const GUID* category, const GUID* type, IUnknown* source,
                                    IBaseFilter* intermediate, IBaseFilter* sink) {
    if (!source || !sink) return E_POINTER;
    if (const HRESULT fault = TakeFault("ICaptureGraphBuilder2::RenderStream")) return fault;
    // The source may be a pin itself; then category and type are not looked at.
    KivPtr<IPin> output = Query<IPin>(source, IID_IPin);
    HRESULT result = output ? S_OK : FindPin(source, PINDIR_OUTPUT, category, type, TRUE, 0, output.Out());
    if (SUCCEEDED(result) && intermediate) {
        result = Join(output.Get(), intermediate);
        // Asked after the first Join, so a failure here can leave that connection in place.
        if (const HRESULT fault = TakeFault("ICaptureGraphBuilder2::RenderStream half way")) return fault;
        const auto outputs = ListPins(intermediate, PINDIR_OUTPUT);
        // From here on the intermediate filter's output is what goes to the sink. If it has none,
        // the null makes the last Join return VFW_E_CANNOT_CONNECT.
        output = outputs.empty() ? nullptr : outputs.front();
    }
    return FAILED(result) ? result : Join(output.Get(), sink);
}
