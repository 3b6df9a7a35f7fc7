#pragma once

#include "KivDirect3D9.h"

namespace Direct3D9 {

// Notes that a call broke a rule, for KivTesting::TakeDirect3D9Refusals, and gives its result.
HRESULT Refuse(const char* call);

KivTesting::Direct3D9Cards GetCards();

// Nobody may touch a device that is being reset, nor give back what was made on it.
void SetResetting(const void* device, bool is_resetting);
bool IsResetting(const void* device);

}  // namespace Direct3D9
