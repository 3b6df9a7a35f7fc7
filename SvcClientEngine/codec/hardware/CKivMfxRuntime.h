#pragma once

#include <atomic>
#include <memory>

#include <mfxvideo.h>

#include "windows.h"

namespace torva {

// The Intel runtime and what is called of it. The last one who shares it unloads it.
class CKivMfxRuntime {
public:
    // Null: it can't be loaded, or lacks something.
    static std::shared_ptr<const CKivMfxRuntime> Load(const char* path);
    CKivMfxRuntime(const CKivMfxRuntime&) = delete;
    CKivMfxRuntime& operator=(const CKivMfxRuntime&) = delete;
    ~CKivMfxRuntime();

    // The one that the engine found at its start; null: none.
    static std::shared_ptr<const CKivMfxRuntime> Get();
    static void Set(std::shared_ptr<const CKivMfxRuntime> runtime);

    // Somebody hangs in it, so it stays for the life of the process.
    void Keep() const { m_kept = true; }
    // It doesn't answer: nobody decodes with it any more.
    void SetLost() const { m_lost = true; }
    bool IsLost() const { return m_lost; }

    decltype(&MFXInit) Init{};
    decltype(&MFXClose) Close{};
    decltype(&MFXQueryVersion) QueryVersion{};
    decltype(&MFXVideoCORE_SyncOperation) SyncOperation{};
    decltype(&MFXVideoENCODE_Query) EncodeQuery{};
    decltype(&MFXVideoENCODE_QueryIOSurf) EncodeQueryIOSurf{};
    decltype(&MFXVideoENCODE_Init) EncodeInit{};
    decltype(&MFXVideoENCODE_Reset) EncodeReset{};
    decltype(&MFXVideoENCODE_Close) EncodeClose{};
    decltype(&MFXVideoENCODE_EncodeFrameAsync) EncodeFrameAsync{};
    decltype(&MFXVideoDECODE_DecodeHeader) DecodeHeader{};
    decltype(&MFXVideoDECODE_Query) DecodeQuery{};
    decltype(&MFXVideoDECODE_QueryIOSurf) DecodeQueryIOSurf{};
    decltype(&MFXVideoDECODE_Init) DecodeInit{};
    decltype(&MFXVideoDECODE_Close) DecodeClose{};
    decltype(&MFXVideoDECODE_DecodeFrameAsync) DecodeFrameAsync{};

private:
    CKivMfxRuntime() = default;
    bool FindEntries();

    HMODULE m_module = nullptr;
    mutable std::atomic<bool> m_kept{false};
    mutable std::atomic<bool> m_lost{false};
};

}  // namespace torva
