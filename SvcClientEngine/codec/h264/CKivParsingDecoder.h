#pragma once

#include "CKivCodecDecoderBase.h"

namespace torva {

// What the decoders share that take a stream apart with the H.264 library and leave the pictures to others.
class CKivParsingDecoder : public CKivCodecDecoderBase {
protected:
    CKivParsingDecoder(const char* name, IKivVideoSampleAllocator* allocator)
        : CKivCodecDecoderBase(allocator), m_name(name) {}

    KivResult createParser();
    KivResult InitParser(uint32_t video_type, uint32_t codec_type);
    int32_t UninitParser();
    // Takes one access unit apart. CodecDecodeState bits; the units are valid until the next call.
    int32_t Parse(uint32_t time_stamp, const uint8_t* data, int32_t length, CodecParseInfo& info);

private:
    const char* const m_name;  // begins the log lines
};

}  // namespace torva
