#pragma once

#include "IPnUnknown.h"

namespace torva {

class IKivVideoListenChannel;
class IKivVideoSampleAllocator;
class IKivVideoSourceChannel;
class IKivVideoTransport;

// Types of RequestIndication and FeedbackIndication. Others are accepted without effect.
constexpr uint32_t KIV_REQUEST_LTR_RECOVERY = 0;  // 16 bytes
constexpr uint32_t KIV_FEEDBACK_LTR_MARKING = 4;  // 12 bytes
constexpr uint32_t KIV_FEEDBACK_TO_ENCODER = 218;

// The media channels of a call, by the number (SSRC) of their streams.
//
// Create... gives the caller one reference, and Destroy..., or the engine's end, releases it for him. So a host
// that holds channels in KivPtrs calls no Destroy... and lets its channels go before the engine: else they are
// released twice. So is one that a camera or a pipeline still delivers to: it leaves them first, by
// RemoveVideoDeliverer. A number whose channel is gone is free again.
//
// Any thread may call, also from inside a call that it gets from a channel: no lock is held while a channel is
// made, called or released. After the last release of a channel has returned nothing of it runs. One that is
// made inside a call from the channel, or that such a call is waiting for, returns earlier: then what the
// channel holds references to (RTP stack, consumers) may still be called for a moment, sinks are not.
class IKivEngine : public IPnUnknown {
public:
    static constexpr KivIid kIid{0x24366B2D, 0x73A7, 0x41AD, {0xAA, 0x3C, 0x4F, 0x1D, 0xE4, 0xB1, 0x33, 0xDF}};

    virtual KivResult GetVersion(uint32_t* major, uint32_t* minor) = 0;
    // Sink, flag and context are kept for the host; the engine doesn't use them.
    virtual KivResult SetEngineSink(void* sink) = 0;
    virtual void* GetEngineSink() = 0;
    virtual KivResult SetEngineFlag(bool flag) = 0;
    virtual bool GetEngineFlag() = 0;
    virtual KivResult SetEngineContext(void* context) = 0;

    // A number that is in use gives its channel with another reference, as it is. Thread mode 0 decodes on the
    // thread that brings the units, 1 on one that channels share. Pictures come from the allocator; null: the
    // engine's own. `codec_type` is a KivCodecType.
    //
    // They are of `video_type`, a zel::ZelVideoType. Start refuses NV21, grey and compressed ones; ARGB32 and
    // ABGR32 come as RGBA32 and BGRA32. A decoder on a graphics adapter gives I420 whatever is asked for.
    virtual KivResult CreateVideoListenChannel(uint32_t source_id, uint32_t thread_mode, uint32_t video_type,
                                               uint32_t codec_type, uint32_t reserved,
                                               IKivVideoSampleAllocator* allocator,
                                               IKivVideoListenChannel** out) = 0;
    virtual KivResult DestroyVideoListenChannel(uint32_t source_id) = 0;
    // `type` is a KivVideoSourceType. An application type other than 0 sends encoded units to the transport,
    // which is not referenced.
    virtual KivResult CreateVideoSourceChannel(uint32_t source_id, uint32_t app_type, uint32_t type,
                                               IKivVideoTransport* transport, IKivVideoSourceChannel** out) = 0;
    virtual KivResult DestroyVideoSourceChannel(uint32_t source_id) = 0;

    // For the send channel of a number. ZEL_E_FAIL: there is none.
    //
    // Four words for its statistics. An estimate of the uplink goes to the channel's own UpdateUpLinkStat.
    virtual KivResult UpdateUpLinkStat(uint32_t source_id, const uint32_t words[4]) = 0;
    virtual KivResult HandleKeyFrameLost(uint32_t source_id) = 0;
    virtual KivResult RequestIndication(uint32_t source_id, uint32_t type, const void* data) = 0;
    virtual KivResult FeedbackIndication(uint32_t source_id, uint32_t type, const void* data) = 0;

    // The call that the configuration store knows the engine by; each channel has to be told, too. The session
    // is a zel::ZelSessionType.
    virtual KivResult InitZelConfig(uint32_t call_id, int32_t session_type, int32_t direction) = 0;
};

}  // namespace torva
