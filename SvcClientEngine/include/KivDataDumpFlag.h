#pragma once

#include <cstdint>

namespace torva {

// What TorvaKivSetDataDumpFlag takes: the streams that are written out, and how.
enum KivDataDumpFlag : uint32_t {
    KIV_DUMP_RAW_CAPTURE = 0x1,
    KIV_DUMP_ENCODED_TO_RTP = 0x2,
    KIV_DUMP_RECEIVED_FROM_RTP = 0x4,
    KIV_DUMP_TO_DECODER = 0x8,
    KIV_DUMP_DECODED = 0x10,
    KIV_DUMP_RENDER_TIMES = 0x20,
    KIV_DUMP_ENCODER_INPUT = 0x40,
    KIV_DUMP_REGIONS_AND_MASKS = 0x80,
    KIV_DUMP_FORCE_KEY_FRAMES = 0x100,   // with ENCODED_TO_RTP; once
    KIV_DUMP_REQUEST_KEY_FRAME = 0x200,  // with TO_DECODER; once
    KIV_DUMP_SUPER_RESOLUTION_INPUT = 0x1000,
    KIV_DUMP_SUPER_RESOLUTION_OUTPUT = 0x2000,
    KIV_DUMP_CONTENT_DETECTION = 0x4000,
    KIV_DUMP_LIMITED = 0x10000,  // each stream ends at its own limit and clears its bit
    KIV_DUMP_NAME_SHARE = 0x10000000,
    KIV_DUMP_NAME_SVS = 0x20000000,
};

}  // namespace torva
