#include "CSession.h"
#include "MfxVersion.h"

mfxStatus MFXInit(mfxIMPL implementation, mfxVersion* version, mfxSession* session) {
    return Answer(TakeDriverFault("MFXInit"), [&] {
        if (!session) return MFX_ERR_NULL_PTR;
        const mfxVersion own = GetMfxVersion();
        const bool fits = !version || (version->Major == own.Major && version->Minor <= own.Minor);
        if (!fits || MFX_IMPL_BASETYPE(implementation) == MFX_IMPL_SOFTWARE) return MFX_ERR_UNSUPPORTED;
        *session = OpenSession();
        return MFX_ERR_NONE;
    });
}

mfxStatus MFXClose(mfxSession session) {
    return Enter("MFXClose", session, [&] { return CloseSession(session); });
}

mfxStatus MFXQueryVersion(mfxSession session, mfxVersion* version) {
    return Enter("MFXQueryVersion", session, [&] {
        if (!version) return MFX_ERR_NULL_PTR;
        *version = GetMfxVersion();
        return MFX_ERR_NONE;
    });
}

mfxStatus MFXVideoCORE_SyncOperation(mfxSession session, mfxSyncPoint sync_point, mfxU32 wait) {
    const CDriverWork work;
    const auto ordered = TakeDriverFault("MFXVideoCORE_SyncOperation", wait, MFX_WRN_IN_EXECUTION);
    const auto finish = [&] {
        if (!sync_point) return MFX_ERR_NULL_PTR;
        if (!IsOpen(session)) return MFX_ERR_INVALID_HANDLE;
        const bool known = sync_point == &session->encoder || sync_point == &session->decoder;
        return known && sync_point->pending ? sync_point->Finish() : MFX_ERR_INVALID_HANDLE;
    };
    if (ordered && *ordered < 0) Answer({}, finish);  // the device has done it, and only the result is lost
    return Answer(ordered, finish);
}

mfxStatus MFXVideoENCODE_Query(mfxSession session, mfxVideoParam* in, mfxVideoParam* out) {
    return Enter("MFXVideoENCODE_Query", session, [&] { return CMfxEncoder::Query(in, out); });
}

mfxStatus MFXVideoENCODE_QueryIOSurf(mfxSession session, mfxVideoParam* param, mfxFrameAllocRequest* request) {
    return Enter("MFXVideoENCODE_QueryIOSurf", session,
                 [&] { return CMfxEncoder::QueryIOSurf(param, request); });
}

mfxStatus MFXVideoENCODE_Init(mfxSession session, mfxVideoParam* param) {
    return Enter("MFXVideoENCODE_Init", session, [&] { return session->encoder.Init(param); });
}

mfxStatus MFXVideoENCODE_Reset(mfxSession session, mfxVideoParam* param) {
    return Enter("MFXVideoENCODE_Reset", session, [&] { return session->encoder.Reset(param); });
}

mfxStatus MFXVideoENCODE_Close(mfxSession session) {
    return Enter("MFXVideoENCODE_Close", session, [&] { return session->encoder.Close(); });
}

mfxStatus MFXVideoENCODE_EncodeFrameAsync(mfxSession session, mfxEncodeCtrl* control, mfxFrameSurface1* surface,
                                          mfxBitstream* bitstream, mfxSyncPoint* sync_point) {
    return Enter("MFXVideoENCODE_EncodeFrameAsync", session,
                 [&] { return session->encoder.EncodeFrameAsync(control, surface, bitstream, sync_point); });
}

mfxStatus MFXVideoDECODE_DecodeHeader(mfxSession session, mfxBitstream* bitstream, mfxVideoParam* param) {
    return Enter("MFXVideoDECODE_DecodeHeader", session,
                 [&] { return CMfxDecoder::DecodeHeader(bitstream, param); });
}

mfxStatus MFXVideoDECODE_Query(mfxSession session, mfxVideoParam* in, mfxVideoParam* out) {
    return Enter("MFXVideoDECODE_Query", session, [&] { return CMfxDecoder::Query(in, out); });
}

mfxStatus MFXVideoDECODE_QueryIOSurf(mfxSession session, mfxVideoParam* param, mfxFrameAllocRequest* request) {
    return Enter("MFXVideoDECODE_QueryIOSurf", session,
                 [&] { return CMfxDecoder::QueryIOSurf(param, request); });
}

mfxStatus MFXVideoDECODE_Init(mfxSession session, mfxVideoParam* param) {
    return Enter("MFXVideoDECODE_Init", session, [&] { return session->decoder.Init(param); });
}

mfxStatus MFXVideoDECODE_Close(mfxSession session) {
    return Enter("MFXVideoDECODE_Close", session, [&] { return session->decoder.Close(); });
}

mfxStatus MFXVideoDECODE_DecodeFrameAsync(mfxSession session, mfxBitstream* bitstream, mfxFrameSurface1* work,
                                          mfxFrameSurface1** output, mfxSyncPoint* sync_point) {
    return Enter("MFXVideoDECODE_DecodeFrameAsync", session,
                 [&] { return session->decoder.DecodeFrameAsync(bitstream, work, output, sync_point); });
}
