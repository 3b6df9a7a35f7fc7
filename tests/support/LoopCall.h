/*
 * Runs a sending and a receiving channel against each other, one Step per picture. The sender's
 * units reach Send, which loses them or copies them into m_line; Flush then gives them to the
 * receiver. Its key frame requests come back through m_requests, and a later Step passes them to
 * ForceKeyFrame. Start has to come before the first Step.
 */
#pragma once

#include <deque>
#include <random>

#include "ReceiveHost.h"
#include "SendHost.h"

namespace kivtest {

// A sender and one receiver on the mock clock, with a line between them that loses units or stands still. Key
// frames that the receiver asks for come after the way there and back.
class LoopCall {
public:
    explicit LoopCall(KivVideoSourceType type = KIV_SOURCE_VIDEO, int width_ = 640, int height_ = 360,
                      uint32_t thread_mode = 1)
        : sender(type), width(width_), height(height_) {
        receiver = MakeListenChannel(thread_mode);
        receiver->SetNotifySink(&heard);
        receiver->AppendVideoDeliverer(shown.Get());
        sender.rtp.on_unit = [this](const KivEncodedUnit& unit) { Send(unit); };
        // Heard at now = 33000, a request is due at 33130, so the fifth Step from there, at 33132,
        // passes it on.
        heard.on_key_frame = [this](uint32_t time_stamp) { m_requests.push_back({now + 130, time_stamp}); };
    }
    ~LoopCall() {
        // Both channels end while the members that their callbacks use still exist; left to the
        // members' order, heard would be destroyed before receiver.
        sender.channel.Reset();
        receiver.Reset();
    }
    void Start(uint32_t bitrate = 1000000, bool av1 = false) {
        const auto columns = static_cast<uint32_t>(width), rows = static_cast<uint32_t>(height);
        const uint32_t largest_unit = 1200;  // as fits a packet
        ASSERT_EQ(sender.channel->SetParams(KIV_MAX_PAYLOAD_SIZE, &largest_unit, nullptr, 0), ZEL_S_OK);
        EnableAV1(av1);
        ASSERT_EQ(SetViewers(*sender.channel, {{1, columns, rows, bitrate, 30, true}}), ZEL_S_OK);
        ASSERT_EQ(receiver->Start(), ZEL_S_OK);
        ASSERT_EQ(sender.channel->StartSend(), ZEL_S_OK);
    }
    void EnableAV1(bool on) {
        const uint32_t value = on;
        ASSERT_EQ(sender.channel->SetParams(KIV_VIDEO_ENABLE_AV1, &value, nullptr, 0), ZEL_S_OK);
    }
    // One picture of 33 ms. It is numbered by its time.
    void Step(KivPtr<IKivVideoSample> sample = nullptr) {
        if (!sample) {
            Picture picture = MakePicture(width, height, static_cast<int>(now / 33));
            // At 33000 ms the picture has number 1000; the mask keeps it to 16 bits.
            DrawNumber(picture, now / 33 & 0xFFFF);
            sample = MakeSample(*pool, picture, static_cast<uint32_t>(now));
        }
        // Before DeliverImage, so that the request is in when this picture arrives. The front is
        // enough to look at: the delay is the same for each, so they lie in order of due.
        while (!m_requests.empty() && m_requests.front().due <= now) {
            sender.channel->ForceKeyFrame(false, kAllResolutions, m_requests.front().time_stamp,
                                          KIV_KEY_FRAME_PLI);
            m_requests.pop_front();
        }
        sender.channel->DeliverImage(sample.Get());
        sample.Reset();
        now += 33;
        KivTesting::AdvanceTime(33000);
        // Units kept back aren't lost: the first Step after the standstill delivers them, in
        // order.
        if (!stands_still) Flush();
    }
    void Steps(int count) {
        for (int i = 0; i < count; ++i) Step();
    }

    uint64_t now = 33 * 1000;  // ms; the test has set it
    SendCall sender;
    const int width;
    const int height;
    KivPtr<CKivVideoListenChannel> receiver;
    KivPtr<PictureRecorder> shown{new PictureRecorder};
    ListenRecorder heard;
    KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
    double loss = 0;                                   // of the units
    std::function<bool(const KivEncodedUnit&)> loses;  // this one
    bool stands_still = false;
    uint32_t csi = 0;
    uint32_t lost = 0;

private:
    struct Unit {
        KivEncodedUnit record;
        Bytes bytes;
        uint16_t number;
    };
    struct Request {
        uint64_t due;
        uint32_t time_stamp;
    };

    void Send(const KivEncodedUnit& sent) {
        // Counted before the loss, so that the receiver sees a gap: with the second of three units
        // lost, it gets 1 and 3.
        ++m_number;
        if (std::uniform_real_distribution<>(0, 1)(m_random) < loss || (loses && loses(sent))) {
            ++lost;
            return;
        }
        m_line.push_back({AsReceived(sent), Bytes(sent.data, sent.data + sent.length), m_number});
        m_line.back().record.vid_count = 0;
        // A pointer to the member, so a change of csi also reaches units still on the line.
        m_line.back().record.csi = &csi;
    }
    void Flush() {
        while (!m_line.empty()) {
            Unit unit = std::move(m_line.front());
            m_line.pop_front();
            // The record is pointed at the copied bytes, since the sender's buffer need not last
            // until now.
            unit.record.data = unit.bytes.data();
            receiver->OnRecvMediaData(&unit.record, &unit.number);
        }
    }

    std::mt19937 m_random{7};
    std::deque<Unit> m_line;
    uint16_t m_number = 0;
    std::deque<Request> m_requests;
};

}  // namespace kivtest
