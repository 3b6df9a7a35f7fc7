#include <cstdlib>

#include "windows.h"

// A handle is the memory itself, which never moves.

HGLOBAL GlobalAlloc(UINT, SIZE_T size) {
    return std::malloc(size);
}

LPVOID GlobalLock(HGLOBAL memory) {
    if (!memory) SetLastError(ERROR_INVALID_HANDLE);
    return memory;
}

BOOL GlobalUnlock(HGLOBAL) {
    return FALSE;  // nobody has it locked any more
}

HGLOBAL GlobalFree(HGLOBAL memory) {
    std::free(memory);
    return nullptr;
}
