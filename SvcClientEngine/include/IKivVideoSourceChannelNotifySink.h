#pragma once

#include <cstddef>
#include <cstdint>

#include "KivResult.h"

namespace torva {

struct KivCameraCapability;

// What OnSourceParameterChanged tells, and by which value.
enum KivSourceChannelParameter : uint32_t {
    KIV_SOURCE_CHANNEL_THROUGHPUT = 0,         // always 0
    KIV_SOURCE_CHANNEL_RESOLUTION = 1,         // height << 16 | width of the largest stream
    KIV_SOURCE_CHANNEL_FRAME_RATE = 2,         // coded pictures of the last second; told every second
    KIV_SOURCE_CHANNEL_MAX_FRAME_RATE = 3,     // of the largest stream, as wanted
    KIV_SOURCE_CHANNEL_INPUT_FRAME_RATE = 6,   // that the encoder gets
    KIV_SOURCE_CHANNEL_ENCODED_PARAMETER = 8,  // address of a KivEncodeParam
};

// What a stream takes on the way to its receivers.
struct KivStreamBandwidth {
    uint8_t stream_index;
    const uint8_t* vids;  // 255 bytes, of which vid_count are used
    uint8_t vid_count;
    uint32_t byte_rate;  // bytes per second
    uint32_t resolution_idx;
    uint32_t max_mbps;  // macroblocks per second of the largest stream
    uint32_t codec;     // KivRtpCodec
};
static_assert(sizeof(KivStreamBandwidth) == 40);
static_assert(offsetof(KivStreamBandwidth, byte_rate) == 20 && offsetof(KivStreamBandwidth, codec) == 32);

// The host's ear at a send channel. It is not referenced, and is called without a lock, on the host's own
// threads at the end of its calls and on the channel's. What pointers lead to is valid during the call only;
// results are ignored. A send channel calls it in the order in which things happened, one call at a time.
class IKivVideoSourceChannelNotifySink {
public:
    virtual ~IKivVideoSourceChannelNotifySink() = default;
    virtual KivResult Reserved1() { return ZEL_S_OK; }
    virtual KivResult OnSourceParameterChanged(uint32_t source_id, uint32_t kind, uint64_t value) = 0;
    virtual KivResult Reserved3() { return ZEL_S_OK; }
    // Bytes per second: the least that is of use, the most that is sent, the most that receivers asked for.
    // `maximum` falls with the uplink: who measures no more than that never learns that there is room again.
    virtual KivResult OnRequiredBandwidthChanged(uint32_t minimum, uint32_t maximum, uint32_t subscribed) = 0;
    // The camera should be reopened with this format.
    virtual KivResult OnCaptureFormatChanged(const KivCameraCapability* format) = 0;
    virtual KivResult OnMinutePassed() = 0;
    // 1: text, 2: a film. When it was found out (ms), and by whom: 1 and 2 the detectors, 3 and 4 the host.
    virtual KivResult OnContentTypeChanged(uint32_t content_type, uint64_t time, uint32_t method) = 0;
    virtual KivResult OnDenoiseBypassed(bool bypassed) = 0;
    virtual KivResult OnAV1RGBEncoding(bool on) = 0;
    virtual KivResult OnNewShareDpcStatus(uint32_t status, uint64_t time) = 0;  // what the host set, and when
    // Bits per second: of the last second, and since sending began.
    virtual KivResult OnBitRates(uint32_t last_second, uint32_t average) = 0;
    virtual KivResult OnKeyFrameStatistics(uint32_t requests, uint32_t sent, uint32_t last_length) = 0;
    // ZEL_E_VIDEO_AV1_ENCODE with the encoder's result (whichever codec), or ZEL_E_SEND_STALLED: for 15 s
    // shared pictures have been too small one way for the stream to scale them.
    virtual KivResult OnEncoderFailure(uint32_t code, uint32_t result) = 0;
    virtual KivResult NotifyStreamBandwidthChanged(uint32_t count, const KivStreamBandwidth* streams) = 0;
    // Macroblocks of the largest picture asked for and of the one that is sent, and why they differ: as
    // IKivEncodeControllerSink::NotifyEncodeResolutionLimit tells it.
    virtual KivResult OnEncodeLimit(uint32_t subscribed, uint32_t encoded, uint32_t reason) = 0;
};

}  // namespace torva
