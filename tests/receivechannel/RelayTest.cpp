#include <gtest/gtest.h>

#include <thread>

#include "IKivVideoTransport.h"
#include "LoopCall.h"

namespace kivtest {
namespace {

// Passes on what one channel decoded to another one, turned, and some units with a start code, as hosts may.
class Transport final : public CPnUnknown<IKivVideoTransport> {
public:
    explicit Transport(CKivVideoListenChannel& to) : m_to(to) {}
    KivResult OnEncodedUnit(const KivVideoFormat* format, const uint8_t* data, uint32_t length,
                            uint32_t flags) override {
        KivVideoFormat turned = *format;
        turned.rotation = 90;
        if (++units % 2 == 0) return m_to.DecodeRelayedNal(&turned, data, length, flags);
        Bytes unit{0, 0, 0, 1};
        unit.insert(unit.end(), data, data + length);
        return m_to.DecodeRelayedNal(&turned, unit.data(), length + 4, flags);
    }
    int units = 0;

private:
    CKivVideoListenChannel& m_to;
};

TEST(Relay, AnotherChannelShowsTheSamePictures) {
    const KivTestScope scope;
    KivTesting::SetTime(33000 * 1000);
    LoopCall call;
    const KivPtr<CKivVideoListenChannel> second = MakeListenChannel();
    const KivPtr<PictureRecorder> shown(new PictureRecorder);
    ASSERT_EQ(second->AppendVideoDeliverer(shown.Get()), ZEL_S_OK);
    const KivPtr<Transport> transport(new Transport(*second));
    ASSERT_EQ(call.receiver->SetVideoTransport(transport.Get(), true), ZEL_S_OK);
    call.Start(2000000);  // several units for each picture
    call.Steps(30);
    call.receiver->SetVideoTransport(transport.Get(), false);

    ASSERT_GT(call.shown->Count(), 20u);
    EXPECT_GT(transport->units, static_cast<int>(call.shown->Count()));
    ASSERT_EQ(shown->Count(), call.shown->Count());
    for (size_t i = 0; i < shown->Count(); ++i) {
        EXPECT_EQ(shown->pictures[i].picture, call.shown->pictures[i].picture) << i;
        EXPECT_EQ(shown->pictures[i].format.rotation, 90u);
    }
}

// Units of another channel don't belong among those that a channel receives, but they must do no harm.
TEST(Relay, RefusesUnitsWhileAFrameIsInWork) {
    const KivTestScope scope;
    KivTesting::SetTime(33000 * 1000);
    EncoderOwner owner;
    const KivPtr<IKivEncoder> encoder = MakeEncoder(MakeRecord({{320, 180, 300000}}), owner);
    const KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
    encoder->EncodeFrame(MakeSample(*pool, MakePicture(320, 180, 1), 100).Get());
    const Bytes& picture = owner.streams[0].at(0).bytes;

    const KivPtr<CKivVideoListenChannel> channel = MakeListenChannel();
    const KivPtr<PictureRecorder> shown(new PictureRecorder);
    const KivVideoFormat format{.video_type = zel::ZelRelayedUnit};
    const auto relay = [&](uint32_t flags = 0) {
        return channel->DecodeRelayedNal(&format, picture.data(), static_cast<uint32_t>(picture.size()),
                                         KIV_TRANSPORT_END_OF_FRAME | flags);
    };
    shown->on_picture = [&](IKivVideoSample*) { EXPECT_EQ(relay(), ZEL_E_FAIL); };
    channel->AppendVideoDeliverer(shown.Get());
    ASSERT_EQ(channel->Start(), ZEL_S_OK);
    constexpr uint32_t kOnlyDecode = 8;
    EXPECT_EQ(relay(kOnlyDecode), ZEL_S_OK);
    EXPECT_EQ(shown->Count(), 0u);
    std::atomic<bool> done{false};
    std::atomic<int> taken{0};
    std::thread relaying([&] {
        while (!done) taken += relay() == ZEL_S_OK;
    });
    KivEncodedUnit unit{};
    unit.codec = KIV_RTP_H264;
    unit.data = picture.data() + 4;
    unit.length = static_cast<uint32_t>(picture.size() - 4);
    unit.end_of_frame = 1;
    for (uint16_t i = 1; i <= 20; ++i) {
        unit.rtp_time_stamp = i * 3000u;
        channel->OnRecvMediaData(&unit, &i);
        KivTesting::AdvanceTime(33'000);
    }
    while (taken == 0) std::this_thread::yield();
    done = true;
    relaying.join();
    KivTesting::AdvanceTime(1'000'000);  // frames that came while the channel was busy
    EXPECT_EQ(shown->Count(), taken + 20u);
}

}  // namespace
}  // namespace kivtest
