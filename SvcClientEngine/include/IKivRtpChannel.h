#pragma once

#include "KivEncodedUnit.h"
#include "KivResult.h"

namespace qrtp {

// Takes what an RTP stack receives for one stream: a receive channel.
class IMediaDataRecvSink {
public:
    // One call at a time. The stack hands units over in the order of their sequence numbers, each once; late
    // ones it gives up. Where many numbers are missing behind half a second, a key frame is asked for: a
    // stack that numbers padding too leaves them 0.
    virtual KivResult OnRecvMediaData(const torva::KivEncodedUnit* unit, const uint16_t* sequence_number) = 0;
    virtual ~IMediaDataRecvSink() = default;
    virtual KivResult Reserved2() { return ZEL_E_NOTIMPL; }
    virtual KivResult Reserved3() { return ZEL_E_NOTIMPL; }
};

}  // namespace qrtp

namespace torva {

// First half of an RTP channel: the object itself.
class IKivRtpControl {
public:
    virtual uint32_t AddRef() = 0;  // counted: a media channel may outlive the host's own reference
    virtual uint32_t Release() = 0;
    virtual void Reserved2() {}
    virtual void Reserved3() {}
    virtual void Reserved4() {}
    virtual void Reserved5() {}
    virtual void Reserved6() {}
    virtual void Reserved7() {}
    virtual void Reserved8() {}
    virtual void Reserved9() {}
    virtual void Reserved10() {}
    virtual void Reserved11() {}
    virtual void Reserved12() {}
    virtual void Reserved13() {}
    virtual void Reserved14() {}
    // From now on this receiver gets such units. Scalable H.264 is told for VID 0 alone, which stands for all.
    virtual void UpdateVideoCodecType(uint8_t /*vid*/, KivRtpCodec /*codec*/) {}

protected:
    ~IKivRtpControl() = default;
};

// Second half: its stream.
class IKivRtpMedia {
public:
    // The send channel delivers each unit here and ignores the result. It holds a lock meanwhile that its
    // settings take too: a lock that the stack takes here must not be held over a setting.
    virtual KivResult SendMediaData(const KivEncodedUnit* unit) = 0;
    // Not referenced; null: none. On return the sink before is not being called any more, except for the call
    // that this is made in.
    virtual void SetRecvSink(qrtp::IMediaDataRecvSink* sink) = 0;

protected:
    ~IKivRtpMedia() = default;
};

// The host's RTP stack for one stream. Send and receive channels take the same object.
class IKivRtpChannel : public IKivRtpControl, public IKivRtpMedia {
protected:
    ~IKivRtpChannel() = default;
};
static_assert(sizeof(IKivRtpChannel) == 2 * sizeof(void*));  // the second half lies right behind the first

}  // namespace torva
