#pragma once

#include <atomic>
#include <mutex>
#include <stdexcept>

#include "IKivVideoProcessing.h"
#include "IKivVideoProvider.h"
#include "KivClient.h"
#include "PictureSource.h"
#include "RtpLink.h"
#include "VideoWindow.h"

// Reads the numbers of the pictures that come from the other side.
class Viewer final : public torva::CPnUnknown<torva::IKivVideoDeliverer> {
public:
    struct Seen {  // since the call began
        uint32_t new_pictures = 0;
        uint64_t delays_ms = 0;  // of all of them, from source to window
        uint64_t last_time = 0;
        uint64_t longest_standstill_ms = 0;
        uint64_t newest = 0;  // number
        torva::KivVideoFormat format;
    };

    void SetTime(uint64_t now) { m_now = now; }
    Seen GetSeen() {
        const std::lock_guard lock(m_mutex);
        return m_seen;
    }

    KivResult DeliverRawImage(const torva::VideoRawDataPack*) override { return ZEL_E_NOTIMPL; }
    // On the engine's decode thread.
    KivResult DeliverImage(torva::IKivVideoSample* sample) override {
        const uint64_t now = m_now, newest_possible = now * PictureSource::kFrameRate / 1000;
        const uint64_t number =
            newest_possible - static_cast<uint16_t>(newest_possible - PictureSource::ReadNumber(*sample));
        const std::lock_guard lock(m_mutex);
        // A picture with errors may show an old number.
        if (number > newest_possible || number <= m_seen.newest) return ZEL_S_OK;
        m_seen.newest = number;
        m_seen.delays_ms += now - number * 1000 / PictureSource::kFrameRate;
        if (m_seen.new_pictures++ > 0) {
            m_seen.longest_standstill_ms = std::max(m_seen.longest_standstill_ms, now - m_seen.last_time);
        }
        m_seen.last_time = now;
        return sample->GetVideoFormat(&m_seen.format);
    }

private:
    std::atomic<uint64_t> m_now{0};
    std::mutex m_mutex;
    Seen m_seen;
};

// One side of a call of two: an engine, what it shows, a window, and what a host does between them. Times are
// in milliseconds since the call began.
class Participant final : private torva::IKivVideoListenChannelNotifySink {
public:
    // `sees`: what the other side shows.
    Participant(PictureSource& shows, torva::KivVideoSourceType sees, const KivPtr<RtpLink>& outgoing,
                const KivPtr<RtpLink>& incoming)
        : m_shows(shows), m_outgoing(outgoing), m_incoming(incoming) {
        Check(TorvaKivCreateEngine(m_engine.Out()));
        Check(m_engine->CreateVideoSourceChannel(kSendId, 0, m_shows.GetType(), nullptr, m_source.Out()));
        m_way_out = m_source;
        torva::KivSourceInfo info{m_shows.GetType(), PictureSource::kWidth, PictureSource::kHeight,
                                  PictureSource::kFrameRate};
        Check(m_source->SetParams(torva::KIV_SOURCE_INFO, nullptr, &info, sizeof(info)));
        const uint32_t largest_unit = RtpLink::kPacketSize;
        Check(m_source->SetParams(torva::KIV_MAX_PAYLOAD_SIZE, &largest_unit, nullptr, 0));
        torva::KivUplinkStat uplink{};
        uplink.bandwidth = 4'000'000;  // as the RTP stack measures it
        Check(m_source->UpdateUpLinkStat(&uplink, 0));
        Check(m_source->SetRTPChannel(outgoing.Get()));
        if (m_shows.GetType() == torva::KIV_SOURCE_VIDEO) ProcessPictures();
        Check(m_source->StartSend());

        Check(m_engine->CreateVideoListenChannel(kReceiveId, kDecodeOnThreads, zel::ZelI420,
                                                 torva::KIV_CODEC_H264, 0, nullptr, m_listener.Out()));
        const uint32_t screen = sees == torva::KIV_SOURCE_SHARE;
        Check(m_listener->SetParams(torva::KIV_IS_APPLICATION_SHARING, &screen, nullptr, 0));
        Check(m_listener->SetNotifySink(this));
        Check(m_listener->AppendVideoDeliverer(m_window.GetRenderer()));
        Check(m_listener->AppendVideoDeliverer(m_viewer.Get()));
        Check(m_listener->SetRTPChannel(incoming.Get()));
        Check(m_listener->Start());
    }

    ~Participant() { m_listener->RemoveVideoDeliverer(m_window.GetRenderer()); }

