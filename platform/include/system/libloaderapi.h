#pragma once

#include "windows.h"

constexpr DWORD GET_MODULE_HANDLE_EX_FLAG_PIN = 1;
constexpr DWORD GET_MODULE_HANDLE_EX_FLAG_FROM_ADDRESS = 4;
// With both flags only: finds the module that an address lies in, which stays loaded from now on.
BOOL GetModuleHandleExW(DWORD flags, LPCWSTR address, HMODULE* module);
