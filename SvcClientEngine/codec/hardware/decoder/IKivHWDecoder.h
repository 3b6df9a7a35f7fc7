#pragma once

#include "KivAccessUnit.h"
#include "KivPictureView.h"
#include "KivViewInfo.h"

namespace torva {

// A decoder on the graphics adapter, as the adapter for receive channels feeds it. One thread at a time.
class IKivHWDecoder {
public:
    virtual ~IKivHWDecoder() = default;
    // Begins anew with the parameter sets of this access unit, which is to be decoded next.
    virtual KivResult Reset(const KivAccessUnit& unit) = 0;
    virtual void SetFrameInfo(uint32_t, uint32_t, uint32_t, const KivViewInfo&) {}  // as IHWMediaCodec has it
    virtual KivResult DecodeFrame(const KivAccessUnit& unit) = 0;
    virtual bool IsLost() const { return false; }  // true: it never decodes again
    // Any thread, before the end: gives no more pictures. Waits for one that is being given, but for 1.2 s at
    // most, and not for one in whose call this is made.
    virtual void Silence() {}
};

// Takes the pictures of a decoder that gives them while it decodes.
class IKivHWDecoderSink {
public:
    virtual KivResult OnDecoded(const KivPictureView& picture, uint32_t time_stamp) = 0;

protected:
    ~IKivHWDecoderSink() = default;
};

}  // namespace torva
