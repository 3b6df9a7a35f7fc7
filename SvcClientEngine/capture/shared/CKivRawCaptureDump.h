#pragma once

#include "CKivDumpStream.h"
#include "KivVideoFormat.h"

namespace torva {

// Writes pictures out as the camera gives them, for diagnosis. One thread.
class CKivRawCaptureDump {
public:
    explicit CKivRawCaptureDump(const char* stream) : m_name(stream) {}

    // Nothing while no dump is wanted. Of the format: type, time and size as the media type has it.
    void Write(const KivVideoFormat& format, const uint8_t* data, uint32_t length);

private:
    const char* const m_name;
    bool m_compressed = false;
    CKivDumpStream m_stream = MakeStream(false);

    static CKivDumpStream MakeStream(bool compressed) {
        return {KIV_DUMP_RAW_CAPTURE, {.pictures = compressed ? 30u : 2u}};
    }
};

}  // namespace torva
