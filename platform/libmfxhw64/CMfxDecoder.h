#pragma once

#include <optional>
#include <vector>

#include "CAccessUnits.h"
#include "CSvcDecoder.h"
#include "CSyncPoint.h"

// Decodes one picture at a time; the wait for it writes it into the caller's surface.
class CMfxDecoder final : public _mfxSyncPoint {
public:
    static mfxStatus DecodeHeader(const mfxBitstream* bitstream, mfxVideoParam* param);
    static mfxStatus Query(const mfxVideoParam* in, mfxVideoParam* out);
    static mfxStatus QueryIOSurf(const mfxVideoParam* param, mfxFrameAllocRequest* request);

    mfxStatus Init(const mfxVideoParam* param);
    mfxStatus Close();
    // Takes every byte, but for those of a picture that is too large for the surfaces. Without a bitstream it
    // gives what is left.
    mfxStatus DecodeFrameAsync(mfxBitstream* bitstream, mfxFrameSurface1* work, mfxFrameSurface1** output,
                               mfxSyncPoint* sync_point);

    mfxStatus Finish() override;

private:
    struct Picture {
        uint8_t* planes[3];  // the decoder's, until the next one
        CodecPictureInfo info;
        mfxU16 corrupted;
    };

    // Decodes units until one gives a picture. `complete`: nothing will be added to the last one.
    bool FindPicture(bool complete);
    bool Decode(const CAccessUnits::Unit& unit);

    std::optional<CSvcDecoder> m_decoder;  // while it is open
    mfxFrameInfo m_frame{};                // what surfaces are made for, and the size of the last picture
    CAccessUnits m_input;
    std::optional<Picture> m_picture;  // not given out yet

    // The caller's, both locked: what is being written, and the last one, which it is made from.
    mfxFrameSurface1* m_work = nullptr;
    mfxFrameSurface1* m_reference = nullptr;
};
