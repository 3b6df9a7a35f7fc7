#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "H264Units.h"
#include "LoopCall.h"

namespace kivtest {
namespace {

// One thread of the host still waits in Stop for a consumer while another one starts the channel again.
TEST(Restart, BeginsWhileStopStillWaits) {
    const KivTestScope scope;
    KivPtr<CKivVideoListenChannel> channel = MakeListenChannel();
    ListenRecorder heard;
    channel->SetNotifySink(&heard);
    bool first = true;
    std::promise<void> inside;
    KivPtr<PictureRecorder> shown(new PictureRecorder);
    shown->on_picture = [&](IKivVideoSample*) {
        if (!std::exchange(first, false)) return;
        inside.set_value();
        std::this_thread::sleep_for(std::chrono::milliseconds(500));
    };
    channel->AppendVideoDeliverer(shown.Get());
    ASSERT_EQ(channel->Start(), ZEL_S_OK);

    uint16_t number = 0;
    const auto feed = [&] {  // key frames
        Bytes picture = kSpsWithColours;
        picture.insert(picture.end(), kPicture.begin(), kPicture.end());
        KivEncodedUnit unit{};
        unit.rtp_time_stamp = ++number * 3000u;
        unit.codec = KIV_RTP_H264;
        unit.data = picture.data() + 4;
        unit.length = static_cast<uint32_t>(picture.size() - 4);
        unit.end_of_frame = 1;
        channel->OnRecvMediaData(&unit, &number);
    };
    feed();
    inside.get_future().wait();
    std::thread stopping([&] { channel->Stop(); });
    const KivEncodedUnit empty{};  // refused until the channel is stopped
    while (channel->OnRecvMediaData(&empty, &number) != ZEL_S_OK) std::this_thread::yield();
    ASSERT_EQ(channel->Start(), ZEL_S_OK);
    channel->ResetDecoderState();
    for (int i = 0; i < 5; ++i) feed();
    stopping.join();

    heard.Take();
    const uint8_t on = 1;
    channel->SetOption(ListenChannelOption_RequestIDR, &on);
    const size_t before = shown->Count();
    const auto goes_on = [&] { return shown->Count() >= before + 5 && heard.Count("key") > 0; };
    for (int i = 0; i < 2000 && !goes_on(); ++i) {
        feed();
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    EXPECT_TRUE(goes_on());
    channel.Reset();
}

// Senders give key frames when they are asked for.
TEST(Restart, GoesOnWithoutTheDecoderThatTheHostTookAway) {
    const KivTestScope scope;
    KivTesting::SetTime(33000 * 1000);
    LoopCall call(KIV_SOURCE_VIDEO, 320, 180);
    call.Start();
    call.Steps(10);
    call.receiver->DetachInterface(KIV_INTERFACE_DECODER);
    const size_t before = call.shown->Count();
    call.Steps(40);
    EXPECT_GT(call.shown->Count(), before + 20);
}

}  // namespace
}  // namespace kivtest
