/*
 * Helpers that lead from a filter to its pins, from a pin to the one it is connected to, and from
 * a pin to its filter.
 */
#pragma once

#include <vector>

#include "KivPtr.h"
#include "dshow.h"

inline PIN_DIRECTION GetDirection(IPin& pin) {
    PIN_DIRECTION direction;
    pin.QueryDirection(&direction);
    return direction;
}

inline std::vector<KivPtr<IPin>> ListPins(IBaseFilter* filter, PIN_DIRECTION direction) {
    std::vector<KivPtr<IPin>> list;
    KivPtr<IEnumPins> pins;
    /* A null filter, or one that can't list its pins, gives an empty list. */
    if (!filter || FAILED(filter->EnumPins(pins.Out()))) return list;
    KivPtr<IPin> pin;
    while (pins->Next(1, pin.Out(), nullptr) == S_OK)
        if (GetDirection(*pin) == direction) list.push_back(pin);
    return list;
}

inline KivPtr<IPin> GetPeer(IPin& pin) {
    KivPtr<IPin> peer;
    pin.ConnectedTo(peer.Out());
    /* Null for a pin that isn't connected, so callers test it. */
    return peer;
}

inline KivPtr<IBaseFilter> GetFilter(IPin& pin) {
    PIN_INFO info;
    pin.QueryPinInfo(&info);
    /* QueryPinInfo hands over a reference of its own, so it is adopted and not counted again. */
    return KivAdopt(info.pFilter);
}
