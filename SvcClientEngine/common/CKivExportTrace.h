#pragma once

#include <atomic>

#include "KoTrace.h"

namespace torva {

// Logs where an export's, or another entrance's, first 150 calls begin and end. Each has a count of its own:
//     static std::atomic<uint32_t> calls{0};
//     const CKivExportTrace trace(calls, "torva::KivCreateVP", 830, "h", out, "version", version);
class CKivExportTrace {
public:
    template <class... NamesAndValues>
    CKivExportTrace(std::atomic<uint32_t>& calls, const char* name, uint32_t line,
                    const NamesAndValues&... arguments)
        : m_tracer(IsEarly(calls) && Write(name, line, arguments...), false, KivGetTraceModuleName(nullptr),
                   m_function, m_arguments) {}
    CKivExportTrace(const CKivExportTrace&) = delete;
    CKivExportTrace& operator=(const CKivExportTrace&) = delete;

private:
    static bool IsEarly(std::atomic<uint32_t>& calls) {
        constexpr uint32_t kTraced = 150;
        return calls.load(std::memory_order_relaxed) < kTraced &&
               calls.fetch_add(1, std::memory_order_relaxed) < kTraced;
    }
    template <class... NamesAndValues>
    bool Write(const char* name, uint32_t line, const NamesAndValues&... arguments) {
        CKoTextFormator(m_function, sizeof(m_function) - 1) << name << ",line=" << line;
        CKoTextFormator text(m_arguments, sizeof(m_arguments) - 1);
        Append(text, arguments...);
        return true;
    }
    static void Append(CKoTextFormator&) {}
    template <class Value, class... Others>
    static void Append(CKoTextFormator& text, const char* name, const Value& value, const Others&... others) {
        text << ", " << name << "=" << value;
        Append(text, others...);
    }

    char m_function[128]{};  // both end with a zero
    char m_arguments[256]{};
    CKoUtilFuncTracer m_tracer;  // after the texts that it keeps
};

}  // namespace torva
