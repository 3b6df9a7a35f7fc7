#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "CStore.h"
#include "KivTesting.h"
#include "LocalFiles.h"

namespace KivTesting {

namespace {

// A home of this process's own, unless its parent gave it one.
class CHome {
public:
    CHome() {
        if (std::getenv("KIV_PLATFORM_HOME")) return;
        m_folder = (std::filesystem::temp_directory_path() / "kivtest-XXXXXX").string();
        if (!mkdtemp(m_folder.data())) std::abort();
        setenv("KIV_PLATFORM_HOME", m_folder.c_str(), 1);
    }
    ~CHome() {
        std::error_code error;
        if (getpid() == m_process && !m_folder.empty()) std::filesystem::remove_all(m_folder, error);
    }

    // But for what processes share, which goes by itself.
    void Empty() const {
        std::error_code error;
        if (m_folder.empty()) return;
        for (const auto& entry : std::filesystem::directory_iterator(m_folder, error)) {
            if (entry.path() != KivSharedFolder()) std::filesystem::remove_all(entry, error);
        }
    }

private:
    const pid_t m_process = getpid();
    std::string m_folder;
};

const CHome g_home;

}  // namespace

void SetFeatureToggle(uint32_t id, const ConfigData& value) {
    zelStore::CStore::GetInstance().Set(zelStore::ToggleKey(static_cast<zelStore::ZelFeatureToggleID>(id)),
                                        value, 0, true, false);
}

void SetConfig(const char* key, const ConfigData& value, uint32_t group) {
    zelStore::CStore::GetInstance().Set({group, key}, value, 0, true, false);
}

ConfigData GetConfig(const char* key, uint32_t group) {
    return zelStore::CStore::GetInstance().Get({group, key}, 0);
}

void SettleConfig() {
    zelStore::CStore::GetInstance().Settle();
}

void ForgetConfig() {
    zelStore::CStore::GetInstance().Clear();
}

void SetRegistryValue(HKEY root, const char* path, const char* name, uint32_t type, std::string_view data) {
    HKEY key = nullptr;
    RegCreateKeyExA(root, path, 0, nullptr, 0, KEY_WRITE, nullptr, &key, nullptr);
    RegSetValueExA(key, name, 0, type, reinterpret_cast<const BYTE*>(data.data()),
                   static_cast<DWORD>(data.size()));
    RegCloseKey(key);
}

void SetFileVersion(const char* path, const char* version) {
    KivWriteFile(KivLocalPath(path) + ".version", version);
}

void ResetStores() {
    ForgetConfig();
    g_home.Empty();
}

}  // namespace KivTesting
