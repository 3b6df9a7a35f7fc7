#include "CDecodeStep.h"

#include <algorithm>
#include <new>
#include <string>

#include "KivCatchNoMemory.h"
#include "KivLog.h"
#include "KivVideoDecoderFactory.h"
#include "KoTime.h"
#include "SkipMetadata.h"
#include "cobh264.h"

namespace torva {
namespace {

constexpr std::span<const uint8_t> kStartCode = CEncodedFrame::kStartCode;

uint32_t ToCodecType(uint32_t rtp_codec) {
    return rtp_codec == KIV_RTP_AV1    ? KIV_CODEC_AV1
           : rtp_codec == KIV_RTP_H264 ? KIV_CODEC_H264
                                       : KIV_CODEC_H264_SCALABLE;
}

bool IsHidden(uint32_t holds) {
    return holds > 10 && holds % 2 == 1;
}

}  // namespace

CDecodeStep::Decoder::~Decoder() {
    KivVideoDecoderFactory::GetInstance()->ReleaseVideoDecoder(&object);
}

CDecodeStep::CDecodeStep(KivListenSettings& settings, CReceiveMetrics& metrics, CListenNotifier& notifier,
                         CStreamMetadata& metadata, CPictureEnlarger& enlarger, CPictureStep& pictures,
                         KivPtr<IKivVideoSampleAllocator> pool)
    : m_settings(settings),
      m_metrics(metrics),
      m_notifier(notifier),
      m_metadata(metadata),
      m_enlarger(enlarger),
      m_pictures(pictures),
      m_pool(std::move(pool)) {}

std::shared_ptr<CDecodeStep::Decoder> CDecodeStep::MakeDecoder(uint32_t codec_type) {
    const int32_t hardware = m_settings.WantsHardware();
    std::shared_ptr<Decoder> made(new Decoder{nullptr});  // before there is a decoder to lose
    made->object = KivVideoDecoderFactory::GetInstance()->CreateVideoDecoder(
        m_settings.video_type, codec_type, hardware, &m_pictures, m_pool.Get(), m_settings.external_decoder);
    IKivDecoder* const object = made->object;
    KivLogThis(2, "CKivVideoListenChannel::Initialize() m_pDecoder=", static_cast<const void*>(object),
               ",[CheckPoint],", m_settings.Tag());
    if (!object) return nullptr;
    uint32_t ware_type = 0;
    object->IsHWDecoder(&ware_type);
    m_settings.ware_type = ware_type;
    return made;
}

bool CDecodeStep::CreateDecoder() {
    if (GetRunning()) return true;
    m_reset = false;  // what the host has set by now, this one gets
    std::shared_ptr<Decoder> made = MakeDecoder(m_settings.codec_type);
    {
        const std::lock_guard lock(m_mutex);
        if (!m_decoder) m_decoder.swap(made);
    }
    OnDecoderChanged();
    return GetRunning() != nullptr;
}

void CDecodeStep::ReleaseDecoder() {
    AttachDecoder(nullptr);
}

void CDecodeStep::AttachDecoder(IKivDecoder* decoder) {
    KivPtr<IKivDecoder> reference = KivAdopt(decoder);  // is given back if there is no memory
    std::shared_ptr<Decoder> attached;
    if (decoder) {
        attached.reset(new Decoder{.object = nullptr, .of_host = true});
        attached->object = reference.Detach();
        uint32_t ware_type = 0;
        decoder->IsHWDecoder(&ware_type);
        m_settings.ware_type = ware_type;
    }
    {
        const std::lock_guard lock(m_mutex);
        if (attached) m_reset = false;  // was meant for the one before
        attached.swap(m_decoder);
        ++m_host_changes;
    }
    OnDecoderChanged();
}

// The next frame gets another one, unless the host has changed it meanwhile or it is the host's own.
void CDecodeStep::Replace(const Decoder& decoder) {
    const std::lock_guard lock(m_mutex);
    if (m_decoder.get() == &decoder && !decoder.of_host) m_reset = true;
}

void CDecodeStep::ResetOwnDecoder() {
    const std::lock_guard lock(m_mutex);
    if (!m_decoder || !m_decoder->of_host) m_reset = true;
}

// Decoders of hosts may hand their pictures to the consumers themselves. Host and decode thread may both change
// the decoder: the last one counts.
void CDecodeStep::OnDecoderChanged() {
    std::shared_ptr<Decoder> decoder;
    do {
        decoder = GetRunning();
        m_pictures.SetProvider(decoder ? KivQuery<IKivVideoProvider>(decoder->object) : nullptr);
        m_settings.has_decoder = decoder != nullptr;
    } while (decoder != GetRunning());
}

IKivDecoder* CDecodeStep::GetDecoder() {
    const std::shared_ptr<Decoder> decoder = GetRunning();
    return decoder ? decoder->object : nullptr;
}

std::shared_ptr<CDecodeStep::Decoder> CDecodeStep::GetRunning() {
    const std::lock_guard lock(m_mutex);
    return m_decoder;
}

CDecodeStep::Statistics CDecodeStep::GetStatistics() {
    const std::lock_guard lock(m_mutex);
    return m_statistics;
}

void CDecodeStep::Stop() {
    ReleaseDecoder();
    const std::lock_guard lock(m_mutex);
    m_statistics = {};
}

void CDecodeStep::Begin() {
    m_last_rtp_time_stamp.reset();
    m_play_control = {};
    m_holds = 0;
    m_settings.hidden = false;
}

// The first one stays until it is taken away itself.
void CDecodeStep::SetTransport(IKivVideoTransport* transport, bool live) {
    live ? m_transport.Replace(nullptr, transport) : m_transport.Replace(transport, nullptr);
}

bool CDecodeStep::EndHostCalls() {
    const bool relayed = m_transport.Set(nullptr);
    return m_syncer.Set(nullptr) && relayed;
}

bool CDecodeStep::SetAVSyncer(IKivAVSyncer* syncer) {
    return m_syncer.Set(syncer);
}

bool CDecodeStep::OnFrameReady(KivVideoReceivingBuffer& buffer, CEncodedFrame& frame) {
    if (m_busy.exchange(true)) return false;
    if (m_begins.exchange(false)) Begin();
    bool done = true;
    try {
        done = TakeFrame(buffer, frame);
    } catch (const std::bad_alloc&) {
        m_notifier.OnKeyFrameLost();
    }
    m_busy = false;
    return done;
}

bool CDecodeStep::TakeFrame(KivVideoReceivingBuffer& buffer, CEncodedFrame& frame) {
    // The syncer may have ended the channel.
    if (AVSync(buffer, frame) == Due::kLater || buffer.IsClosed()) return false;
    const KivFrameInfo& info = frame.GetInfo();
    m_settings.relay_flags = 0;
    const bool ssrc_changed = std::exchange(m_ssrc, info.ssrc) != info.ssrc;
    // A key frame may be asked for while consumers still hold up the frame in which the decoder found a loss.
    m_notifier.SetRequest(info.rtp_time_stamp, info.ssrc, ssrc_changed);
    const std::shared_ptr<Decoder> decoder = ChooseDecoder(info);
    bool picture = false;
    if (decoder) {
        FollowStream(*decoder, info);
        ApplyDecoderConfig(*decoder);
        ReadStatistics(*decoder);
        m_enlarger.SetBufferFill(static_cast<float>(buffer.GetFrameCount()) /
                                 static_cast<float>(std::max(buffer.GetMaxFrameCount(), 1u)));
        picture = DecodeNoRender(*decoder, frame);
        buffer.OnConsumed(m_pictures.TakeConsumersTime());
        decoder->begun |= picture || info.key_frame;
        m_metadata.EndFrame(info.time_stamp);
    }
    if (decoder ? !decoder->begun : !info.key_frame && KivNowMs() >= m_next_decoder)
        m_notifier.OnKeyFrameLost();

    // Pictures from hardware clear it.
    if (m_settings.ware_type == 1) m_notifier.SetRequest(info.rtp_time_stamp, info.ssrc, ssrc_changed);
    const bool shown = picture && !m_settings.hidden;
    m_metrics.OnFrameDecoded(
        info, {.shown = shown,
               .picture = picture,
               .dropped_before = !picture && m_last_rtp_time_stamp &&
                                 buffer.HasDroppedFrameBetween(info.rtp_time_stamp, *m_last_rtp_time_stamp),
               .bytes = static_cast<uint32_t>(frame.GetBytes().size()),
               .synchronised = m_syncer.Call([](auto&) {})});
    if (picture) Relay(frame, shown);
    m_last_rtp_time_stamp = info.rtp_time_stamp;
    return true;
}

// Each call may be the syncer's last: it may take itself away in there.
std::optional<CDecodeStep::Due> CDecodeStep::AskAVSyncer(KivVideoReceivingBuffer& buffer,
                                                         CEncodedFrame& frame) {
    const KivFrameInfo& info = frame.GetInfo();
    if (!m_syncer.Call([&](IKivAVSyncer& syncer) { syncer.SetNtpTimeRecovered(info.ntp_time_recovered); })) {
        return {};
    }
    const uint32_t waited = static_cast<uint32_t>(KivNowMs()) - info.arrival_time;
    if (waited - frame.wait.logged >= 500) {
        KivLogThis(3, "CKivVideoListenChannel::AVSync, A frame is buffered long time, dwTimeStamp = ",
                   info.time_stamp, ", dwArrivedTimeInterval = ", waited, ", dwNTPTime = ", info.ntp_time,
                   ", bNTPTimeRecovered = ", info.ntp_time_recovered);
        frame.wait.logged = waited - waited % 500;
    }
    const bool dropping = IsHidden(buffer.GetFrameCount() > 2 ? m_holds + 1 : 0) || buffer.IsOvertaken();
    if (!m_syncer.Call([=](IKivAVSyncer& syncer) { syncer.SetDropping(dropping); })) return {};
    uint32_t decision = 1;
    if (info.ntp_time_recovered && !m_syncer.Call([&](IKivAVSyncer& syncer) {
            decision = syncer.Synchronise(1, 0, m_settings.source_id, info.ntp_time);
        })) {
        return {};
    }
    UpdateAVSyncDrop(buffer, decision);
    return decision == 2 ? Due::kLater : Due::kNow;
}

CDecodeStep::Due CDecodeStep::AVSync(KivVideoReceivingBuffer& buffer, CEncodedFrame& frame) {
    if (const std::optional<Due> due = AskAVSyncer(buffer, frame)) return *due;
    UpdateAVSyncDrop(buffer, 1);

    // With a third of the buffer waiting, catching up comes before a steady pace.
    if (!m_settings.smooth_play || buffer.GetFrameCount() * 3 > buffer.GetMaxFrameCount()) return Due::kNow;
    const KivFrameInfo& info = frame.GetInfo();
    if (!frame.wait.play_time) {
        frame.wait.play_time = m_play_control.CalcPlayTime(info.time_stamp, info.arrival_time);
    }
    const auto ahead = static_cast<int32_t>(*frame.wait.play_time - static_cast<uint32_t>(KivNowMs()));
    return ahead >= 26 ? Due::kLater : Due::kNow;
}

// Pictures that stay late are caught up with by hiding every other one, and all that slow consumers have no
// time for.
void CDecodeStep::UpdateAVSyncDrop(KivVideoReceivingBuffer& buffer, uint32_t decision) {
    m_holds = decision == 0 && buffer.GetFrameCount() > 2 ? m_holds + 1 : 0;
    m_settings.hidden = IsHidden(m_holds) || buffer.IsOvertaken();
    buffer.SetStallCount(m_holds);
    buffer.SetKeepDelivering(decision == 0);
}

// Between H.264 and AV1 the decoder changes. Without one, a frame is lost, and a key frame tries again.
std::shared_ptr<CDecodeStep::Decoder> CDecodeStep::ChooseDecoder(const KivFrameInfo& frame) {
    const uint32_t codec_type = ToCodecType(frame.codec);
    const uint32_t before = m_settings.codec_type;
    const bool other = (codec_type == KIV_CODEC_AV1) != (before == KIV_CODEC_AV1);
    if (other) {
        KivLogThis(2, "CKivVideoListenChannel::DecodeNoRender, new codec type received m_CodecType=", before,
                   ", new codecType=", codec_type);
        m_settings.codec_type = codec_type;
    }
    std::unique_lock lock(m_mutex);
    const bool reset = m_reset.exchange(false);
    if (!other && !reset && (m_decoder || !frame.key_frame)) return m_decoder;
    m_out_of_sync = true;
    // The old one goes first: it may hold the place that the next one needs in hardware.
    std::shared_ptr<Decoder> old = std::exchange(m_decoder, nullptr);
    const uint32_t changes = m_host_changes;
    lock.unlock();
    old.reset();
    std::shared_ptr<Decoder> made = MakeDecoder(m_settings.codec_type);
    if (!made) m_next_decoder = KivNowMs() + 5000;
    lock.lock();
    if (m_host_changes == changes) m_decoder.swap(made);
    lock.unlock();
    OnDecoderChanged();
    return GetRunning();
}

void CDecodeStep::FollowStream(Decoder& decoder, const KivFrameInfo& frame) {
    const uint32_t csi = m_settings.csi;
    // A new decoder of a stream that goes on has to hear of it, too.
    if (csi == frame.csi && decoder.told_settings == 0 && m_settings.external_decoder)
        decoder.object->SetHWDecoderParams(frame.csi, frame.vid);
    if (csi == frame.csi) return;
    m_settings.csi = frame.csi;
    if (csi == kUnknownCsi) {
        KivLogThis(2, "CKivVideoListenChannel::DecodeNoRender, first frame of stream csi=", frame.csi,
                   " isIdr=", frame.key_frame);
    } else {
        KivLogThis(2, "CKivVideoListenChannel::DecodeNoRender, Reset decoder for CSI change from csi=", csi,
                   " to ", frame.csi, " isIdr=", frame.key_frame);
        const KivResult result =
            decoder.object->Reset(m_settings.video_type, m_settings.codec_type, m_settings.ware_type);
        if (result != ZEL_S_OK) Replace(decoder);  // it is of no use any more
        decoder.begun = false;
        decoder.told_settings = 0;
        decoder.gaps = {};
        m_pictures.OnStreamChanged();
    }
    if (m_settings.external_decoder) decoder.object->SetHWDecoderParams(frame.csi, frame.vid);
}

void CDecodeStep::ApplyDecoderConfig(Decoder& decoder) {
    const uint32_t settings = m_settings.decoder_settings;
    if (decoder.told_settings == settings) return;
    decoder.told_settings = settings;
    const uint64_t identity = m_settings.identity;
    const uint32_t concealment = m_settings.concealment_mode;
    const uint8_t content_sei = m_settings.content_sei;
    const uint32_t video_type = m_settings.video_type;
    decoder.object->SetOption(DECODER_CONFIG_IDENTITY, &identity);
    decoder.object->SetOption(DECODER_CONFIG_ERROR_CON_IDC, &concealment);
    decoder.object->SetOption(DECODER_CONFIG_CONTENT_SEI, &content_sei);
    decoder.object->SetOption(DECODER_CONFIG_VIDEO_TYPE, &video_type);
    if (const int64_t option = m_settings.codec_option; option >= 0) {
        const auto value = static_cast<uint32_t>(option);
        decoder.object->SetOption(DECODER_CONFIG_FRAME_NUM, &value);
    }
    decoder.object->SetP2Pmode(m_settings.p2p);
    decoder.object->SetDecoderFlag(m_settings.roi);
    KivLogThis(2, "CKivVideoListenChannel::SetOption(DECODER_CONFIG_ERROR_CON_IDC): dwValue=", concealment);
}

void CDecodeStep::ReadMetadata(Decoder& decoder, std::span<const uint8_t> unit, uint32_t time_stamp) {
    const uint32_t codec_type = m_settings.codec_type;
    if (codec_type != KIV_CODEC_AV1) {
        unit = unit.first(unit.size() - SkipMetadata(unit.subspan(kStartCode.size())).size());
        if (unit.size() == kStartCode.size()) return;
    }
    const CStreamMetadata::Found found = m_metadata.TakeUnit(unit, codec_type, time_stamp);
    if (found.sharpness)
        m_pictures.OnDecodeContentChange(*found.sharpness < 50 ? KIV_CONTENT_MOTION : KIV_CONTENT_TEXT,
                                         *found.sharpness, 0);
    if (found.view) decoder.object->SetOption(DECODER_CONFIG_VIEW_INFO, &*found.view);
}

// One AV1 unit, or all units of an H.264 picture.
KivResult CDecodeStep::DecodeUnits(Decoder& decoder, uint32_t time_stamp, std::span<const uint8_t> bytes,
                                   size_t count, bool last, bool* picture) {
    uint8_t picture_out = 0;
    const KivResult result = decoder.object->DecodeFrame(
        time_stamp, bytes.data(), static_cast<int32_t>(bytes.size()), &picture_out, last);
    const bool av1 = m_settings.codec_type == KIV_CODEC_AV1;
    if (result != ZEL_S_OK) {
        if (av1 && !std::exchange(m_out_of_sync, true)) {
            KivLogThis(2, "CKivVideoListenChannel::DecodeNoRender tu:", time_stamp, " out-of-sync");
        }
        KivLogEvery(30, 2, "CKivVideoListenChannel::DecodeFrame failed hr=", result);
        // A decoder that has lost its graphics adapter makes way for another.
        uint32_t ware_type = 0;
        decoder.object->IsHWDecoder(&ware_type);
        if (ware_type != m_settings.ware_type) Replace(decoder);
        const bool parses = m_settings.video_type == kKivParseOnly;
        if (av1 || parses || decoder.of_host) m_notifier.OnKeyFrameLost();  // the others do so themselves
        for (size_t i = 0; i < count; ++i) {
            m_notifier.Tell([=](IKivVideoListenChannelNotifySink& sink) {
                sink.OnChannelEvent(ZEL_E_VIDEO_DECODED_ONLY, result);
            });
        }
        return result;
    }
    if (av1 && picture_out && std::exchange(m_out_of_sync, false)) {
        KivLogThis(2, "CKivVideoListenChannel::DecodeNoRender tu:", time_stamp, " back-to-sync");
    }
    *picture |= picture_out != 0;
    return ZEL_S_OK;
}

bool CDecodeStep::DecodeNoRender(Decoder& decoder, const CEncodedFrame& frame) {
    const KivFrameInfo& info = frame.GetInfo();
    const uint32_t time_stamp = info.time_stamp;
    const bool av1 = m_settings.codec_type == KIV_CODEC_AV1;
    const bool decodes = !av1 || m_losses.CanDecode(info);
    bool picture = false;
    for (const CEncodedLayer& layer : frame.GetLayers()) {
        const std::span<const uint8_t> unit = frame.GetBytes(layer);
        ReadMetadata(decoder, unit, time_stamp);
        if (av1 && decodes) DecodeUnits(decoder, time_stamp, unit, 1, layer.end_of_frame, &picture);
    }
    if (av1) {
        // The host's decoders may take their time.
        if (m_losses.HasLost(info, picture || decoder.of_host)) m_notifier.OnKeyFrameLost();
    } else {
        const KivResult result =
            DecodeUnits(decoder, time_stamp, frame.GetBytes(), frame.GetLayers().size(), true, &picture);
        if (decoder.gaps.HasLost(frame)) m_notifier.OnKeyFrameLost();
        DumpFrame(frame, result);
    }
    // Frames before it, found damaged after it had arrived, need no other one.
    if (picture && info.key_frame) m_notifier.OnKeyFrameReceived();

    constexpr uint32_t kRequest = KIV_DUMP_TO_DECODER | KIV_DUMP_REQUEST_KEY_FRAME;
    if (CKivDataDumpManager::IsDataDumpFlagSet(kRequest) == kRequest) {
        m_notifier.OnKeyFrameLost();
        CKivDataDumpManager::ClearDataDumpFlag(KIV_DUMP_REQUEST_KEY_FRAME);
    }
    if (m_settings.key_frame_gap_for_test != 0) m_notifier.OnKeyFrameLost();
    return picture;
}

void CDecodeStep::DumpFrame(const CEncodedFrame& frame, KivResult result) {
    if (!m_dump.IsWanted()) return;
    const std::string name = "NALToDecoder_" + std::to_string(reinterpret_cast<uintptr_t>(this));
    const uint32_t time_stamp = frame.GetInfo().time_stamp;
    const uint8_t hidden = m_settings.hidden;
    const KivDumpBlob blobs[]{
        {sizeof(result), &result}, {sizeof(time_stamp), &time_stamp}, {sizeof(hidden), &hidden}};
    for (const CEncodedLayer& layer : frame.GetLayers()) {
        const std::span<const uint8_t> unit = frame.GetBytes(layer);
        CKivDataDumpManager::WriteDataDump(m_dump.Open(name), unit.data(), static_cast<uint32_t>(unit.size()),
                                           blobs);
    }
    m_dump.EndPicture();
}

void CDecodeStep::Relay(const CEncodedFrame& frame, bool shown) {
    KivVideoFormat format = m_pictures.GetPicture().format;
    format.video_type = zel::ZelRelayedUnit;
    format.timestamp = static_cast<uint32_t>(KivNowMs());
    for (const CEncodedLayer& layer : frame.GetLayers()) {
        const std::span<const uint8_t> payload = frame.GetPayload(layer);
        const uint32_t flags = (layer.end_of_frame ? uint32_t{KIV_TRANSPORT_END_OF_FRAME} : 0) |
                               (shown ? 0 : uint32_t{KIV_TRANSPORT_NOT_SHOWN});
        // One call for each unit: the host may take the transport away in any.
        const bool taken = m_transport.Call([&](IKivVideoTransport& transport) {
            transport.OnEncodedUnit(&format, payload.data(), static_cast<uint32_t>(payload.size()), flags);
        });
        if (!taken) return;
    }
}

void CDecodeStep::ReadStatistics(Decoder& decoder) {
    const uint64_t now = KivNowMs();
    if (now - m_statistics_time <= 5000) return;
    m_statistics_time = now;
    CodecDecoderStatistics statistics{};
    uint32_t profile = 0;
    const KivResult result = decoder.object->GetOption(DECODER_VALUE_STATISTICS, &statistics);
    decoder.object->GetOption(DECODER_VALUE_PROFILE, &profile);
    const std::lock_guard lock(m_mutex);
    m_statistics.profile = profile;
    if (result != ZEL_S_OK && statistics.decoded_pictures == 0) return;
    m_statistics.decode_us = statistics.average_decode_us;
    if (statistics.luma_qp >= 0) m_statistics.luma_qp = statistics.luma_qp;
}

KivResult CDecodeStep::DecodeRelayedNal(const KivVideoFormat& format, const uint8_t* data, uint32_t length,
                                        uint32_t flags) {
    if (format.video_type != zel::ZelRelayedUnit) return ZEL_S_OK;
    const std::shared_ptr<Decoder> decoder = GetRunning();
    if (!decoder) return ZEL_E_POINTER;
    if (!data || length == 0) return ZEL_E_INVALIDARG;
    std::span unit(data, length);
    // Transports get units without start code, but some hosts put it back.
    if (length > kStartCode.size() && std::ranges::equal(unit.first(kStartCode.size()), kStartCode)) {
        unit = unit.subspan(kStartCode.size());
    }
    if (m_busy.exchange(true)) return ZEL_E_FAIL;
    const KivResult result =
        KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] { return TakeRelayed(*decoder, format, unit, flags); });
    m_busy = false;
    return result;
}

