#include "CKivVideoListenChannel.h"

#include <cstdlib>
#include <string>

#include "KivFile.h"
#include "KivLog.h"

namespace torva {

CListenParts::CListenParts(uint32_t source_id, const KivPtr<IKivVideoSampleAllocator>& pool)
    : settings(source_id),
      library(KivCreateVideoProcess(this)),
      metrics(settings),
      notifier(settings, metrics),
      metadata(settings),
      enlarger(settings, metrics, pool),
      flicker(metrics, notifier, pool),
      pictures(settings, metrics, notifier, metadata, enlarger, flicker),
      decoding(settings, metrics, notifier, metadata, enlarger, pictures, pool),
      input(settings, metrics, notifier, pictures) {
    if (library && library->Init(VP_METHOD_SUPER_RESOLUTION, nullptr, 0) == VP_RET_SUCCESS) {
        enlarger.SetLibrary(library.get());
    }
    flicker.SetLibrary(library.get());
}

CListenParts::~CListenParts() {
    decoding.ReleaseDecoder();
    flicker.SetLibrary(nullptr);
    if (library) library->Uninit(VP_METHOD_SUPER_RESOLUTION);
}

CKivVideoListenChannel::CKivVideoListenChannel(uint32_t source_id, KivPtr<IKivVideoSampleAllocator> pool)
    : m_link(std::make_shared<CKivWeakLink<CKivVideoListenChannel>>(this)),
      m_parts(std::make_shared<CListenParts>(source_id, pool)) {
    m_parts->pictures.SetOwner(m_parts);
}

CKivVideoListenChannel::~CKivVideoListenChannel() {
    KivLogThis(2, "CKivVideoListenChannel::~CKivVideoListenChannel() Finished,m_uSourceId=", GetSourceId(),
               " [cid=", m_parts->settings.Identity().GetCallID());
}

KivResult CKivVideoListenChannel::QueryInterface(const KivIid& iid, void** out) {
    return CPnUnknown::QueryInterface(iid == IKivVideoProvider::kIid ? IKivVideoListenChannel::kIid : iid, out);
}

KivResult CKivVideoListenChannel::Initialize(uint32_t video_type, uint32_t codec_type, uint32_t thread_mode) {
    if (m_initialized) return ZEL_S_OK;
    KivLogThis(2, "CKivVideoListenChannel::Initialize() Begin,m_uSourceId=", GetSourceId(),
               ",Video Type=", video_type, ",Thread Mode=", thread_mode, ",CodecType=", codec_type);
    m_parts->settings.video_type = video_type;
    m_parts->settings.codec_type = codec_type;
    m_thread_mode = thread_mode;
    m_parts->decoding.CreateDecoder();
    m_initialized = true;
    return ZEL_S_OK;
}

KivResult CKivVideoListenChannel::Start() {
    return Run([this](CListenParts& parts) {
        if (!parts.decoding.CreateDecoder()) {
            KivLogThis(1, "CKivVideoListenChannel::Start(), RecoverChannelSetting Fail");
            return ZEL_E_POINTER;
        }
        const std::lock_guard lock(m_life_mutex);
        if (m_started) return ZEL_S_OK;
        const KivResult result = KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [this] { return CreateResources(); });
        m_started = result == ZEL_S_OK;
        if (m_started) return ZEL_S_OK;
        KivLogThis(1, "CKivVideoListenChannel::Start(), CreateResources Fail");
        parts.notifier.Stop();
        TakeBuffer();
        return result;
    });
}

KivResult CKivVideoListenChannel::CreateResources() {
    CListenParts& parts = *m_parts;
    parts.settings.TellDecoder();
    parts.decoding.Start();
    parts.metrics.Start();
    if (parts.settings.is_share && m_store.GetFeatureToggle(zelStore::MediaStateShareDrop)) ProvideMediaState();
    const KivResult result = CreateBuffer();
    return result == ZEL_S_OK ? parts.notifier.Start(m_parts) : result;
}

void CKivVideoListenChannel::ProvideMediaState() {
    const std::string key = "Metrics_media_state_share_" + std::to_string(m_parts->settings.vid);
    const uint64_t bound = m_store.BindConfig(
        key,
        [metrics = std::weak_ptr(m_parts)](const zelStore::ZelConfigEvent&) {
            const std::shared_ptr<CListenParts> alive = metrics.lock();
            const KivMediaState state = alive ? alive->metrics.TakeMediaState() : KivMediaState{};
            return ConfigData(&state, sizeof(state));
        },
        2);
    if (bound == 0) KivLogThis(0, "torva::CKivVideoListenChannel::Start", key, " bind failed");
}

