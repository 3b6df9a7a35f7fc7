#include "KivMFAllowList.h"

#include <algorithm>
#include <iterator>

#include "KivLog.h"
#include "KivString.h"
#include "KivSystemVersion.h"

namespace torva {

namespace {

constexpr const char* kModels[] = {"Surface Pro", "HP Elite x2", "Latitude 7275"};

bool IsGreaterThanWin10() {
    uint32_t major = 0, minor = 0, build = 0;
    if (!GetKernel32Version(major, minor, build)) return false;
    KivLog(2, "KivMediaFoundation VideoCap IsGreaterThanWin10, nSysMajor=", major, ", nMinor=", minor,
           ", build=", build);
    return static_cast<int32_t>(major) >= 10;
}

}  // namespace

bool KivCheckInMFAllowList(const std::string& model) {
    uint32_t major = 0, minor = 0, build = 0;
    if (IsGreaterThanWin10() && GetSystemDLLVersion(KIV_W("IntelCameraPlugin64.dll"), major, minor, build)) {
        KivLog(2,
               "KivMediaFoundation VideoCap KivCheckInMFAllowList, found IntelCameraPlugin64, so we use MF. "
               "nMajor=",
               major, ", nMinor=", minor, ", nBuild=", build);
        return true;
    }
    return std::any_of(std::begin(kModels), std::end(kModels),
                       [&](const char* known) { return model.find(known) != std::string::npos; });
}

}  // namespace torva
