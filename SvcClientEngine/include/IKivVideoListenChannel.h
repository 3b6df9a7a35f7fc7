#pragma once

#include "IKivVideoMetricsGetter.h"
#include "IKivVideoProvider.h"
#include "KivVideoFormat.h"

namespace torva {

class IKivRtpChannel;
class IKivVideoListenChannelNotifySink;
class IKivVideoSample;
class IKivVideoTransport;

// What SetOption and GetOption take, through a pointer to which value.
enum KivListenChannelOption : uint32_t {
    ListenChannelOption_DecoderWareType = 0,          // get, uint32_t: 1 in hardware
    ListenChannelOption_BufferFill = 1,               // get, float: 0 to 1
    ListenChannelOption_RecvBufferSize = 2,           // uint32_t frames
    ListenChannelOption_MinBufferTime = 3,            // uint32_t ms that a frame stays at least
    ListenChannelOption_EnableFaceDetect = 4,         // uint8_t; get too
    ListenChannelOption_ConcealmentMetricStatus = 5,  // uint32_t: 1 measures standstills. Start ends it
    ListenChannelOption_RequestIDR = 6,               // uint8_t: ask for key frames all the time
    ListenChannelOption_OutputType = 7,               // uint32_t, zel::ZelVideoType
    ListenChannelOption_ExternalDecoder = 8,          // uint8_t
    ListenChannelOption_HardwareDecoderSupports = 9,  // uint32_t, a bit for each KivCodecType; get too
};

constexpr uint32_t KIV_INTERFACE_DECODER = 4;  // of AttachInterface

// Keeps a stream's pictures together with its sound. Not referenced; called on the decode thread.
class IKivAVSyncer {
public:
    virtual ~IKivAVSyncer() = default;
    virtual void Reserved1() {}
    // 0: the pictures are late; 2: too early, ask again; others: in time.
    virtual uint32_t Synchronise(uint32_t kind, uint32_t reserved, uint32_t source_id, uint32_t ntp_time) = 0;
    virtual void SetNtpTimeRecovered(uint8_t recovered) = 0;
    virtual void SetDropping(uint8_t dropping) = 0;  // the next picture would be left out
};

// What an RTP monitor tells a channel, for its host.
class IKivRtpMonitorNotifier {
public:
    virtual ~IKivRtpMonitorNotifier() = default;
    virtual KivResult OnRtpMonitor(int32_t kind, uint32_t value) = 0;  // 0 to 3
};

// One incoming video stream: takes units from the host's RTP stack, decodes them on a thread that channels
// share, and hands the pictures to its consumers.
//
// Hosts are called without a lock, and may call anything here from there. From other threads there is a wait,
// of 1.2 seconds at most each, for calls that still run:
// - Stop: for the frame in work, with its consumers, but not for the notify sink;
// - what replaces or removes a sink, syncer, transport or consumer: for calls to that one;
// - the last reference: for all of them.
class IKivVideoListenChannel : public IKivVideoProvider, public IKivVideoMetricsGetter {
public:
    static constexpr KivIid kIid{0xA90EEBEE, 0xE671, 0x4B08, {0x99, 0xFD, 0xFB, 0xF7, 0x0D, 0x37, 0x5B, 0xC9}};

    virtual KivResult SetSourceId(uint32_t source_id) = 0;
    virtual KivResult SetVid(uint32_t vid) = 0;
    virtual uint32_t GetSourceId() = 0;
    virtual KivResult Start() = 0;
    virtual KivResult Stop() = 0;
    virtual KivResult ResetDecoderState() = 0;  // the decoder begins anew with the next frame
    virtual KivResult Reserved14() = 0;
    virtual KivResult SetNotifySink(IKivVideoListenChannelNotifySink* sink) = 0;  // null: none
    // Gets the units that were decoded. `live` false: takes this one away.
    virtual KivResult SetVideoTransport(IKivVideoTransport* transport, bool live) = 0;
    virtual KivResult AttachInterface(uint32_t kind, void* object) = 0;  // takes over the caller's reference
    virtual KivResult DetachInterface(uint32_t kind) = 0;
    virtual KivResult GetInterface(uint32_t kind, void** object) = 0;  // without a reference
    virtual KivResult Reserved20() = 0;
    virtual KivResult SetParams(uint32_t id, const uint32_t* value, const void* record, uint32_t length) = 0;
    virtual KivResult GetParams(uint32_t id, uint32_t* value, void* record, uint32_t length) = 0;
    virtual KivResult SetOption(uint32_t option, const void* value) = 0;
    virtual KivResult GetOption(uint32_t option, void* value) = 0;
    virtual uint32_t GetRenderFrameCount() = 0;  // pictures handed out since Start
    virtual uint32_t GetLastRenderTimestamp() = 0;
    virtual KivResult Reserved27() = 0;
    virtual KivResult SetAVSyncer(IKivAVSyncer* syncer, uint32_t reserved) = 0;
    virtual KivResult EnableSmoothPlay(bool enable) = 0;  // pictures at the pace at which they were captured
    // Decodes what another channel's transport got. From one thread, in order; the format is that of its
    // record.
    virtual KivResult DecodeRelayedNal(const KivVideoFormat* format, const uint8_t* data, uint32_t length,
                                       uint32_t flags) = 0;
    virtual KivResult SetRTPChannel(IKivRtpChannel* channel) = 0;  // null: none
    virtual void RequestRenderIndication(bool request) = 0;  // OnRenderIndication while pictures are shown
    // Reads the texts in a picture: a page takes 2 to 17 s. OnOcrResult comes within the call, with the same
    // `request`. Not from two threads at once.
    virtual KivResult RunOcr(IKivVideoSample* sample, uint32_t request) = 0;
    virtual KivResult InitZelConfig(uint32_t call_id, uint32_t session_type, uint32_t direction) = 0;
    virtual void DeliverSample(IKivVideoSample* sample) = 0;  // to the consumers as it is
};

}  // namespace torva
