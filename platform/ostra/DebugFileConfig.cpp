#include <cstdlib>
#include <string>
#include <string_view>

#include "CZelDebugFileConfig.h"
#include "LocalFiles.h"
#include "SystemControl.h"

CZelDebugFileConfig& CZelDebugFileConfig::instance() {
    static CZelDebugFileConfig config;
    return config;
}

// The file holds a line "key=value" for each key. It is read anew each time: few ask, and a developer who
// changes it sees the effect at once.
int32_t CZelDebugFileConfig::GetValueInt(const char* key, int32_t& value) const {
    if (!key) return -1;
    std::string text;
    if (!KoGetSystemValue(key, text)) {
        std::string file;
        KivReadFile(KivPlatformHome() + "/debug.cfg", file);
        file.insert(0, "\n");
        const std::string line = std::string("\n") + key + "=";
        const size_t found = file.find(line);
        if (found == std::string::npos) return -1;
        text = file.substr(found + line.size());
    }
    char* end = nullptr;
    const long number = std::strtol(text.c_str(), &end, 10);
    if (end == text.c_str()) return -1;
    value = static_cast<int32_t>(number);
    return 0;
}