KivResult CKivVideoListenChannel::Stop() {
    const KivPtr<CKivVideoListenChannel> alive(this);  // a call that is waited for may give back the last
    const std::shared_ptr<CListenParts> parts = m_parts;
    KivLogThis(2, "CKivVideoListenChannel::Stop");
    std::shared_ptr<KivVideoReceivingBuffer> buffer;
    {
        const std::lock_guard lock(m_life_mutex);
        if (!m_started) return ZEL_S_OK;
        m_started = false;
        buffer = TakeBuffer();
        parts->notifier.Stop();
    }
    buffer->Close();
    {
        const std::lock_guard lock(m_life_mutex);
        if (m_started) return ZEL_S_OK;  // anew, from another thread
        parts->metrics.Stop();
        parts->pictures.Stop();
    }
    parts->decoding.Stop();
    return ZEL_S_OK;
}

// Every way to the host ends here. Calls that still run keep the parts; the channel itself may go at once.
void CKivVideoListenChannel::OnLastRelease() {
    m_link->Cut();
    m_started = false;
    SetRTPChannel(nullptr);
    // What follows waits for the host itself; a frame that takes longer goes on without the channel.
    if (const std::shared_ptr<KivVideoReceivingBuffer> buffer = TakeBuffer()) buffer->Close(100);
    m_parts->notifier.Stop();
    m_parts->notifier.SetSink(nullptr);
    m_parts->decoding.EndHostCalls();
    m_parts->pictures.RemoveAllVideoDeliverers();
    delete this;
}

KivResult CKivVideoListenChannel::CreateBuffer() {
    const KivListenSettings& settings = m_parts->settings;
    auto buffer = std::make_shared<KivVideoReceivingBuffer>(
        settings.is_share, std::shared_ptr<IKivVideoReceivingBufferSink>(m_parts, &m_parts->decoding));
    if (const KivResult result = buffer->Init(m_thread_mode == 0); result != ZEL_S_OK) {
        KivLogThis(0, "CKivVideoListenChannel::CreateResources, Init Receiving Buffer Fail");
        return result;
    }
    KivLogThis(2, "CKivVideoListenChannel::CreateResources, Init end,m_pReceivingBuffer=",
               static_cast<const void*>(buffer.get()),
               ",m_pDecoder=", static_cast<const void*>(m_parts->decoding.GetDecoder()), ",[CheckPoint],",
               settings.Tag());
    const std::lock_guard lock(m_mutex);  // who sets them from now on finds the buffer
    buffer->SetMaxFrameCount(settings.buffer_frames);
    buffer->SetMinBufferTime(settings.min_buffer_ms);
    m_buffer.swap(buffer);
    return ZEL_S_OK;
}

std::shared_ptr<KivVideoReceivingBuffer> CKivVideoListenChannel::TakeBuffer() {
    const std::lock_guard lock(m_mutex);
    return std::exchange(m_buffer, nullptr);
}

std::shared_ptr<KivVideoReceivingBuffer> CKivVideoListenChannel::GetBuffer() {
    const std::lock_guard lock(m_mutex);
    return m_buffer;
}

KivResult CKivVideoListenChannel::OnRecvMediaData(const KivEncodedUnit* unit, const uint16_t* sequence_number) {
    if (!m_initialized) return ZEL_E_FAIL;
    if (!unit) return ZEL_E_INVALIDARG;
    return Run([=, this](CListenParts& parts) {
        parts.metrics.OnUnit(*unit);
        if (!m_started) return ZEL_S_OK;
        KivPacketNode node;
        const KivResult result = parts.input.Take(*unit, sequence_number ? *sequence_number : 0, node);
        if (result != ZEL_S_OK) return result;
        const std::shared_ptr<KivVideoReceivingBuffer> buffer = GetBuffer();
        if (const KivResult added = buffer ? buffer->ProcPacket(node) : ZEL_S_OK; added != ZEL_S_OK) {
            KivLogEvery(
                60, 1,
                "CKivVideoListenChannel::OnRecvMediaData,AddPacket to Receiving Buffer Failed, lret = ", added);
        }
        return ZEL_S_OK;
    });
}

