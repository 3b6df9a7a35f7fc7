#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>

#include "Camera.h"
#include "CameraUser.h"
#include "DrawnCamera.h"
#include "IncomingStream.h"
#include "OutgoingStream.h"
#include "Screen.h"

// A member's host: an engine, a camera behind a pipeline with a portrait filter, maybe a shared screen, and a
// window for each stream of the others. The thread that makes it keeps the camera; the network has one of its
// own.
class Member {
public:
    enum Stream : uint8_t { kCamera, kScreen };
    struct Source {  // what the member receives
        uint8_t owner;
        Stream stream;
        auto operator<=>(const Source&) const = default;
    };

    Member(const CallClock& clock, uint8_t id, DrawnCamera& camera, Background background,
           PictureLog* screen_log)
        : m_clock(clock),
          m_film(200, id),
          m_page(id),
          m_screen_log(screen_log),
          m_screen_step(PictureSource::kFrameRate / static_cast<uint32_t>(camera.GetFrameRate())) {
        torva::CreateVideoSampleAllocator(64, m_pool.Out());
        Check(TorvaKivCreateEngine(m_engine.Out()));
        m_outgoing[kCamera] = std::make_unique<OutgoingStream>(*m_engine, 1, torva::KIV_SOURCE_VIDEO);
        m_pipeline = OpenPipeline(m_outgoing[kCamera]->GetChannel(), m_pool.Get());
        AddPortraitFilter(*m_pipeline, background);
        const torva::KivVideoFormat wanted{
            0, PictureSource::kWidth, PictureSource::kHeight, camera.GetFrameRate(), 0, 0, 0};
        m_camera = std::make_unique<CameraUser>(camera.GetName(), wanted, *m_pipeline, *m_pool);
        if (screen_log) ShareScreen();
        m_network = std::jthread([this](const std::stop_token& stop) { RunNetwork(stop); });
    }
    ~Member() {
        m_network = {};  // joined
        m_incoming.clear();
        m_camera.reset();
    }
    Member(const Member&) = delete;
    Member& operator=(const Member&) = delete;

    OutgoingStream& GetOutgoing(Stream stream) { return *m_outgoing[stream]; }
    CameraUser& GetCamera() { return *m_camera; }
    // All samples that pass between its parts.
    const KivPtr<torva::IKivVideoSampleAllocator>& GetPool() const { return m_pool; }

    void Watch(const Source& source, const KivPtr<RtpLink>& link, const KivPtr<PictureJudge>& judge,
               uint32_t width, uint32_t height) {
        const auto type = source.stream == kScreen ? torva::KIV_SOURCE_SHARE : torva::KIV_SOURCE_VIDEO;
        const uint32_t id = 10 + source.owner * 2 + source.stream;
        auto stream =
            std::make_unique<IncomingStream>(*m_engine, id, type, *m_pool, link, judge, width, height);
        const std::lock_guard lock(m_mutex);
        m_incoming[source] = std::move(stream);
    }
    void Leave(const Source& source) {
        std::unique_ptr<IncomingStream> gone;
        const std::lock_guard lock(m_mutex);
        gone = std::move(m_incoming.extract(source).mapped());
    }
    IncomingStream& GetIncoming(const Source& source) { return *m_incoming.at(source); }

private:
    void ShareScreen() {
        m_outgoing[kScreen] = std::make_unique<OutgoingStream>(*m_engine, 2, torva::KIV_SOURCE_SHARE);
        torva::IKivVideoSourceChannel& channel = m_outgoing[kScreen]->GetChannel();
        const uint32_t on = 1;
        for (const uint32_t option : {torva::KIV_VIDEO_ENABLE_AV1, torva::KIV_VIDEO_CONTENT_DETECT,
                                      torva::KIV_VIDEO_CONTENT_DETECT_BY_AI}) {
            Check(channel.SetParams(option, &on, nullptr, 0));
        }
    }

    void RunNetwork(const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            const uint64_t now = m_clock.Now();
            m_outgoing[kCamera]->Run(now);
            if (m_screen_log && m_outgoing[kScreen]->Run(now)) m_page.Refresh();
            {
                const std::lock_guard lock(m_mutex);
                for (const auto& [source, stream] : m_incoming) stream->Run(now);
            }
            if (m_screen_log) ShowScreen();
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
    }
    // Pages; from the twentieth to the fortieth second of each minute a film.
    void ShowScreen() {
        const uint64_t number = m_clock.GetNumber(), now = CallClock::GetTime(number);
        if (number < m_next_screen) return;
        m_next_screen = number + m_screen_step;
        const bool is_film = now / 20000 % 3 == 1;
        PictureSource& source = is_film ? static_cast<PictureSource&>(m_film) : m_page;
        const auto picture = source.Take(number, static_cast<uint32_t>(now));
        if (!picture) return;
        m_screen_log->Add(number);
        m_outgoing[kScreen]->GetChannel().DeliverImage(picture.Get());
    }

    const CallClock& m_clock;
    Camera m_film;
    Screen m_page;
    PictureLog* const m_screen_log;  // null: nothing is shared
    const uint64_t m_screen_step;    // from number to number
    uint64_t m_next_screen = 0;
    KivPtr<torva::IKivVideoSampleAllocator> m_pool;
    KivPtr<torva::IKivEngine> m_engine;  // goes after its channels
    std::unique_ptr<OutgoingStream> m_outgoing[2];
    KivPtr<torva::IKivVideoProcessing> m_pipeline;
    std::unique_ptr<CameraUser> m_camera;
    std::mutex m_mutex;  // guards the list where the network's thread reads it
    std::map<Source, std::unique_ptr<IncomingStream>> m_incoming;
    std::jthread m_network;
};
