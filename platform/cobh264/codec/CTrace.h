#pragma once

#include <cstdarg>
#include <cstdint>

#include "cobh264.h"

// The library's own log lines, for whoever asks for them.
class CTrace {
public:
    enum Level : uint32_t { kError = 1, kInfo = 4 };

    void SetMask(int32_t mask) { m_mask = static_cast<uint32_t>(mask); }
    void SetCallback(CodecTraceCallback callback) { m_callback = callback; }
    void SetContext(void* context) { m_context = context; }

    [[gnu::format(printf, 3, 4)]] void Write(Level level, const char* format, ...) const;
    void WriteList(Level level, const char* format, va_list values) const;

private:
    uint32_t m_mask = 0;
    CodecTraceCallback m_callback = nullptr;
    void* m_context = nullptr;
};
