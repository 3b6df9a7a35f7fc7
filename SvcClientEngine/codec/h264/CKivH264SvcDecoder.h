#pragma once

#include <memory>

#include "CKivCodecDecoderBase.h"
#include "CKivDataDumpFile.h"
#include "CKivFBMsg.h"
#include "CKivVideoColorspaceConverter.h"
#include "IKivVideoReframing.h"
#include "KivSpeaker.h"
#include "lumvex.h"

namespace torva {

// The software H.264 decoder of the receive side: one access unit in, its picture out to the sink in the same
// call.
class CKivH264SvcDecoder : public CKivCodecDecoderBase {
public:
    explicit CKivH264SvcDecoder(IKivVideoSampleAllocator* allocator,
                                KivReframingMaker reframing_maker = nullptr)
        : CKivCodecDecoderBase(allocator), m_ReframingMaker(reframing_maker) {}

    KivResult Init(uint32_t video_type, uint32_t codec_type, uint32_t hardware,
                   IKivVideoDecoderSink* sink) override;
    KivResult Uninit() override;
    KivResult Reset(uint32_t video_type, uint32_t codec_type, uint32_t hardware) override;
    KivResult SetOption(uint32_t option, const void* value) override;
    KivResult DecodeFrame(uint32_t time_stamp, const uint8_t* data, int32_t length, uint8_t* picture_out,
                          uint8_t last_unit) override;
    KivResult SetP2Pmode(uint8_t on) override;
    // On: pictures bring a window that follows a face, as their first list of rectangles.
    KivResult SetDecoderFlag(uint8_t on) override;

private:
    ~CKivH264SvcDecoder() override;
    KivResult OpenDecoder();
    int32_t SetContentCallback();

    int32_t RunPass(const uint8_t* data, int32_t length);
    void TrackErrors(int32_t first_state, int32_t second_state, uint32_t time_stamp, int32_t length);
    bool IsKeyFrameLost(int32_t state);
    bool IsScalableKeyFrameLost(int32_t state);
    void LTRRecoveryRequest(int32_t state);
    void LTRMarkFeedback(int32_t state);
    static void KivDecodeContentTypeCallback(void* context, uint32_t content_type);

    KivResult OutputPicture(uint32_t time_stamp, bool with_errors);
    void Reframe(IKivVideoSample* sample);
    void DumpTimes(uint32_t time_stamp);

    template <class T>
    T Get(int32_t option, T preset = {}) {
        m_pDecoder->GetParam(option, &preset);
        return preset;
    }

    zel::ZELIdentity m_Identity;
    const KivSpeaker m_Speaker{m_Identity, this};
    CKivVideoColorspaceConverter m_Converter;
    uint32_t m_iColorSpace = CODEC_FORMAT_I420;  // of the pictures that come out
    std::atomic<bool> m_bP2P{false};
    bool m_bSeiCallbackEnabled = false;
    CodecContentCallback m_ContentCallback{};  // the codec may read it as long as it lives

    CodecPictureInfo m_Info{};  // what the last pass said
    uint8_t* m_Planes[3]{};
    VPPictureInfo m_KivSrPictureRecord{};  // the sink's larger picture
    const KivReframingMaker m_ReframingMaker;
    std::atomic<bool> m_bReframing{false};
    bool m_bReframingStarted = false;
    std::unique_ptr<IKivVideoReframing> m_pReframing;
    CKivFBMsgLTRRequest m_LTRRequest;
    uint32_t m_uFirstFailedDecodingTimestamp = 0;
    std::unique_ptr<CKivDataDumpFile> m_pTimeDump;
};

}  // namespace torva
