#pragma once

#include "IPnUnknown.h"

namespace torva {

// What IKivEncodedFrame::GetInfo tells, all as in KivEncodedOutput.
enum KivEncodedFrameInfo : uint32_t {
    KIV_FRAME_INFO_STREAM_COUNT = 1,
    KIV_FRAME_INFO_STREAM_INDEX = 2,
    KIV_FRAME_INFO_WIDTH = 3,
    KIV_FRAME_INFO_HEIGHT = 4,
    KIV_FRAME_INFO_NAL_REF_IDC = 5,
    KIV_FRAME_INFO_FRAME_TYPE = 6,
    KIV_FRAME_INFO_PRIORITY = 7,
    KIV_FRAME_INFO_SPATIAL_ID = 8,
    KIV_FRAME_INFO_TEMPORAL_ID = 9,
    KIV_FRAME_INFO_MAX_SPATIAL_ID = 10,
    KIV_FRAME_INFO_MAX_TEMPORAL_ID = 11,
    KIV_FRAME_INFO_FRAME_IDC = 12,
    KIV_FRAME_INFO_UNIT_COUNT = 13,  // 1
    KIV_FRAME_INFO_START_CODE_LENGTH = 14,
    KIV_FRAME_INFO_END_OF_FRAME = 15,
    KIV_FRAME_INFO_VID_COUNT = 16,
    KIV_FRAME_INFO_VIDS = 17,  // for GetBytes
};

// One coded unit of the host's own, as it hands it to a send channel.
class IKivEncodedFrame {
public:
    virtual ~IKivEncodedFrame() = default;
    virtual void Reserved1() {}
    virtual void Reserved2() {}
    virtual void Reserved3() {}
    virtual void Reserved4() {}
    virtual uint32_t GetInfo(uint32_t info) = 0;
    virtual uint32_t GetTimeStamp(uint32_t kind) = 0;  // kind 0; milliseconds
    virtual void Reserved7() {}
    virtual void Reserved8() {}
    virtual void Reserved9() {}
    virtual KivResult GetBytes(uint32_t info, uint8_t* out, uint32_t count) = 0;

    const uint8_t* data = nullptr;  // with its start code
    uint32_t length = 0;
};

// The entrance of a send channel for units that are coded already. They go to the RTP stack as they are.
class IKivEncodedFrameInputProtocal : public IPnUnknown {
public:
    static constexpr KivIid kIid{0xC46D387A, 0x1DC5, 0x2600, {0x72, 0x8A, 0x9B, 0x47, 0x57, 0xEE, 0xA0, 0x93}};

    virtual KivResult InputEncodedFrame(IKivEncodedFrame* frame) = 0;
};

}  // namespace torva
