#include "CSharedMemory.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <filesystem>
#include <functional>
#include <map>
#include <mutex>
#include <utility>

#include "KivLasting.h"
#include "LocalFiles.h"

// Each lies in a file, on which whoever has it open holds a shared lock. The system gives locks back when a
// process is killed, so a file that nobody has locked is one that isn't there. A lock on their folder covers
// each opening and closing.

class CLockedFile {
public:
    CLockedFile(const std::string& path, int flags)
        : m_file(open(path.c_str(), flags | O_RDWR | O_CLOEXEC, S_IRUSR | S_IWUSR)) {}
    CLockedFile(const CLockedFile&) = delete;
    CLockedFile& operator=(const CLockedFile&) = delete;
    ~CLockedFile() {
        if (m_file < 0) return;
        Lock(LOCK_UN);  // a child that is just being started has the file too
        close(m_file);
    }

    int Get() const { return m_file; }
    bool Lock(int kind) const {
        int result;
        do {
            result = flock(m_file, kind);
        } while (result != 0 && errno == EINTR);
        return result == 0;
    }
    bool IsUnused() const { return Lock(LOCK_EX | LOCK_NB); }  // and locks it

private:
    const int m_file;
};

namespace {

class CFolderLock {
public:
    explicit CFolderLock(const std::string& folder) : m_file(folder + "/lock", O_CREAT) {
        m_file.Lock(LOCK_EX);
    }

private:
    const CLockedFile m_file;
};

// Names may be longer than those of files, and hold any character.
std::string GetFileName(const std::string& name) {
    std::string file = name.substr(0, 100);
    std::replace_if(
        file.begin(), file.end(), [](unsigned char character) { return !std::isalnum(character); }, '_');
    return file + "." + std::to_string(std::hash<std::string>()(name));
}

// What killed processes have left.
void Sweep(const std::string& folder) {
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(folder, error)) {
        if (CLockedFile(entry.path(), 0).IsUnused()) unlink(entry.path().c_str());
    }
}

}  // namespace

CSharedMemory::CSharedMemory(const std::string& path, std::unique_ptr<CLockedFile> file, void* data,
                             size_t size)
    : m_path(path), m_file(std::move(file)), m_data(data), m_size(size) {}

CSharedMemory::~CSharedMemory() {
    munmap(m_data, m_size);
    const CFolderLock lock(std::filesystem::path(m_path).parent_path());
    if (m_file->IsUnused()) unlink(m_path.c_str());
}

std::shared_ptr<CSharedMemory> CSharedMemory::Open(const std::string& name, size_t size) {
    static KivLasting<std::mutex> lock;
    static KivLasting<std::map<std::string, std::weak_ptr<CSharedMemory>>> all;  // guarded by `lock`
    std::lock_guard guard(*lock);
    auto& opened = *all;
    std::erase_if(opened, [](const auto& one) { return one.second.expired(); });
    if (const auto known = opened.find(name); known != opened.end()) {
        if (auto memory = known->second.lock()) return memory;
    }
    const std::string folder = KivSharedFolder();
    std::error_code error;
    std::filesystem::create_directories(folder, error);
    const CFolderLock folder_lock(folder);
    [[maybe_unused]] static const bool swept = (Sweep(folder), true);
    auto memory = OpenFile(folder + "/" + GetFileName(name), size);
    if (memory) opened[name] = memory;
    return memory;
}

std::shared_ptr<CSharedMemory> CSharedMemory::OpenFile(const std::string& path, size_t size) {
    auto file = std::make_unique<CLockedFile>(path, size != 0 ? O_CREAT : 0);
    if (file->Get() < 0) return nullptr;
    if (file->IsUnused()) {
        if (size == 0 || ftruncate(file->Get(), 0) != 0 || ftruncate(file->Get(), size) != 0) {
            unlink(path.c_str());
            return nullptr;
        }
    }
    file->Lock(LOCK_SH);
    struct stat now {};
    fstat(file->Get(), &now);
    void* const data = mmap(nullptr, now.st_size, PROT_READ | PROT_WRITE, MAP_SHARED, file->Get(), 0);
    if (data == MAP_FAILED) return nullptr;
    return std::shared_ptr<CSharedMemory>(new CSharedMemory(path, std::move(file), data, now.st_size));
}
