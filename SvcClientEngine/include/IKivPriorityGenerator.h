#pragma once

#include "IPnUnknown.h"

struct CodecEncodeParam;

namespace torva {

// Ranks encoded units from 0 (most important) to 15, so that the sending side drops the right ones first.
class IKivPriorityGenerator : public IPnUnknown {
public:
    static constexpr KivIid kIid{0xBB243BEB, 0x8B53, 0x4689, {0x99, 0x92, 0x60, 0x3B, 0x29, 0x5C, 0xF8, 0x9A}};

    virtual uint32_t GetPriority(uint8_t spatial_id, uint8_t temporal_id, uint8_t quality_id) = 0;
    virtual KivResult GetTemporalLayerNum(uint32_t spatial_id, uint32_t* count) = 0;
    virtual KivResult Init(const CodecEncodeParam* param) = 0;
};

// The same for shared screens, whose pictures are ranked by what depends on them.
class IKivPriorityGeneratorDS : public IPnUnknown {
public:
    static constexpr KivIid kIid{0x78ACC2ED, 0x58E9, 0x4CB9, {0xA9, 0x3A, 0xF4, 0x90, 0x16, 0x58, 0x7D, 0x45}};

    virtual uint32_t GetPriority(const uint32_t* frame_idc) = 0;
};

}  // namespace torva
