#include "CEffectSlots.h"

#include <utility>

namespace torva {

void CEffectSlots::SetPortrait(KivPtr<IKivPortraitFilter> filter, IKivBgSubSink* sink) {
    IKivPortraitFilter* const attached = filter.Get();
    // The new one is ready before the old one goes: no picture passes without an effect between them.
    if (attached) attached->SetBgSubSink(sink);
    m_slots.Use([&](Slots& slots) { std::swap(slots.filters.portrait, filter); });
    if (filter && filter.Get() != attached) filter->SetBgSubSink(nullptr);
}

void CEffectSlots::SetGesture(KivPtr<IKivVideoGestureFilter> filter) {
    m_slots.Use([&](Slots& slots) { std::swap(slots.filters.gesture, filter); });
}

void CEffectSlots::Clear() {
    SetPortrait(nullptr, nullptr);
    SetGesture(nullptr);
    SetBackground(nullptr, nullptr, nullptr);
}

KivResult CEffectSlots::SetBackground(KivPtr<IKivBgSub> object, IKivBgSubSink* sink,
                                      IKivVideoSampleAllocator* pool) {
    const KivPtr<IKivBgSub> attached = object;
    m_slots.Use([&](Slots& slots) { std::swap(slots.background, object); });
    return attached ? attached->Init(sink, pool) : ZEL_S_OK;
}

}  // namespace torva
