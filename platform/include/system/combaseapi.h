#pragma once

// How a thread begins the component library.

#include "objbase.h"

enum COINIT : DWORD {
    COINIT_MULTITHREADED = 0,
    COINIT_APARTMENTTHREADED = 2
};                                                                        // CoInitialize takes the latter
constexpr HRESULT RPC_E_CHANGED_MODE = static_cast<HRESULT>(0x80010106);  // it was begun in the other way
HRESULT CoInitializeEx(LPVOID reserved, DWORD mode);
