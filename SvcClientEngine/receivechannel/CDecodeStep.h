#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "CGapWatch.h"
#include "CKivDumpStream.h"
#include "CKivSmoothPlayControl.h"
#include "CLossWatch.h"
#include "CPictureStep.h"
#include "IKivVideoListenChannel.h"
#include "IKivVideoTransport.h"
#include "KivVideoReceivingBuffer.h"

namespace torva {

// Decides when a frame is due, feeds it to the decoder and relays what was decoded. The decode thread; nobody
// else calls a decoder that runs, so what hosts set waits in the settings for its next frame.
class CDecodeStep final : public IKivVideoReceivingBufferSink {
public:
    CDecodeStep(KivListenSettings& settings, CReceiveMetrics& metrics, CListenNotifier& notifier,
                CStreamMetadata& metadata, CPictureEnlarger& enlarger, CPictureStep& pictures,
                KivPtr<IKivVideoSampleAllocator> pool);

    bool OnFrameReady(KivVideoReceivingBuffer& buffer, CEncodedFrame& frame) override;
    // One decoded unit of another channel. The host's thread, in place of the buffer's frames: refused while
    // one of those is in work.
    KivResult DecodeRelayedNal(const KivVideoFormat& format, const uint8_t* data, uint32_t length,
                               uint32_t flags);

    // Any thread
    bool CreateDecoder();  // unless there is one; false: none can be made
    void ReleaseDecoder();
    void AttachDecoder(IKivDecoder* decoder);  // takes over the reference
    IKivDecoder* GetDecoder();
    void ResetDecoder() { m_reset = true; }  // with the next frame
    void ResetOwnDecoder();                  // the same, but a host's stays
    void Start() { m_begins = true; }
    void Stop();
    void SetTransport(IKivVideoTransport* transport, bool live);
    // False: a call to the host still runs.
    bool EndHostCalls();
    bool SetAVSyncer(IKivAVSyncer* syncer);
    struct Statistics {  // of the codec library, every five seconds
        uint32_t decode_us = 0;
        int32_t luma_qp = -1;  // not known
        uint32_t profile = 0;  // profile << 8 | level
    };
    Statistics GetStatistics();

private:
    // Given back by whoever used it last.
    struct Decoder {
        IKivDecoder* object;
        bool of_host = false;        // has no sink to ask for a key frame
        bool begun = false;          // has had a key frame, or has shown that it needs none
        uint32_t told_settings = 0;  // what it knows of KivListenSettings::decoder_settings
        CGapWatch gaps{};            // H.264
        ~Decoder();
    };
    enum class Due { kNow, kLater };

    void Begin();
    bool TakeFrame(KivVideoReceivingBuffer& buffer, CEncodedFrame& frame);
    std::shared_ptr<Decoder> GetRunning();
    std::shared_ptr<Decoder> MakeDecoder(uint32_t codec_type);
    void Replace(const Decoder& decoder);
    void OnDecoderChanged();
    Due AVSync(KivVideoReceivingBuffer& buffer, CEncodedFrame& frame);
    std::optional<Due> AskAVSyncer(KivVideoReceivingBuffer& buffer, CEncodedFrame& frame);  // none: no syncer
    void UpdateAVSyncDrop(KivVideoReceivingBuffer& buffer, uint32_t decision);
    std::shared_ptr<Decoder> ChooseDecoder(const KivFrameInfo& frame);
    void ApplyDecoderConfig(Decoder& decoder);
    void FollowStream(Decoder& decoder, const KivFrameInfo& frame);
    bool DecodeNoRender(Decoder& decoder, const CEncodedFrame& frame);
    KivResult DecodeUnits(Decoder& decoder, uint32_t time_stamp, std::span<const uint8_t> bytes, size_t count,
                          bool last, bool* picture);
    void ReadMetadata(Decoder& decoder, std::span<const uint8_t> unit, uint32_t time_stamp);
    void Relay(const CEncodedFrame& frame, bool shown);
    KivResult TakeRelayed(Decoder& decoder, const KivVideoFormat& format, std::span<const uint8_t> unit,
                          uint32_t flags);
    KivResult DecodeRelayed(Decoder& decoder, bool last);
    void DumpFrame(const CEncodedFrame& frame, KivResult result);
    void ReadStatistics(Decoder& decoder);

    KivListenSettings& m_settings;
    CReceiveMetrics& m_metrics;
    CListenNotifier& m_notifier;
    CStreamMetadata& m_metadata;
    CPictureEnlarger& m_enlarger;
    CPictureStep& m_pictures;
    const KivPtr<IKivVideoSampleAllocator> m_pool;
    CKivHostLink<IKivVideoTransport> m_transport;
    CKivHostLink<IKivAVSyncer> m_syncer;
    std::atomic<bool> m_reset{false};
    std::atomic<bool> m_begins{true};
    // A frame or relayed unit is in work. A blocked consumer may hold one of the last run, on another thread.
    std::atomic<bool> m_busy{false};

    std::mutex m_mutex;  // guards these
    std::shared_ptr<Decoder> m_decoder;
    uint32_t m_host_changes = 0;  // of the decoder
    Statistics m_statistics;

    // The decode thread's
    CKivSmoothPlayControl m_play_control;
    uint32_t m_holds = 0;       // frames in a row that came late while others waited
    bool m_out_of_sync = true;  // AV1: since a unit failed
    CLossWatch m_losses;        // AV1
    std::optional<uint32_t> m_last_rtp_time_stamp;
    uint32_t m_ssrc = 0;
    uint64_t m_next_decoder = 0;  // ms: after one that couldn't be made, no key frame is asked for until then
    uint64_t m_statistics_time = 0;  // ms
    CKivDumpStream m_dump{KIV_DUMP_TO_DECODER, {.ms = 5000}};
    std::vector<uint8_t> m_relayed;  // the units of a relayed picture
    size_t m_relayed_units = 0;
    uint32_t m_relayed_time_stamp = 0;
};

}  // namespace torva
