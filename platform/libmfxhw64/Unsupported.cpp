#include <mfxvideo.h>

// Entry points that programs look up and don't call.

mfxStatus MFXVideoCORE_SetFrameAllocator(mfxSession, mfxFrameAllocator*) {
    return MFX_ERR_UNSUPPORTED;
}
mfxStatus MFXVideoENCODE_GetVideoParam(mfxSession, mfxVideoParam*) {
    return MFX_ERR_UNSUPPORTED;
}
mfxStatus MFXVideoENCODE_GetEncodeStat(mfxSession, mfxEncodeStat*) {
    return MFX_ERR_UNSUPPORTED;
}
mfxStatus MFXVideoVPP_Query(mfxSession, mfxVideoParam*, mfxVideoParam*) {
    return MFX_ERR_UNSUPPORTED;
}
mfxStatus MFXVideoVPP_QueryIOSurf(mfxSession, mfxVideoParam*, mfxFrameAllocRequest[2]) {
    return MFX_ERR_UNSUPPORTED;
}
mfxStatus MFXVideoVPP_Init(mfxSession, mfxVideoParam*) {
    return MFX_ERR_UNSUPPORTED;
}
mfxStatus MFXVideoVPP_Reset(mfxSession, mfxVideoParam*) {
    return MFX_ERR_UNSUPPORTED;
}
mfxStatus MFXVideoVPP_Close(mfxSession) {
    return MFX_ERR_UNSUPPORTED;
}
mfxStatus MFXVideoVPP_GetVideoParam(mfxSession, mfxVideoParam*) {
    return MFX_ERR_UNSUPPORTED;
}
mfxStatus MFXVideoVPP_GetVPPStat(mfxSession, mfxVPPStat*) {
    return MFX_ERR_UNSUPPORTED;
}
mfxStatus MFXVideoVPP_RunFrameVPPAsync(mfxSession, mfxFrameSurface1*, mfxFrameSurface1*, mfxExtVppAuxData*,
                                       mfxSyncPoint*) {
    return MFX_ERR_UNSUPPORTED;
}
mfxStatus MFXVideoDECODE_Reset(mfxSession, mfxVideoParam*) {
    return MFX_ERR_UNSUPPORTED;
}
mfxStatus MFXVideoDECODE_GetVideoParam(mfxSession, mfxVideoParam*) {
    return MFX_ERR_UNSUPPORTED;
}
mfxStatus MFXVideoDECODE_GetDecodeStat(mfxSession, mfxDecodeStat*) {
    return MFX_ERR_UNSUPPORTED;
}
mfxStatus MFXVideoDECODE_GetPayload(mfxSession, mfxU64*, mfxPayload*) {
    return MFX_ERR_UNSUPPORTED;
}
mfxStatus MFXVideoDECODE_SetSkipMode(mfxSession, mfxSkipMode) {
    return MFX_ERR_UNSUPPORTED;
}
