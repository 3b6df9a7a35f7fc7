#pragma once

#include <span>
#include <vector>

#include "CKivDumpStream.h"

namespace torva {

// What a decoder is given, as an IVF file that players open. One thread.
class CKivAV1DecoderDump {
public:
    explicit CKivAV1DecoderDump(const void* decoder) : m_decoder(decoder) {}

    void Write(std::span<const uint8_t> unit, bool last_of_picture);
    void Close();

private:
    static CKivDumpStream MakeStream() { return {KIV_DUMP_TO_DECODER, {.ms = 5000}}; }

    const void* const m_decoder;  // names the file
    CKivDumpStream m_stream = MakeStream();
    std::vector<uint8_t> m_frame;  // the current temporal unit behind its IVF header
    uint32_t m_units = 0;
};

}  // namespace torva
