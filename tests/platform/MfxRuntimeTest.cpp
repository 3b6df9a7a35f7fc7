/*
 * Runs the media runtime's encoder and decoder through sessions and holds their results against
 * FFmpeg, which decodes the same streams in Judge. Encoding takes two steps, Begin and Wait, and a
 * new size takes effect by Reset. Decoding takes whole pictures or pieces and collects outputs
 * with their time stamps. The later tests set versions, failures, hangs and time in the test
 * library, and check that the runtime's library gets unloaded.
 */
#include <atomic>
#include <thread>

#include "H264Judge.h"
#include "KivHardware.h"
#include "KivString.h"
#include "KivTesting.h"
#include "LoadedLibrary.h"
#include "MfxSession.h"
#include "NalUnits.h"

namespace {

using namespace mfx_test;

class MfxRuntime : public testing::Test {
protected:
    KivTestScope m_scope;
};

struct Prefix {
    int count = 0;
    int temporal_id = 0;
};

Prefix ReadPrefixes(std::span<const uint8_t> access_unit) {
    Prefix prefix;
    for (auto unit = TakeNalUnit(access_unit); !unit.empty(); unit = TakeNalUnit(access_unit)) {
        if (GetNalType(unit) != kNalPrefix) continue;
        ++prefix.count;
        // In an SVC prefix unit three extension bytes follow the header byte, and the top three
        // bits of the last hold the temporal layer: 0x5F >> 5 is 2. Of several prefixes the last
        // one counts.
        prefix.temporal_id = unit[3] >> 5;
    }
    return prefix;
}

// Of every size and after each change, FFmpeg sees what was given.
TEST_F(MfxRuntime, CodesWhatFFmpegDecodes) {
    Runtime runtime;
    Encoder encoder(runtime, 640, 360);
    ASSERT_EQ(encoder.Init(), MFX_ERR_NONE);
    Judge judge;
    int time = 0;
    const struct { int width, height; } cases[] = {{640, 360}, {320, 180}, {322, 178}, {640, 360}};
    for (const auto& [width, height] : cases) {
        encoder.SetSize(width, height);
        ASSERT_EQ(encoder.Query(), MFX_ERR_NONE);
        ASSERT_EQ(encoder.Reset(), MFX_ERR_NONE);
        for (int i = 0; i < 6; ++i, ++time) {
            const Picture picture = MakePicture(width, height, time);
            const auto decoded = judge.Decode(encoder.Encode(picture, time * 33, i == 4));
            ASSERT_TRUE(decoded) << time;
            EXPECT_GT(GetLumaPsnr(*decoded, picture), 33) << width << " " << i;
            // Milliseconds become units of a 90 kHz clock: picture 2 goes in at 66 and comes out
            // at 5940.
            EXPECT_EQ(encoder.output.TimeStamp, mfxU64(time * 33 * 90));
            const bool key = encoder.output.FrameType & MFX_FRAMETYPE_IDR;
            EXPECT_EQ(key, i == 0 || i == 4) << time;
        }
    }
    // The height of 640 exceeds the 360 the encoder began with, so Reset refuses it, though the
    // number of pixels is the same.
    encoder.SetSize(360, 640);
    EXPECT_EQ(encoder.Reset(), MFX_ERR_INCOMPATIBLE_VIDEO_PARAM);
}

// Each slice tells its layer, and a stream without its upper layers is intact.
TEST_F(MfxRuntime, LayersCanBeLeftOut) {
    constexpr int kLayers[] = {0, 2, 1, 2};
    Runtime runtime;
    Encoder encoder(runtime, 640, 360, 3);
    ASSERT_EQ(encoder.Init(), MFX_ERR_NONE);
    Judge all, base;
    for (int time = 0; time < 16; ++time) {
        const Picture picture = MakePicture(640, 360, time);
        const Bytes unit = encoder.Encode(picture, time * 33);
        const Prefix prefix = ReadPrefixes(unit);
        EXPECT_EQ(prefix.count, 4);
        EXPECT_EQ(prefix.temporal_id, kLayers[time % 4]) << time;
        const auto decoded = all.Decode(unit);
        ASSERT_TRUE(decoded);
        EXPECT_GT(GetLumaPsnr(*decoded, picture), 33) << time;
        // base gets only pictures 0, 4, 8 and 12. If one of them referred to an upper layer, its
        // decoding would differ from that of the whole stream.
        if (prefix.temporal_id == 0) {
            EXPECT_EQ(base.Decode(unit), decoded) << time;
        }
    }
}

TEST_F(MfxRuntime, RegionsAndLimitsSetTheQuality) {
    constexpr PictureArea kRegion = {64, 64, 128, 96};
    mfxExtEncoderROI regions{};
    regions.Header = {MFX_EXTBUFF_ENCODER_ROI, sizeof(regions)};
    regions.NumROI = 1;
    regions.ROIMode = MFX_ROI_MODE_QP_DELTA;
    // These are edges, left, top, right and bottom, where kRegion has a width and height: 192 - 64
    // = 128 and 160 - 64 = 96. The change of -2 asks for a finer quantiser there.
    regions.ROI[0] = {64, 64, 192, 160, {-2}, {}};
    mfxExtBuffer* buffer = &regions.Header;

    Runtime runtime;
    // 0: as the rate asks.
    const auto code = [&](int quantiser, bool with_region = false) {
        Encoder encoder(runtime, 640, 352);
        encoder.quantisers.MinQPP = encoder.quantisers.MaxQPP = static_cast<mfxU8>(quantiser);
        encoder.control.ExtParam = &buffer;
        // The buffer is attached either way, and the count of 0 or 1 decides whether it is read.
        encoder.control.NumExtParam = with_region;
        EXPECT_EQ(encoder.Init(), MFX_ERR_NONE);
        const Picture picture = MakePicture(640, 352, 0);
        const auto decoded = Judge().Decode(encoder.Encode(picture, 0));
        encoder.Close();
        return GetLumaPsnr(decoded.value_or(Picture()), picture, kRegion);
    };
    EXPECT_GT(code(20), code(40) + 5);
    EXPECT_GT(code(0, true), code(0) + 1);
}

// What comes back early shows: the planes are read in the wait.
TEST_F(MfxRuntime, ReadsThePictureInTheWait) {
    Runtime runtime;
    Encoder encoder(runtime, 320, 192);
    ASSERT_EQ(encoder.Init(), MFX_ERR_NONE);
    Surface surface(MakePicture(320, 192, 0));
    mfxSyncPoint sync_point = nullptr;
    ASSERT_EQ(encoder.Begin(surface, sync_point), MFX_ERR_NONE);
    EXPECT_EQ(surface.record.Data.Locked, 1);
    mfxSyncPoint second = nullptr;
    EXPECT_EQ(encoder.Begin(surface, second), MFX_WRN_DEVICE_BUSY);
    const Picture later = MakePicture(320, 192, 100);
    // Overwrites the pixels after Begin. Only if the wait reads them does the output resemble the
    // later picture, so a caller must leave a surface unchanged until Locked falls back to 0.
    std::ranges::copy(Surface(later).pixels, surface.pixels.begin());
    ASSERT_EQ(runtime.Wait(sync_point), MFX_ERR_NONE);
    EXPECT_EQ(surface.record.Data.Locked, 0);
    const auto decoded = Judge().Decode(encoder.GetOutput());
    ASSERT_TRUE(decoded);
    EXPECT_GT(GetLumaPsnr(*decoded, later), 33);
    EXPECT_EQ(runtime.Wait(sync_point), MFX_ERR_INVALID_HANDLE);
}

struct CodedPicture {
    Bytes unit;
    Decoder::Output expected;  // as FFmpeg decodes it
};

std::vector<CodedPicture> MakeStream(const Runtime& runtime, std::initializer_list<std::pair<int, int>> sizes) {
    std::vector<CodedPicture> stream;
    Encoder encoder(runtime, 640, 640);
    encoder.Init();
    Judge judge;
    for (const auto& [width, height] : sizes) {
        encoder.SetSize(width, height);
        EXPECT_EQ(encoder.Reset(), MFX_ERR_NONE);
        for (int i = 0; i < 4; ++i) {
            const int time = static_cast<int>(stream.size());
            Bytes unit = encoder.Encode(MakePicture(width, height, time), time * 33);
            // Expected stamps are the picture's index, which the decode tests pass in with the
            // unit, not the milliseconds given to the encoder.
            Decoder::Output expected = {judge.Decode(unit).value_or(Picture()), mfxU64(time)};
            stream.push_back({std::move(unit), std::move(expected)});
        }
    }
    encoder.Close();
    return stream;
}

TEST_F(MfxRuntime, DecodesAsFFmpegDoes) {
    Runtime runtime;
    // Smaller pictures go into the same surfaces, larger ones need a new start with the same bytes.
    const auto stream = MakeStream(runtime, {{426, 240}, {90, 160}, {180, 320}, {360, 640}});
    Decoder decoder(runtime);
    ASSERT_EQ(decoder.Open(stream[0].unit), MFX_ERR_NONE);
    std::vector<Decoder::Output> outputs;
    int starts = 1;
    for (const auto& [unit, expected] : stream) {
        // 90x160 fits the surfaces for 426x240, but 320 rows and then 640 rows don't: with the
        // first Open that makes three starts. A refused unit is given again after the new start,
        // or its picture would be lost. The limit of 3 also ends the loop if starting again
        // doesn't help.
        while (decoder.Decode(unit, expected.time_stamp, true, outputs) != MFX_ERR_MORE_DATA) {
            decoder.Close();
            ASSERT_EQ(decoder.Open(unit), MFX_ERR_NONE);
            ASSERT_LE(++starts, 3);
        }
        ASSERT_FALSE(outputs.empty());
        EXPECT_EQ(outputs.back(), expected) << expected.time_stamp;
    }
    EXPECT_EQ(outputs.size(), stream.size());
    EXPECT_EQ(starts, 3);
}

// Pieces of any length: a picture comes when the next one begins, and the last one when nothing follows.
TEST_F(MfxRuntime, DecodesPieces) {
    Runtime runtime;
    const auto stream = MakeStream(runtime, {{320, 180}});
    Decoder decoder(runtime);
    ASSERT_EQ(decoder.Open(stream[0].unit), MFX_ERR_NONE);
    std::vector<Decoder::Output> outputs;
    for (size_t i = 0; i < stream.size(); ++i) {
        const Bytes& unit = stream[i].unit;
        for (size_t start = 0; start < unit.size(); start += 777) {
            const Bytes piece(unit.begin() + start, unit.begin() + std::min(start + 777, unit.size()));
            EXPECT_EQ(decoder.Decode(piece, stream[i].expected.time_stamp, false, outputs), MFX_ERR_MORE_DATA);
            // The first piece of unit i ends picture i - 1, so i outputs are there from then on,
            // and picture i waits for the next unit. It must still bear its own stamp, though the
            // next one's is passed by then.
            EXPECT_EQ(outputs.size(), i) << start;
        }
    }
    EXPECT_EQ(decoder.Flush(outputs), MFX_ERR_MORE_DATA);
    ASSERT_EQ(outputs.size(), stream.size());
    for (size_t i = 0; i < stream.size(); ++i) EXPECT_EQ(outputs[i], stream[i].expected) << i;
}

TEST_F(MfxRuntime, CorrectsWhatCanNotBe) {
    KivTesting::SetSystemValue("MFXQueryVersion", "1.5");
    Runtime runtime;
    mfxVersion version{};
    EXPECT_EQ(MFX_CALL(runtime, MFXQueryVersion, &version), MFX_ERR_NONE);
    EXPECT_TRUE(version.Major == 1 && version.Minor == 5);
    Encoder encoder(runtime, 640, 360, 2);
    EXPECT_EQ(encoder.Query(), MFX_ERR_UNSUPPORTED);  // quantiser limits came later
    KivTesting::SetSystemValue("MFXQueryVersion", nullptr);

    encoder.param.mfx.GopRefDist = 3;
    encoder.param.mfx.FrameInfo.CropH = 4000;
    encoder.quantisers.MinQPP = 40;
    encoder.quantisers.MaxQPP = 30;
    // Query writes back values it can use: 360 rows rounded up to a multiple of 16 give 23 * 16 =
    // 368, and the lower quantiser limit drops to the upper one. The next Query then finds nothing
    // to change.
    EXPECT_EQ(encoder.Query(), MFX_WRN_INCOMPATIBLE_VIDEO_PARAM);
    EXPECT_EQ(encoder.param.mfx.GopRefDist, 1);
    EXPECT_EQ(encoder.param.mfx.FrameInfo.CropH, 368);
    EXPECT_EQ(encoder.quantisers.MinQPP, 30);
    EXPECT_EQ(encoder.Query(), MFX_ERR_NONE);
    // Init refuses the bad scale and leaves it in place. Query refuses it too but repairs the
    // settings, so the Init after it succeeds.
    encoder.layers.Layer[1].Scale = 3;
    EXPECT_EQ(encoder.Init(), MFX_ERR_INVALID_VIDEO_PARAM);
    EXPECT_EQ(encoder.Query(), MFX_ERR_UNSUPPORTED);
    EXPECT_EQ(encoder.Init(), MFX_ERR_NONE);
}

using MfxFailures = MfxRuntime;

// The alias gives this test a suite name of its own on the same fixture.
TEST_F(MfxFailures, ComeAsTestsOrder) {
    Runtime runtime;
    Encoder encoder(runtime, 320, 192);
    KivTesting::FailNext("MFXVideoENCODE_Init", static_cast<uint32_t>(MFX_ERR_DEVICE_FAILED));
    EXPECT_EQ(encoder.Init(), MFX_ERR_DEVICE_FAILED);
    KivTesting::FailNext("MFXVideoENCODE_Init", KivTesting::kRuntimeThrows);
    EXPECT_THROW(encoder.Init(), std::exception);
    // The call answers success without starting anything, which the Reset after it shows.
    KivTesting::FailNext("MFXVideoENCODE_Init", KivTesting::kRuntimeOnlyAnswers);
    EXPECT_EQ(encoder.Init(), MFX_ERR_NONE);
    EXPECT_EQ(encoder.Reset(), MFX_ERR_NOT_INITIALIZED);
    KivTesting::FailNext("MFXVideoENCODE_Init", MFX_WRN_PARTIAL_ACCELERATION);
    EXPECT_EQ(encoder.Init(), MFX_WRN_PARTIAL_ACCELERATION);
    EXPECT_EQ(encoder.Reset(), MFX_ERR_NONE);
    KivTesting::FailNext("MFXVideoENCODE_Close", KivTesting::kRuntimeAborts);
    // This style runs the test anew in a child process up to the fatal call. Close runs only
    // there, so the encoder here stays open for what follows.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_DEATH(encoder.Close(), "");

    // A wait that hangs ends by its own limit, any other call when the test says so.
    KivTesting::SetTime(0);
    Surface surface(MakePicture(320, 192, 0));
    mfxSyncPoint sync_point = nullptr;
    ASSERT_EQ(encoder.Begin(surface, sync_point), MFX_ERR_NONE);
    KivTesting::FailNext("MFXVideoCORE_SyncOperation", KivTesting::kRuntimeHangs);
    KivTesting::FailNext("MFXVideoENCODE_Close", KivTesting::kRuntimeHangs);
    std::atomic<mfxStatus> waited = MFX_ERR_UNKNOWN;
    std::atomic<mfxStatus> closed = MFX_ERR_UNKNOWN;
    // The clock is moved again and again, since a single step could come before the thread has
    // begun to wait. Until the call returns, waited stays at the unknown error.
    std::jthread waiting([&] { waited = runtime.Wait(sync_point, 6000); });
    while (waited == MFX_ERR_UNKNOWN) KivTesting::AdvanceTime(1'000'000);
    EXPECT_EQ(waited, MFX_WRN_IN_EXECUTION);
    EXPECT_EQ(runtime.Wait(sync_point), MFX_ERR_NONE);
    std::jthread closing([&] { closed = encoder.Close(); });
    // Time alone doesn't end Close. Only EndHangs does, repeated because the thread may not have
    // reached the hang yet.
    KivTesting::AdvanceTime(3600'000'000);
    EXPECT_EQ(closed, MFX_ERR_UNKNOWN);
    while (closed == MFX_ERR_UNKNOWN) KivTesting::EndHangs();
    EXPECT_EQ(closed, MFX_ERR_NONE);
}

// Also with a session that nobody closed, since its driver hung.
TEST_F(MfxRuntime, LeavesNothingBehind) {
    KivTesting::InstallRuntime("libmfxhw64.dll", "%ProgramW6432%\\Intel\\Media SDK");
    char path[MAX_PATH];
    ASSERT_LT(ExpandEnvironmentStringsA("%ProgramW6432%\\Intel\\Media SDK\\libmfxhw64.dll", path, MAX_PATH),
              MAX_PATH);
    // The test's own reference keeps the library loaded past the session. Once FreeLibrary gives
    // it up, a reference left by the session would keep the library in memory and fail the check.
    const HMODULE installed = LoadLibraryW(KivStringToWString(path).c_str());
    EXPECT_TRUE(installed);
    {
        Runtime runtime;
        Encoder encoder(runtime, 320, 192);
        EXPECT_EQ(encoder.Init(), MFX_ERR_NONE);
        encoder.Encode(MakePicture(320, 192, 0), 0);
        runtime.LeaveOpen();
    }
    EXPECT_TRUE(IsLibraryLoaded("libmfxhw64.dll"));
    FreeLibrary(installed);
    EXPECT_FALSE(IsLibraryLoaded("libmfxhw64.dll"));
    KivTesting::RemoveRuntimes();
    EXPECT_FALSE(LoadLibraryW(KivStringToWString(path).c_str()));
}

}  // namespace
