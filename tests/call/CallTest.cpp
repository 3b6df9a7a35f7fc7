#include <gtest/gtest.h>
#include <sys/wait.h>

#include <array>
#include <cstdio>
#include <optional>
#include <string>

#include "Camera.h"
#include "KivScreen.h"
#include "KivTesting.h"
#include "Participant.h"
#include "Screen.h"
#include "ZelConfigHelper.h"

namespace {

// Ann and Ben on the mock clock.
class CallTest : public ::testing::Test {
public:
    CallTest() {
        KivTesting::KeepLog(0);
        KivTesting::SetTime(1'000'000'000);
        KivTesting::SwitchDrawing(false);  // most tests look at no window
        KivTesting::SetFeatureToggle(zelStore::EnableAV1MainVideo, true);
    }
    void Begin(PictureSource& anns, bool av1 = false) {
        ann.emplace(anns, bens_camera.GetType(), to_ben, to_ann);
        ben.emplace(bens_camera, anns.GetType(), to_ann, to_ben);
        if (av1) {
            ann->SendAV1();
            ben->SendAV1();
        }
        ann->SendFor(1280, 720);
        ben->SendFor(640, 360);
    }
    ~CallTest() override {
        ann.reset();
        ben.reset();
        EXPECT_EQ(KivTesting::TakeLog(), "");
    }

    struct Second {
        uint32_t new_pictures;
        uint64_t bit_rate;
        uint32_t width;
        uint32_t height;
        double delay_ms;
    };
    // Lets time pass and tells what they saw in it, by the second: first Ann, then Ben.
    std::array<Second, 2> Pass(uint32_t seconds) {
        const std::array before{ann->GetSeen(), ben->GetSeen()};
        const std::array sent{to_ann->GetTraffic(), to_ben->GetTraffic()};
        for (const uint64_t end = now + seconds * 1000; now < end;) {
            now += kStep;
            ann->Run(now);
            ben->Run(now);
            KivTesting::AdvanceTime(kStep * 1000);
        }
        const std::array after{ann->GetSeen(), ben->GetSeen()};
        const std::array traffic{to_ann->GetTraffic(), to_ben->GetTraffic()};
        std::array<Second, 2> result{};
        for (int i = 0; i < 2; ++i) {
            const uint32_t pictures = after[i].new_pictures - before[i].new_pictures;
            result[i] = {pictures / seconds, (traffic[i].bytes - sent[i].bytes) * 8 / seconds,
                         after[i].format.width, after[i].format.height,
                         pictures ? double(after[i].delays_ms - before[i].delays_ms) / pictures : 0};
        }
        return result;
    }

    static constexpr uint64_t kStep = 5;  // ms

    const KivTestScope scope;
    const KivPtr<RtpLink> to_ben{new RtpLink(1, 100, {})}, to_ann{new RtpLink(1, 200, {})};
    Camera anns_camera{170}, bens_camera{90};
    std::optional<Participant> ann, ben;
    uint64_t now = 0;
};

void ExpectSize(const CallTest::Second& second, uint32_t width, uint32_t height) {
    EXPECT_EQ(second.width, width);
    EXPECT_EQ(second.height, height);
    EXPECT_GT(second.bit_rate, width * height / 4);
    EXPECT_LT(second.bit_rate, width * height * 4);
    EXPECT_GT(second.delay_ms, 30) << "the line alone takes as long";
    EXPECT_LT(second.delay_ms, 65);
}

TEST_F(CallTest, StreamsFollowWindows) {
    Begin(anns_camera);
    const auto first = Pass(1);
    EXPECT_GE(first[0].new_pictures, 28u);
    EXPECT_GE(first[1].new_pictures, 28u);
    for (const bool swapped : {false, true, false}) {
        ann->SendFor(swapped ? 640 : 1280, swapped ? 360 : 720);
        ben->SendFor(swapped ? 1280 : 640, swapped ? 720 : 360);
        const auto seen = Pass(1);
        for (const Second& second : seen) EXPECT_GE(second.new_pictures, 29u);
        ExpectSize(seen[swapped], 640, 360);
        ExpectSize(seen[!swapped], 1280, 720);
    }
}

TEST_F(CallTest, OutlivesLossAndOneSide) {
    Begin(anns_camera);
    to_ann->SetLine({.loss = 0.05});
    to_ben->SetLine({.loss = 0.05});
    for (const Second& second : Pass(3)) EXPECT_GE(second.new_pictures, 18u);
    EXPECT_GT(to_ben->GetTraffic().lost, 0u);
    for (Participant* side : {&*ann, &*ben}) EXPECT_LT(side->GetSeen().longest_standstill_ms, 600u);

    to_ann->SetLine({});
    to_ben->SetLine({});
    Pass(1);
    for (const Second& second : Pass(1)) EXPECT_EQ(second.new_pictures, 30u) << "all is well again";

    ben->StopSending();
    Pass(1);
    const auto seen = Pass(1);
    EXPECT_EQ(seen[0].new_pictures, 0u);
    EXPECT_EQ(seen[0].bit_rate, 0u);
    EXPECT_EQ(seen[1].new_pictures, 30u);
}

// How many of a page's points aren't as black or white as they were drawn.
double GetIllegible(uint64_t number, const VideoWindow::Picture& shown) {
    Screen screen;
    const auto page = screen.Take(number, 0);
    uint8_t* drawn = nullptr;
    uint32_t stride = 0, wrong = 0;
    page->GetPlanePointer(&drawn, 0);
    page->GetPlaneStride(&stride, 0);
    for (uint32_t y = 0; y < shown.height; ++y) {
        for (uint32_t x = 0; x < shown.width; ++x) {
            const uint32_t green = shown.pixels[y * shown.width + x] >> 8 & 255;
            wrong += (drawn[y * stride + x] > 125) != (green > 125);
        }
    }
    return double(wrong) / (shown.width * shown.height);
}

class CodecTest : public CallTest, public ::testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(AV1, CodecTest, ::testing::Bool());

TEST_P(CodecTest, SharedPagesAreLegible) {
    Screen screen;
    to_ben->SetLine({.loss = 0.02, .resends = 5});
    Begin(screen, GetParam());
    EXPECT_GE(Pass(6)[1].new_pictures, 8u) << "while she types";
    Pass(1);
    EXPECT_EQ(Pass(1)[1].new_pictures, 1u) << "at rest";
    KivTesting::SwitchDrawing(true);
    Pass(2);
    const VideoWindow::Picture shown = ben->GetWindow().Take();
    ASSERT_EQ(shown.width, PictureSource::kWidth);
    EXPECT_LT(GetIllegible(ben->GetSeen().newest, shown), 0.0001) << "in Ben's window";
    EXPECT_EQ(ann->GetSeen().format.width, 640u);
    EXPECT_GE(ann->GetSeen().new_pictures, 280u);
}

// The program's status is what people go by.
TEST(CallProgram, TellsABadCall) {
    const struct {
        std::string options;
        std::string told;
    } kCases[]{
        {"--seconds 2 --loss 100", "bad: Ann saw 0 of "},
        {"--seconds 4 --hang-up", "bad: Ben saw "},
    };
    for (const auto& [options, told] : kCases) {
        const std::string command =
            std::string(CALL_PROGRAM) + " --folder " + testing::TempDir() + " " + options + " 2>&1";
        FILE* const output = popen(command.c_str(), "r");
        ASSERT_NE(output, nullptr);
        std::string text;
        for (int c; (c = std::fgetc(output)) != EOF;) text += static_cast<char>(c);
        const int status = pclose(output);
        EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == 1) << text;
        EXPECT_NE(text.find(told), std::string::npos) << text;
        EXPECT_EQ(text.find("anitizer"), std::string::npos) << text;
    }
}

}  // namespace
