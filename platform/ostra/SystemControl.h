#pragma once

#include <string>
#include <vector>

// What the machine says of itself can be set by tests, under the name of the call that tells it. Null: the
// truth again.
void KoSetSystemValue(const char* call, const char* value);
bool KoGetSystemValue(const char* call, std::string& value);  // false: none is set
void KoClearSystemValues();

// Files are signed unless a test says otherwise.
void KoSetSigned(const std::string& path, bool is_signed);

struct KoCrashReport {
    std::string tag;
    std::string text;
    std::string dump_path;
};
std::vector<KoCrashReport> KoTakeCrashReports();  // that came since the last time
