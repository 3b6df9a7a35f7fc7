#pragma once

#include "IKivPortraitFilter.h"
#include "IKivVideoGestureFilter.h"
#include "IKivVideoProcessing.h"
#include "KivGuarded.h"

namespace torva {

// The host's filters and background object. Each picture takes a copy of who is there; nobody is called, and no
// reference given back, with the lock held.
class CEffectSlots {
public:
    struct Filters {
        KivPtr<IKivPortraitFilter> portrait;  // knows the pipeline's sink
        KivPtr<IKivVideoGestureFilter> gesture;
    };

    Filters Get() const { return m_slots.Get().filters; }

    // Null takes out what is there. What comes later than that from a filter still reaches its sink.
    void SetPortrait(KivPtr<IKivPortraitFilter> filter, IKivBgSubSink* sink);
    void SetGesture(KivPtr<IKivVideoGestureFilter> filter);
    void Clear();
    KivResult SetBackground(KivPtr<IKivBgSub> object, IKivBgSubSink* sink, IKivVideoSampleAllocator* pool);

private:
    struct Slots {
        Filters filters;
        KivPtr<IKivBgSub> background;
    };

    KivGuarded<Slots> m_slots;
};

}  // namespace torva