KivResult CKivVideoListenChannel::SetSourceId(uint32_t source_id) {
    m_parts->settings.source_id = source_id;
    return ZEL_S_OK;
}

KivResult CKivVideoListenChannel::SetVid(uint32_t vid) {
    m_parts->settings.vid = vid;
    return ZEL_S_OK;
}

KivResult CKivVideoListenChannel::ResetDecoderState() {
    KivLogThis(2, "CKivVideoListenChannel::ResetDecoderState() begin,m_uSourceId=", GetSourceId());
    if (m_initialized && m_parts->decoding.GetDecoder()) m_parts->decoding.ResetDecoder();
    return ZEL_S_OK;
}

KivResult CKivVideoListenChannel::SetNotifySink(IKivVideoListenChannelNotifySink* sink) {
    return Run([=](CListenParts& parts) {
        parts.notifier.SetSink(sink);
        return ZEL_S_OK;
    });
}

KivResult CKivVideoListenChannel::SetVideoTransport(IKivVideoTransport* transport, bool live) {
    KivLogThis(2, "CKivVideoListenChannel::SetVideoTransport(),m_uSourceId=", GetSourceId(),
               ",pTransport=", static_cast<const void*>(transport), ",bLive=", live);
    return Run([=](CListenParts& parts) {
        parts.decoding.SetTransport(transport, live);
        return ZEL_S_OK;
    });
}

KivResult CKivVideoListenChannel::AttachInterface(uint32_t kind, void* object) {
    if (kind != KIV_INTERFACE_DECODER) return ZEL_S_OK;
    return Run([=](CListenParts& parts) {
        parts.decoding.AttachDecoder(static_cast<IKivDecoder*>(object));
        return ZEL_S_OK;
    });
}

KivResult CKivVideoListenChannel::DetachInterface(uint32_t kind) {
    if (kind != KIV_INTERFACE_DECODER) return ZEL_S_OK;
    return Run([](CListenParts& parts) {
        parts.decoding.ReleaseDecoder();
        return ZEL_S_OK;
    });
}

KivResult CKivVideoListenChannel::GetInterface(uint32_t kind, void** object) {
    if (!object) return ZEL_E_POINTER;
    if (kind != KIV_INTERFACE_DECODER) return ZEL_S_OK;
    if (IKivDecoder* decoder = m_parts->decoding.GetDecoder()) *object = decoder;
    return ZEL_S_OK;
}

KivResult CKivVideoListenChannel::SetAVSyncer(IKivAVSyncer* syncer, uint32_t) {
    return Run([=](CListenParts& parts) {
        parts.decoding.SetAVSyncer(syncer);
        return ZEL_S_OK;
    });
}

KivResult CKivVideoListenChannel::EnableSmoothPlay(bool enable) {
    m_parts->settings.smooth_play = enable;
    return ZEL_S_OK;
}

KivResult CKivVideoListenChannel::DecodeRelayedNal(const KivVideoFormat* format, const uint8_t* data,
                                                   uint32_t length, uint32_t flags) {
    if (!format) return ZEL_E_INVALIDARG;
    return Run(
        [=](CListenParts& parts) { return parts.decoding.DecodeRelayedNal(*format, data, length, flags); });
}

KivResult CKivVideoListenChannel::SetRTPChannel(IKivRtpChannel* channel) {
    KivPtr<IKivRtpChannel> before;
    {
        const std::lock_guard lock(m_mutex);
        if (m_rtp_channel == channel) return ZEL_S_OK;
        before = std::exchange(m_rtp_channel, KivPtr(channel));
    }
    if (before) before->SetRecvSink(nullptr);
    if (channel) channel->SetRecvSink(this);
    KivLogThis(2, "CKivVideoListenChannel::SetRTPChannel, add new channel: RTPChannel=",
               static_cast<const void*>(channel));
    return ZEL_S_OK;
}

void CKivVideoListenChannel::RequestRenderIndication(bool request) {
    m_parts->notifier.RequestRenderIndication(request);
}

