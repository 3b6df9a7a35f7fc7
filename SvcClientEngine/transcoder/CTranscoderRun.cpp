/*
 * Builds and runs the chain from the host's input to encoded output. Encoded units go through a
 * listen channel of their stream into the composite; raw pictures go straight to their stream's
 * deliverer there. The send channel encodes the composite's pictures into m_output. TakeUnit,
 * TakePicture and Process end by handing out what has gathered, with m_mutex free, because the
 * host is called there. Start has to succeed before the other calls, which use the sender and the
 * composite without a check.
 */
#include "CTranscoderRun.h"

#include <algorithm>
#include <utility>

#include "IKivVideoListenChannelNotifySink.h"
#include "IKivVideoProvider.h"
#include "KivChannelParam.h"
#include "KivEncodeParam.h"
#include "KivLog.h"
#include "KivPictureLayout.h"
#include "KivPictureView.h"
#include "KivSourceInfo.h"

namespace torva {
namespace {

constexpr uint32_t kSenderId = 100;
constexpr uint32_t kAppType = 1;  // sends to a transport, as SetConfigParams says

// Planes and strides of a picture without gaps. Packed types show their plane three times.
KivResult FillPack(const KivVideoFormat& format, uint8_t* data, uint32_t length, VideoRawDataPack* pack) {
    uint64_t size = length;
    // Stays as it is for the two compressed types, which have no rows to check against the length.
    uint32_t row_bytes = 4 * format.width;
    if (format.video_type != zel::ZelMJPG && format.video_type != zel::ZelEncodedPicture) {
        const KivVideoType& type = KivGetVideoType(format.video_type);
        // In 64 bits, so that a huge width cannot wrap and pass the check: 0x40000001 pixels of 4
        // bytes would become a row of 4. A row that passes fits in 32 bits, which makes the
        // narrowed row_bytes exact. For a packed type of 2 bytes a pixel, 640x480 gives rows of
        // 1280 and a size of 614400.
        const uint64_t wide_row = uint64_t{format.width} * type.planes[0].bytes;
        row_bytes = static_cast<uint32_t>(wide_row);
        size = type.IsPlanar() ? KivCalcVideoFrameSize(format) : wide_row * format.height;
        if (size > length || wide_row > length) return ZEL_E_INVALIDARG;
    }
    KivPictureView view{format.video_type, format.width, format.height, {data, data, data}, {}};
    std::ranges::fill(view.strides, row_bytes);
    // Planar types replace the defaults above with the real planes and strides; the others keep
    // three pointers to the start of the data.
    if (KivGetVideoType(format.video_type).IsPlanar()) {
        KivGetVideoPlanes(format, data, view.planes, view.strides);
        view = KivRepeatPlanes(view);
    }
    std::ranges::copy(view.planes, pack->planes);
    std::ranges::copy(view.strides, pack->strides);
    pack->format = format;
    // The length as given, which may be more than the picture needs.
    pack->data_length = length;
    return ZEL_S_OK;
}

}  // namespace

// A stream that a receive channel only parses goes out as it came, if it has the size that is wanted.
class CTranscoderRun::CRelayedUnits final : public IKivVideoListenChannelNotifySink {
public:
    CRelayedUnits(const KivSourceOutput& wanted, CEncodedOutput& output) : m_wanted(wanted), m_output(output) {}

