#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>
#include <string>
#include <thread>

#include "KivFaults.h"
#include "LocalFiles.h"
#include "SystemControl.h"
#include "ostra.h"

namespace {

std::mutex g_lock;
std::map<std::string, std::string, std::less<>> g_set;  // guarded by g_lock

uint32_t GetNumber(const char* call, uint32_t truth) {
    std::string value;
    return KoGetSystemValue(call, value) ? std::strtoul(value.c_str(), nullptr, 10) : truth;
}

bool Copy(const std::string& text, char* buffer, uint32_t size) {
    if (!buffer || size == 0) return false;
    const size_t length = std::min<size_t>(text.size(), size - 1);
    std::memcpy(buffer, text.data(), length);
    buffer[length] = 0;
    return length == text.size();
}

}  // namespace

void KoSetSystemValue(const char* call, const char* value) {
    std::lock_guard lock(g_lock);
    if (value) {
        g_set[call] = value;
    } else {
        g_set.erase(call);
    }
}

bool KoGetSystemValue(const char* call, std::string& value) {
    std::lock_guard lock(g_lock);
    const auto set = g_set.find(call);
    if (set == g_set.end()) return false;
    value = set->second;
    return true;
}

void KoClearSystemValues() {
    std::lock_guard lock(g_lock);
    g_set.clear();
}

int32_t get_cpu_core(uint32_t* cores, uint32_t* second_count) {
    const uint32_t count = GetNumber("get_cpu_core", std::thread::hardware_concurrency());
    if (cores) *cores = count;
    if (second_count) *second_count = count;
    return 0;
}

uint32_t get_memory_size() {
    const uint64_t bytes = static_cast<uint64_t>(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE);
    return GetNumber("get_memory_size", bytes >> 20);
}

// 13 is the first release whose Media Foundation and Direct3D 11 are used.
uint32_t VmrGetOSVersion() {
    return GetNumber("VmrGetOSVersion", 13);
}
int32_t GetVirtualEnvironmentType() {
    return GetNumber("GetVirtualEnvironmentType", 0);
}

const char* zel_get_devicemodel() {
    static thread_local std::string model;
    model.clear();
    if (!KoGetSystemValue("zel_get_devicemodel", model) &&
        KivReadFile("/sys/class/dmi/id/product_name", model)) {
        model.erase(model.find_last_not_of(" \n") + 1);
    }
    return model.c_str();
}

int32_t zel_get_process_name(char* buffer, uint32_t size) {
    std::string name;
    if (!KoGetSystemValue("zel_get_process_name", name)) name = program_invocation_short_name;
    return Copy(name, buffer, size) ? 0 : -1;
}
