#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "CFrameRateFilter.h"
#include "CFrameRateMonitor.h"
#include "CKivDataDumpFile.h"
#include "CKivDumpStream.h"
#include "CKivH264Feedback.h"
#include "CKivH264ParamTranslator.h"
#include "CKivModuleUse.h"
#include "CKivPictureFitter.h"
#include "CKivPriorityGenerator.h"
#include "CKivVideoEncoder.h"
#include "IKivVideoSample.h"
#include "IKivVideoSampleAllocator.h"
#include "KivEncoderOption.h"
#include "KivScaler.h"
#include "KoMutex.h"

namespace torva {

// Null when the library is missing or the arguments are.
IKivEncoder* CreateKivH264Encoder(const KivEncodeParam* param, IKivEncoderSink* sink);

// The software H.264 encoder: up to four spatial layers with temporal layers, for one send channel.
//
// The encoder lock is held while a picture is prepared and coded and its output delivered, and by all options.
// A sink may call back on the same thread, except to code a picture or for Uninit, and may give back the last
// reference. Requests for key frames and reports of receivers don't take the lock: they wait in m_Feedback for
// the next picture.
class CKivH264SvcEncoder : public CKivVideoEncoder, private IDataDropNotifySink {
public:
    CKivH264SvcEncoder();

    KivResult Init(const KivEncodeParam* param, IKivEncoderSink* sink) override;
    KivResult Uninit() override;
    KivResult SetDataSink(IKivDataSink* sink) override;
    KivResult SetEncodeParam(const KivEncodeParam* param) override;
    KivResult Reserved9() override { return ZEL_S_OK; }
    KivResult SetStatistics(const KivEncoderStatistics* statistics) override;
    KivResult GetStatistics(KivEncoderStatistics* statistics) override;
    KivResult EncodeFrame(IKivVideoSample* sample) override;
    KivResult GetPauseFrame(const KivVideoFormat* format, const uint8_t* data, int32_t length,
                            const uint8_t** bitstream, uint32_t* bitstream_length) override;
    KivResult EncodeKeyFrame(uint32_t flag, int32_t layer) override;
    KivResult OnLTRRecoveryRequest(const uint8_t* request) override;
    KivResult OnLTRMarkFeedback(const uint8_t* feedback) override;
    KivResult SetOption(uint32_t option, const void* value) override;
    KivResult GetOption(uint32_t, void*) override { return ZEL_S_OK; }
    KivResult NotifyDataDropped(uint32_t frame_idc, uint32_t drop_priority, uint32_t drop_size,
                                uint32_t extra) override;

private:
    using Guard = CKoMutexGuardT<CKoMutexThreadRecursive>;

    ~CKivH264SvcEncoder() override;
    KivResult OnDataDropped(uint32_t frame_idc, uint32_t drop_priority, uint32_t drop_size,
                            uint32_t extra) override;

    // Life cycle.
    KivResult UpdateEncodeParam();
    KivResult CreateCodec();

    // Input.
    void DumpInput(IKivVideoSample* sample, const KivVideoFormat& format);
    KivPtr<IKivVideoSample> DownsampleFrame(const KivPtr<IKivVideoSample>& picture);
    void TrackInputSize(const KivVideoFormat& format);
    bool TrackFrameRate(uint32_t time_stamp);
    void ApplyPendingROI();
    void ApplyPendingRect();
    void ApplySampleROI(IKivVideoSample* sample, uint32_t width, uint32_t height);
    void CaptureStatistics(uint32_t time_stamp);
    static CodecSourcePicture SourcePicture(const KivPictureView& picture, uint32_t time_stamp);
    static uint32_t LayerLength(const CodecLayerBSInfo& layer);
    static uint32_t GetTotalBitstreamLength(const CodecFrameBSInfo& info);

    // Output.
    void OnFrameEncoded(CodecEncoder& codec, uint32_t time_stamp);
    void FillOutPut(uint32_t time_stamp, const CodecLayerBSInfo& layer);
    void FillStatistics(CodecEncoder& codec, const CodecLayerBSInfo& layer);
    void FillLayerStatistics(CodecEncoder& codec, const CodecLayerBSInfo& layer);
    void DeliverToAllLayers(CodecEncoder& codec, uint32_t time_stamp, CodecLayerBSInfo layer, int32_t index);
    uint32_t SubSeqIdToBrovFrameIDC(int32_t sub_seq_id) const;

    // Options.
    void SetSourceInfo(const KivSourceInfo& info);
    void SetVideoStrategy(const KivVideoStrategy& strategy);
    bool WantsAdaptiveResolution() const;
    KivResult SetOverlapPosition(const KivOverlapPosition& position);
    void SetRectInfo(const CodecImmersiveRecord& record);
    void SetRegions(const CodecROIRecord& record);

    CKoMutexThreadRecursive m_EncoderLock;  // guards everything but m_Feedback and the atomics
    zel::ZELIdentity m_Identity;
    const KivSpeaker m_Speaker{m_Identity, this};
    CKivH264Feedback m_Feedback;

    CKivModuleUse m_Library{KivEncodeModule()};
    BrovCreateSVCEncoderProc spfuncCreate = nullptr;
    BrovDestroySVCEncoderProc spfuncDestroy = nullptr;
    std::shared_ptr<CodecEncoder> m_pEncoder;  // open whenever it exists; the picture in work keeps it
    CKivH264ParamTranslator m_Translator{m_Speaker};
    // What the codec runs with. The translator is ahead of it until the next picture, or when it refused.
    KivEncodeParam m_CodedRecord{};
    CodecEncodeParam m_CodedParam{};
    KivH264Options m_Options;
    bool m_bReinitPending = true;
    struct {
        uint32_t params = 0, opening = 0, pictures = 0, types = 0;
    } m_Failures;  // of the codec, for the log

    KivH264Input m_Input;
    CFrameRateMonitor m_FrameRateMonitor;
    CFrameRateFilter m_FrameRateFilter;
    std::unique_ptr<CKivPictureFitter> m_pPictureFitter;
    KivScalerPtr m_pScaler;  // null: pictures are coded at their own size
    CKivDumpStream m_InputDump{KIV_DUMP_ENCODER_INPUT, {.pictures = 100}};

    struct {
        CodecROIRecord record;
        CodecRect rects[kCodecMaxRegions];
        bool waiting;  // for a codec
    } m_PendingROI{};
    struct {
        uint32_t kind = 0;  // 0: nothing waits for the next picture
        CodecImmersivePosition position{};
        CodecImmersiveMask mask{};
        std::vector<uint8_t> mask_data;
    } m_PendingRect;
    uint32_t m_uMaxRoiCount = 0;
    uint32_t m_uRoiCount = 0;  // of the picture in the codec
    uint32_t m_uRoiAreaPercent = 0;

    CodecFrameBSInfo m_FrameBSInfo{};
    KivEncodedOutput m_Output{};  // one for all records: what a record does not set stays from the last one
    std::vector<uint8_t> m_PauseFrame;
    KivPtr<CKivPriorityGeneratorDS> m_pPriorityGenerator;
    KivEncoderStatistics m_Statistics{};
    uint32_t m_uStatisticsTime = 0;

    std::atomic<bool> m_bSharing{false};  // screen sharing
    std::atomic<uint8_t> m_uLowestDropPriority{15};
};

}  // namespace torva
