#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

// How the process that hosts the log steers it: which levels are written, and where to.
using KoTraceWriter = std::function<void(int32_t level, const char* tag, std::string_view text)>;

void KoSetTraceMask(int32_t mask);
void KoSetTraceWriter(KoTraceWriter writer);  // empty: the standard error stream
