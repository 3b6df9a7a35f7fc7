#include "CKivIntelHWBase.h"

#include <cstdlib>
#include <mutex>
#include <string>
#include <vector>

#include "CKivDriverThread.h"
#include "CKivExportTrace.h"
#include "KivLasting.h"
#include "KivProcessState.h"

namespace torva {

namespace {

// Runs a call to the driver; false: it threw.
template <class Function>
bool Guard(const char* name, Function call) {
    try {
        call();
        return true;
    } catch (...) {
        KivLog(0, "CKivIntelHWBase::", name, " EXCEPTION!!!");
        return false;
    }
}

class VersionQuestion final : public KivDriverWork {
public:
    void Ask() { m_session.InitSession(); }

private:
    CKivIntelHWBase m_session;
};

// Written with the version's text, once in the process's life.
std::mutex g_version_mutex;  // a leaf
uint16_t g_minor_version = 0;

}  // namespace

mfxStatus CKivIntelHWBase::InitSession() {
    static std::atomic<uint32_t> calls{0};
    const CKivExportTrace trace(calls, "torva::CKivIntelHWBase::InitSession", __LINE__);
    m_failed = false;
    if (m_session) return MFX_ERR_UNKNOWN;
    m_runtime = CKivMfxRuntime::Get();
    if (!m_runtime) return MFX_ERR_UNKNOWN;
    mfxStatus status = MFX_ERR_UNKNOWN;
    const bool returned = Guard("InitSession", [&] {
        mfxVersion wanted{};
        wanted.Major = 1;
        wanted.Minor = 3;
        mfxSession session = nullptr;
        status = m_runtime->Init(MFX_IMPL_HARDWARE_ANY, &wanted, &session);
        if (status >= MFX_ERR_NONE) m_session = session;
    });
    if (returned) {
        KivLog(2, "CKivIntelHWBase::InitSession sts=", status,
               ", m_session=", static_cast<const void*>(m_session));
    }
    if (m_session) {
        GetVersion();
    } else {
        m_runtime = nullptr;
    }
    return status;
}

mfxStatus CKivIntelHWBase::UninitSession() {
    static std::atomic<uint32_t> calls{0};
    const CKivExportTrace trace(calls, "torva::CKivIntelHWBase::UninitSession", __LINE__);
    if (!m_session) return MFX_ERR_NONE;
    mfxStatus status = MFX_ERR_NONE;
    if (Hangs()) {
        KivLog(0, "CKivIntelHWBase::UninitSession fatal gpu hang, skip UninitSession");
        m_runtime->Keep();
    } else if (Guard("UninitSession", [&] { status = m_runtime->Close(m_session); })) {
        KivLog(2, "CKivIntelHWBase::UninitSession mfxRes=", status);
    }
    m_session = nullptr;
    m_runtime = nullptr;
    return status;
}

void CKivIntelHWBase::GetVersion() {
    auto& text = KivGetProcessState().intel_version;
    if (!text.Get().empty()) return;
    mfxVersion version{};
    mfxStatus status = MFX_ERR_UNKNOWN;
    Guard("GetVersion", [&] { status = m_runtime->QueryVersion(m_session, &version); });
    if (status < MFX_ERR_NONE) return;  // the next session asks again
    const std::string told = std::to_string(version.Major) + "." + std::to_string(version.Minor);
    KivLog(2, "CKivIntelHWBase::GetVersion() version=", told);
    const std::lock_guard lock(g_version_mutex);
    if (!text.Get().empty()) return;
    text.Set(told);
    g_minor_version = version.Minor;
}

uint16_t CKivIntelHWBase::GetMinorVersion() {
    const std::lock_guard lock(g_version_mutex);
    return g_minor_version;
}

bool CKivIntelHWBase::IsEncodeSupportForShare() {
    const auto& text = KivGetProcessState().intel_version;
    const std::shared_ptr<const CKivMfxRuntime> runtime = CKivMfxRuntime::Get();
    if (text.Get().empty() && runtime && !runtime->IsLost()) {
        CKivDriverThread thread(std::make_unique<VersionQuestion>());
        if (thread && !thread.Run(&VersionQuestion::Ask)) runtime->SetLost();
    }
    const std::string version = text.Get();
    KivLog(2, "CKivIntelHWBase::IsEncodeSupportForShare() version=", version);
    constexpr int kFirstForShare = 16;
    return !version.empty() && GetMinorVersion() >= kFirstForShare;
}

bool CKivIntelHWBase::Hangs() const {
    return m_fatal == MFX_ERR_GPU_HANG || m_fatal == MFX_ERR_DEVICE_FAILED || m_fatal == MFX_ERR_DEVICE_LOST;
}

void CKivIntelHWBase::KeepForGood(std::shared_ptr<const void> memory) {
    static std::mutex mutex;
    static KivLasting<std::vector<std::shared_ptr<const void>>> all;  // guarded by it
    const std::lock_guard lock(mutex);
    (*all).push_back(std::move(memory));
}

template <class Entry, class... Arguments>
mfxStatus CKivIntelHWBase::Call(const char* name, Entry CKivMfxRuntime::*entry, Arguments... arguments) {
    mfxStatus status = MFX_ERR_NONE;
    const bool returned =
        m_session && Guard(name, [&] { status = ((*m_runtime).*entry)(m_session, arguments...); });
    if (!returned) m_failed = true;
    return status;
}

mfxStatus CKivIntelHWBase::CoreSyncOperation(mfxSyncPoint sync_point, mfxU32 wait_ms) {
    return Call("CoreSyncOperation", &CKivMfxRuntime::SyncOperation, sync_point, wait_ms);
}

mfxStatus CKivIntelHWBase::EncoderQuery(mfxVideoParam* in, mfxVideoParam* out) {
    return Call("EncoderQuery", &CKivMfxRuntime::EncodeQuery, in, out);
}

mfxStatus CKivIntelHWBase::EncoderQueryIOSurf(mfxVideoParam* param, mfxFrameAllocRequest* request) {
    return Call("EncoderQueryIOSurf", &CKivMfxRuntime::EncodeQueryIOSurf, param, request);
}

mfxStatus CKivIntelHWBase::EncoderInit(mfxVideoParam* param) {
    return Call("EncoderInit", &CKivMfxRuntime::EncodeInit, param);
}

mfxStatus CKivIntelHWBase::EncoderReset(mfxVideoParam* param) {
    return Call("EncoderReset", &CKivMfxRuntime::EncodeReset, param);
}

mfxStatus CKivIntelHWBase::EncoderClose() {
    if (Hangs()) {
        KivLog(0, "CKivIntelHWBase::EncoderClose fatal gpu hang, skip EncoderClose");
        return MFX_ERR_NONE;
    }
    return Call("EncoderClose", &CKivMfxRuntime::EncodeClose);
}

mfxStatus CKivIntelHWBase::EncoderEncodeFrameAsync(mfxEncodeCtrl* control, mfxFrameSurface1* surface,
                                                   mfxBitstream* bitstream, mfxSyncPoint* sync_point) {
    return Call("EncoderEncodeFrameAsync", &CKivMfxRuntime::EncodeFrameAsync, control, surface, bitstream,
                sync_point);
}

mfxStatus CKivIntelHWBase::DecoderDecodeHeader(mfxBitstream* bitstream, mfxVideoParam* param) {
    return Call("DecoderDecodeHeader", &CKivMfxRuntime::DecodeHeader, bitstream, param);
}

mfxStatus CKivIntelHWBase::DecoderQuery(mfxVideoParam* in, mfxVideoParam* out) {
    return Call("DecoderQuery", &CKivMfxRuntime::DecodeQuery, in, out);
}

mfxStatus CKivIntelHWBase::DecoderQueryIOSurf(mfxVideoParam* param, mfxFrameAllocRequest* request) {
    return Call("DecoderQueryIOSurf", &CKivMfxRuntime::DecodeQueryIOSurf, param, request);
}

mfxStatus CKivIntelHWBase::DecoderInit(mfxVideoParam* param) {
    return Call("DecoderInit", &CKivMfxRuntime::DecodeInit, param);
}

mfxStatus CKivIntelHWBase::DecoderClose() {
    return Call("DecoderClose", &CKivMfxRuntime::DecodeClose);
}

mfxStatus CKivIntelHWBase::DecoderDecodeFrameAsync(mfxBitstream* bitstream, mfxFrameSurface1* work,
                                                   mfxFrameSurface1** out, mfxSyncPoint* sync_point) {
    return Call("DecoderDecodeFrameAsync", &CKivMfxRuntime::DecodeFrameAsync, bitstream, work, out, sync_point);
}

}  // namespace torva
