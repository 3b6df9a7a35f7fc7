#include "CKivCodecTraceSink.h"

#include <bit>
#include <cstdio>
#include <cstring>

#include "ostra.h"

namespace torva {

CKivCodecTraceSink* CKivCodecTraceSink::GetInstance() {
    // Never destroyed: codec threads may still report while the process ends.
    static auto* const instance = new CKivCodecTraceSink;
    return instance;
}

int32_t CKivCodecTraceSink::MapTraceLevel(int32_t codec_level) {
    const auto bits = static_cast<uint32_t>(codec_level);
    return std::has_single_bit(bits) && bits <= 32 ? std::countr_zero(bits) : -1;
}

int32_t CKivCodecTraceSink::Trace(int32_t level, const char* text, uint32_t length) {
    util_adapter_trace(MapTraceLevel(level), "brov", text, length);
    return 0;
}

void KivH264Trace(void*, uint32_t level, const char* text) {
    if (text) CKivCodecTraceSink::GetInstance()->Trace(level, text, std::strlen(text));
}

void KivAV1Trace(void*, const char* format, va_list arguments) {
    char text[1024] = {};
    int length = std::vsnprintf(text, sizeof(text), format, arguments);
    const bool whole = length >= 0 && static_cast<size_t>(length) < sizeof(text);
    if (whole && length > 0 && text[length - 1] == '\n') --length;  // the log ends its lines itself
    CKivCodecTraceSink::GetInstance()->Trace(2, text, whole ? length : sizeof(text));
}

void KivJbig2Trace(const char* text) {
    CKivCodecTraceSink::GetInstance()->Trace(1, text, text ? strnlen(text, 1024) : 0);
}

}  // namespace torva
