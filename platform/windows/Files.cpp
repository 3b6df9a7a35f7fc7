#include <cstdio>

#include "LocalFiles.h"
#include "windows.h"

FILE* _wfopen(LPCWSTR path, LPCWSTR mode) {
    return std::fopen(KivLocalPath(KivNarrow(path)).c_str(), KivNarrow(mode).c_str());
}
