#pragma once

#include <utility>

#include "CKivMfxRuntime.h"

namespace torva {

// One session with the Intel runtime, and the only place where the engine calls it. It belongs to one codec and
// its thread. Statuses are passed on as they come; no exception does.
class CKivIntelHWBase {
public:
    CKivIntelHWBase() = default;
    CKivIntelHWBase(const CKivIntelHWBase&) = delete;
    CKivIntelHWBase& operator=(const CKivIntelHWBase&) = delete;
    ~CKivIntelHWBase() { UninitSession(); }

    mfxStatus InitSession();    // MFX_ERR_UNKNOWN: there is no runtime, or a session already
    mfxStatus UninitSession();  // not with the driver, if that hangs
    bool HasSession() const { return m_session != nullptr; }

    // Whether the runtime's encoder is good enough for shared screens.
    static bool IsEncodeSupportForShare();
    // The minor number of the runtime's interface, which tells what it knows; 0 before the first session.
    static uint16_t GetMinorVersion();

    // Without a session, and when the call throws, they answer MFX_ERR_NONE, and TakeFailure tells.
    mfxStatus CoreSyncOperation(mfxSyncPoint sync_point, mfxU32 wait_ms);
    mfxStatus EncoderQuery(mfxVideoParam* in, mfxVideoParam* out);
    mfxStatus EncoderQueryIOSurf(mfxVideoParam* param, mfxFrameAllocRequest* request);
    mfxStatus EncoderInit(mfxVideoParam* param);
    mfxStatus EncoderReset(mfxVideoParam* param);
    mfxStatus EncoderClose();  // not, if the driver hangs
    mfxStatus EncoderEncodeFrameAsync(mfxEncodeCtrl* control, mfxFrameSurface1* surface,
                                      mfxBitstream* bitstream, mfxSyncPoint* sync_point);
    mfxStatus DecoderDecodeHeader(mfxBitstream* bitstream, mfxVideoParam* param);
    mfxStatus DecoderQuery(mfxVideoParam* in, mfxVideoParam* out);
    mfxStatus DecoderQueryIOSurf(mfxVideoParam* param, mfxFrameAllocRequest* request);
    mfxStatus DecoderInit(mfxVideoParam* param);
    mfxStatus DecoderClose();
    mfxStatus DecoderDecodeFrameAsync(mfxBitstream* bitstream, mfxFrameSurface1* work, mfxFrameSurface1** out,
                                      mfxSyncPoint* sync_point);

    // Whether a call of this session, since the last time, was not made or threw.
    bool TakeFailure() { return std::exchange(m_failed, false); }

    // The status that ended the codec; 0: it works.
    void SetFatalStatus(mfxStatus status) { m_fatal = status; }
    // With that status the driver may still be at work, also on the codec's memory, for ever.
    bool Hangs() const;
    // For that memory: it lives as long as the process.
    static void KeepForGood(std::shared_ptr<const void> memory);

private:
    void GetVersion();
    // Calls that entry point with the session.
    template <class Entry, class... Arguments>
    mfxStatus Call(const char* name, Entry CKivMfxRuntime::*entry, Arguments... arguments);

    std::shared_ptr<const CKivMfxRuntime> m_runtime;  // while there is a session
    mfxSession m_session = nullptr;
    mfxStatus m_fatal = MFX_ERR_NONE;
    bool m_failed = false;
};

}  // namespace torva
