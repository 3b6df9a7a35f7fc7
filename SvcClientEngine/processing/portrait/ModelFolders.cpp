#include "ModelFolders.h"

#include "KivLog.h"
#include "KivModuleHandle.h"
#include "KivProcessState.h"

namespace torva {
namespace {

std::string GetProgramFolder() {
    return KivWStringToString(KivGetModuleFolder(nullptr));
}

}  // namespace

std::string GetEffectsModelFolder() {
    std::string folder = KivGetProcessState().fenwa_folder.Get();
    if (!folder.empty()) return folder;
    if (folder = GetProgramFolder(); !folder.empty()) folder += "fenwa";
    KivLog(2, "KivFenwaEffectController::get_fenwa_processor_path() path:", folder);
    return folder;
}

std::string GetRuntimeFolder() {
    std::string folder = KivGetProcessState().vrk_folder.Get();
    KivLog(2,
           "zmlipc >> CKivVideoPortraitFilter::get_vrk_lib_path, get the path from TorvaKivGetVRKDirPath  : [ ",
           folder, " ]");
    if (folder.empty()) folder = GetProgramFolder() + "x64";
    KivLog(2, "zmlipc >> CKivVideoPortraitFilter::get_vrk_lib_path, vrk-dir path: ", folder);
    return folder;
}

}  // namespace torva
