#pragma once

#include <cstdint>

#include "KivResult.h"

namespace torva {

struct KivOcrRecord;
struct KivVideoFormat;

// What OnStreamNotify tells.
enum KivStreamNotice : uint32_t {
    KIV_STREAM_RECEIVE_RATE = 0,  // units per second
    KIV_STREAM_MONITOR_1 = 1,     // as the RTP monitor told the channel
    KIV_STREAM_MONITOR_2 = 2,
    KIV_STREAM_MONITOR_3 = 3,
    KIV_STREAM_DECODED_SIZE = 4,    // height << 16 | width
    KIV_STREAM_DISPLAYED_SIZE = 5,  // the same, as the picture is turned
    KIV_STREAM_DECODED_FPS = 6,
};

// The host's ear at a receive channel. It is not referenced, and is called without a lock on the channel's
// threads: it may call the channel, stop it and give back its last reference. Results are ignored; what
// pointers lead to is valid during the call only.
class IKivVideoListenChannelNotifySink {
public:
    virtual ~IKivVideoListenChannelNotifySink() = default;
    // The sender should begin anew. *host_request stays valid as long as the channel lives: while the host sets
    // it, requests are repeated every 50 ms.
    virtual KivResult OnRequestKeyFrame(uint32_t rtp_time_stamp, uint32_t ssrc, uint8_t ssrc_changed,
                                        uint8_t* host_request) = 0;
    virtual KivResult OnRenderBlocked(uint32_t source_id, bool blocked, uint32_t csi) = 0;
    // A unit of a channel that only parses, without its start code. The flags are those of the last relayed
    // unit, else 0. Who hands units on sets KIV_TRANSPORT_END_OF_FRAME by last_of_frame.
    virtual KivResult OnParsedNalUnit(const KivVideoFormat* format, const uint8_t* unit, uint32_t length,
                                      uint8_t last_of_frame, uint32_t flags) = 0;
    virtual KivResult OnRenderIndication(uint32_t source_id) = 0;
    virtual KivResult OnStreamNotify(uint32_t source_id, uint32_t notice, uint32_t value) = 0;
    virtual KivResult OnKeyFrameRequestTimeout() = 0;  // none came within three minutes
    // What RunOcr found in the picture with that time stamp; `request` is the caller's.
    virtual KivResult OnOcrResult(uint32_t time_stamp, int32_t count, uint32_t request,
                                  const KivOcrRecord* records) = 0;
    virtual KivResult OnChannelEvent(uint32_t code, uint32_t value) = 0;  // ZEL_E_VIDEO_DECODED_ONLY
    // Where the camera picture lies on the shared screen: as KivSharedRegionRecord. Both sizes of -1: nowhere.
    virtual KivResult OnVideoOverlapShareFramePos(const int32_t position[7], const int32_t* reserved) = 0;
    virtual KivResult OnDetectFlickering(bool flickering, uint32_t session_type, uint32_t vid,
                                         uint32_t csi) = 0;
    virtual KivResult Reserved11() { return ZEL_S_OK; }
};

}  // namespace torva
