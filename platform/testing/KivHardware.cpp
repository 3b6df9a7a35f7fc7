#include "KivHardware.h"

#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

#include "KivFaults.h"
#include "LocalFiles.h"
#include "windows.h"

namespace KivTesting {

namespace {

// What was made for them and goes with them.
std::vector<std::string> g_variables;
std::vector<std::filesystem::path> g_links;

std::string GetSystemFolder() {
    char folder[MAX_PATH];
    GetSystemDirectoryA(folder, sizeof(folder));
    return folder;
}

// Sets the variable that the text begins with, if there is one.
std::string Expand(const std::string& text) {
    const size_t end = text.find('%', 1);
    if (!text.starts_with('%') || end == std::string::npos) return text;
    const std::string name = text.substr(1, end - 1);
    if (!std::getenv(name.c_str())) {
        setenv(name.c_str(), KivForeignPath(KivPlatformHome() + "/" + name).c_str(), 1);
        g_variables.push_back(name);
    }
    return std::getenv(name.c_str()) + text.substr(end + 1);
}

}  // namespace

void InstallRuntime(const char* file, const char* folder) {
    const std::filesystem::path place = KivLocalPath(folder ? Expand(folder) : GetSystemFolder());
    const auto built = std::filesystem::read_symlink("/proc/self/exe").replace_filename(file);
    std::filesystem::create_directories(place);
    std::error_code exists;  // a parent process made it, and keeps it
    std::filesystem::create_symlink(built, place / file, exists);
    if (!exists) g_links.push_back(place / file);
}

void RemoveRuntimes() {
    std::error_code error;
    for (const std::filesystem::path& link : g_links) std::filesystem::remove(link, error);
    for (const std::string& name : g_variables) unsetenv(name.c_str());
    g_links.clear();
    g_variables.clear();
}

void EndHangs() {
    KivEndHangs();
}

void WatchRuntimes(void (*watch)(bool begins)) {
    KivGetRuntimeWatch() = watch;
}

}  // namespace KivTesting