KivResult CDecodeStep::TakeRelayed(Decoder& decoder, const KivVideoFormat& format,
                                   std::span<const uint8_t> unit, uint32_t flags) {
    ApplyDecoderConfig(decoder);
    m_settings.relay_flags = flags;

    // Another time stamp begins another picture, if the end of the one before got lost.
    const uint32_t time_stamp = (format.timestamp & ~3u) | (format.rotation / 90 & 3);
    if (time_stamp != m_relayed_time_stamp || m_relayed.size() > KivVideoReceivingBuffer::kMostBytes) {
        DecodeRelayed(decoder, true);
    }
    m_relayed_time_stamp = time_stamp;
    const size_t begin = m_relayed.size();
    m_relayed.insert(m_relayed.end(), kStartCode.begin(), kStartCode.end());
    m_relayed.insert(m_relayed.end(), unit.begin(), unit.end());
    ++m_relayed_units;
    ReadMetadata(decoder, std::span(m_relayed).subspan(begin), time_stamp);

    const bool last = (flags & KIV_TRANSPORT_END_OF_FRAME) != 0;
    return last || m_settings.codec_type == KIV_CODEC_AV1 ? DecodeRelayed(decoder, last) : ZEL_S_OK;
}

KivResult CDecodeStep::DecodeRelayed(Decoder& decoder, bool last) {
    if (m_relayed.empty()) return ZEL_S_OK;
    bool picture = false;
    const KivResult result =
        DecodeUnits(decoder, m_relayed_time_stamp, m_relayed, m_relayed_units, last, &picture);
    m_relayed.clear();
    m_relayed_units = 0;
    if (last) m_metadata.EndFrame(m_relayed_time_stamp);
    return result;
}

}  // namespace torva
