#include "CTrace.h"

#include <cstdio>
#include <cstring>

void CTrace::Write(Level level, const char* format, ...) const {
    va_list values;
    va_start(values, format);
    WriteList(level, format, values);
    va_end(values);
}

void CTrace::WriteList(Level level, const char* format, va_list values) const {
    if (!m_callback || !(m_mask & level)) return;
    char text[512];
    vsnprintf(text, sizeof(text), format, values);
    text[strcspn(text, "\n")] = '\0';
    m_callback(m_context, level, text);
}
