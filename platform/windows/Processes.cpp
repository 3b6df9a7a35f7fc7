#include <unistd.h>

#include "windows.h"

DWORD GetCurrentProcessId() { return static_cast<DWORD>(getpid()); }
