#pragma once

#include "windows.h"

// A library loaded at run time; its end unloads it.
class IKivModule {
public:
    virtual ~IKivModule() = default;
    virtual FARPROC GetProcAddress(const char* name) = 0;  // null when missing, or when nothing was loaded
    virtual const char* GetModuleName() = 0;
};
