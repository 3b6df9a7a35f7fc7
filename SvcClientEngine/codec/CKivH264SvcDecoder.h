#pragma once

#include <atomic>
#include <memory>

#include "CKivCodecDecoderHolder.h"
#include "CKivDataDumpFile.h"
#include "CKivFBMsg.h"
#include "CKivVideoColorspaceConverter.h"
#include "CPnUnknown.h"
#include "IKivDecoder.h"
#include "IKivVideoSampleAllocator.h"
#include "KivSpeaker.h"
#include "KoMutex.h"
#include "lumvex.h"

namespace torva {

// What IKivDecoder::SetOption takes.
enum KivDecoderOption : uint32_t {
    DECODER_CONFIG_FRAME_NUM = 3,      // uint32_t
    DECODER_CONFIG_ERROR_CON_IDC = 4,  // uint32_t
    DECODER_CONFIG_VIDEO_TYPE = 5,     // uint32_t, of the pictures that come out
    DECODER_CONFIG_CONTENT_SEI = 6,    // uint8_t
    DECODER_CONFIG_IDENTITY = 7,       // uint64_t, as ZELIdentity::SetIdentity takes it
};

// The software H.264 decoder of the receive side: one access unit in, its picture out to the sink in the same
// call. The lock is held during the call, the sink's calls included.
class CKivH264SvcDecoder : public CPnUnknown<IKivDecoder> {
public:
    explicit CKivH264SvcDecoder(IKivVideoSampleAllocator* allocator) : m_pSampleAllocator(allocator) {}

    KivResult Init(uint32_t video_type, uint32_t codec_type, uint32_t hardware,
                   IKivVideoDecoderSink* sink) override;
    KivResult Uninit() override;
    KivResult Reset(uint32_t video_type, uint32_t codec_type, uint32_t hardware) override;
    KivResult SetOption(uint32_t option, const void* value) override;
    KivResult GetOption(uint32_t option, void* value) override;
    KivResult DecodeFrame(uint32_t time_stamp, const uint8_t* data, int32_t length, uint8_t* picture_out,
                          uint8_t last_unit) override;
    KivResult SetP2Pmode(uint8_t on) override;
    KivResult GetCodecType(uint32_t* codec_type) override;
    KivResult IsHWDecoder(uint32_t* hardware) override;
    KivResult SetDecoderFlag(uint8_t) override { return ZEL_E_NOTIMPL; }
    KivResult SetExternalDecoder(uint8_t) override { return ZEL_E_NOTIMPL; }
    KivResult SetHWDecoderParams(uint32_t, uint32_t) override { return ZEL_E_NOTIMPL; }

private:
    using Guard = CKoMutexGuardT<CKoMutexThreadRecursive>;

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
    static void TraceCallback(void* context, uint32_t level_bit, const char* text);

    KivResult OutputPicture(uint32_t time_stamp, bool with_errors);
    void ReportColor();
    void DumpTimes(uint32_t time_stamp);

    template <class T>
    T Get(int32_t option, T preset = {}) {
        m_pDecoder->GetParam(option, &preset);
        return preset;
    }

    CKoMutexThreadRecursive m_Lock;  // guards everything but m_bP2P
    zel::ZELIdentity m_Identity;
    const KivSpeaker m_Speaker{m_Identity, this};
    CKivCodecDecoderHolder m_pDecoder;
    IKivVideoDecoderSink* m_pSink = nullptr;
    const KivPtr<IKivVideoSampleAllocator> m_pSampleAllocator;
    CKivVideoColorspaceConverter m_Converter;
    bool m_bInitialized = false;
    uint32_t m_iColorSpace = CODEC_FORMAT_I420;  // of the pictures that come out
    std::atomic<uint32_t> m_eCodecType{1};
    std::atomic<bool> m_bP2P{false};
    bool m_bSeiCallbackEnabled = false;

    CodecPictureInfo m_Info{};  // what the last pass said
    uint8_t* m_Planes[3]{};
    VPPictureInfo m_KivSrPictureRecord{};  // the sink's larger picture
    CKivFBMsgLTRRequest m_LTRRequest;
    CKivFBMsgLTRMark m_LTRMark;
    bool m_bInError = false;
    uint32_t m_uFirstFailedDecodingTimestamp = 0;
    std::unique_ptr<CKivDataDumpFile> m_pTimeDump;
};

}  // namespace torva
