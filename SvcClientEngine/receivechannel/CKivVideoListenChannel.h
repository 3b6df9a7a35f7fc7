#pragma once

#include <memory>
#include <mutex>

#include "CDecodeStep.h"
#include "CKivWeakLink.h"
#include "CMediaInput.h"
#include "CPictureTexts.h"
#include "CPnUnknown.h"
#include "IKivRtpChannel.h"
#include "IKivVideoListenChannel.h"
#include "KivCatchNoMemory.h"
#include "KivVideoProcess.h"
#include "ZelConfigHelper.h"

namespace torva {

// The parts of a receive channel, from what others use to what uses them. Whoever runs in them, on whichever
// thread, keeps them: the channel itself may end meanwhile.
struct CListenParts : std::enable_shared_from_this<CListenParts> {
    CListenParts(uint32_t source_id, const KivPtr<IKivVideoSampleAllocator>& pool);
    ~CListenParts();

    KivListenSettings settings;
    const KivVideoProcessPtr library;
    CReceiveMetrics metrics;
    CListenNotifier notifier;
    CStreamMetadata metadata;
    CPictureEnlarger enlarger;
    CFlickerDetection flicker;
    CPictureStep pictures;
    CDecodeStep decoding;
    CMediaInput input;
    CPictureTexts texts;
};

// One incoming video stream, as its host holds it: its life, its settings and questions.
class CKivVideoListenChannel final : public CPnUnknown<IKivVideoListenChannel>,
                                     public IKivRtpMonitorNotifier,
                                     private qrtp::IMediaDataRecvSink {
public:
    CKivVideoListenChannel(uint32_t source_id, KivPtr<IKivVideoSampleAllocator> pool);
    // `video_type` kKivParseOnly: units are handed out, nothing is decoded. Thread mode 0 decodes on the thread
    // that brings the units.
    KivResult Initialize(uint32_t video_type, uint32_t codec_type, uint32_t thread_mode);
    // By which the engine finds the channel without keeping it.
    const std::shared_ptr<CKivWeakLink<CKivVideoListenChannel>>& GetLink() const { return m_link; }
    KivResult QueryInterface(const KivIid& iid, void** out) override;

    // IKivVideoProvider
    KivResult AppendVideoDeliverer(IKivVideoDeliverer* deliverer) override;
    KivResult RemoveVideoDeliverer(IKivVideoDeliverer* deliverer) override;
    KivResult ForEachVideoDeliverer(KivDelivererCallback callback, void* context) override;
    KivResult ConfigVideoDeliverInterval(IKivVideoDeliverer* deliverer, uint32_t interval_ms) override;

    KivResult QueryMetrics(uint32_t kind, char* buffer, uint32_t size) override;
    KivResult OnRtpMonitor(int32_t kind, uint32_t value) override;

    // IKivVideoListenChannel
    KivResult SetSourceId(uint32_t source_id) override;
    KivResult SetVid(uint32_t vid) override;
    uint32_t GetSourceId() override { return m_parts->settings.source_id; }
    KivResult Start() override;
    KivResult Stop() override;
    KivResult ResetDecoderState() override;
    KivResult Reserved14() override { return ZEL_S_OK; }
    KivResult SetNotifySink(IKivVideoListenChannelNotifySink* sink) override;
    KivResult SetVideoTransport(IKivVideoTransport* transport, bool live) override;
    KivResult AttachInterface(uint32_t kind, void* object) override;
    KivResult DetachInterface(uint32_t kind) override;
    KivResult GetInterface(uint32_t kind, void** object) override;
    KivResult Reserved20() override { return ZEL_S_OK; }
    uint32_t GetRenderFrameCount() override { return m_parts->metrics.GetShownFrames(); }
    uint32_t GetLastRenderTimestamp() override { return m_parts->pictures.GetLastRenderTimestamp(); }
    KivResult Reserved27() override { return ZEL_S_OK; }
    KivResult SetAVSyncer(IKivAVSyncer* syncer, uint32_t reserved) override;
    KivResult EnableSmoothPlay(bool enable) override;
    KivResult DecodeRelayedNal(const KivVideoFormat* format, const uint8_t* data, uint32_t length,
                               uint32_t flags) override;
    KivResult SetRTPChannel(IKivRtpChannel* channel) override;
    void RequestRenderIndication(bool request) override;
    KivResult RunOcr(IKivVideoSample* sample, uint32_t request) override;
    KivResult InitZelConfig(uint32_t call_id, uint32_t session_type, uint32_t direction) override;
    void DeliverSample(IKivVideoSample* sample) override;

    // CKivVideoListenChannelOptions.cpp
    KivResult SetParams(uint32_t id, const uint32_t* value, const void* record, uint32_t length) override;
    KivResult GetParams(uint32_t id, uint32_t* value, void* record, uint32_t length) override;
    KivResult SetOption(uint32_t option, const void* value) override;
    KivResult GetOption(uint32_t option, void* value) override;

    KivResult OnRecvMediaData(const KivEncodedUnit* unit, const uint16_t* sequence_number) override;

private:
    struct Params;

    ~CKivVideoListenChannel() override;
    void OnLastRelease() override;
    // For calls that may take memory, or reach a host who ends the channel in there.
    template <class Function>
    KivResult Run(Function call) {
        const std::shared_ptr<CListenParts> parts = m_parts;
        return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] { return call(*parts); });
    }
    std::shared_ptr<KivVideoReceivingBuffer> GetBuffer();
    KivResult CreateResources();
    KivResult CreateBuffer();
    void ProvideMediaState();
    std::shared_ptr<KivVideoReceivingBuffer> TakeBuffer();
    void FillStatistics(KivListenStatistics& statistics, bool delta);
    void LoadKeyFrameRequestInterval();

    const std::shared_ptr<CKivWeakLink<CKivVideoListenChannel>> m_link;
    const std::shared_ptr<CListenParts> m_parts;
    zelStore::ZelConfigHelper m_store;
    uint32_t m_thread_mode = 1;
    std::atomic<bool> m_initialized{false};
    std::atomic<bool> m_started{false};

    std::mutex m_life_mutex;  // Start and Stop; not held while a host is called or waited for
    std::mutex m_mutex;       // guards the pointers below, not what they point to
    std::shared_ptr<KivVideoReceivingBuffer> m_buffer;
    KivPtr<IKivRtpChannel> m_rtp_channel;
};

}  // namespace torva
