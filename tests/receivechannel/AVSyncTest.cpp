#include <gtest/gtest.h>

#include "H264Units.h"
#include "IKivVideoTransport.h"
#include "LoopCall.h"

namespace kivtest {
namespace {

// A host's sound, which is heard `delay` ms after it was recorded.
class Sound final : public IKivAVSyncer {
public:
    uint32_t Synchronise(uint32_t kind, uint32_t, uint32_t source_id, uint32_t ntp_time) override {
        EXPECT_EQ(kind, 1u);
        EXPECT_EQ(source_id, 500u);
        const auto ahead = static_cast<int32_t>(ntp_time - (static_cast<uint32_t>(KivNowMs()) - delay));
        const uint32_t decision = ahead > 20 ? 2 : ahead < -60 ? 0 : 1;
        if (decision != 2) warnings += m_dropping ? 'h' : '.';
        return decision;
    }
    void SetNtpTimeRecovered(uint8_t recovered) override { EXPECT_EQ(recovered, 1); }
    void SetDropping(uint8_t dropping) override { m_dropping = dropping != 0; }

    uint32_t delay = 0;
    std::string warnings;  // for each picture that was taken: whether it would be left out if it was late

private:
    bool m_dropping = false;
};

// One letter for each picture: h for those that aren't shown.
class Relay final : public CPnUnknown<IKivVideoTransport> {
public:
    KivResult OnEncodedUnit(const KivVideoFormat*, const uint8_t*, uint32_t, uint32_t flags) override {
        if (flags & KIV_TRANSPORT_END_OF_FRAME) pictures += flags & KIV_TRANSPORT_NOT_SHOWN ? 'h' : '.';
        return ZEL_S_OK;
    }
    std::string pictures;
};

class AVSyncTest : public testing::TestWithParam<uint32_t> {
protected:
    AVSyncTest() { KivTesting::SetTime(33000 * 1000); }
    KivTestScope m_scope;
};

TEST_P(AVSyncTest, PicturesWaitForTheSoundAndCatchUpWithIt) {
    Sound sound;
    const KivPtr<Relay> relay(new Relay);
    LoopCall call(KIV_SOURCE_VIDEO, 320, 180, GetParam());
    std::vector<int> late;  // ms, for each picture shown
    call.shown->on_picture = [&](IKivVideoSample* picture) {
        KivVideoFormat format;
        picture->GetVideoFormat(&format);
        late.push_back(static_cast<int>(KivNowMs() - format.timestamp));
    };
    call.receiver->SetAVSyncer(&sound, 0);
    call.receiver->SetVideoTransport(relay.Get(), true);
    call.Start(300000);
    call.Steps(20);
    EXPECT_LT(std::ranges::max(late), 100);

    late.clear();
    sound.delay = 800;
    call.Steps(60);
    // Two ticks, or the gap between two units, is how exact it gets.
    ASSERT_GT(late.size(), 20u);
    EXPECT_GE(std::ranges::min(late), 780);
    EXPECT_LT(std::ranges::max(late), 850);

    late.clear();
    relay->pictures.clear();
    sound.warnings.clear();
    sound.delay = 0;
    call.Steps(40);
    // From the eleventh late one on every other one is left out, until only two wait.
    const size_t last = relay->pictures.rfind('h');
    ASSERT_NE(last, std::string::npos) << relay->pictures;
    EXPECT_GE(last, 14u);
    for (size_t i = 0; i <= last; ++i) {
        EXPECT_EQ(relay->pictures[i], i >= 10 && i % 2 == 0 ? 'h' : '.') << relay->pictures;
    }
    EXPECT_EQ(sound.warnings, relay->pictures);
    EXPECT_EQ(std::ranges::count(relay->pictures, '.'), static_cast<ptrdiff_t>(late.size()));
    EXPECT_LT(late.back(), 100);
    EXPECT_EQ(call.heard.Count("key"), 0);

    // Nobody asks any more.
    const size_t before = call.shown->Count();
    sound.delay = 100000;
    call.Steps(10);
    call.receiver->SetAVSyncer(nullptr, 0);
    call.Steps(20);
    EXPECT_GT(call.shown->Count(), before + 20);
    EXPECT_LT(late.back(), 100);
    call.receiver->SetVideoTransport(relay.Get(), false);
}

// Does something in the call of that number, and may be gone afterwards.
class EndingSyncer final : public IKivAVSyncer {
public:
    EndingSyncer(int call, std::function<void()> function) : m_left(call), m_function(std::move(function)) {}
    uint32_t Synchronise(uint32_t, uint32_t, uint32_t, uint32_t) override {
        Count();
        return 1;
    }
    void SetNtpTimeRecovered(uint8_t) override { Count(); }
    void SetDropping(uint8_t) override { Count(); }

private:
    void Count() {
        if (m_left-- == 0) std::exchange(m_function, {})();
    }
    int m_left;
    std::function<void()> m_function;
};

TEST_P(AVSyncTest, ASyncerMayEndItselfOrTheChannelInItsCalls) {
    enum { kItself, kStop, kChannel };
    Bytes key_frame = kSpsWithColours;
    key_frame.insert(key_frame.end(), kPicture.begin(), kPicture.end());
    for (const int what : {kItself, kStop, kChannel}) {
        for (int when = 0; when < 3; ++when) {
            SCOPED_TRACE(std::to_string(what) + " in call " + std::to_string(when));
            KivPtr<CKivVideoListenChannel> channel = MakeListenChannel(GetParam());
            const KivPtr<PictureRecorder> shown(new PictureRecorder);
            channel->AppendVideoDeliverer(shown.Get());
            channel->Start();
            std::unique_ptr<EndingSyncer> syncer;
            syncer = std::make_unique<EndingSyncer>(when, [&] {
                if (what == kStop) channel->Stop();
                if (what == kChannel) channel.Reset();
                if (what != kItself) return;
                channel->SetAVSyncer(nullptr, 0);
                syncer.reset();
            });
            channel->SetAVSyncer(syncer.get(), 0);
            for (uint16_t number = 1; number <= 3 && channel; ++number) {
                KivEncodedUnit unit{};
                unit.rtp_time_stamp = number * 3000u;
                unit.codec = KIV_RTP_H264;
                unit.ntp_time_recovered = 1;
                unit.data = key_frame.data() + 4;
                unit.length = static_cast<uint32_t>(key_frame.size() - 4);
                unit.end_of_frame = 1;
                channel->OnRecvMediaData(&unit, &number);
                KivTesting::AdvanceTime(33000);
            }
            EXPECT_EQ(shown->Count(), what == kItself ? 3u : 0u);
        }
    }
}

INSTANTIATE_TEST_SUITE_P(ThreadModes, AVSyncTest, testing::Values(0, 1));

}  // namespace
}  // namespace kivtest
