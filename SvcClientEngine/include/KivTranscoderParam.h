#pragma once

#include "KivCompositeParam.h"
#include "KivSourceChannelConfig.h"

namespace torva {

struct KivTranscoderParam {
    uint32_t stream_count;  // 1 to 8, of which six are used
    // What comes out. The first is the largest: the composed picture has its size, and none is enlarged.
    KivSourceOutput streams[kMaxSourceOutputs];
    uint32_t reserved964;
    KivCompositeLayout layout;  // passing pictures through needs no Process
};
static_assert(sizeof(KivTranscoderParam) == 1000 && offsetof(KivTranscoderParam, layout) == 968);

struct KivTranscoderStatistics {
    uint32_t reserved0[3];
    uint32_t stream_count;  // of entries behind the record: none
};
static_assert(sizeof(KivTranscoderStatistics) == 16);

}  // namespace torva
