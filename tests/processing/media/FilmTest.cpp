#include <gtest/gtest.h>

#include <cstring>

#include "HostPools.h"
#include "IKivVideoSampleAllocator.h"
#include "KivImageDecoders.h"
#include "KivMFPlatform.h"
#include "KivTesting.h"
#include "MakeAllocator.h"
#include "MediaFiles.h"

using namespace torva;

namespace kivtest {
namespace {

constexpr uint32_t kFilm = 24;  // a host's image type

// Both decoders of films. The parameter: the media library's.
class FilmTest : public testing::TestWithParam<bool> {
protected:
    FilmTest() {
        KivTesting::SetTime(1'000'000);
        EXPECT_EQ(KivMFInit(), ZEL_S_OK);
    }
    ~FilmTest() override { KivMFUninit(); }

    void Open(const std::string& path, uint32_t strategy = kKivDecoderByFile) {
        ASSERT_EQ(CreateImageDecoder(decoder.Out(), kFilm, GetParam()), ZEL_S_OK);
        ASSERT_EQ(decoder->SetData(path.data(), path.size(), strategy), ZEL_S_OK);
    }
    KivPtr<IKivVideoSample> Get() { return KivAdopt(decoder->GetSample(pool.Get())); }
    int GetNumber() { return ReadNumber(Get().Get()); }
    static void Wait(uint64_t ms) { KivTesting::AdvanceTime(ms * 1000); }

    KivTestScope scope;
    KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
    KivPtr<IKivImageDecoder> decoder;
};

TEST_P(FilmTest, PlaysAtItsOwnSpeedHoweverOftenItIsAsked) {
    const std::string slow = WriteFilm({.count = 24, .rate = 25});
    const std::string odd = WriteFilm({.count = 35, .rate = 29});
    for (const uint64_t interval : {10, 33, 100, 990}) {
        Open(slow);
        for (uint64_t time = 0; time < 20'000; time += interval, Wait(interval))
            ASSERT_EQ(GetNumber(), time / 40 % 24) << time << " ms, asked every " << interval;
        Open(odd);
        for (uint64_t time = 0; time < 20'000; time += interval, Wait(interval)) {
            const int late = (static_cast<int>(time * 29 / 1000) - GetNumber() + 35) % 35;
            ASSERT_TRUE(late == 0 || late == 1 || late == 34) << time << " ms, asked every " << interval;
        }
    }
}

TEST_P(FilmTest, GivesTheSamePictureUntilTheNextIsDue) {
    Open(WriteFilm({}));
    const auto first = Get();
    Wait(39);
    EXPECT_EQ(Get(), first);
    Wait(1);
    EXPECT_EQ(GetNumber(), 1);
    EXPECT_EQ(ReadNumber(first.Get()), 0);
}

TEST_P(FilmTest, BeginsAgainAfterAPause) {
    Open(WriteFilm({.count = 200}));
    EXPECT_EQ(GetNumber(), 0);
    Wait(40 + 1000);
    EXPECT_EQ(GetNumber(), 26);
    Wait(40 + 1001);
    EXPECT_EQ(GetNumber(), 0);
    Wait(80);
    EXPECT_EQ(GetNumber(), 2);
}

TEST_P(FilmTest, GoesOnWhenTheClockNeedsMoreThan32Bits) {
    KivTesting::SetTime(((uint64_t{1} << 32) - 500) * 1000);
    Open(WriteFilm({.count = 100}));
    for (int number = 0; number < 50; number++, Wait(40)) ASSERT_EQ(GetNumber(), number);
}

// Each picture takes 20 ms.
class SlowPool final : public HostPool {
public:
    SlowPool() : HostPool(64) {}
    KivResult GetSampleEx(const KivVideoFormatEx* format, IKivVideoSample** out, bool unused) override {
        KivTesting::AdvanceTime(20'000);
        return m_pool->GetSampleEx(format, out, unused);
    }
};

TEST_P(FilmTest, TellsOfSlowCallsAndTheirPictures) {
    pool = KivPtr<IKivVideoSampleAllocator>(new SlowPool);
    Open(WriteFilm({.count = 10}));
    EXPECT_EQ(GetNumber(), 0);
    Wait(950);
    KivTesting::KeepLog(1);
    EXPECT_EQ(GetNumber(), 4);
    EXPECT_NE(KivTesting::TakeLog().find("get samples cost=480 num of samples=24 [this="), std::string::npos);
}

TEST_P(FilmTest, SamplesOutlastTheDecoder) {
    Open(WriteFilm({}));
    Get();
    Wait(120);
    const auto held = Get();
    decoder.Reset();
    EXPECT_EQ(ReadNumber(held.Get()), 3);
}

TEST_P(FilmTest, OpensAnotherFileAndFailsClosed) {
    EXPECT_EQ(CreateImageDecoder(nullptr, kFilm, GetParam()), ZEL_E_INVALIDARG);
    ASSERT_EQ(CreateImageDecoder(decoder.Out(), kFilm, GetParam()), ZEL_S_OK);
    EXPECT_EQ(decoder->GetDecoderKind(), kKivVideoFile);
    EXPECT_FALSE(Get());
    EXPECT_EQ(decoder->Seek(0), ZEL_S_OK);
    EXPECT_EQ(decoder->SetData("x", 0, 0), ZEL_E_INVALIDARG);
    EXPECT_EQ(decoder->SetData(nullptr, 1, 0), ZEL_E_INVALIDARG);

    // The path needs no end of its own.
    const std::string film = WriteFilm({});
    const std::string path = film + "no part of it";
    EXPECT_EQ(decoder->SetData(path.data(), film.size(), 0), ZEL_S_OK);
    EXPECT_FALSE(KivAdopt(decoder->GetSample(nullptr)));
    EXPECT_EQ(GetNumber(), 0);
    Wait(80);
    EXPECT_EQ(GetNumber(), 2);
    EXPECT_EQ(decoder->Seek(0), ZEL_S_OK);
    EXPECT_EQ(GetNumber(), 0);
    EXPECT_EQ(decoder->SetData(path.data(), path.size(), 0), ZEL_E_FAIL);
    EXPECT_FALSE(Get());
}

INSTANTIATE_TEST_SUITE_P(Decoders, FilmTest, testing::Bool(),
                         [](const auto& test) { return test.param ? "Library" : "System"; });

}  // namespace
}  // namespace kivtest
