#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "CFrameRateFilter.h"
#include "CFrameRateMonitor.h"
#include "CKivAV1EncoderDumps.h"
#include "CKivAV1Input.h"
#include "CKivAV1Jobs.h"
#include "CKivAV1Library.h"
#include "CKivAV1Output.h"
#include "CKivAV1ParamTranslator.h"
#include "CKivPriorityGenerator.h"
#include "CKivVideoEncoder.h"
#include "ImmersiveVideoEncDec.h"
#include "KoMutex.h"

namespace torva {

// Null when the library is missing or the arguments are.
IKivEncoder* CreateKivAV1Encoder(const KivEncodeParam* param, IKivEncoderSink* sink);

// The software AV1 encoder: one stream, with two temporal layers for all but shared screens.
//
// The API lock is held while a picture is prepared and coded and its output delivered, and by all settings.
// Sinks may call back on the same thread, except to code a picture: they may set options, end the encoder and
// give back the last reference. Requests for key frames take no lock.
class CKivAV1Encoder : public CKivVideoEncoder {
public:
    CKivAV1Encoder() = default;

    KivResult Init(const KivEncodeParam* param, IKivEncoderSink* sink) override;
    KivResult Uninit() override;
    KivResult SetDataSink(IKivDataSink* sink) override;
    KivResult SetEncodeParam(const KivEncodeParam* param) override;
    KivResult EncodeFrame(IKivVideoSample* sample) override;
    KivResult EncodeKeyFrame(uint32_t flag, int32_t layer) override;
    KivResult SetOption(uint32_t option, const void* value) override;
    KivResult GetOption(uint32_t option, void* value) override;

private:
    using Guard = CKoMutexGuardT<CKoMutexThreadRecursive>;

    ~CKivAV1Encoder() override;

    // Life cycle.
    KivResult Open(const KivEncodeParam& param);
    void Close();
    KivResult UpdateEncodeParam();
    void RecreateEncoder() {
        m_Library.DestroyEncoder();
        m_bParamChanged = true;
    }

    // Input.
    void TrackInputSize(const KivVideoFormat& format);
    bool TrackFrameRate(uint32_t time_stamp);
    bool Code(AV1Picture* picture, uint32_t time_stamp, bool key_frame);
    void FillPictureParams(AV1Picture* picture, uint32_t time_stamp, bool key_frame);
    void AddMetadata(bool key_frame);

    // Output.
    bool OnPictureCoded(const AV1Picture& size, uint32_t time_stamp, bool key_frame);
    KivEncodedOutput DescribePicture(uint32_t width, uint32_t height, uint32_t time_stamp);
    void FillOutput(const KivAV1Record& record, KivEncodedOutput& output);
    void OnFrameEncoded(const KivAV1Record& record, KivEncodedOutput output);
    uint32_t BSInfoToBrovFrameIDC(const KivAV1Record& record) const;
    static void OnOutputFrame(void* encoder, const AV1FrameInfo* info);

    // Options.
    void SetSourceInfo(const KivSourceInfo& info);

    CKoMutexThreadRecursive m_ApiLock;  // guards everything but the jobs and the atomic
    std::atomic<bool> m_bKeyFrameRequested{false};

    CKivAV1Library m_Library;
    CKivAV1Jobs m_Jobs{[this] { return m_Library.Run(); }};
    CKivAV1Output m_Output;
    KivPtr<IKivVideoSampleAllocator> m_pAllocator;
    std::unique_ptr<CKivAV1Input> m_pInput;
    CKivAV1EncoderDumps m_Dumps{this};

    CKivAV1ParamTranslator m_Translator;
    KivAV1Options m_Options;
    KivAV1Source m_Source;
    uint32_t m_uLastVideoType = 0;  // that the library got
    AV1ParamBlock m_Param{};
    bool m_bParamChanged = true;  // since the library's parameters were made

    CFrameRateMonitor m_FrameRateMonitor;
    CFrameRateFilter m_FrameRateFilter;
    KivPtr<CKivPriorityGeneratorDS> m_pPriorityGenerator;
    uint32_t m_uPeakEncodeMs = 0;

    // Metadata for the next picture that is coded. Empty: none.
    uint8_t m_uContentValue = 0;
    int32_t m_ContentSourceType = 0;  // that the value was last sent for
    std::vector<uint8_t> m_PeopleFocus;
    uint32_t m_uPeopleFocusSequence = 0;
    std::vector<uint8_t> m_Immersive;
    immersive::ImmersiveVideoEncDec m_ImmersiveCodec;
};

}  // namespace torva
