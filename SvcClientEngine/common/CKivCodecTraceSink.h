#pragma once

#include <cstdarg>
#include <cstdint>

namespace torva {

class ICodecTraceSink {
public:
    virtual int32_t Trace(int32_t level, const char* text, uint32_t length) = 0;
    virtual ~ICodecTraceSink() = default;
};

// Where the codec libraries' diagnostics enter the log. Their levels are single bits: 1, 2, 4 up to 32.
class CKivCodecTraceSink : public ICodecTraceSink {
public:
    static CKivCodecTraceSink* GetInstance();
    static int32_t MapTraceLevel(int32_t codec_level);

    int32_t Trace(int32_t level, const char* text, uint32_t length) override;
};

// The callbacks to register: with the H.264 library, the AV1 decoder and the mask decoder.
void KivH264Trace(void* context, uint32_t level, const char* text);
void KivAV1Trace(void* cookie, const char* format, va_list arguments);
void KivJbig2Trace(const char* text);

}  // namespace torva
