#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <string_view>

#include "CStore.h"
#include "KivTesting.h"
#include "LocalFiles.h"

namespace KivTesting {

namespace {

// A home of this process's own, unless its parent gave it one. Killed processes can't clear theirs away, so the
// next one does: homes are locked while their owner lives.
class CHome {
public:
    CHome() {
        if (std::getenv("KIV_PLATFORM_HOME")) return;
        const std::filesystem::path all = std::filesystem::temp_directory_path();
        Sweep(all);
        do {
            m_folder = all / (std::string(kPrefix) + "XXXXXX");
            if (!mkdtemp(m_folder.data())) std::abort();
            Lock(m_folder, LOCK_EX);                   // until this process ends
        } while (!std::filesystem::exists(m_folder));  // swept before it was locked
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
    static constexpr std::string_view kPrefix = "kivhome-";

    // A file that holds the lock; negative: it can't be had.
    static int Lock(const std::string& folder, int kind) {
        const int file = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
        if (file < 0 || flock(file, kind) == 0) return file;
        close(file);
        return -1;
    }

    static void Sweep(const std::filesystem::path& all) {
        std::error_code error;
        for (const auto& entry : std::filesystem::directory_iterator(all, error)) {
            if (!entry.path().filename().string().starts_with(kPrefix)) continue;
            const int lock = Lock(entry.path(), LOCK_EX | LOCK_NB);
            if (lock < 0) continue;
            std::filesystem::remove_all(entry, error);
            close(lock);
        }
    }

    const pid_t m_process = getpid();
    std::string m_folder;
};

const CHome g_home;

}  // namespace

void SetFeatureToggle(zelStore::ZelFeatureToggleID id, const ConfigData& value) {
    zelStore::CStore::GetInstance().Set(zelStore::ToggleKey(id), value, 0, true, false);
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
