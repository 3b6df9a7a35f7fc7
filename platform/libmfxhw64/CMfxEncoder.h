#pragma once

#include <optional>
#include <vector>

#include "CNv12Coder.h"
#include "CSyncPoint.h"

// Codes one picture at a time, in the wait for it.
class CMfxEncoder final : public _mfxSyncPoint {
public:
    static mfxStatus Query(const mfxVideoParam* in, mfxVideoParam* out);
    static mfxStatus QueryIOSurf(const mfxVideoParam* param, mfxFrameAllocRequest* request);

    mfxStatus Init(const mfxVideoParam* param);
    // Pictures may get smaller, but not larger than Init was told.
    mfxStatus Reset(const mfxVideoParam* param);
    mfxStatus Close();
    mfxStatus EncodeFrameAsync(mfxEncodeCtrl* control, mfxFrameSurface1* surface, mfxBitstream* bitstream,
                               mfxSyncPoint* sync_point);

    mfxStatus Finish() override;

private:
    mfxStatus Configure(const mfxVideoParam& param);
    void ReadRegions();
    mfxStatus Write(const CNv12Coder::Coded& coded);

    std::optional<CNv12Coder> m_coder;  // while it is open
    mfxU16 m_width = 0;                 // the largest
    mfxU16 m_height = 0;
    mfxU32 m_leastRoom = 0;            // bytes that a picture may take
    std::vector<CodecRect> m_regions;  // of the picture in work

    // The caller's, until the wait is over.
    mfxEncodeCtrl* m_control = nullptr;
    mfxFrameSurface1* m_surface = nullptr;
    mfxBitstream* m_bitstream = nullptr;
};
