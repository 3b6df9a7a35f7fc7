/*
 * Receives one stream over a link and hands its pictures both to a window and to a judge.
 * Comparing the two later tells whether the window really shows what was decoded. Requests for key
 * frames go back through the link, which Run keeps going.
 */
#pragma once

#include "ListenEvents.h"
#include "MediaChannels.h"
#include "PictureJudge.h"
#include "VideoWindow.h"

// One stream that a member sees, in a window of its own.
class IncomingStream final : private ListenEvents {
public:
    IncomingStream(torva::IKivEngine& engine, uint32_t id, torva::KivVideoSourceType type,
                   torva::IKivVideoSampleAllocator& pool, const KivPtr<RtpLink>& link,
                   const KivPtr<PictureJudge>& judge, uint32_t width, uint32_t height)
        : m_link(link), m_judge(judge), m_window(width, height) {
        // Window and judge exist already, as events and pictures may need them. Start comes last,
        // when all is attached.
        m_channel = OpenListenChannel(engine, id, type, *this, &pool);
        const uint32_t on = 1;
        Check(m_channel->SetParams(torva::KIV_ERROR_CONCEALMENT, &on, nullptr, 0));
        Check(m_channel->SetParams(torva::KIV_ENABLE_FLICKER_DETECTION, &on, nullptr, 0));
        Check(m_channel->AppendVideoDeliverer(m_window.GetRenderer()));
        Check(m_channel->AppendVideoDeliverer(m_judge.Get()));
        Check(m_channel->SetRTPChannel(link.Get()));
        Check(m_channel->Start());
    }
    // The renderer is detached while the window still exists.
    ~IncomingStream() { m_channel->RemoveVideoDeliverer(m_window.GetRenderer()); }

    void Resize(uint32_t width, uint32_t height) { m_window.Resize(width, height); }
    void Run(uint64_t now) { m_link->Run(now); }

    // Whether the window shows what came last, or a newer picture.
    bool IsWindowGood() const {
        // Read before the window: a picture that arrives in between only makes the window newer,
        // which is fine.
        const std::optional<PictureMark> last = m_judge->GetLast();
        if (!last) return true;
        const VideoWindow::Picture shown = m_window.Take();
        const auto mark = PictureMark::Read(shown.width, shown.height, [&](uint32_t x, uint32_t y) {
            return shown.pixels[y * shown.width + x] >> 8 & 255;  // green
        });
        // The difference is taken in 16 bits, so it survives a wrap: 2 after 65535 gives 3 and is
        // good, 65530 gives -5 and is not.
        return mark && mark->owner == last->owner && static_cast<int16_t>(mark->number - last->number) >= 0;
    }

private:
    KivResult OnRequestKeyFrame(uint32_t rtp_time_stamp, uint32_t, uint8_t, uint8_t* host_request) override {
        HearEachLoss(host_request);
        m_link->RequestKeyFrame(rtp_time_stamp);
        return ZEL_S_OK;
    }

    const KivPtr<RtpLink> m_link;
    const KivPtr<PictureJudge> m_judge;
    VideoWindow m_window;
    // Declared last and so released first, before the window, judge and link it uses.
    KivPtr<torva::IKivVideoListenChannel> m_channel;
};