KivResult CKivVideoListenChannel::RunOcr(IKivVideoSample* sample, uint32_t request) {
    if (!sample) return ZEL_E_INVALIDARG;
    return Run([=, this](CListenParts& parts) {
        KivLogThis(2, "CKivVideoListenChannel::RunOcr  start");
        const std::vector<KivOcrRecord> records = parts.texts.Read(sample, request);
        KivVideoFormat format;
        sample->GetVideoFormat(&format);
        parts.notifier.Tell([&](IKivVideoListenChannelNotifySink& sink) {
            sink.OnOcrResult(format.timestamp, static_cast<int32_t>(records.size()), request, records.data());
        });
        return ZEL_S_OK;
    });
}

void CKivVideoListenChannel::DeliverSample(IKivVideoSample* sample) {
    const std::shared_ptr<CListenParts> parts = m_parts;
    if (sample) parts->pictures.Consumers().DoDeliverImage(sample);
}

KivResult CKivVideoListenChannel::AppendVideoDeliverer(IKivVideoDeliverer* deliverer) {
    return Run([=](CListenParts& parts) { return parts.pictures.AppendVideoDeliverer(deliverer); });
}

KivResult CKivVideoListenChannel::RemoveVideoDeliverer(IKivVideoDeliverer* deliverer) {
    const std::shared_ptr<CListenParts> parts = m_parts;
    return parts->pictures.RemoveVideoDeliverer(deliverer);
}

KivResult CKivVideoListenChannel::ForEachVideoDeliverer(KivDelivererCallback callback, void* context) {
    if (!callback) return ZEL_E_INVALIDARG;
    const std::shared_ptr<CListenParts> parts = m_parts;
    parts->pictures.Consumers().ForEachVideoDeliverer(callback, context);
    return ZEL_S_OK;
}

KivResult CKivVideoListenChannel::ConfigVideoDeliverInterval(IKivVideoDeliverer* deliverer,
                                                             uint32_t interval_ms) {
    if (!deliverer) return ZEL_E_INVALIDARG;
    m_parts->pictures.Consumers().ConfigVideoDeliverInterval(deliverer, interval_ms);
    return ZEL_S_OK;
}

KivResult CKivVideoListenChannel::QueryMetrics(uint32_t kind, char* buffer, uint32_t size) {
    return Run([=](CListenParts& parts) { return parts.metrics.Query(kind, buffer, size); });
}

KivResult CKivVideoListenChannel::OnRtpMonitor(int32_t kind, uint32_t value) {
    m_parts->notifier.OnRtpMonitor(kind, value);
    return ZEL_S_OK;
}

KivResult CKivVideoListenChannel::InitZelConfig(uint32_t call_id, uint32_t session_type, uint32_t direction) {
    KivLogThis(2, "torva::CKivVideoListenChannel::InitZelConfig, callId=", call_id,
               ", sessionType=", session_type, ", dir=", direction);
    return Run([=, this](CListenParts& parts) {
        if (m_store.InitZelConfig(call_id, static_cast<zel::ZelSessionType>(session_type)) != 0) {
            return ZEL_E_FAIL;
        }
        constexpr uint32_t kReceive = 2;
        const bool video = session_type == zel::ZelSessionV || session_type == zel::ZelSessionVS;
        if (parts.flicker.IsWanted() && (direction & kReceive) != 0 && video) {
            parts.flicker.Enable(true, m_store);
        } else {
            KivLogThis(3, "CKivVideoListenChannel::InitZelConfig, flicker detection not enabled");
        }
        if (session_type == zel::ZelSessionV && m_store.GetFeatureToggle(zelStore::EnableReqestCustomization)) {
            LoadKeyFrameRequestInterval();
        }
        return ZEL_S_OK;
    });
}

// Testers set the least time between requests for key frames in a file: 50 to 5000 ms.
void CKivVideoListenChannel::LoadKeyFrameRequestInterval() {
    const KivFile file = KivOpenFile(".\\keyframe", "rb");
    if (!file) return;
    char text[6];
    text[std::fread(text, 1, sizeof(text) - 1, file.get())] = 0;
    const long interval = std::strtol(text, nullptr, 10);
    m_parts->settings.key_frame_gap_for_test =
        interval >= 50 && interval <= 5000 ? static_cast<uint32_t>(interval) : 0;
    KivLogThis(2, "CKivVideoListenChannel::InitZelConfig EnableReqestCustomization, interval=", interval);
}

}  // namespace torva
