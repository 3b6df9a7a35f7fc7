#include "CKivModule.h"

#include <atomic>
#include <new>

#include "KivLasting.h"
#include "KivModuleHandle.h"
#include "KoTrace.h"

namespace torva {

CKivSharedModule& KivDecodeModule() {
    static KivLasting<CKivSharedModule> module("cobh264.dll",
                                               "CKivModule  Init decode Module g_pDecodeModule is");
    return *module;
}

CKivSharedModule& KivEncodeModule() {
    static KivLasting<CKivSharedModule> module("cobh264.dll", "CKivModule InitEncodeModule: pEncModule is ");
    return *module;
}

CKivModule::CKivModule(const char* file_name) : m_name(file_name ? file_name : "") {
    LoadModule();
}

void CKivModule::LoadModule() {
    static std::atomic<uint32_t> traced_loads{0};
    const bool traced = traced_loads < 150 && traced_loads++ < 150;
    const CKoUtilFuncTracer tracer(traced, false, KivGetTraceModuleName(nullptr),
                                   "torva::CKivModule::LoadModule,line=101", m_name.c_str());
    const KivWString folder = KivGetModuleFolder();
    const std::string path = KivWStringToString(folder + KivStringToWString(m_name));
    // Without its folder the library would be looked for elsewhere.
    if (!folder.empty()) m_module = zel_load_library_s(path.c_str(), 0, true);
    if (!m_module) {
        const DWORD error = GetLastError();
        char shown[512];
        zel_get_filepath_trace(path.c_str(), shown, sizeof(shown));
        KivLog(0, "CKivModule::LoadModule open ", m_name, " fail, error = ", error, ",strPathName=", shown);
    }
    KivLog(2, "CKivModule::LoadModule(strPathName) ", m_name,
           ", m_hModule= ", static_cast<const void*>(m_module));
}

void CKivModule::UnloadModule() {
    if (m_module) zel_free_library_s(m_module);
    KivLog(2, "CKivModule::UnloadModule(m_strModuleName) ", m_name);
}

FARPROC CKivModule::GetProcAddress(const char* name) {
    std::lock_guard lock(m_lock);
    return m_module ? ::GetProcAddress(m_module, name) : nullptr;
}

int32_t CKivSharedModule::Acquire() {
    std::lock_guard lock(m_lock);
    try {
        if (!m_module) m_module = std::make_unique<CKivModule>(m_file_name);
    } catch (const std::bad_alloc&) {
        return -1;
    }
    ++m_uses;
    KivLog(2, m_trace, static_cast<const void*>(m_module.get()));
    return 0;
}

void CKivSharedModule::Release() {
    std::lock_guard lock(m_lock);
    if (m_uses != 0 && --m_uses == 0) m_module.reset();
}

}  // namespace torva
