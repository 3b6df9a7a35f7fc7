/*
 * Keeps the registry as folders and files below KivPlatformHome. Folder turns a key and a path
 * into a folder name, ValueFile adds the file of a value, and the Reg functions work on these
 * names. An open key holds nothing but its folder's name, so the state lies on disk and not in the
 * process. The W forms narrow their names and call the A forms.
 */
#include <cstring>
#include <filesystem>

#include "KivFaults.h"
#include "LocalFiles.h"
#include "windows.h"

// A key is a folder, a value a file: its type, then its data. So a write is safe once the call returns, and
// processes share the registry without locks.

struct HKEY__ {
    std::string folder;
};

namespace {

// Names ignore case. Characters that mean something in a file name are written as %xx.
std::string FileName(std::string_view name) {
    static constexpr char kHex[] = "0123456789abcdef";
    std::string file;
    for (const char character : name) {
        const auto byte = static_cast<uint8_t>(character);
        // The dot is among them, so a key named ".." can't lead out of its folder: it becomes
        // "%2e%2e". "A.b" becomes "a%2eb".
        if (byte < ' ' || std::strchr("/%=~.", character)) {
            file += {'%', kHex[byte >> 4], kHex[byte & 15]};
        } else {
            file += character >= 'A' && character <= 'Z' ? static_cast<char>(character + 'a' - 'A') : character;
        }
    }
    return file;
}

// Empty for a key that is none.
std::string Folder(HKEY key, LPCSTR path) {
    if (!key) return "";
    std::string folder = key == HKEY_CURRENT_USER    ? KivPlatformHome() + "/registry/user"
                         : key == HKEY_LOCAL_MACHINE ? KivPlatformHome() + "/registry/machine"
                                                     : key->folder;
    // Goes through the path name by name. Empty names are skipped, so doubled, leading or trailing
    // backslashes change nothing.
    for (std::string_view rest = path ? path : ""; !rest.empty();) {
        const std::string_view name = rest.substr(0, rest.find('\\'));
        if (!name.empty()) folder += "/" + FileName(name);
        // The last name has no backslash after it; the minimum keeps the removal within the text.
        rest.remove_prefix(std::min(rest.size(), name.size() + 1));
    }
    return folder;
}

// The "=" keeps values apart from subkeys, as FileName writes an "=" within a name as %3d. The
// unnamed value is the file "=".
std::string ValueFile(HKEY key, LPCSTR name) {
    const std::string folder = Folder(key, nullptr);
    return folder.empty() ? "" : folder + "/=" + FileName(name ? name : "");
}

}  // namespace

LSTATUS RegOpenKeyExA(HKEY key, LPCSTR path, DWORD, REGSAM, LPHKEY out) {
    if (const uint32_t fault = KivTakeFault("RegOpenKeyExA")) return static_cast<LSTATUS>(fault);
    const std::string folder = Folder(key, path);
    if (folder.empty() || !out) return ERROR_INVALID_PARAMETER;
    std::error_code error;
    if (!std::filesystem::is_directory(folder, error)) return ERROR_FILE_NOT_FOUND;
    *out = new HKEY__{folder};
    return ERROR_SUCCESS;
}

LSTATUS RegOpenKeyExW(HKEY key, LPCWSTR path, DWORD options, REGSAM rights, LPHKEY out) {
    return RegOpenKeyExA(key, KivNarrow(path ? path : u"").c_str(), options, rights, out);
}

LSTATUS RegCreateKeyExA(HKEY key, LPCSTR path, DWORD, LPSTR, DWORD, REGSAM, LPSECURITY_ATTRIBUTES, LPHKEY out,
                        LPDWORD disposition) {
    if (const uint32_t fault = KivTakeFault("RegCreateKeyExA")) return static_cast<LSTATUS>(fault);
    const std::string folder = Folder(key, path);
    if (folder.empty() || !out) return ERROR_INVALID_PARAMETER;
    std::error_code error;
    // False without an error means that the folder was there already, which is told as disposition
    // 2.
    const bool created = std::filesystem::create_directories(folder, error);
    if (error) return ERROR_ACCESS_DENIED;
    if (disposition) *disposition = created ? 1 : 2;
    *out = new HKEY__{folder};
    return ERROR_SUCCESS;
}

// Without data it tells the size, so a caller can ask first and fetch later. A stored DWORD is a
// file of 8 bytes, 4 for the type and 4 of data, and gives size 4.
LSTATUS RegQueryValueExA(HKEY key, LPCSTR name, LPDWORD, LPDWORD type, LPBYTE data, LPDWORD size) {
    if (const uint32_t fault = KivTakeFault("RegQueryValueExA")) return static_cast<LSTATUS>(fault);
    const std::string file = ValueFile(key, name);
    if (file.empty() || (data && !size)) return ERROR_INVALID_PARAMETER;
    std::string content;
    if (!KivReadFile(file, content) || content.size() < sizeof(DWORD)) return ERROR_FILE_NOT_FOUND;
    if (type) std::memcpy(type, content.data(), sizeof(DWORD));
    if (!size) return ERROR_SUCCESS;
    // Must be read before *size is overwritten with the true size, which the caller also gets with
    // ERROR_MORE_DATA.
    const DWORD room = *size;
    *size = static_cast<DWORD>(content.size() - sizeof(DWORD));
    if (!data) return ERROR_SUCCESS;
    if (room < *size) return ERROR_MORE_DATA;
    std::memcpy(data, content.data() + sizeof(DWORD), *size);
    return ERROR_SUCCESS;
}

// Just the name is converted; the data come back byte for byte as stored.
LSTATUS RegQueryValueExW(HKEY key, LPCWSTR name, LPDWORD reserved, LPDWORD type, LPBYTE data, LPDWORD size) {
    return RegQueryValueExA(key, KivNarrow(name ? name : u"").c_str(), reserved, type, data, size);
}

LSTATUS RegSetValueExA(HKEY key, LPCSTR name, DWORD, DWORD type, const BYTE* data, DWORD size) {
    if (const uint32_t fault = KivTakeFault("RegSetValueExA")) return static_cast<LSTATUS>(fault);
    const std::string file = ValueFile(key, name);
    if (file.empty() || (!data && size > 0)) return ERROR_INVALID_PARAMETER;
    std::string content(reinterpret_cast<const char*>(&type), sizeof(type));
    content.append(reinterpret_cast<const char*>(data), size);
    return KivWriteFile(file, content) ? ERROR_SUCCESS : ERROR_ACCESS_DENIED;
}

LSTATUS RegCloseKey(HKEY key) {
    if (!key) return ERROR_INVALID_HANDLE;
    if (key != HKEY_CURRENT_USER && key != HKEY_LOCAL_MACHINE) delete key;
    return ERROR_SUCCESS;
}
