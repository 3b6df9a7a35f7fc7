#pragma once

#include <atomic>
#include <mutex>

#include "KivClientSettings.h"
#include "ListenEvents.h"
#include "MediaChannels.h"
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
        const std::optional<PictureMark> mark = PictureMark::Read(*sample);
        if (!mark) return ZEL_S_OK;  // it has errors
        const uint64_t now = m_now, newest_possible = now * PictureSource::kFrameRate / 1000;
        const uint64_t number = newest_possible - static_cast<uint16_t>(newest_possible - mark->number);
        const std::lock_guard lock(m_mutex);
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
class Participant final : private ListenEvents {
public:
    // `sees`: what the other side shows.
    Participant(PictureSource& shows, torva::KivVideoSourceType sees, const KivPtr<RtpLink>& outgoing,
                const KivPtr<RtpLink>& incoming)
        : m_shows(shows), m_outgoing(outgoing), m_incoming(incoming) {
        Check(TorvaKivCreateEngine(m_engine.Out()));
        m_source = OpenSourceChannel(*m_engine, kSendId, m_shows.GetType(), *m_outgoing);
        ReportBandwidth(*m_source, 4'000'000);
        if (m_shows.GetType() == torva::KIV_SOURCE_VIDEO) {
            m_pipeline = OpenPipeline(*m_source);
            m_way_out = KivQuery<torva::IKivVideoDeliverer>(m_pipeline.Get());
        } else {
            m_way_out = m_source;
        }
        Check(m_source->StartSend());

        m_listener = OpenListenChannel(*m_engine, kReceiveId, sees, *this);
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
        viewer = DescribeWindow(width, height);
        viewer.aVids[0] = m_outgoing->GetVid();
        viewer.uNumVids = 1;
        Check(m_source->SetParams(torva::KIV_SUBSCRIBE_MULTI_STREAM, nullptr, &streams, sizeof(streams)));
    }
    // To viewers who can take it.
    void SendAV1() {
        const uint32_t on = 1;
        Check(m_source->SetParams(torva::KIV_VIDEO_ENABLE_AV1, &on, nullptr, 0));
    }
    // Behind who sits before his camera.
    void SetBackground(Background background) {
        if (m_pipeline) AddPortraitFilter(*m_pipeline, background);
    }
    // As far as this machine can.
    void UseHardware() {
        const uint32_t on = 1, codecs = TorvaKivCheckHardwareAcceleratorDecoderSupport(~0u);
        Check(m_source->SetParams(torva::KIV_HARDWARE_ACCELERATOR, &on, nullptr, 0));
        Check(m_listener->SetOption(torva::ListenChannelOption_HardwareDecoderSupports, &codecs));
    }
    bool SendsInHardware() const {
        uint32_t hardware = 0;
        Check(m_source->GetParams(torva::KIV_HARDWARE_ACCELERATOR, &hardware, nullptr, 0));
        return hardware != 0;
    }
    bool ReceivesInHardware() const {
        uint32_t hardware = 0;
        Check(m_listener->GetOption(torva::ListenChannelOption_DecoderWareType, &hardware));
        return hardware != 0;
    }
    void StopSending() { Check(m_source->StopSend()); }

    // What is due: a picture, requests and units that arrived. Called every millisecond.
    void Run(uint64_t now) {
        m_viewer->SetTime(now);
        while (const auto request = m_outgoing->TakeKeyFrameRequest(now)) {
            m_source->ForceKeyFrame(true, request->resolution_idx, request->rtp_time_stamp,
                                    torva::KIV_KEY_FRAME_PLI);
            m_shows.Refresh();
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
    // Somebody else who gets all that the window gets.
    void AddConsumer(torva::IKivVideoDeliverer* consumer) { Check(m_listener->AppendVideoDeliverer(consumer)); }

private:
    static constexpr uint32_t kSendId = 1, kReceiveId = 2;

    KivResult OnRequestKeyFrame(uint32_t rtp_time_stamp, uint32_t, uint8_t, uint8_t* host_request) override {
        HearEachLoss(host_request);
        m_incoming->RequestKeyFrame(rtp_time_stamp);
        return ZEL_S_OK;
    }

    PictureSource& m_shows;
    uint64_t m_number = 0;
    const KivPtr<RtpLink> m_outgoing, m_incoming;
    const KivPtr<Viewer> m_viewer{new Viewer};
    VideoWindow m_window{PictureSource::kWidth, PictureSource::kHeight};
    KivPtr<torva::IKivEngine> m_engine;  // goes after its channels
    KivPtr<torva::IKivVideoSourceChannel> m_source;
    KivPtr<torva::IKivVideoProcessing> m_pipeline;  // null behind a screen
    KivPtr<torva::IKivVideoDeliverer> m_way_out;    // takes the pictures that are to be sent
    KivPtr<torva::IKivVideoListenChannel> m_listener;
};
