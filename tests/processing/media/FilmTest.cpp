/*
 * Checks how film decoders keep time, convert colours and handle files, threads and failures.
 * WriteFilm makes films whose pictures carry a number, and ReadNumber gets it back from a sample,
 * so a test can tell which picture it was given. Time passes only where a test moves the simulated
 * clock, which makes the expected numbers exact: unless a rate or durations are given, a picture
 * lasts 40 ms. The usual order is Open, then requests with Wait between them, all on the fixture's
 * decoder and pool.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <thread>

#include "ColorPicture.h"
#include "HostPools.h"
#include "IKivVideoSampleAllocator.h"
#include "KivImageDecoders.h"
#include "KivMFPlatform.h"
#include "KivTesting.h"
#include "LocalFiles.h"
#include "MakeAllocator.h"
#include "MediaFiles.h"

using namespace torva;

namespace kivtest {
namespace {

// Both decoders of films. The parameter: the media library's.
class FilmTest : public testing::TestWithParam<bool> {
protected:
    // The clock and the platform have to be set up before a decoder is made, so this is done here
    // and not in Open.
    FilmTest() {
        KivTesting::SetTime(1'000'000);
        EXPECT_EQ(KivMFInit(), ZEL_S_OK);
    }
    ~FilmTest() override { KivMFUninit(); }

    // Makes a new decoder for each film, so a test can call this in a loop and nothing of the film
    // before carries over. Call it through ASSERT_NO_FATAL_FAILURE if the test must stop when it
    // fails.
    void Open(const std::string& path, uint32_t strategy = kKivDecoderByFile) {
        ASSERT_EQ(CreateImageDecoder(decoder.Out(), zel::ZelFilmFile, GetParam()), ZEL_S_OK);
        ASSERT_EQ(decoder->SetData(path.data(), path.size(), strategy), ZEL_S_OK);
    }
    KivPtr<IKivVideoSample> Get() { return KivAdopt(decoder->GetSample(pool.Get())); }
    int GetNumber() { return ReadNumber(Get().Get()); }
    // The simulated clock counts in microseconds, the tests in milliseconds.
    static void Wait(uint64_t ms) { KivTesting::AdvanceTime(ms * 1000); }

    KivTestScope scope;
    // Members are destroyed in reverse order, so the decoder goes before the pool.
    KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
    KivPtr<IKivImageDecoder> decoder;
};

TEST_P(FilmTest, PlaysAtItsOwnSpeedHoweverOftenItIsAsked) {
    const std::string slow = WriteFilm({.count = 24, .rate = 25});
    const std::string odd = WriteFilm({.count = 35, .rate = 29});
    // 990 ms is just short of the pause after which a film begins again, see
    // BeginsAgainAfterAPause.
    for (const uint64_t interval : {10, 33, 100, 990}) {
        const uint64_t end = std::min<uint64_t>(20'000, 150 * interval);
        Open(slow);
        // 25 pictures a second are 40 ms each, and 24 of them make a round of 960 ms. At 1000 ms,
        // for example, 1000 / 40 = 25, and 25 % 24 = 1: the second picture of the second round.
        for (uint64_t time = 0; time < end; time += interval, Wait(interval))
            ASSERT_EQ(GetNumber(), time / 40 % 24) << time << " ms, asked every " << interval;
        Open(odd);
        for (uint64_t time = 0; time < end; time += interval, Wait(interval)) {
            // At 29 pictures a second no picture lasts a whole number of milliseconds, so one
            // picture early or late is allowed. Adding 35 keeps the difference from going negative
            // at the seam: due 0 but given 34 makes 1, one behind; due 34 but given 0 makes 34,
            // one ahead.
            const int late = (static_cast<int>(time * 29 / 1000) - GetNumber() + 35) % 35;
            ASSERT_TRUE(late == 0 || late == 1 || late == 34) << time << " ms, asked every " << interval;
        }
    }
}

// Recordings from browsers tell when a picture comes, and not how long it stays.
TEST_P(FilmTest, PicturesOfUnevenLengthStayAsLongAsTheyShould) {
    const std::vector<int> durations{1, 5, 2, 9, 3, 1};
    for (const char* container : {"mp4", "matroska"}) {
        Open(WriteFilm({.count = 6, .container = container, .durations = durations}));
        for (int number = 0; number < 6; number++) {
            // Durations count in steps of 40 ms, so a picture of duration 5 has to be seen by five
            // requests in a row.
            for (int i = 0; i < durations[number]; i++, Wait(40)) ASSERT_EQ(GetNumber(), number) << container;
        }
    }
}

// Joined broadcasts have gaps in their time; in other files a long picture is one.
TEST_P(FilmTest, JumpsOfTimeAreNotWaitedFor) {
    std::vector<int> durations(25, 1);
    // The second picture lasts 300 * 40 ms = 12 s by its time stamps, far longer than the five
    // requests take.
    durations[1] = 300;
    for (const char* container : {"mpegts", "matroska"}) {
        Open(WriteFilm({.encoder = "mpeg2video", .container = container, .durations = durations}));
        std::string numbers;
        for (int i = 0; i < 5; i++, Wait(40)) numbers += std::to_string(GetNumber());
        // In the transport stream the jump is skipped and each request finds the next picture; in
        // Matroska the second picture is still there at the fifth request.
        EXPECT_EQ(numbers, container == std::string("mpegts") ? "01234" : "01111");
    }
}

TEST_P(FilmTest, GoesOnWhereTheSizeChanges) {
    std::vector<uint8_t> both;
    for (const int first : {0, 10}) {
        // Raw H.264 has no container around it, so two streams can simply be joined. The first has
        // pictures 0 to 9 of 128x64, the second 10 to 19 of 208x144.
        const auto part = ReadFile(WriteFilm({.encoder = "libx264",
                                              .width = 128 + 8 * first,
                                              .height = 64 + 8 * first,
                                              .count = 10,
                                              .first = first,
                                              .container = "h264"}));
        both.insert(both.end(), part.begin(), part.end());
    }
    Open(WriteFile("both.h264", both));
    // Two rounds of 20 pictures, so the size also changes back once. The samples keep the size the
    // file began with.
    for (int i = 0; i < 40; i++, Wait(40)) {
        const auto sample = Get();
        ASSERT_EQ(ReadNumber(sample.Get()), i % 20);
        const PictureAccess picture(sample.Get());
        ASSERT_EQ(picture.width, 128u);
        ASSERT_EQ(picture.height, 64u);
    }
}

TEST_P(FilmTest, ColorsAreThatWhichTheFilmMeans) {
    constexpr int kBt709 = 1, kBt601 = 6;
    const struct {
        int color_space;
        bool full_range;
        Color left, right;
    } cases[] = {{kBt601, false, {179, 0, 0}, {255, 255, 255}},
                 {kBt709, false, {201, 0, 0}, {255, 255, 255}},
                 {kBt601, true, {173, 0, 16}, {235, 235, 235}}};
    for (const auto& [color_space, full_range, left, right] : cases) {
        Open(WriteFilm({.encoder = "libx264",
                        .options = "qp=1",
                        .first = 0xF0,
                        .red = 240,
                        .color_space = color_space,
                        .full_range = full_range}));
        const auto sample = Get();
        const PictureAccess picture(sample.Get());
        for (const auto& [x, expected] : {std::pair(20, left), {100, right}}) {
            const Color color = picture.Get(x, 30);
            EXPECT_TRUE(color.IsNear(expected))
                << color_space << full_range << ": " << color.red << " " << color.green << " " << color.blue;
        }
    }
}

TEST_P(FilmTest, OddSizesKeepTheirColors) {
    for (const int counterclockwise : {0, 90}) {
        Open(WriteFilm({.options = "qmin=1:qmax=2",
                        .width = 133,
                        .height = 75,
                        .first = 0xFF,
                        .counterclockwise = counterclockwise,
                        .red = 40}));
        const auto sample = Get();
        const PictureAccess picture(sample.Get());
        // The turned film comes out higher than wide, and its dark part then lies at the top
        // instead of the left.
        const bool upright = picture.height > picture.width;
        for (uint32_t y = 0; y < picture.height; y++) {
            for (uint32_t x = 0; x < picture.width; x++) {
                const uint32_t along = upright ? y : x;
                // The edge between dark and bright is near 66, half of 133. Pixels 61 to 71 are
                // skipped, as lossy coding needn't keep it sharp.
                if (along > 60 && along < 72) continue;
                const Color color = picture.Get(x, y);
                ASSERT_EQ(color.red < 128, along < 66) << x << ", " << y;
            }
        }
    }
}

TEST_P(FilmTest, GivesTheSamePictureUntilTheNextIsDue) {
    Open(WriteFilm({}));
    const auto first = Get();
    Wait(39);
    // The sample itself is the same one, not merely a picture that looks alike.
    EXPECT_EQ(Get(), first);
    Wait(1);
    EXPECT_EQ(GetNumber(), 1);
    // The next picture went into another sample; one that is still held isn't written over.
    EXPECT_EQ(ReadNumber(first.Get()), 0);
}

TEST_P(FilmTest, BeginsAgainAfterAPause) {
    Open(WriteFilm({.count = 200}));
    EXPECT_EQ(GetNumber(), 0);
    // Picture 0 ends at 40 ms, so this request comes exactly 1000 ms after its end, and the film
    // goes on: 1040 / 40 = 26. The next comes 1001 ms after the end of picture 26, and the film
    // starts anew from the time of that request.
    Wait(40 + 1000);
    EXPECT_EQ(GetNumber(), 26);
    Wait(40 + 1001);
    EXPECT_EQ(GetNumber(), 0);
    Wait(80);
    EXPECT_EQ(GetNumber(), 2);
}

TEST_P(FilmTest, GoesOnWhenTheClockNeedsMoreThan32Bits) {
    // Starts 500 ms before the milliseconds pass 32 bits, which happens between pictures 12 and
    // 13. The constructor's time is replaced before the film is opened.
    KivTesting::SetTime(((uint64_t{1} << 32) - 500) * 1000);
    Open(WriteFilm({.count = 100}));
    for (int number = 0; number < 50; number++, Wait(40)) ASSERT_EQ(GetNumber(), number);
}

// Each picture takes 20 ms.
class SlowPool final : public HostPool {
public:
    SlowPool() : HostPool(64) {}
    KivResult GetSampleEx(const KivVideoFormatEx* format, IKivVideoSample** out, bool unused) override {
        // Moves the clock while the decoder is fetching a sample, so decoding seems to take this
        // long.
        KivTesting::AdvanceTime(20'000);
        return m_pool->GetSampleEx(format, out, unused);
    }
};

// Whoever wants a picture of it has others to care for, too.
TEST_P(FilmTest, ASlowFilmRunsSlower) {
    pool = KivPtr<IKivVideoSampleAllocator>(new SlowPool);
    Open(WriteFilm({.count = 100}));
    EXPECT_EQ(GetNumber(), 0);
    Wait(950);
    KivTesting::KeepLog(1);
    // More than twenty pictures fell due in the meantime. The decoder reads three, 20 ms each,
    // which is the cost of 60 in the log, and then shows the last of them.
    EXPECT_EQ(GetNumber(), 3) << "what was missed isn't all read";
    EXPECT_NE(KivTesting::TakeLog().find("get samples cost=60 num of samples=3 [this="), std::string::npos);
    // The next picture comes 60 ms later, as long as the reading took, and not after its usual 40.
    Wait(59);
    EXPECT_EQ(GetNumber(), 3);
    Wait(1);
    EXPECT_EQ(GetNumber(), 4);
}

TEST_P(FilmTest, SamplesOutlastTheDecoder) {
    Open(WriteFilm({}));
    Get();
    Wait(120);
    const auto held = Get();
    decoder.Reset();
    EXPECT_EQ(ReadNumber(held.Get()), 3);
}

class FilmThreadsTest : public FilmTest {};

// Each decoder has a thread of its own, and a pool that all share.
TEST_P(FilmThreadsTest, DecodersDontDisturbEachOther) {
    const std::string film = WriteFilm({.encoder = "libx264"});
    const std::string animation = WriteFilm({.encoder = "gif", .container = "gif"});
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++) {
        threads.emplace_back([&, type = i % 2 == 0 ? zel::ZelFilmFile : zel::ZelAnimationFile] {
            const std::string& path = type == zel::ZelFilmFile ? film : animation;
            for (int round = 0; round < 10; round++) {
                KivPtr<IKivImageDecoder> mine;
                ASSERT_EQ(CreateImageDecoder(mine.Out(), type, GetParam()), ZEL_S_OK);
                ASSERT_EQ(mine->SetData(path.data(), path.size(), round % 3), ZEL_S_OK);
                const auto held = KivAdopt(mine->GetSample(pool.Get()));
                // The sample is read after its decoder is gone, while other threads go on using
                // the pool.
                mine.Reset();
                ASSERT_TRUE(held);
                // A new decoder has to begin with picture 0. The number is checked for films
                // alone.
                ASSERT_TRUE(type != zel::ZelFilmFile || ReadNumber(held.Get()) == 0);
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
}

TEST_P(FilmTest, OpensAnotherFileAndFailsClosed) {
    EXPECT_EQ(CreateImageDecoder(nullptr, zel::ZelFilmFile, GetParam()), ZEL_E_INVALIDARG);
    ASSERT_EQ(CreateImageDecoder(decoder.Out(), zel::ZelFilmFile, GetParam()), ZEL_S_OK);
    EXPECT_EQ(decoder->GetDecoderKind(), kKivVideoFile);
    EXPECT_FALSE(Get());
    EXPECT_EQ(decoder->Seek(0), ZEL_S_OK);
    EXPECT_EQ(decoder->SetData("x", 0, 0), ZEL_E_INVALIDARG);
    EXPECT_EQ(decoder->SetData(nullptr, 1, 0), ZEL_E_INVALIDARG);

    // The path needs no end of its own.
    const std::string film = WriteFilm({});
    const std::string path = film + "no part of it";
    EXPECT_EQ(decoder->SetData(path.data(), film.size(), 0), ZEL_S_OK);
    // Without a pool there is no sample, but no picture is used up either: the next request still
    // gets picture 0.
    EXPECT_FALSE(KivAdopt(decoder->GetSample(nullptr)));
    EXPECT_EQ(GetNumber(), 0);
    Wait(80);
    EXPECT_EQ(GetNumber(), 2);
    EXPECT_EQ(decoder->Seek(0), ZEL_S_OK);
    EXPECT_EQ(GetNumber(), 0);
    // A file that doesn't exist and a directory. After the failure the film opened before is
    // closed as well, so no sample comes.
    for (const std::string& none : {path, KivPlatformHome()}) {
        EXPECT_EQ(decoder->SetData(none.data(), none.size(), 0), ZEL_E_FAIL) << none;
        EXPECT_FALSE(Get());
    }
    // A closed decoder lets go of the pool.
    pool->AddRef();
    // Release returns the count that remains; 1 means that the test holds the last reference.
    EXPECT_EQ(pool->Release(), 1u);
}

// Without this, gtest would number the variants instead of naming them.
constexpr auto kGetName = [](const testing::TestParamInfo<bool>& test) {
    return test.param ? "Library" : "System";
};
INSTANTIATE_TEST_SUITE_P(Decoders, FilmTest, testing::Bool(), kGetName);
INSTANTIATE_TEST_SUITE_P(Decoders, FilmThreadsTest, testing::Bool(), kGetName);

}  // namespace
}  // namespace kivtest
