#include <gtest/gtest.h>

#include "LoopCall.h"
#include "TextPage.h"

namespace kivtest {
namespace {

// Compares what is shown with what was sent.
class Call : public LoopCall {
public:
    explicit Call(KivVideoSourceType type, int width, int height) : LoopCall(type, width, height) {
        sender.rtp.on_unit = [this, carry = sender.rtp.on_unit](const KivEncodedUnit& unit) {
            if (unit.marker) m_sent.push_back(unit.time_stamp / 33);
            carry(unit);
        };
    }
    void Run(int count) {
        for (int i = 0; i < count; ++i) Step(MakeSample(*pool, Draw(now / 33), static_cast<uint32_t>(now)));
    }
    // How like the sent pictures the shown ones are, in dB; 0: not shown. The newest is on its way and waits
    // for the next call.
    std::vector<int> Look() {
        std::vector<int> seen;
        std::vector<uint64_t> sent = std::exchange(m_sent, {});
        if (!sent.empty() && sent.back() == now / 33 - 1) {
            m_sent = {sent.back()};
            sent.pop_back();
        }
        for (const uint64_t number : sent) {
            const auto it = std::ranges::find(
                shown->pictures, number,
                [](const PictureRecorder::Shown& picture) { return ReadNumber(picture.picture); });
            seen.push_back(
                it == shown->pictures.end() ? 0 : static_cast<int>(GetLumaPsnr(Draw(number), it->picture)));
        }
        shown->pictures.clear();
        return seen;
    }

