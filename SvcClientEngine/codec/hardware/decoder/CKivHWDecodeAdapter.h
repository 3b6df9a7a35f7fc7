#pragma once

#include <atomic>
#include <memory>

#include "CKivHWDecoderPlaces.h"
#include "CKivParamSets.h"
#include "CKivParsingDecoder.h"
#include "CKivVideoColorspaceConverter.h"
#include "IKivHWDecoder.h"

namespace torva {

// H.264 decoded in hardware, by the host's decoder or on the graphics adapter, in I420. The H.264 library takes
// each access unit apart first: it finds what is damaged, and the parameter sets with which the hardware begins
// anew. Whatever fails there, the sender is asked for a key frame, and that starts it again, unless the adapter
// is lost.
class CKivHWDecodeAdapter final : public CKivParsingDecoder, private IKivHWDecoderSink {
public:
    // With one reference. Null: all places are taken, or the H.264 library is missing.
    static IKivDecoder* AccquireMe(IKivVideoSampleAllocator* allocator);
    static void DropMe(IKivDecoder* decoder);  // gives back a reference

    KivResult Init(uint32_t video_type, uint32_t codec_type, uint32_t hardware,
                   IKivVideoDecoderSink* sink) override;
    // On return the sink isn't called any more, but for a call that this is made in, or one that takes more
    // than 1.2 s on a thread of the host's decoder. Only Reset makes the object usable again.
    KivResult Uninit() override;
    KivResult Reset(uint32_t video_type, uint32_t codec_type, uint32_t hardware) override;
    KivResult SetOption(uint32_t option, const void* value) override;
    KivResult DecodeFrame(uint32_t time_stamp, const uint8_t* data, int32_t length, uint8_t* picture_out,
                          uint8_t last_unit) override;
    KivResult SetP2Pmode(uint8_t on) override;
    KivResult IsHWDecoder(uint32_t* hardware) override;  // 0 once the graphics adapter is lost
    KivResult SetExternalDecoder(uint8_t on) override;   // before Init
    KivResult SetHWDecoderParams(uint32_t value1, uint32_t value2) override;  // CSI and VID

private:
    explicit CKivHWDecodeAdapter(IKivVideoSampleAllocator* allocator)
        : CKivParsingDecoder("CKivHWDecodeAdapter", allocator) {}
    ~CKivHWDecodeAdapter() override;

    KivResult HandleParseError(int32_t state, uint32_t time_stamp);
    KivResult RequestKeyFrame();
    KivResult FeedHardware(IKivHWDecoder& hardware, const KivAccessUnit& unit);
    KivResult OnDecoded(const KivPictureView& picture, uint32_t time_stamp) override;

    const CKivHWDecoderPlaces::Place m_Place;
    std::atomic<bool> m_bLost{false};
    // The base's lock guards the rest.
    std::shared_ptr<IKivHWDecoder> m_pHWDecoder;  // kept by a call that runs in it
    CKivParamSets m_ParamSets;                    // that it has
    CKivVideoColorspaceConverter m_Converter;
    bool m_bExternalDecoder = false;
    uint32_t m_uCsi = 0;
    uint32_t m_uVid = 0;
    KivViewInfo m_ViewInfo{};
    bool m_bViewInfoPending = false;
};

}  // namespace torva
