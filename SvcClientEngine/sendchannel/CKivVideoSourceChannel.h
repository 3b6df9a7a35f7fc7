#pragma once

#include <atomic>
#include <memory>

#include "CAIDetector.h"
#include "CContentDetection.h"
#include "CDataSwitch.h"
#include "CDelivererMgr.h"
#include "CEncoderRequests.h"
#include "CHostNotifier.h"
#include "CImmersiveMask.h"
#include "CKivHostLink.h"
#include "CKivReportedValue.h"
#include "CKivRtpPacker.h"
#include "CKivVideoProcessPeopleFocus.h"
#include "CKivWeakLink.h"
#include "CPicturePreparation.h"
#include "CPnUnknown.h"
#include "CSendEncoder.h"
#include "CSendStatistics.h"
#include "CSendTimeStamps.h"
#include "CSendingBuffer.h"
#include "IKivEncodeController.h"
#include "IKivEncodedFrameInputProtocal.h"
#include "IKivRtpChannel.h"
#include "IKivVideoMetricsGetter.h"
#include "IKivVideoProvider.h"
#include "IKivVideoSourceChannel.h"
#include "IKivVideoTransport.h"
#include "KivCatchNoMemory.h"
#include "KivSourceChannelConfig.h"
#include "KoTime.h"
#include "KoTimer.h"
#include "ZelConfigHelper.h"

