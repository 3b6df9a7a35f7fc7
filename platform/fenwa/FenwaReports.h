#pragma once

#include <cstdint>

// What the SDK tells the program that loaded it.
void FenwaLog(int32_t level, const char* text);
void FenwaReportTimes(uint64_t flags, const double (&durations)[4]);  // of parts 1 to 4, in milliseconds
void FenwaReportError();                                              // one that can't be mended