    std::function<Picture(int)> draw = [this](int time) { return MakePicture(width, height, time); };

private:
    Picture Draw(uint64_t number) const {
        Picture picture = draw(static_cast<int>(number));
        DrawNumber(picture, static_cast<uint32_t>(number));
        return picture;
    }
    std::vector<uint64_t> m_sent;
};

class AV1Call : public testing::Test {
protected:
    AV1Call() { KivTesting::SetFeatureToggle(zelStore::EnableAV1MainVideo, true); }
    static std::unique_ptr<Call> Begin(KivVideoSourceType type, int width = 320, int height = 180) {
        KivTesting::SetTime(33000 * 1000);
        auto call = std::make_unique<Call>(type, width, height);
        call->Start(1000000, true);
        return call;
    }
    KivTestScope m_scope;
};

class AV1SourceCall : public AV1Call, public testing::WithParamInterface<KivVideoSourceType> {};
INSTANTIATE_TEST_SUITE_P(, AV1SourceCall,
                         testing::Values(KIV_SOURCE_VIDEO, KIV_SOURCE_SHARE, KIV_SOURCE_SHARE_HIGH_FPS));

TEST_P(AV1SourceCall, ShowsEveryPictureWhateverHappensToTheEncoder) {
    const KivVideoSourceType type = GetParam();
    const std::unique_ptr<Call> call = Begin(type);
    const auto set = [&](uint32_t id, uint32_t value) {
        return [&call, id, value] { call->sender.channel->SetParams(id, &value, nullptr, 0); };
    };
    const auto rest = [&] {
        call->now += 5000;
        KivTesting::AdvanceTime(5000000);
    };
    const struct {
        const char* what;
        std::function<void()> happens;
        KivRtpCodec codec = KIV_RTP_AV1;
    } steps[]{
        {"begins", [] {}},
        {"a job fails", [] { KivTesting::FailNext("av1_encoder_run", 7); }},
        {"pictures are refused", [] { KivTesting::FailNext("av1_encoder_encode", 7, 3); }},
        {"vetoed", set(KIV_DPC_DISABLE_AV1, 1), KIV_RTP_H264},
        {"allowed again", set(KIV_DPC_DISABLE_AV1, 0)},
        {"switched off", set(KIV_VIDEO_ENABLE_AV1, 0), KIV_RTP_H264},
        {"switched on", set(KIV_VIDEO_ENABLE_AV1, 1)},
        {"suspended and resumed",
         [&] {
             set(KIV_SUSPEND_INPUT, 1)();
             call->Run(5);
             rest();
             set(KIV_SUSPEND_INPUT, 0)();
         }},
        {"stopped and started",
         [&] {
             call->sender.channel->StopSend();
             rest();
             call->sender.channel->StartSend();
         }},
        {"nothing to show", rest},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(testing::Message() << type << " " << step.what);
        step.happens();
        call->Run(18);
        const std::vector<int> seen = call->Look();
        // Pages are sent ten times a second in AV1. H.264 leaves pictures out for the bit rate's sake.
        EXPECT_GE(seen.size(), type == KIV_SOURCE_SHARE && step.codec == KIV_RTP_AV1 ? 5u : 13u);
        EXPECT_GE(std::ranges::min(seen), 30) << testing::PrintToString(seen);
        EXPECT_EQ(call->sender.rtp.codecs[1], step.codec);
    }
    EXPECT_EQ(call->heard.Count("key"), 0);
}

class AV1LossyCall : public AV1Call, public testing::WithParamInterface<KivVideoSourceType> {};
INSTANTIATE_TEST_SUITE_P(, AV1LossyCall, testing::Values(KIV_SOURCE_VIDEO, KIV_SOURCE_SHARE));

TEST_P(AV1LossyCall, RecoversFromLosses) {
    const KivVideoSourceType type = GetParam();
    const std::unique_ptr<Call> call = Begin(type);
    std::optional<uint32_t> lost;
    const auto lose_next = [&](int layer) {
        lost.reset();
        call->loses = [&, layer](const KivEncodedUnit& unit) {
            if (!lost && unit.temporal_id == layer) lost = unit.time_stamp;
            return unit.time_stamp == lost;
        };
    };
    call->Run(60);
    if (type != KIV_SOURCE_SHARE) {
        call->Look();
        lose_next(1);
        call->Run(30);
        EXPECT_EQ(std::ranges::count(call->Look(), 0), 1);
        EXPECT_EQ(call->heard.Count("key"), 0);
    }
    // Also of the first picture after a change of the codec.
    for (const bool av1 : {true, false, true}) {
        SCOPED_TRACE(testing::Message() << type << " " << av1);
        call->EnableAV1(av1);
        lose_next(0);
        call->Run(type == KIV_SOURCE_SHARE ? 90 : 50);  // pages come more seldom
        EXPECT_GT(call->heard.Count("key"), 0);
        call->heard.Take();
        EXPECT_LT(std::ranges::count(call->Look(), 0), 25);
        call->Run(30);
        const std::vector<int> seen = call->Look();
        EXPECT_GE(std::ranges::min(seen), 30) << testing::PrintToString(seen);
        EXPECT_EQ(call->heard.Count("key"), 0);
    }
}

// The decoder would go on from the old page, and what rests isn't coded again.
TEST_F(AV1Call, ShowsANewPageWhoseFirstPictureWasLost) {
    constexpr int kFrame = 6;  // OBU type
    for (const bool key_frame_too : {false, true}) {
        SCOPED_TRACE(key_frame_too);
        const std::unique_ptr<Call> call = Begin(KIV_SOURCE_SHARE);
        int page = 1;
        call->draw = [&](int) { return MakePage(320, 180, page); };
        call->Run(90);
        call->Look();
        page = 2;
        std::optional<uint32_t> lost, lost_key_frame;
        call->loses = [&](const KivEncodedUnit& unit) {
            if (!lost) lost = unit.time_stamp;
            if (key_frame_too && unit.key_frame == 1 && !lost_key_frame) lost_key_frame = unit.time_stamp;
            // What lies before the key frame's picture arrives.
            return unit.time_stamp == lost ||
                   (unit.time_stamp == lost_key_frame && (unit.data[0] >> 3 & 15) == kFrame);
        };
        call->Run(75);  // the sender takes its time between key frames
        EXPECT_EQ(lost_key_frame.has_value(), key_frame_too);
        const size_t shown = call->shown->Count();
        std::vector<int> seen = call->Look();
        EXPECT_EQ(std::ranges::count_if(seen, [](int psnr) { return psnr >= 30; }), shown)
            << testing::PrintToString(seen);
        call->Run(30);
        seen = call->Look();
        EXPECT_GE(std::ranges::min(seen), 30) << testing::PrintToString(seen);
    }
}

// The first page takes as many bits as some seconds are worth, and yet no picture is left out.
TEST_F(AV1Call, ShowsEachLetterThatIsTyped) {
    const std::unique_ptr<Call> call = Begin(KIV_SOURCE_SHARE, 640, 360);
    SetUplink(*call->sender.channel, 250000);
    call->draw = [](int time) { return MakePage(640, 360, 1, (time - 1000) / 3); };
    for (int second = 0; second < 3; ++second) {
        call->Run(30);
        const std::vector<int> seen = call->Look();
        EXPECT_GE(seen.size(), 9u);
        EXPECT_GE(std::ranges::min(seen), 45) << testing::PrintToString(seen);
    }
}

}  // namespace
}  // namespace kivtest
