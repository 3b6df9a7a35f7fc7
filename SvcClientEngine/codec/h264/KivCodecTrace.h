#pragma once

#include "KivSpeaker.h"
#include "cobh264.h"

namespace torva {

struct KivCodecTraceResult {  // what the codec answered
    int32_t sink;
    int32_t level;
};

// Sends the lines of a codec of the H.264 library to the log, as far as the debug file wants them. The speaker
// ends each line and must outlive the codec; null: the lines stand alone.
KivCodecTraceResult KivTraceCodec(CodecEncoder& codec, const KivSpeaker* speaker);
KivCodecTraceResult KivTraceCodec(CodecDecoder& codec, const KivSpeaker* speaker);

}  // namespace torva
