#include "CKivProtection.h"

#include <cctype>
#include <cstring>

#include "KoTrace.h"
#include "windows.h"

namespace torva {

namespace {

// Every program has a key of its own; names that differ in case alone share one. Takes no memory, as a probe
// ends with this.
struct KeyPath {
    char text[300] = "Software\\Vemora\\ZEL\\";

    KeyPath() {
        char* const name = text + std::strlen(text);
        zel_get_process_name(name, 256);
        for (char* letter = name; *letter; ++letter)
            *letter = static_cast<char>(std::tolower(static_cast<unsigned char>(*letter)));
    }
};

}  // namespace

bool CKivProtection::GetValue(const char* name, std::string_view log_text) {
    HKEY key = nullptr;
    if (RegOpenKeyExA(HKEY_CURRENT_USER, KeyPath().text, 0, KEY_QUERY_VALUE, &key) != ERROR_SUCCESS)
        return false;
    uint32_t value = 0;
    DWORD size = sizeof(value);
    const LSTATUS read = RegQueryValueExA(key, name, nullptr, nullptr, reinterpret_cast<LPBYTE>(&value), &size);
    RegCloseKey(key);
    if (read != ERROR_SUCCESS) return false;
    KivLogTag(2, KivGetTraceModuleName(nullptr), log_text, value);
    return value == 1;
}

void CKivProtection::SetValue(const char* name, uint32_t value) {
    HKEY key = nullptr;
    RegCreateKeyExA(HKEY_CURRENT_USER, KeyPath().text, 0, nullptr, 0, KEY_WRITE, nullptr, &key, nullptr);
    if (!key) return;
    RegSetValueExA(key, name, 0, REG_DWORD, reinterpret_cast<const BYTE*>(&value), sizeof(value));
    RegCloseKey(key);
}

}  // namespace torva
