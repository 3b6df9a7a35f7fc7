#pragma once

#include <cstdint>

// Failures that tests order from the stand-ins. A stand-in asks at the head of a call:
//     if (const uint32_t fault = KivTakeFault("zel_load_library_s")) ...
// and then fails as the real call would; the code is its result or last error where it has one.
uint32_t KivTakeFault(const char* call);  // 0: none is ordered

void KivOrderFault(const char* call, uint32_t code, uint32_t count);
void KivClearFaults();
