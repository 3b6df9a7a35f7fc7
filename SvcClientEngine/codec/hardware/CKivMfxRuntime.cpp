#include "CKivMfxRuntime.h"

#include <mutex>
#include <type_traits>

#include "KivLasting.h"
#include "KivLog.h"
#include "ostra.h"

namespace torva {

namespace {

struct Found {
    std::mutex mutex;
    std::shared_ptr<const CKivMfxRuntime> runtime;  // guarded by mutex
};

Found& GetFound() {
    static KivLasting<Found> found;
    return *found;
}

}  // namespace

std::shared_ptr<const CKivMfxRuntime> CKivMfxRuntime::Load(const char* path) {
    const std::shared_ptr<CKivMfxRuntime> runtime(new CKivMfxRuntime);
    runtime->m_module = zel_load_library_s(path, 0, true);
    return runtime->m_module && runtime->FindEntries() ? runtime : nullptr;
}

CKivMfxRuntime::~CKivMfxRuntime() {
    if (m_module && !m_kept) zel_free_library_s(m_module);
}

bool CKivMfxRuntime::FindEntries() {
    const auto find = [this](auto& entry, const char* name) {
        entry = reinterpret_cast<std::remove_reference_t<decltype(entry)>>(GetProcAddress(m_module, name));
        if (!entry) KivLog(1, "CKivMfxRuntime::FindEntries, there is no ", name);
        return entry != nullptr;
    };
    return find(Init, "MFXInit") && find(Close, "MFXClose") && find(QueryVersion, "MFXQueryVersion") &&
           find(SyncOperation, "MFXVideoCORE_SyncOperation") && find(EncodeQuery, "MFXVideoENCODE_Query") &&
           find(EncodeQueryIOSurf, "MFXVideoENCODE_QueryIOSurf") && find(EncodeInit, "MFXVideoENCODE_Init") &&
           find(EncodeReset, "MFXVideoENCODE_Reset") && find(EncodeClose, "MFXVideoENCODE_Close") &&
           find(EncodeFrameAsync, "MFXVideoENCODE_EncodeFrameAsync") &&
           find(DecodeHeader, "MFXVideoDECODE_DecodeHeader") && find(DecodeQuery, "MFXVideoDECODE_Query") &&
           find(DecodeQueryIOSurf, "MFXVideoDECODE_QueryIOSurf") && find(DecodeInit, "MFXVideoDECODE_Init") &&
           find(DecodeClose, "MFXVideoDECODE_Close") &&
           find(DecodeFrameAsync, "MFXVideoDECODE_DecodeFrameAsync");
}

std::shared_ptr<const CKivMfxRuntime> CKivMfxRuntime::Get() {
    Found& found = GetFound();
    const std::lock_guard lock(found.mutex);
    return found.runtime;
}

void CKivMfxRuntime::Set(std::shared_ptr<const CKivMfxRuntime> runtime) {
    Found& found = GetFound();
    const std::lock_guard lock(found.mutex);
    found.runtime.swap(runtime);  // the old one ends when the lock is free
}

}  // namespace torva
