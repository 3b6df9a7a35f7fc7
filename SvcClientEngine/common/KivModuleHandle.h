#pragma once

#include "KivString.h"

// The engine's own module, kept at process attach. Null, as long as no library was attached, stands for the
// program.
HMODULE KivGetModuleHandle();
void KivSetModuleHandle(HMODULE module);

// The engine's folder with its last backslash, where the libraries it loads lie; empty when it can't be told.
// Null: the program's.
KivWString KivGetModuleFolder(HMODULE module = KivGetModuleHandle());

inline uint32_t KivGetCurrentProcessId() {
    return GetCurrentProcessId();
}