namespace torva {

// One outgoing video stream: its life, and the order in which its parts work. Each part has its own header,
// duty and lock.
//
// Producers put pictures into the data switch, whose worker prepares and encodes them with the encoder lock
// held. Hosts' settings take that lock, too. What the RTP stack and the timer call never does: they leave
// behind what the worker's next picture carries out. Whoever holds no lock tells the host what happened.
class CKivVideoSourceChannel final
    : public CPnUnknown<IKivVideoSourceChannel, IKivEncodedFrameInputProtocal, IKivVideoProvider>,
      public IKivVideoMetricsGetter,
      private CDataSwitch::Sink,
      private IKivEncoderSink,
      private IKivEncodeControllerSink,
      private IKivDataSink,
      private CKoTimerWrapperIDSink {
public:
    explicit CKivVideoSourceChannel(uint32_t source_id);
    // Failed, the channel is released. An application type other than 0 sends encoded units to the transport,
    // works on the producers' threads and is told how to encode by SetConfigParams alone.
    KivResult Initialize(uint32_t dwAppType, uint32_t eType);
    void SetTransport(IKivVideoTransport* transport) { m_transport.Set(transport); }
    // By which the engine finds the channel without keeping it.
    const std::shared_ptr<CKivWeakLink<CKivVideoSourceChannel>>& GetLink() const { return m_link; }

    KivResult QueryInterface(const KivIid& iid, void** out) override;

    // IKivVideoDeliverer
    KivResult DeliverRawImage(const VideoRawDataPack*) override { return ZEL_S_OK; }
    KivResult DeliverImage(IKivVideoSample* sample) override;

    // IKivVideoSourceChannel: life (CKivVideoSourceChannel.cpp)
    uint32_t GetSourceId() override { return m_source.source_id; }
    KivResult SetSourceId(uint32_t source_id) override;
    KivResult StartSend() override;
    KivResult StopSend() override;
    KivResult SetNotifySink(IKivVideoSourceChannelNotifySink* sink) override;
    KivResult AttachInterface(uint32_t kind, void* object) override;
    KivResult DetachInterface(uint32_t kind, void* object) override;
    KivResult GetInterface(uint32_t kind, void** object) override;
    KivResult EnableInterface(uint32_t kind) override;
    KivResult SetAVSyncSourceController(IKivAVSyncSourceController* controller) override;
    KivResult Reserved22() override { return ZEL_S_OK; }
    KivResult SetRTPChannel(IKivRtpChannel* channel) override;
    KivResult InitCallID(uint32_t call_id) override;
    KivResult InitZelConfig(uint32_t call_id, uint32_t session_type, uint32_t direction) override;

    // Settings (CKivVideoSourceChannelParams.cpp)
    KivResult SetConfigParams(KivSourceChannelConfig* config) override;
    KivResult GetConfigParams(KivSourceChannelConfig* config) override;
    KivResult SetParams(uint32_t id, const uint32_t* value, void* record, uint32_t length) override;
    KivResult GetParams(uint32_t id, uint32_t* value, void* record, uint32_t length) override;

    // What the network side tells (CKivVideoSourceChannelNetwork.cpp)
    KivResult ForceKeyFrame(bool force, uint32_t resolution_idx, uint32_t rtp_time_stamp,
                            int32_t reason) override;
    KivResult UpdateUpLinkStat(const KivUplinkStat* statistics, uint32_t unused) override;
    KivResult UpdateLinksStat(const KivLinkStat* statistics) override;
    KivResult Reserved24(uint32_t value1, uint32_t value2) override;
    KivResult OnDataDropped(uint32_t kind, uint32_t value, const KivDataDropInfo* info,
                            uint32_t length) override;
    KivResult UpdateSendingBufferStatus(uint32_t used, uint32_t level, uint32_t capacity,
                                        uint32_t stream_index) override;
    KivResult SetCaptureCameraCapability(int32_t count, const KivCameraCapability* capabilities) override;
    KivResult GetCaptureCapability(int32_t count, const KivCameraCapability* capabilities,
                                   KivCameraCapability* chosen) override;
    // Messages of receivers, which the engine passes on. ZEL_E_POINTER: no encoder, or no data.
    KivResult HandleKeyFrameLost();
    KivResult HandleLTRrecoveryRequest(const uint8_t* request);
    KivResult HandleLTRMarkingFeedback(const uint8_t* feedback);
    KivResult HandleEncoderFeedback(const void* feedback);

    // IKivVideoProvider: consumers see each picture as the encoder gets it. They are called with the encoder
    // lock held, so what they take must not be held over a setting.
    KivResult AppendVideoDeliverer(IKivVideoDeliverer* deliverer) override;
    KivResult RemoveVideoDeliverer(IKivVideoDeliverer* deliverer) override;
    KivResult ForEachVideoDeliverer(KivDelivererCallback callback, void* context) override;
    KivResult ConfigVideoDeliverInterval(IKivVideoDeliverer* deliverer, uint32_t interval_ms) override;

    KivResult InputEncodedFrame(IKivEncodedFrame* frame) override;
    KivResult QueryMetrics(uint32_t kind, char* buffer, uint32_t size) override;

private:
    // Whoever calls is told when memory runs out; threads of the channel's own go on without what they were at.
    template <class Function>
    static KivResult Try(Function function) {
        return KivCatchNoMemory<KivResult>(ZEL_E_OUTOFMEMORY, function);
    }
    // A host's call that may change something. The channel lives until its end, and there the host is told what
    // came of it.
    template <class Function>
    KivResult Answer(Function function) {
        const KivPtr<CKivVideoSourceChannel> alive(this);
        const KivResult result = Try(function);
        // In a call of the worker's the worker does it.
        if (!m_encoder.Lock().IsMine()) m_notifier.HandOut();
        return result;
    }

    struct Params;
    void SetIdentity(const zel::ZELIdentity& identity);

    ~CKivVideoSourceChannel() override;
    void OnLastRelease() override;
    void Uninitialize();

    // The codec and what kind of source it is for (CKivVideoSourceChannelCodec.cpp)
    void SetSourceType(int32_t type);
    void SetSourceInfo(const KivSourceInfo& info);
    bool MakesAV1() const;
    bool AllowsAV1() const;  // by source, vetoes and what can be made
    bool MayChangeCodec() const;
    void UpdateSendAV1();
    KivResult CreateEncoder();
    void RecreateEncoder();
    void SetEncodeParam(KivEncodeParam param);
    void TellEncodedParam(const KivEncodeParam& param);   // the host
    void TellEncodeStreams(const KivEncodeParam& param);  // the store
    void updateEnableChangeSharingResolutionForUplink();
    void UpdateDenoiseType(const KivCameraCapability& capability);
    bool IsDenoiseAllowed() const;

    // A picture's way (CKivVideoSourceChannelFrame.cpp). The worker's, from EncodePicture on with the encoder
    // lock held.
    bool HoldsPictures() override;
    void OnPicture(IKivVideoSample* sample) override {
        Try([&] { return InputMediaFrame(sample); });
    }
    KivResult InputMediaFrame(IKivVideoSample* sample);
    void EncodePicture(IKivVideoSample* delivered, uint32_t time_stamp);
    void CarryOutRequests();
    void AskForKeyFrames(CEncoderRequests::Streams streams);
    void FollowCamera(const KivVideoFormat& format);
    void HandStatisticsToController(uint32_t time_stamp);
    void ApplyNewParam(uint32_t video_type);
    void TellCodecs(const KivEncodeParam& param);
    void Denoise(IKivVideoSample* picture, bool smaller);
    void FillMediaSourceInfo(IKivVideoSample* picture);
    void Encode(IKivVideoSample* picture, uint32_t time_stamp);

    // Shared screens and regions of people (CKivVideoSourceChannelSharing.cpp). The worker's, but for the
    // timer's CheckVideoContentTypeChangedEvent.
    KivResult VideoProcessForSharing(KivPtr<IKivVideoSample>& picture);
    void SetRoiInfoToEncForMeta(IKivVideoSample* picture);
    void CheckVideoContentTypeChangedEvent();

    // IKivEncoderSink, IKivDataSink: the encoder's reports, on the worker (CKivVideoSourceChannelEncoder.cpp)
    void OnEncodeParamChanged(uint32_t width, uint32_t height, float frame_rate, uint32_t width2,
                              uint32_t height2, float frame_rate2) override;
    void OnCaptureFrameRateChanged(float frame_rate) override;
    void OnEncoderOutputBytesInfo(const KivOutputBytesInfo* info) override;
    void OnEncoderIDRFrame(uint32_t stream_index, uint32_t length) override;
    void OnEncodeContentChanged(uint32_t content_type, uint32_t method) override;
    KivResult OnOutputData(const KivEncodedOutput* output) override;  // for the transport
    KivResult GetMetadataUnit(uint32_t, const KivEncodedOutput*, KivMetadataUnit*) override { return ZEL_S_OK; }

    // IKivEncodeControllerSink: with the controller's lock held, so it takes no other but leaves
    KivResult OnEncodeParamModified() override;
    KivResult NotifyCaptureFormatChange(const KivCameraCapability* capability) override;
    KivResult NotifyEncodeResolutionLimit(uint32_t subscribed, uint32_t encoded, uint32_t reason) override;
    void SetRequriedMinMaxBw();  // spelt as in its log line
    void NotifyStreamBandwidthChanged(const KivEncodeParam& param);

    // Every 30 ms on the utility library's thread (CKivVideoSourceChannelTimer.cpp). Takes leaf locks only.
    void OnTimer(CKoTimerWrapperID* timer) override;
    KivResult Tick();
    void TellShareDpcStatus();
    void CheckHwEncoderStatus();
    void CheckMinute();
    void ReportEncoding();
    void ReportRates();
    void CheckHwConsecutiveOutput(const CSendStatistics::Rates& rates);
    void DownScalingAv1InsufficientBandWidth(float encoded_fps);
    void TellParameter(CHostNotifier::Kind notice, KivSourceChannelParameter parameter, uint32_t value);

    struct TopStream {  // the largest that the encoder makes; 0: not known yet
        uint32_t width = 0;
        uint32_t height = 0;
        uint32_t frame_rate = 0;
    };
    struct KivEncodeLimit {
        uint32_t subscribed = 0;
        uint32_t encoded = 0;
        uint32_t reason = 0;
        bool operator==(const KivEncodeLimit&) const = default;
    };
    struct Told {                                // what the host heard last
        CKivReportedValue<uint32_t> resolution;  // this and the rates are told again when sending begins anew
        CKivReportedValue<uint32_t> input_fps;
        CKivReportedValue<uint32_t> max_fps;
        KivEncodeLimit limit;
        bool throughput = false;
    };

    const std::shared_ptr<CKivWeakLink<CKivVideoSourceChannel>> m_link;
    KivSourceSettings m_source;
    zelStore::ZelConfigHelper m_store;
    CHostNotifier m_notifier;
    CKivHostLink<IKivVideoTransport> m_transport;
    CKivHostLink<IKivAVSyncSourceController> m_av_sync;
    CDelivererMgr m_consumers;  // of the preview

    CEncoderRequests m_requests;
    CSendStatistics m_statistics;
    CSendingBuffer m_sending_buffer;
    CContentDetection m_content;
    CAIDetector m_ai;
    CKivVideoProcessPeopleFocus m_people{true};
    KivPtr<IKivEncodeController> m_controller;  // from Initialize to the end; none with an application type
    KivGuarded<KivSourceChannelConfig> m_config{KivDefaultSourceConfig()};
    CKoTimerWrapperID m_timer;

    // Guarded by the encoder lock
    CSendEncoder m_encoder;
    CKivRtpPacker m_packer;
    KivPtr<IKivRtpChannel> m_rtp_channel;
    CPicturePreparation m_preparation;
    CImmersiveMask m_mask;
    CSendTimeStamps m_time_stamps;
    uint32_t m_statistics_time_stamp =
        0;  // of the picture when the controller last got the encoder's statistics
    uint32_t m_share_time_stamp = 0;
    bool m_denoise_bypassed = false;
    bool m_tells_codecs = false;  // the stack keeps the last one that it was told

    // Left for the worker's next picture
    std::atomic<bool> m_new_param{true};         // the controller has a new record
    std::atomic<bool> m_content_changed{false};  // so the choice of the codec may change
    std::atomic<bool> m_av1_failed{false};
    std::atomic<bool> m_av1_downscaled{false};
    std::atomic<uint32_t> m_share_strategy{0};  // KivShareQuality; 0: as it is
    std::atomic<bool> m_delivery_flag{true};    // clear: shared pictures were held back

    // For the timer
    std::atomic<bool> m_new_param_to_tell{true};
    std::atomic<uint32_t> m_input_fps{0};  // as the encoder gets pictures
    KivGuarded<TopStream> m_top_stream;
    KivGuarded<KivEncodeLimit> m_encode_limit;
    KivGuarded<std::optional<KivCameraCapability>> m_capture_format;  // wanted, and not told yet
    KivGuarded<Told> m_told;
    uint64_t m_minute = KivNowMs();
    uint64_t m_downscaled_since = 0;
    bool m_had_streams = false;  // when the present second began

    CKivCallGate m_own_work;                   // of the worker and the timer, who hold no reference
    std::atomic<bool> m_left_to_timer{false};  // who deletes the channel once nobody is at work any more
    CDataSwitch m_switch;                      // last: its worker uses all of the above
    bool m_initialized = false;
};

}  // namespace torva
