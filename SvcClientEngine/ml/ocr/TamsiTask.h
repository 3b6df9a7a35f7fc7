#pragma once

#include <memory>

#include "KivString.h"
#include "tamsi.h"

namespace tamsi {

// One task of the text recognition SDK, which stays loaded as long as a task lives. For one thread at a time.
class TamsiTask {
public:
    // Null: the library or one of its entry points is missing; the log says which.
    static std::unique_ptr<TamsiTask> Load(const KivWString& controller, const KivWString& runtime);

    void SetPlugIns(const KivWString& layout, const KivWString& recognition);
    void Init();
    // Fills empty results, which may hold something also after a failure.
    bool Run(const Frame& frame, Results& results);

private:
    struct ModuleCloser {
        void operator()(HMODULE module) const { FreeLibrary(module); }
    };
    struct EntryPoints {
        decltype(&::setVRKPath) setVRKPath;
        decltype(&::setPluginModelPath) setPluginModelPath;
        decltype(&::setLogPath) setLogPath;
        decltype(&::initTask) initTask;
        decltype(&::runTask) runTask;
    };
    using Module = std::unique_ptr<HINSTANCE__, ModuleCloser>;

    TamsiTask(Module module, const EntryPoints& library) : m_module(std::move(module)), m_library(library) {}

    const Module m_module;
    const EntryPoints m_library;
    void* m_task = nullptr;  // goes with the library
};

}  // namespace tamsi
