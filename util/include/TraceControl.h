#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

// How the process that hosts the log steers it: which levels are written, and where to.
using KoTraceWriter = std::function<void(int32_t level, const char* tag, std::string_view text)>;

constexpr int32_t kKoDefaultTraceMask = 1;
void KoSetTraceMask(int32_t mask);
// Called for one line at a time; it must not log itself. Empty: the standard error stream.
void KoSetTraceWriter(KoTraceWriter writer);
