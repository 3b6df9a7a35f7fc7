#include "KivVrkFolder.h"

#include <vector>

#include "FileExists.h"
#include "KivLog.h"
#include "KivProcessState.h"
#include "KivString.h"

namespace torva {
namespace {

std::string GetProgramFolder() {
    std::vector<WCHAR> path(32768);  // the longest that the system has
    const DWORD length = GetModuleFileNameW(nullptr, path.data(), static_cast<DWORD>(path.size()));
    const std::string program = KivWStringToString({path.data(), length});
    const size_t end = program.find_last_of("/\\");
    return end == std::string::npos ? std::string() : program.substr(0, end);
}

}  // namespace

std::string GetVrkLibraryPath() {
    std::string folder = KivGetProcessState().vrk_folder.Get();
    if (folder.empty()) folder = GetProgramFolder() + "\\x64";
    KivLog(2, "zmlipc >> CKivWinMLScreenROIFilter::GetVrkLibraryPath, vrk-dir path: ", folder);
    return folder;
}

bool KivHasVrk(const std::string& folder) {
    return FileExists((folder + "\\vrk.dll").c_str());
}

}  // namespace torva
