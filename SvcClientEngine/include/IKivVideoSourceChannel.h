#pragma once

#include <cstddef>

#include "IKivVideoDeliverer.h"

namespace torva {

class IKivRtpChannel;
class IKivVideoSourceChannelNotifySink;
struct KivCameraCapability;
struct KivSourceChannelConfig;
struct KivUplinkStat;

// What AttachInterface takes in place of the channel's own.
enum KivAttachedInterface : uint32_t {
    KIV_INTERFACE_ENCODER = 0,     // IKivEncoder
    KIV_INTERFACE_ENCRYPTION = 3,  // accepted without effect
};

constexpr uint32_t kAllResolutions = 0xFFFFFFFF;  // of ForceKeyFrame

// Why a key frame is asked for.
enum KivKeyFrameReason : int32_t {
    KIV_KEY_FRAME_PLI = 0,  // a receiver lost a picture
    KIV_KEY_FRAME_DROP_T0 = 1,
    KIV_KEY_FRAME_OTHER_LAYER = 2,  // a receiver changes to this stream
    KIV_KEY_FRAME_SCENE = 3,
    KIV_KEY_FRAME_PARAM = 4,
    KIV_KEY_FRAME_CLIENT = 5,
    KIV_KEY_FRAME_PERIODIC = 6,
    KIV_KEY_FRAME_START_UP = 7,
    KIV_KEY_FRAME_UNKNOWN = 8,
};

// What a group of receivers can take from the network.
struct KivLinkStat {
    uint8_t stream_index;
    const uint8_t* vids;
    uint8_t vid_count;
    uint32_t byte_rate;  // bytes per second; 0: not measured
};
static_assert(sizeof(KivLinkStat) == 24 && offsetof(KivLinkStat, byte_rate) == 20);

// A unit that the sending side dropped.
struct KivDataDropInfo {
    uint32_t frame_idc;
    uint32_t extra;
    uint8_t reserved8;
    uint8_t drop_size;
    uint32_t drop_priority;
};
static_assert(sizeof(KivDataDropInfo) == 16 && offsetof(KivDataDropInfo, drop_priority) == 12);

// Gives pictures the time at which they belong to the sound. Not referenced; called on the channel's thread.
class IKivAVSyncSourceController {
public:
    virtual ~IKivAVSyncSourceController() = default;
    virtual uint32_t GetTimeStamp() = 0;  // milliseconds, of the picture that is being sent
};

// One outgoing video stream: takes pictures from any thread, encodes them on a thread of its own and hands the
// units to the host's RTP stack.
//
// It takes samples only. Cameras may bring raw packs, of which nothing is sent: a processing pipeline between
// them makes samples.
//
// A host may hold a lock of its own while it calls, and take it in its notify sink. Notices also come on the
// thread that calls, so that lock must be a recursive one. What its RTP stack and the consumers of the preview
// take while they get units and pictures must not be held over SetParams and the other calls that set
// something. The calls marked "network" wait for no picture: an RTP stack may make them under its own lock. The
// last reference may go under any lock: it waits for 1.2 seconds at most.
class IKivVideoSourceChannel : public IKivVideoDeliverer {
public:
    static constexpr KivIid kIid{0xEA751378, 0xC778, 0x41D6, {0xA3, 0xDE, 0x81, 0xEC, 0x3D, 0x0D, 0xF3, 0xF5}};

    virtual uint32_t GetSourceId() = 0;
    virtual KivResult SetSourceId(uint32_t source_id) = 0;
    virtual KivResult StartSend() = 0;
    virtual KivResult StopSend() = 0;
    virtual KivResult SetNotifySink(IKivVideoSourceChannelNotifySink* sink) = 0;  // it outlives the channel
    // Network. The stream of `resolution_idx` begins anew with its next picture; `force`: also if it did so a
    // moment ago. A request that a later key frame has answered already, by the RTP time stamp that the
    // receiver was at, is left out; 0: unknown.
    virtual KivResult ForceKeyFrame(bool force, uint32_t resolution_idx, uint32_t rtp_time_stamp,
                                    int32_t reason) = 0;
    // Without an encode controller this is what says how to encode. More than six outputs are cut to six, also
    // in the caller's record.
    virtual KivResult SetConfigParams(KivSourceChannelConfig* config) = 0;
    virtual KivResult GetConfigParams(KivSourceChannelConfig* config) = 0;
    virtual KivResult AttachInterface(uint32_t kind,
                                      void* object) = 0;  // KivAttachedInterface; takes a reference
    virtual KivResult DetachInterface(uint32_t kind, void* object) = 0;
    virtual KivResult GetInterface(uint32_t kind, void** object) = 0;  // without a reference
    virtual KivResult EnableInterface(uint32_t kind) = 0;
    // KivChannelParam says which take a value, which a record of which length. Some write into the record.
    virtual KivResult SetParams(uint32_t id, const uint32_t* value, void* record, uint32_t length) = 0;
    virtual KivResult GetParams(uint32_t id, uint32_t* value, void* record, uint32_t length) = 0;
    virtual KivResult SetAVSyncSourceController(IKivAVSyncSourceController* controller) = 0;
    virtual KivResult UpdateUpLinkStat(const KivUplinkStat* statistics, uint32_t unused) = 0;  // network
    virtual KivResult Reserved22() = 0;
    virtual KivResult UpdateLinksStat(const KivLinkStat* statistics) = 0;  // network
    virtual KivResult Reserved24(uint32_t value1, uint32_t value2) = 0;
    virtual KivResult OnDataDropped(uint32_t kind, uint32_t value, const KivDataDropInfo* info,
                                    uint32_t length) = 0;  // network; kind 0: not the encoder's business
    // Network. Bytes that wait in the stack's buffer for a stream. From level 2 on a shared screen sends
    // nothing, so the stack reports also when the buffer empties.
    virtual KivResult UpdateSendingBufferStatus(uint32_t used, uint32_t level, uint32_t capacity,
                                                uint32_t stream_index) = 0;
    virtual KivResult SetCaptureCameraCapability(int32_t count, const KivCameraCapability* capabilities) = 0;
    // The format to open the camera with. Streams grow no larger than meeting quality, performance and 1080p
    // allow at this call: who raises one of them asks again.
    virtual KivResult GetCaptureCapability(int32_t count, const KivCameraCapability* capabilities,
                                           KivCameraCapability* chosen) = 0;
    virtual KivResult SetRTPChannel(IKivRtpChannel* channel) = 0;  // null: none
    virtual KivResult InitCallID(uint32_t call_id) = 0;
    virtual KivResult InitZelConfig(uint32_t call_id, uint32_t session_type, uint32_t direction) = 0;
};

}  // namespace torva
