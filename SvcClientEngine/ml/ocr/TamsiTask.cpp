#include "TamsiTask.h"

#include "KivLog.h"

namespace tamsi {

std::unique_ptr<TamsiTask> TamsiTask::Load(const KivWString& controller, const KivWString& runtime) {
    Module module(LoadLibraryW(controller.c_str()));
    const auto find = [&]<class Function>(Function& function, const char* name) {
        function = module ? reinterpret_cast<Function>(GetProcAddress(module.get(), name)) : nullptr;
        if (!function) KivLog(0, "Cannot load symbol: ", name, ", error = ", GetLastError());
        return function != nullptr;
    };
    EntryPoints library;
    // These are not called, but a library without them is another version.
    void (*unused)();
    const bool complete =
        find(library.setVRKPath, "setVRKPath") && find(library.setPluginModelPath, "setPluginModelPath") &&
        find(library.setLogPath, "setLogPath") && find(library.initTask, "initTask") &&
        find(unused, "uninitTask") && find(unused, "getTaskType") && find(unused, "getEngineType") &&
        find(unused, "getDeviceType") && find(library.runTask, "runTask");
    if (!complete) return nullptr;
    library.setVRKPath(runtime.c_str());
    return std::unique_ptr<TamsiTask>(new TamsiTask(std::move(module), library));
}

void TamsiTask::SetPlugIns(const KivWString& layout, const KivWString& recognition) {
    m_library.setPluginModelPath(2, (layout + KIV_W(',') + recognition).c_str());
}

void TamsiTask::Init() {
    m_library.setLogPath(KIV_W("VemoraTamsi.log"));
    m_task = m_library.initTask(2, 1, 1);
}

bool TamsiTask::Run(const Frame& frame, Results& results) {
    if (m_library.runTask(m_task, 2, &frame, &results)) return true;
    KivLog(0, "tamsi::TamsiTask::runTask() [TAMSI SDK] TamsiEngine Process fail!.");
    return false;
}

}  // namespace tamsi
