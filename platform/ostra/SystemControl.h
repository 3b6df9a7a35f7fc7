#pragma once

#include <string>

// What the machine says of itself can be set by tests, under the name of the call that tells it. Null: the
// truth again.
void KoSetSystemValue(const char* call, const char* value);
bool KoGetSystemValue(const char* call, std::string& value);  // false: none is set
void KoClearSystemValues();
