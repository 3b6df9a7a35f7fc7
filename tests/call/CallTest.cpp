/*
 * Holds whole calls between two participants and checks what each side gets to see: rate, size,
 * bit rate and delay of pictures, recovery from loss, and legible text. In the CallTest tests time
 * moves only inside Pass and PassMs, and their results are indexed by who sees: 0 is Ann, 1 is
 * Ben. The CallProgram tests start the finished program through a shell instead and go by its exit
 * status and its output.
 */
#include <gtest/gtest.h>
#include <sys/wait.h>

#include <csignal>
#include <cstdio>
#include <string>
#include <thread>

#include "CallTest.h"
#include "KivHardware.h"
#include "Screen.h"

namespace {

void ExpectSize(const CallTest::Second& second, uint32_t width, uint32_t height) {
    EXPECT_EQ(second.width, width);
    EXPECT_EQ(second.height, height);
    // For 640 by 360, which is 230,400 points, the rate has to lie between 57,600 and 921,600 bits
    // a second.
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
    for (const bool swapped : {true, false}) {
        ann->SendFor(swapped ? 640 : 1280, swapped ? 360 : 720);
        ben->SendFor(swapped ? 1280 : 640, swapped ? 720 : 360);
        const auto seen = Pass(1);
        for (const Second& second : seen) EXPECT_GE(second.new_pictures, 29u);
        // The bool serves as index. When swapped, Ann sends the small picture and Ben, at 1, sees
        // it; otherwise Ben sends it and Ann, at 0, sees it.
        ExpectSize(seen[swapped], 640, 360);
        ExpectSize(seen[!swapped], 1280, 720);
    }
}

TEST_F(CallTest, OutlivesLossAndOneSide) {
    Begin(anns_camera);
    to_ann->SetLine({.loss = 0.05});
    to_ben->SetLine({.loss = 0.05});
    for (const Second& second : Pass(2)) EXPECT_GE(second.new_pictures, 18u);
    EXPECT_GT(to_ben->GetTraffic().lost, 0u);
    // The list holds addresses, so no participant is copied.
    for (Participant* side : {&*ann, &*ben}) EXPECT_LT(side->GetSeen().longest_standstill_ms, 600u);

    to_ann->SetLine({});
    to_ben->SetLine({});
    // This second isn't judged, as it still shows what the loss left behind.
    Pass(1);
    // The line may bring one a moment after its second.
    for (const Second& second : Pass(1)) EXPECT_GE(second.new_pictures, 29u) << "all is well again";

    ben->StopSending();
    // Lets pictures that were already on their way arrive, so that the next second has to be empty
    // for Ann. Ben must notice nothing.
    Pass(1);
    const auto seen = Pass(1);
    EXPECT_EQ(seen[0].new_pictures, 0u);
    EXPECT_EQ(seen[0].bit_rate, 0u);
    EXPECT_GE(seen[1].new_pictures, 29u);
}

// However soon one follows the other. Damaged AV1 pictures aren't shown, so all that is seen is good.
TEST_F(CallTest, EachLossIsMendedAtOnce) {
    Begin(anns_camera, true);
    ann->SendFor(640, 360);
    PassMs(500);
    for (int i = 0; i < 3; ++i) {
        // The line drops everything for 70 ms and then works for 230, so gaps begin 300 ms apart.
        // A standstill below 300 ms means that one gap is mended before the next begins.
        to_ben->SetLine({.loss = 1});
        PassMs(70);
        to_ben->SetLine({});
        PassMs(230);
    }
    EXPECT_GE(to_ben->GetTraffic().lost, 6u);
    EXPECT_LT(ben->GetSeen().longest_standstill_ms, 300u);
}

// How many of a page's points aren't as black or white as they were drawn.
double GetIllegible(uint64_t number, const VideoWindow::Picture& shown) {
    Screen screen;
    // A fresh Screen draws the page of that number once more, so a page must depend on its number
    // alone.
    const auto page = screen.Take(number, 0);
    uint8_t* drawn = nullptr;
    uint32_t stride = 0, wrong = 0;
    page->GetPlanePointer(&drawn, 0);
    page->GetPlaneStride(&stride, 0);
    for (uint32_t y = 0; y < shown.height; ++y) {
        for (uint32_t x = 0; x < shown.width; ++x) {
            // Green stands for brightness and is compared with plane 0 of the drawn page. A point
            // is wrong if the two lie on different sides of 125: drawn 16 and shown 130 counts,
            // shown 60 doesn't.
            const uint32_t green = shown.pixels[y * shown.width + x] >> 8 & 255;
            wrong += (drawn[y * stride + x] > 125) != (green > 125);
        }
    }
    return double(wrong) / (shown.width * shown.height);
}

// The parameter is what Begin takes as av1, so the test runs once with it and once without.
class CodecTest : public CallTest, public ::testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(AV1, CodecTest, ::testing::Bool());

TEST_P(CodecTest, SharedPagesAreLegible) {
    Screen screen;
    to_ben->SetLine({.loss = 0.02, .resends = 5});
    now = 4000;  // in the middle of a line
    Begin(screen, GetParam());
    EXPECT_GE(Pass(2)[1].new_pictures, 8u) << "while she types";
    // The second in which the typing comes to rest isn't judged.
    Pass(1);
    EXPECT_EQ(Pass(1)[1].new_pictures, 1u) << "at rest";
    ann->GetWindow().Resize(640, 360);  // as large as what she gets
    // The fixture switched drawing off. It is needed only now, and the two seconds that follow
    // fill the windows before one is taken.
    KivTesting::SwitchDrawing(true);
    Pass(2);
    const VideoWindow::Picture shown = ben->GetWindow().Take();
    // GetIllegible walks over the shown size and reads the drawn page at the same places, so the
    // sizes have to agree first.
    ASSERT_EQ(shown.width, PictureSource::kWidth);
    EXPECT_LT(GetIllegible(ben->GetSeen().newest, shown), 0.0001) << "in Ben's window";
    EXPECT_EQ(ann->GetSeen().format.width, 640u);
    EXPECT_GE(ann->GetSeen().new_pictures, 160u);
}

struct Ended {
    int status;
    std::string output;
};
Ended RunProgram(const std::string& options) {
    // Error output is joined to the normal one, so that messages of either kind are found in the
    // text.
    const std::string command =
        std::string(CALL_PROGRAM) + " --folder " + testing::TempDir() + " " + options + " 2>&1";
    FILE* const output = popen(command.c_str(), "r");
    Ended ended{-1, ""};
    if (!output) return ended;
    // Reads to the end before closing, so the program can't be stuck on a full pipe or lose its
    // reader.
    for (int c; (c = std::fgetc(output)) != EOF;) ended.output += static_cast<char>(c);
    // This is a wait status, not an exit code; callers take it apart with WIFEXITED and
    // WEXITSTATUS.
    ended.status = pclose(output);
    // Without its first letter the word matches in either case, so a sanitizer's report fails any
    // run.
    EXPECT_EQ(ended.output.find("anitizer"), std::string::npos) << ended.output;
    return ended;
}

// The program's status is what people go by.
TEST(CallProgram, TellsABadCall) {
    const struct {
        std::string options;
        std::string told;
    } kCases[]{
        {"--seconds 1 --loss 100", "bad: Ann saw 0 of "},
        {"--seconds 3 --hang-up", "bad: Ben saw "},
    };
    for (const auto& [options, told] : kCases) {
        const auto [status, text] = RunProgram(options);
        EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == 1) << text;
        EXPECT_NE(text.find(told), std::string::npos) << text;
    }
}

