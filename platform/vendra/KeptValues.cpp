#include "KeptValues.h"

#include <cstring>

#include "windows.h"

namespace zelStore {

namespace {

constexpr DWORD kUnset = 0;

std::string Path(const StoreKey& key) {
    return "Software\\Vemora\\Settings\\" + std::to_string(key.group);
}

}  // namespace

void KeepValue(const StoreKey& key, const ConfigData& value) {
    const uint64_t number = value.ToUint64();
    std::string bytes = value.ToString();
    if (value.IsNumber()) bytes.assign(reinterpret_cast<const char*>(&number), sizeof(number));
    HKEY folder = nullptr;
    if (RegCreateKeyExA(HKEY_CURRENT_USER, Path(key).c_str(), 0, nullptr, 0, KEY_WRITE, nullptr, &folder,
                        nullptr)) {
        return;
    }
    RegSetValueExA(folder, key.name.c_str(), 0,
                   !value.IsValid()   ? kUnset
                   : value.IsNumber() ? REG_QWORD
                                      : REG_BINARY,
                   reinterpret_cast<const BYTE*>(bytes.data()), static_cast<DWORD>(bytes.size()));
    RegCloseKey(folder);
}

ConfigData ReadKeptValue(const StoreKey& key) {
    HKEY folder = nullptr;
    if (RegOpenKeyExA(HKEY_CURRENT_USER, Path(key).c_str(), 0, KEY_QUERY_VALUE, &folder)) return {};
    DWORD type = kUnset;
    DWORD size = 0;
    std::string bytes;
    if (RegQueryValueExA(folder, key.name.c_str(), nullptr, &type, nullptr, &size) == ERROR_SUCCESS) {
        bytes.resize(size);
        const LSTATUS read = RegQueryValueExA(folder, key.name.c_str(), nullptr, &type,
                                              reinterpret_cast<BYTE*>(bytes.data()), &size);
        if (read != ERROR_SUCCESS) type = kUnset;
    }
    RegCloseKey(folder);
    if (type == REG_BINARY) return ConfigData(bytes);
    int64_t number = 0;
    if (type != REG_QWORD || bytes.size() != sizeof(number)) return {};
    std::memcpy(&number, bytes.data(), sizeof(number));
    return number;
}

}  // namespace zelStore
