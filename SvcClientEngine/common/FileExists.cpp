#include "FileExists.h"

#include "KivString.h"

namespace torva {

bool FileExists(const char* path) {
    if (!path) return false;
    const DWORD attributes = GetFileAttributesW(KivStringToWString(path).c_str());
    return attributes != INVALID_FILE_ATTRIBUTES && (attributes & FILE_ATTRIBUTE_DIRECTORY) == 0;
}

}  // namespace torva
