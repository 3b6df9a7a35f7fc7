#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

// How a host steers the log, the engine's too: which levels are written, and where to. The functions lie in the
// utility library, ostra.
using KoTraceWriter = std::function<void(int32_t level, const char* tag, std::string_view text)>;

constexpr int32_t kKoDefaultTraceMask = 1;
void KoSetTraceMask(int32_t mask);  // the highest level: 0 failures, 1 warnings, 2 events, up to 4 (detail)
// Called for one line at a time; it must not log itself. Empty: the standard error stream.
void KoSetTraceWriter(KoTraceWriter writer);
