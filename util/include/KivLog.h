#pragma once

#include <atomic>

#include "KoTextFormator.h"
#include "ostra.h"

// Log lines: KivLog(2, "CKivEngineImp::Init end,result=", result). Levels run from 0 (failures) to 4 (detail).
// Nothing is evaluated or built while the level is off. Lines name classes and calls as hosts and support know
// them, which need not be the ones that write them: look for a line by its text.

template <class... Values>
[[gnu::noinline, gnu::cold]] void KivWriteLine(int32_t level, const char* tag, const Values&... values) {
    char buffer[1024];
    CKoTextFormator line(buffer, sizeof(buffer));
    (void)(line << ... << values);
    util_adapter_trace(level, tag, buffer, line.tell());
}

#define KivLogTag(level, tag, ...)                                                           \
    do {                                                                                     \
        if (get_external_trace_mask() >= (level)) KivWriteLine((level), (tag), __VA_ARGS__); \
    } while (false)

#define KivLog(level, ...) KivLogTag(level, "KIV", __VA_ARGS__)

// Appends the object that speaks.
#define KivLogThis(level, ...) KivLog(level, __VA_ARGS__, " [this=", static_cast<const void*>(this), "]")

// For lines that would repeat with every picture: writes the first of each n.
#define KivLogEvery(n, level, ...)                                                                    \
    do {                                                                                              \
        static std::atomic<uint32_t> kiv_count{0};                                                    \
        if (kiv_count.fetch_add(1, std::memory_order_relaxed) % (n) == 0) KivLog(level, __VA_ARGS__); \
    } while (false)

// The same by a count that the speaker keeps, so that others' failures don't hide his first.
#define KivLogEveryOf(count, n, level, ...)                   \
    do {                                                      \
        if ((count)++ % (n) == 0) KivLog(level, __VA_ARGS__); \
    } while (false)