// A call in which the graphics adapter's driver ends the process.
void CrashAsProgram() {
    // Poses as the program, so that the program's next run takes this crash for its own.
    KivTesting::SetSystemValue("zel_get_process_name", "Call");
    KivTesting::InstallRuntime("libmfxhw64.dll");
    KivTesting::FailNext("MFXVideoENCODE_Init", KivTesting::kRuntimeAborts);
    TorvaKivInit(0);
    Camera camera(90);
    const KivPtr line(new RtpLink(1, 100, {}));
    // The same line serves for sending and receiving, so the participant talks to itself.
    Participant alone(camera, camera.GetType(), line, line);
    alone.UseHardware();
    alone.SendFor(640, 360);
    for (uint64_t now = 0; now < 20'000; ++now) {
        alone.Run(now);
        // Waits in real time, at most some 20 seconds. If the driver never aborts, the function
        // returns and the death test fails.
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
}

TEST(CallProgram, LeavesADriverAloneThatCrashedIt) {
    // In this style the child starts the test binary anew and repeats the test up to EXPECT_EXIT,
    // the first run of the program included.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const KivTestScope scope;
    const std::string options = "--seconds 2 --hardware intel";
    EXPECT_NE(RunProgram(options).output.find("Ann codes in hardware"), std::string::npos);
    EXPECT_EXIT(CrashAsProgram(), testing::KilledBySignal(SIGABRT), "");
    const std::string text = RunProgram(options).output;
    EXPECT_NE(text.find("Ann codes in software"), std::string::npos) << text;
    EXPECT_NE(text.find("Init crash or hang before!!!"), std::string::npos) << text;
}

}  // namespace