    KivResult OnParsedNalUnit(const KivVideoFormat* format, const uint8_t* unit, uint32_t length,
                              uint8_t last_of_frame, uint32_t) override {
        // Only an exact match of the first stream's size is relayed. With 1280x720 wanted, a unit
        // of 640x360 is skipped and still reported as success.
        if (format->width != m_wanted.width || format->height != m_wanted.height) return ZEL_S_OK;
        // Relies on last_of_frame being 0 or 1: the product is then no flag or the end-of-frame
        // flag.
        return m_output.OnEncodedUnit(format, unit, length, last_of_frame * KIV_TRANSPORT_END_OF_FRAME);
    }
    // Notifications other than parsed units end here; none is passed on to the host.
    KivResult OnRequestKeyFrame(uint32_t, uint32_t, uint8_t, uint8_t*) override { return ZEL_S_OK; }
    KivResult OnRenderBlocked(uint32_t, bool, uint32_t) override { return ZEL_S_OK; }
    KivResult OnRenderIndication(uint32_t) override { return ZEL_S_OK; }
    KivResult OnStreamNotify(uint32_t, uint32_t, uint32_t) override { return ZEL_S_OK; }
    KivResult OnKeyFrameRequestTimeout() override { return ZEL_S_OK; }
    KivResult OnOcrResult(uint32_t, int32_t, uint32_t, const KivOcrRecord*) override { return ZEL_S_OK; }
    KivResult OnChannelEvent(uint32_t, uint32_t) override { return ZEL_E_NOTIMPL; }
    KivResult OnVideoOverlapShareFramePos(const int32_t*, const int32_t*) override { return ZEL_E_NOTIMPL; }
    KivResult OnDetectFlickering(bool, uint32_t, uint32_t, uint32_t) override { return ZEL_S_OK; }

private:
    // Both refer into the run that owns this object, so they stay valid as long as it does.
    const KivSourceOutput& m_wanted;
    CEncodedOutput& m_output;
};

// m_relayed refers to m_param and to *m_output, so both must stay declared before it in the class.
CTranscoderRun::CTranscoderRun(const void* name, const KivTranscoderParam& param)
    : m_name(name),
      m_param(param),
      m_output(new CEncodedOutput),
      m_relayed(std::make_unique<CRelayedUnits>(m_param.streams[0], *m_output)) {}

// Takes the chain apart from the input side: channels, then the link between composite and sender,
// then the composite. The host is cut off before the sender stops. The streams need no lock, as
// the last shared reference is gone and no call is inside. The checks for null serve a run whose
// Start failed halfway.
CTranscoderRun::~CTranscoderRun() {
    for (auto& [id, stream] : m_streams) {
        if (stream.channel) stream.channel->Stop();
    }
    m_streams.clear();
    if (const auto provider = KivQuery<IKivVideoProvider>(m_composite.Get()); provider && m_sender) {
        provider->RemoveVideoDeliverer(m_sender.Get());
    }
    m_composite.Reset();
    End();
    if (m_sender) m_sender->StopSend();
}

KivResult CTranscoderRun::Start(const KivTranscoderTools& tools, const KivTranscoderSettings& settings,
                                IKivTranscoderSink* sink) {
    m_output->SetSink(sink);
    m_video_type = settings.VideoType();
    CreateVideoSampleAllocator(64, m_pool.Out());
    // A failure from here on returns at once and leaves what exists to the destructor. The order
    // matters: the engine makes the sender, and the composite needs the pool and is then linked to
    // the sender.
    if (const KivResult result = tools.create_engine(m_engine.Out()); result != ZEL_S_OK) return result;
    KivResult result = m_engine->CreateVideoSourceChannel(kSenderId, kAppType, KIV_SOURCE_VIDEO, m_output.Get(),
                                                          m_sender.Out());
    if (result != ZEL_S_OK) return result;
    result = tools.create_composite(m_video_type, m_pool.Get(), m_composite.Out());
    if (result != ZEL_S_OK) return result;
    if (const auto provider = KivQuery<IKivVideoProvider>(m_composite.Get())) {
        result = provider->AppendVideoDeliverer(m_sender.Get());
        if (result != ZEL_S_OK) return result;
    }
    const KivCompositeParam param = MakeCompositeParam(settings);
    m_composite->SetProcessParam(&param);
    return StartSending(settings);
}

KivResult CTranscoderRun::StartSending(const KivTranscoderSettings& settings) {
    KivSourceChannelConfig config{};
    config.kind = m_video_type;
    config.width = m_param.streams[0].width;
    config.height = m_param.streams[0].height;
    // Init may have let more streams through than the encoder takes; those past the limit are left
    // out.
    config.output_num = std::min<uint32_t>(m_param.stream_count, kMaxEncodeStreams);
    // The channel scales pictures down to the last one first.
    std::copy_n(m_param.streams, config.output_num, config.outputs);
    // Smallest first: areas of 921600, 57600 and 230400 become 57600, 230400, 921600. Streams of
    // equal area keep the host's order. The product is in 64 bits so that large sizes cannot wrap
    // and sort wrongly.
    std::ranges::stable_sort(
        config.outputs, config.outputs + config.output_num, {},
        [](const KivSourceOutput& output) { return uint64_t{output.width} * output.height; });
    config.outputs[0].kind = zel::ZelRelayedUnit;  // else no unit comes to the transport
    m_sender->SetConfigParams(&config);
    uint32_t temporal_layers = 1;
    m_sender->SetParams(KIV_VIDEO_TEMPORAL_LAYER_NUM, nullptr, &temporal_layers, sizeof(temporal_layers));
    SetEncoderThreads(settings.encoder_threads);
    // Its address goes without a size, so this has to stay a uint32_t and not become the bool of
    // the settings.
    const uint32_t hardware = settings.hardware;
    m_sender->SetParams(KIV_HARDWARE_ACCELERATOR, &hardware, nullptr, 0);
    return m_sender->StartSend();
}

KivCompositeParam CTranscoderRun::MakeCompositeParam(const KivTranscoderSettings& settings) const {
    // The host has to list its largest stream first: the composite's output and the source size in
    // StartSending come from that entry, not from the sorted list.
    const KivSourceOutput& largest = m_param.streams[0];
    // Modes other than pass-through all become KIV_COMPOSE_STREAMS here, while the layout goes
    // along unchanged with the mode the host chose.
    const bool passes = m_param.layout.compose_mode == KIV_COMPOSE_PASS_THROUGH;
    return {.kind = passes ? KIV_COMPOSE_PASS_THROUGH : KIV_COMPOSE_STREAMS,
            .output = {.video_type = settings.VideoType(), .width = largest.width, .height = largest.height},
            .layout = m_param.layout};
}

// Switches the encoder first, then what the channels decode to, then the composite. The later
// steps happen even if the encoder refuses, and the result is the encoder's.
KivResult CTranscoderRun::SetHardware(const KivTranscoderSettings& settings) {
    const uint32_t hardware = settings.hardware;
    const KivResult result = m_sender->SetParams(KIV_HARDWARE_ACCELERATOR, &hardware, nullptr, 0);
    m_video_type = settings.VideoType();
    std::map<uint32_t, Stream> streams;
    {
        const std::lock_guard lock(m_mutex);
        // A copy, so that channels are called without m_mutex; its references keep a channel alive
        // if the stream is removed meanwhile.
        streams = m_streams;
    }
    for (const auto& [id, stream] : streams) {
        if (stream.channel) stream.channel->SetOption(ListenChannelOption_OutputType, &m_video_type);
    }
    const KivCompositeParam param = MakeCompositeParam(settings);
    m_composite->SetProcessParam(&param);
    return result;
}

KivResult CTranscoderRun::SetEncoderThreads(uint16_t threads) {
    return m_sender->SetParams(KIV_VIDEO_ENCODER_MULTI_THREAD, nullptr, &threads, sizeof(threads));
}

// Returns a copy whose references keep the deliverer and channel alive after the lock is gone. An
// unknown id gives an empty Stream, so callers test the pointers.
CTranscoderRun::Stream CTranscoderRun::Find(uint32_t stream_id) {
    const std::lock_guard lock(m_mutex);
    const auto found = m_streams.find(stream_id);
    return found == m_streams.end() ? Stream{} : found->second;
}

// A stream may be added twice, once for pictures and once for encoded units, and both then share
// one deliverer. Adding a picture type again changes nothing and succeeds; a second channel is
// refused with ZEL_E_PLATFORM.
KivResult CTranscoderRun::AddInputStream(uint32_t stream_id, uint32_t type) {
    Stream stream = Find(stream_id);
    const bool is_new = !stream.deliverer;
    if (is_new) {
        IKivVideoDeliverer* deliverer = nullptr;
        if (m_composite->AddVideoStream(stream_id, &deliverer) != ZEL_S_OK || !deliverer) {
            KivLog(0, "CKivTranscoder::AddInputStream AddVideoStream to video composite failed streamID = ",
                   stream_id, " [this=", m_name, "]");
            return ZEL_E_FAIL;
        }
        stream.deliverer = KivPtr(deliverer);
    }
    if (!IsPictureType(type)) {
        if (stream.channel) {
            KivLog(2, "CKivTranscoder::AddInputStream, stream existed already, streamId=", stream_id,
                   ",type=", type, " [this=", m_name, "]");
            return ZEL_E_PLATFORM;
        }
        const KivResult result = CreateChannel(stream_id, stream.deliverer.Get(), &stream.channel);
        if (result != ZEL_S_OK) {
            // Undoes only what this call added; a deliverer from before still serves pictures.
            if (is_new) m_composite->RemoveDeliverer(stream_id);
            return result;
        }
    }
    {
        const std::lock_guard lock(m_mutex);
        // The swap leaves the former entry in the local, so its references are released after the
        // lock.
        std::swap(m_streams[stream_id], stream);
    }
    KivLog(2, "CKivTranscoder::AddInputStream end, streamId=", stream_id, ",type=", type, " [this=", m_name,
           "]");
    return ZEL_S_OK;
}

KivResult CTranscoderRun::CreateChannel(uint32_t stream_id, IKivVideoDeliverer* deliverer,
                                        KivPtr<IKivVideoListenChannel>* out) {
    constexpr uint32_t kOnCallersThread = 0;
    KivPtr<IKivVideoListenChannel> channel;
    const KivResult result = m_engine->CreateVideoListenChannel(
        stream_id, kOnCallersThread, m_video_type, KIV_CODEC_H264, kAppType, m_pool.Get(), channel.Out());
    if (result != ZEL_S_OK) return result;
    const uint32_t off = 0;
    const uint32_t blocked_after_ms = 50;
    channel->SetParams(KIV_ERROR_CONCEALMENT, &off, nullptr, 0);
    channel->SetParams(KIV_RENDER_BLOCK_TIMEOUT, &blocked_after_ms, nullptr, 0);
    // Sink and deliverer are in place before Start, so nothing the channel yields misses them. The
    // sink is a plain pointer: the destructor must drop the channels before m_relayed goes.
    channel->SetNotifySink(m_relayed.get());
    channel->AppendVideoDeliverer(deliverer);
    channel->Start();
    *out = std::move(channel);
    return ZEL_S_OK;
}

// A channel that decodes at this moment ends when it is through; the composite takes no more of its pictures.
KivResult CTranscoderRun::RemoveInputStream(uint32_t stream_id) {
    Stream stream;
    {
        const std::lock_guard lock(m_mutex);
        if (const auto found = m_streams.find(stream_id); found != m_streams.end()) {
            // Moved out, so that the last references are dropped at the end of the method and not
            // under the lock.
            stream = std::move(found->second);
            m_streams.erase(found);
        }
    }
    if (!stream.deliverer) {
        KivLog(2, "CKivTranscoder::RemoveInputStream,no deliver exist, streamId=", stream_id, " [this=", m_name,
               "]");
        return ZEL_E_FAIL;
    }
    m_composite->RemoveDeliverer(stream_id);
    // Normal for a stream that only took pictures, so it is logged and still succeeds.
    if (!stream.channel) {
        KivLog(2, "CKivTranscoder::RemoveInputStream,no listen channel exist, streamId=", stream_id,
               " [this=", m_name, "]");
    }
    return ZEL_S_OK;
}

KivResult CTranscoderRun::TakeUnit(uint32_t stream_id, const KivVideoFormat& format, const uint8_t* data,
                                   uint32_t length, uint32_t flags) {
    const KivPtr<IKivVideoListenChannel> channel = Find(stream_id).channel;
    if (!channel) return ZEL_E_POINTER;
    channel->DecodeRelayedNal(&format, data, length, flags);
    // Units that the channel only parsed have reached m_output through CRelayedUnits and leave
    // here.
    m_output->HandOut();
    return ZEL_S_OK;
}

KivResult CTranscoderRun::TakePicture(uint32_t stream_id, const KivVideoFormat& format, const uint8_t* data,
                                      uint32_t length) {
    const uint32_t type = format.video_type;
    // These types are refused before their size is looked at.
    if (type == zel::ZelARGB32 || type == zel::ZelABGR32 || type == zel::ZelARGB32Flip ||
        type == zel::ZelABGR32Flip) {
        KivLog(0, "CKivVideoCapEngine::FrameDataIndication(sample) unknown video format=", type);
        return ZEL_E_INVALIDARG;
    }
    VideoRawDataPack pack;
    if (const KivResult result = FillPack(format, const_cast<uint8_t*>(data), length, &pack);
        result != ZEL_S_OK) {
        return result;
    }
    if (const KivPtr<IKivVideoDeliverer> deliverer = Find(stream_id).deliverer) {
        // The pack is a local and points into the host's buffer, so the deliverer may use neither
        // after it returns.
        deliverer->DeliverRawImage(&pack);
        m_output->HandOut();
    } else {
        // Unlike in TakeUnit, an unknown stream is only logged and the call succeeds.
        KivLog(0, "CKivTranscoder::DoDeliverImage invalid streamId ", stream_id, " [this=", m_name, "]");
    }
    return ZEL_S_OK;
}

void CTranscoderRun::ForceKeyFrame() {
    m_sender->ForceKeyFrame(false, kAllResolutions, 0, KIV_KEY_FRAME_PERIODIC);
}

KivResult CTranscoderRun::Process(uint32_t timestamp, const uint32_t* stream_ids, uint32_t count) {
    const KivResult result = m_composite->Commit(timestamp, stream_ids, count);
    // Units may be waiting even if Commit failed, so they are handed out either way.
    m_output->HandOut();
    return result;
}

}  // namespace torva
