#pragma once

#include <cstddef>
#include <memory>
#include <string>

class CLockedFile;

// Memory that processes with the same home find under one name while any of them has it open. Whoever opens it
// first finds zeros. Within a process all use the same view.
class CSharedMemory {
public:
    // Null: there is none and no size for a new one, or it can't be had.
    static std::shared_ptr<CSharedMemory> Open(const std::string& name, size_t size);
    ~CSharedMemory();
    CSharedMemory(const CSharedMemory&) = delete;
    CSharedMemory& operator=(const CSharedMemory&) = delete;

    void* GetData() const { return m_data; }
    size_t GetSize() const { return m_size; }

private:
    CSharedMemory(const std::string& path, std::unique_ptr<CLockedFile> file, void* data, size_t size);
    static std::shared_ptr<CSharedMemory> OpenFile(const std::string& path, size_t size);

    const std::string m_path;
    const std::unique_ptr<CLockedFile> m_file;
    void* const m_data;
    const size_t m_size;
};