    // The other side tells how large its window is. Before that it gets nothing.
    void SendFor(uint32_t width, uint32_t height) {
        torva::KivSubscribedStreams streams{};
        streams.uNumStreams = 1;
        torva::KivVideoEncCapability& viewer = streams.stStream[0];
        viewer.uProfileLevelID = 66 << 16 | 31;  // H.264 baseline profile, level 3.1
        viewer.uMaxFS = (width + 15) / 16 * ((height + 15) / 16);
        viewer.uMaxFPS = PictureSource::kFrameRate;
        viewer.uMaxMBPS = viewer.uMaxFS * viewer.uMaxFPS;
        viewer.uMaxBitRate = width * height * 4;
        viewer.level = 8;  // AV1 level 4.0
        viewer.maxPicSize = width * height;
        viewer.MaxDecodeRate = uint64_t{viewer.maxPicSize} * viewer.uMaxFPS;
        viewer.aVids[0] = m_outgoing->GetVid();
        viewer.uNumVids = 1;
        Check(m_source->SetParams(torva::KIV_SUBSCRIBE_MULTI_STREAM, nullptr, &streams, sizeof(streams)));
    }
    // To viewers who can take it.
    void SendAV1() {
        const uint32_t on = 1;
        Check(m_source->SetParams(torva::KIV_VIDEO_ENABLE_AV1, &on, nullptr, 0));
    }
    void StopSending() { Check(m_source->StopSend()); }

    // What is due: a picture, requests and units that arrived. Called every millisecond.
    void Run(uint64_t now) {
        m_viewer->SetTime(now);
        while (const auto request = m_outgoing->TakeKeyFrameRequest(now)) {
            m_source->ForceKeyFrame(false, request->resolution_idx, request->rtp_time_stamp,
                                    torva::KIV_KEY_FRAME_PLI);
        }
        if (const uint64_t number = now * PictureSource::kFrameRate / 1000; number != m_number) {
            m_number = number;
            const auto picture = m_shows.Take(number, static_cast<uint32_t>(now));
            if (picture) m_way_out->DeliverImage(picture.Get());
        }
        m_incoming->Run(now);
    }
    Viewer::Seen GetSeen() { return m_viewer->GetSeen(); }
    VideoWindow& GetWindow() { return m_window; }

private:
    static constexpr uint32_t kSendId = 1, kReceiveId = 2, kDecodeOnThreads = 1;

    static void Check(KivResult result) {
        if (result != ZEL_S_OK) throw std::runtime_error("the engine refused a call; its log says why");
    }
    // A camera's pictures pass a pipeline on their way to the send channel. It makes dark rooms brighter.
    void ProcessPictures() {
        KivPtr<torva::IKivVideoProcessing> pipeline;
        Check(TorvaKivCreateVideoProcessing(zel::ZelI420, nullptr, pipeline.Out(), false));
        torva::KivVideoProcessParams params;
        params.output = {
            zel::ZelI420, PictureSource::kWidth, PictureSource::kHeight, PictureSource::kFrameRate, 0, 0, 0};
        params.resize_method = torva::KIV_RESIZE_CROP;
        Check(pipeline->SetProcessParams(&params));
        const uint32_t automatic = 1;
        Check(pipeline->SetOption(torva::KIV_PROCESSING_OPTION_VIDEOBOOSTING_MODE, &automatic,
                                  sizeof(automatic)));
        Check(KivQuery<torva::IKivVideoProvider>(pipeline.Get())->AppendVideoDeliverer(m_source.Get()));
        m_way_out = pipeline;
    }
    // What the engine tells of the incoming stream. A call of two needs only the first.
    KivResult OnRequestKeyFrame(uint32_t rtp_time_stamp, uint32_t, uint8_t, uint8_t*) override {
        m_incoming->RequestKeyFrame(rtp_time_stamp);
        return ZEL_S_OK;
    }
    KivResult OnRenderBlocked(uint32_t, bool, uint32_t) override { return ZEL_S_OK; }
    KivResult OnParsedNalUnit(const torva::KivVideoFormat*, const uint8_t*, uint32_t, uint8_t,
                              uint32_t) override {
        return ZEL_S_OK;
    }
    KivResult OnRenderIndication(uint32_t) override { return ZEL_S_OK; }
    KivResult OnStreamNotify(uint32_t, uint32_t, uint32_t) override { return ZEL_S_OK; }
    KivResult OnKeyFrameRequestTimeout() override { return ZEL_S_OK; }
    KivResult OnOcrResult(uint32_t, int32_t, uint32_t, const torva::KivOcrRecord*) override { return ZEL_S_OK; }
    KivResult OnChannelEvent(uint32_t, uint32_t) override { return ZEL_S_OK; }
    KivResult OnVideoOverlapShareFramePos(const int32_t*, const int32_t*) override { return ZEL_S_OK; }
    KivResult OnDetectFlickering(bool, uint32_t, uint32_t, uint32_t) override { return ZEL_S_OK; }

    PictureSource& m_shows;
    uint64_t m_number = 0;
    const KivPtr<RtpLink> m_outgoing, m_incoming;
    const KivPtr<Viewer> m_viewer{new Viewer};
    VideoWindow m_window{PictureSource::kWidth, PictureSource::kHeight};
    KivPtr<torva::IKivEngine> m_engine;  // goes after its channels
    KivPtr<torva::IKivVideoSourceChannel> m_source;
    KivPtr<torva::IKivVideoDeliverer> m_way_out;  // takes the pictures that are to be sent
    KivPtr<torva::IKivVideoListenChannel> m_listener;
};
