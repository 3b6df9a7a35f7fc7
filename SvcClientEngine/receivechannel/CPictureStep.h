#pragma once

#include <atomic>
#include <map>
#include <mutex>

#include "CDelivererMgr.h"
#include "CFlickerDetection.h"
#include "CListenNotifier.h"
#include "CPictureDumps.h"
#include "CPictureEnlarger.h"
#include "CStreamMetadata.h"
#include "IKivVideoRenderer.h"

namespace torva {

// What happens to a picture between the decoder and the consumers; all that decoders tell. Their thread, which
// is one of the host's where it has a decoder of its own; consumers are changed by hosts and windows.
class CPictureStep final : public IKivVideoDecoderSink, private IKivRenderNotifySink {
public:
    CPictureStep(KivListenSettings& settings, CReceiveMetrics& metrics, CListenNotifier& notifier,
                 CStreamMetadata& metadata, CPictureEnlarger& enlarger, CFlickerDetection& flicker);
    ~CPictureStep();
    // First of all: who owns this and what it uses. Each picture keeps it until the consumers have returned.
    void SetOwner(std::weak_ptr<void> owner) { m_owner = std::move(owner); }

    // Consumers
    KivResult AppendVideoDeliverer(IKivVideoDeliverer* deliverer);  // without memory nothing changes
    KivResult RemoveVideoDeliverer(IKivVideoDeliverer* deliverer);
    void RemoveAllVideoDeliverers();
    CDelivererMgr& Consumers() { return m_consumers; }
    // A decoder that hands its pictures to the consumers itself; null: this one does not.
    void SetProvider(KivPtr<IKivVideoProvider> provider);

    void OnStreamChanged();  // the frames that follow are of another source
    void Stop();

    struct Picture {  // the last one
        KivVideoFormat format;
        KivDecodedSize told;  // by a software decoder; 0: not
        KivColorDescription color;
    };
    Picture GetPicture();
    uint32_t GetLastRenderTimestamp() const { return m_last_shown; }
    uint32_t GetLastIntactTimestamp() const { return m_last_intact; }
    // What the consumers took since the last call, in microseconds.
    uint64_t TakeConsumersTime() { return m_consumers_us.exchange(0, std::memory_order_relaxed); }

    // IKivVideoDecoderSink
    KivResult OnDecoded(IKivVideoSample* sample, uint8_t with_errors) override;
    KivResult OnDecodedAndRendered(uint32_t time_stamp, uint32_t width, uint32_t height) override;
    KivResult OnParsedNalUnit(const KivVideoFormat* format, const uint8_t* unit, uint32_t length,
                              uint8_t last_of_picture) override;
    KivResult Reserved3() override { return ZEL_S_OK; }
    KivResult OnKeyFrameLost() override;
    KivResult LTRrecoveryRequest(const uint8_t* request) override;
    KivResult OnLTRMarking(const uint8_t* marking) override;
    KivResult OnErrorConcealment() override;
    KivResult OnDataNotSupported() override;
    KivResult OnCodecXWareTypeChange(uint32_t ware_type) override;
    KivResult OnDecodeContentChange(int32_t content, uint32_t value1, uint32_t value2) override;
    KivResult OnDecodedSize(const KivDecodedSize* size) override;
    KivResult OnDecodeSEIImmersiveSharingVideoPos(const uint32_t position[7]) override;
    KivResult Reserved13() override { return ZEL_S_OK; }
    KivResult SetSuperResSideData(uint64_t side_data) override;
    KivResult ApplySuperResolutionStrategy(const CodecPictureInfo* info, uint8_t* const planes[3],
                                           uint32_t* width, uint32_t* height, VPPictureInfo* picture) override;
    KivResult OnDecodeColorInfo(const KivColorDescription* color) override;

private:
    void OnRenderSizeChanged(int32_t left, int32_t top, int32_t width, int32_t height,
                             IKivVideoRenderer* renderer) override;
    KivResult Append(IKivVideoDeliverer* deliverer);
    void UpdateRenderSize();  // the caller holds the lock
    template <class Function>
    void ForEachConsumer(Function function);
    KivPtr<IKivVideoProvider> GetProvider();
    void TakeFormat(KivVideoFormat& format);
    void Deliver(IKivVideoSample* picture);

    KivListenSettings& m_settings;
    CReceiveMetrics& m_metrics;
    CListenNotifier& m_notifier;
    CStreamMetadata& m_metadata;
    CPictureEnlarger& m_enlarger;
    CFlickerDetection& m_flicker;
    std::weak_ptr<void> m_owner;
    CDelivererMgr m_consumers;
    std::atomic<uint32_t> m_last_shown{0};  // time stamps
    std::atomic<uint32_t> m_last_intact{0};
    std::atomic<uint64_t> m_consumers_us{0};

    std::mutex m_mutex;  // guards all below but the last two
    KivPtr<IKivVideoProvider> m_provider;
    Picture m_picture{{}, {}, {0, 0, 0, 2, 2, 2}};
    // By consumer: the window's size, or none yet.
    struct Window {
        KivPictureSize size;
        bool told;  // by the renderer itself, which knows better than who asked it before
    };
    std::map<const void*, Window> m_windows;

    uint64_t m_delivery_us = 0;  // since the last report
    uint32_t m_deliveries = 0;
    uint64_t m_last_report = 0;  // ms

    uint64_t m_last_recovery_request = 0;  // ms; the decode thread's
    CPictureDumps m_dumps;
};

}  // namespace torva
