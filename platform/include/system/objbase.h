#pragma once

// The component library's start and end on a thread.

#include "windows.h"

constexpr HRESULT S_OK = 0;
constexpr HRESULT S_FALSE = 1;

HRESULT CoInitialize(LPVOID reserved);
void CoUninitialize();
