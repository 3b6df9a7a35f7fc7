#include "MfxVersion.h"

#include <cstdio>

#include "SystemControl.h"

mfxVersion GetMfxVersion() {
    mfxVersion version{};
    version.Major = 1;
    version.Minor = 35;
    std::string set;
    if (KoGetSystemValue("MFXQueryVersion", set)) {
        std::sscanf(set.c_str(), "%hu.%hu", &version.Major, &version.Minor);
    }
    return version;
}
