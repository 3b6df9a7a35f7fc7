#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "IKivModule.h"

namespace torva {

// Loads a library from the engine's own folder. Without the library the object exists all the same and has no
// entry points.
class CKivModule : public IKivModule {
public:
    explicit CKivModule(const char* file_name);
    CKivModule(const CKivModule&) = delete;
    CKivModule& operator=(const CKivModule&) = delete;
    ~CKivModule() override { UnloadModule(); }

    FARPROC GetProcAddress(const char* name) override;
    const char* GetModuleName() override { return m_name.c_str(); }
    bool IsLoaded() const { return m_module != nullptr; }

private:
    void LoadModule();
    void UnloadModule();

    const std::string m_name;
    std::mutex m_lock;  // serialises look-ups
    HMODULE m_module = nullptr;
};

// One library for the whole process: the first user loads it, the last one unloads it. Users hold it by a
// CKivModuleUse.
class CKivSharedModule {
public:
    // The trace begins the log line of each new use.
    CKivSharedModule(const char* file_name, const char* trace) : m_file_name(file_name), m_trace(trace) {}

    int32_t Acquire();  // 0, or -1 without memory. A missing library shows in its entry points
    void Release();
    // Only between Acquire and Release.
    IKivModule* operator->() const { return m_module.get(); }

private:
    const char* const m_file_name;
    const char* const m_trace;
    std::mutex m_lock;  // guards what follows
    std::unique_ptr<CKivModule> m_module;
    uint32_t m_uses = 0;
};

// The H.264 codec library. These are made by their first user and never end, since static objects may use them
// before main begins and after it.
CKivSharedModule& KivDecodeModule();
CKivSharedModule& KivEncodeModule();

}  // namespace torva
