#include "GetZmlHostPath.h"

#include "FileExists.h"
#include "KivModuleHandle.h"

namespace torva {

std::string GetZmlHostPath() {
    WCHAR path[2048];
    const DWORD length = GetModuleFileNameW(KivGetModuleHandle(), path, static_cast<DWORD>(std::size(path)));
    if (length == 0 || length >= std::size(path)) return {};
    const std::string engine = KivWStringToString({path, length});
    const std::string folder = engine.substr(0, engine.rfind('\\'));
    const std::string beside = folder + "\\zmlhost.exe";
    return FileExists(beside.c_str()) ? beside : folder + "\\x64\\zmlhost.exe";
}

}  // namespace torva
