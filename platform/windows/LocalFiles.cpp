#include "LocalFiles.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>

std::string KivLocalPath(std::string_view path) {
    std::string local(path);
    std::replace(local.begin(), local.end(), '\\', '/');
    return local;
}

std::string KivForeignPath(std::string_view local_path) {
    std::string path(local_path);
    std::replace(path.begin(), path.end(), '/', '\\');
    return path;
}

std::string KivPlatformHome() {
    if (const char* named = std::getenv("KIV_PLATFORM_HOME"); named && *named) return named;
    const char* user = std::getenv("HOME");
    return std::string(user ? user : "/tmp") + "/.kivplatform";
}

std::string KivSharedFolder() {
    return KivPlatformHome() + "/shared";
}

bool KivReadFile(const std::string& path, std::string& content) {
    std::ifstream file(path, std::ios::binary);
    if (!file) return false;
    content.assign(std::istreambuf_iterator<char>(file), {});
    return !file.bad();
}

bool KivWriteFile(const std::string& path, std::string_view content) {
    std::error_code error;
    std::filesystem::create_directories(std::filesystem::path(path).parent_path(), error);
    const std::string fresh = path + "~" + std::to_string(gettid());
    std::ofstream file(fresh, std::ios::binary);
    file.write(content.data(), static_cast<std::streamsize>(content.size()));
    file.close();
    if (!file) return false;
    std::filesystem::rename(fresh, path, error);
    return !error;
}
