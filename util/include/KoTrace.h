#pragma once

#include <cstdarg>
#include <cstdio>
#include <new>
#include <string>
#include <vector>

#include "KivLog.h"

// The tag of lines that name no other: what the engine's library file is called.
inline const std::string& KivInitTraceModuleName() {
    static const std::string name = []() -> std::string {
        char buffer[128];
        try {
            return GetCallerModuleName(buffer, sizeof(buffer)) ? buffer : "";
        } catch (const std::bad_alloc&) {
            return "errModule";
        }
    }();
    return name;
}
inline const char* KivGetTraceModuleName(const char* name) {
    return name && *name ? name : KivInitTraceModuleName().c_str();
}

// Tells of a condition that should have held. `header` is the file's name without folder and ending.
inline void KoReportAssertion(const char* header, uint32_t line, const char* condition) {
    KivLogTag(0, KivGetTraceModuleName(nullptr), header, ":", line, " Assert failed: ", condition);
    ko_assertion_report();
}

// Writes whatever the trace mask is.
[[gnu::format(printf, 1, 2)]] inline void KivTracePrintf(const char* format, ...) {
    va_list arguments, again;
    va_start(arguments, format);
    va_copy(again, arguments);
    const int length = std::vsnprintf(nullptr, 0, format, arguments);
    if (length >= 0 && length < 0x7FFFFFFE) {
        std::vector<char> text(length + 1u);
        std::vsnprintf(text.data(), text.size(), format, again);
        util_adapter_trace(0, "KIV", text.data(), length);
    }
    va_end(again);
    va_end(arguments);
}

// Tells when a scope is entered and left. Its maker keeps the texts.
class CKoUtilFuncTracer {
public:
    CKoUtilFuncTracer(bool enabled, bool, const char* module, const char* function, const char* arguments)
        : m_enabled(enabled), m_module(module), m_function(function) {
        if (m_enabled) KivLogTag(2, m_module, "Enter ", m_function, " ", arguments);
    }
    ~CKoUtilFuncTracer() {
        if (m_enabled) KivLogTag(2, m_module, "Leave ", m_function);
    }

private:
    bool m_enabled;
    const char* m_module;
    const char* m_function;
};

class CKoT120FuncTracer {
public:
    CKoT120FuncTracer(const char* module, const char* function) : m_module(module), m_function(function) {
        Write("Enter ");
    }
    ~CKoT120FuncTracer() { Write("Leave "); }

private:
    void Write(const char* what) const {
        if (is_module_trace_enabled(2, m_module)) KivLogTag(2, m_module, what, m_function);
    }

    const char* m_module;
    const char* m_function;
};
