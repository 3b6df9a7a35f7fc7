#pragma once

#include "IKivVideoDeliverer.h"

namespace torva {

class IKivVideoRenderer;

// Told by renderers whenever their window's size may have changed, without a lock of theirs.
class IKivRenderNotifySink {
public:
    virtual void OnRenderSizeChanged(int32_t left, int32_t top, int32_t width, int32_t height,
                                     IKivVideoRenderer* renderer) = 0;

protected:
    ~IKivRenderNotifySink() = default;
};

// A consumer that shows pictures in a window, as far as the channels before it know it.
class IKivVideoRenderer : public IKivVideoDeliverer {
public:
    static constexpr KivIid kIid{0x2451F3C4, 0xB4DF, 0x4D5D, {0xA4, 0xA4, 0x04, 0x0F, 0x2F, 0xAE, 0x8F, 0xFF}};

    virtual KivResult GetRenderSize(uint32_t* width, uint32_t* height) = 0;
    // Not referenced; null: none. On return the sink before is not being called any more, but for the call that
    // this is made in.
    virtual KivResult SetRenderSink(IKivRenderNotifySink* sink) = 0;
};

// For hosts' own consumers that are no renderers but show pictures: found by a cast of the consumer.
class IKivExternalRenderInfoSink {
public:
    virtual ~IKivExternalRenderInfoSink() = default;
    virtual void Reserved1() {}
    virtual void Reserved2() {}
    virtual void Reserved3() {}
    virtual void Reserved4() {}
    virtual void GetRenderSize(uint32_t* width, uint32_t* height) = 0;
};

}  // namespace torva
