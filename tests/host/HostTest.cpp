/*
 * Uses the library the way a host program does, from the exported functions alone. One test codes
 * and decodes plain pictures with each codec, one decodes the same picture until its window has
 * moved to a face, and one sends pictures through two channels of an engine over a direct link.
 * Loopback joins encoder and decoder in the first two: it gathers coded bytes in unit, which the
 * test passes on to the decoder, and takes the decoded pictures back.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <thread>
#include <vector>

#include "DrawnPerson.h"
#include "EngineHost.h"
#include "MakeAllocator.h"
#include "SilentDecoderSink.h"

namespace {

using namespace torva;

// Hands each coded picture to a decoder and counts what comes out.
class Loopback final : public IKivDataSink, public IKivEncoderSink, public kivtest::SilentDecoderSink {
public:
    KivResult OnOutputData(const KivEncodedOutput* output) override {
        // Appended, not assigned, as a picture may arrive in several pieces. The test has to clear
        // unit before the next picture.
        unit.insert(unit.end(), output->bs_buf, output->bs_buf + output->nTotalLen);
        return ZEL_S_OK;
    }
    KivResult GetMetadataUnit(uint32_t, const KivEncodedOutput*, KivMetadataUnit*) override { return ZEL_S_OK; }
    void OnEncodeParamChanged(uint32_t, uint32_t, float, uint32_t, uint32_t, float) override {}
    void OnCaptureFrameRateChanged(float) override {}
    void OnEncoderOutputBytesInfo(const KivOutputBytesInfo*) override {}
    void OnEncoderIDRFrame(uint32_t, uint32_t) override {}
    void OnEncodeContentChanged(uint32_t, uint32_t) override {}
    KivResult OnDecoded(IKivVideoSample* sample, uint8_t with_errors) override {
        // Pictures decoded with errors are not counted, so the totals the tests check stand for
        // intact ones.
        pictures += with_errors == 0;
        uint32_t count = 1, tag = 0;
        sample->GetRectListA(&window, &count, &tag);
        return ZEL_S_OK;
    }

    std::vector<uint8_t> unit;
    int pictures = 0;
    KivRect window{};  // that came with the last one
};

// Describes a single stream, so only index 0 of each array is filled and the counts are 1. The bit
// rate grows with the picture: 320 x 180 x 5 = 288000 bits a second, and 1152000 for 640x360.
KivEncodeParam MakeRecord(KivCodecType codec, uint32_t width, uint32_t height) {
    KivEncodeParam record{};
    record.codec_array[0] = codec;
    record.mode_num = record.stream_count = 1;
    record.rc_mode = 2;
    record.denoise_mode = -1;
    record.encode_width[0] = width;
    record.encode_height[0] = height;
    record.encode_frame_rate[0] = 30;
    record.max_target_bitrate[0] = record.max_bitrate[0] = width * height * 5;
    record.uProfileLevelIdc[0] = 66 << 16 | 31;
    return record;
}

class Host : public testing::TestWithParam<KivCodecType> {};

TEST_P(Host, CodesAndDecodesWithTheLibraryAlone) {
    // No TorvaKivInit comes first here, unlike in the two tests below.
    const KivEncodeParam record = MakeRecord(GetParam(), 320, 180);
    const auto allocator = kivtest::MakeAllocator();
    Loopback loopback;
    uint32_t ware_type = 0;
    IKivEncoder* const encoder = TorvaKivCreateVideoEncoder(&record, &ware_type, &loopback, nullptr);
    ASSERT_NE(encoder, nullptr) << "the engine finds its codec beside itself, wherever the host lies";
    encoder->SetDataSink(&loopback);
    IKivDecoder* const decoder =
        TorvaKivCreateVideoDecoder(zel::ZelI420, GetParam(), 0, &loopback, allocator.Get());
    ASSERT_NE(decoder, nullptr);

    // Ten pictures, at 0 to 297 milliseconds. The check at the end asks for five, which leaves
    // room for a codec that holds some back.
    for (uint32_t time = 0; time < 300; time += 33) {
        const KivVideoFormat format{zel::ZelI420, 320, 180, 30, time, 0, 0};
        KivPtr<IKivVideoSample> sample;
        ASSERT_EQ(allocator->GetSample(&format, sample.Out(), false), ZEL_S_OK);
        uint8_t* data = nullptr;
        uint32_t size = 0;
        sample->GetDataPointer(&data);
        sample->GetDataLength(&size);
        // Fills all planes with one value that differs from picture to picture. It wraps past 255,
        // so 264 becomes 8.
        std::fill_n(data, size, static_cast<uint8_t>(time));
        EXPECT_EQ(encoder->EncodeFrame(sample.Get()), ZEL_S_OK);
        uint8_t picture_out = 0;
        // The encoder may have put nothing out for this picture, and then there is nothing to
        // decode.
        if (!loopback.unit.empty()) {
            // Decoders get AV1 behind a start code, too.
            if (GetParam() == KIV_CODEC_AV1) loopback.unit.insert(loopback.unit.begin(), 4, 0);
            decoder->DecodeFrame(time, loopback.unit.data(), static_cast<int32_t>(loopback.unit.size()),
                                 &picture_out, 1);
        }
        loopback.unit.clear();
    }
    EXPECT_GE(loopback.pictures, 5);
    TorvaKivDestroyVideoDecoder(decoder);
    TorvaKivDestroyVideoEncoder(encoder);
}

INSTANTIATE_TEST_SUITE_P(Codecs, Host, testing::Values(KIV_CODEC_H264, KIV_CODEC_AV1));

TEST(HostOfADecoder, GetsAWindowThatFollowsAFace) {
    constexpr int kWidth = 640, kHeight = 360;
    // The fixed seed draws the same ground in each run, so finding the face does not depend on
    // luck.
    std::minstd_rand random(5);
    kivtest::BgrPicture drawn = MakeGround(kivtest::Ground::kPlain, kWidth, kHeight, random);
    Draw(drawn, {500, 150, 100, 2.8, {224, 172, 130}, {30, 25, 20}, {40, 60, 160}});

    ASSERT_EQ(TorvaKivInit(0), ZEL_S_OK);
    const auto allocator = kivtest::MakeAllocator();
    const KivVideoFormat format{zel::ZelBGR24, kWidth, kHeight, 30, 33, 0, 0};
    KivPtr<IKivVideoSample> sample;
    ASSERT_EQ(allocator->GetSample(&format, sample.Out(), false), ZEL_S_OK);
    uint8_t* data = nullptr;
    sample->GetDataPointer(&data);
    std::copy(drawn.data.begin(), drawn.data.end(), data);

    Loopback loopback;
    const KivEncodeParam record = MakeRecord(KIV_CODEC_H264, kWidth, kHeight);
    uint32_t ware_type = 0;
    IKivEncoder* const encoder = TorvaKivCreateVideoEncoder(&record, &ware_type, &loopback, nullptr);
    ASSERT_NE(encoder, nullptr);
    encoder->SetDataSink(&loopback);
    EXPECT_EQ(encoder->EncodeFrame(sample.Get()), ZEL_S_OK);
    // The coded picture stays in loopback.unit, which this test never clears, so the encoder can
    // go before the decoder is made.
    TorvaKivDestroyVideoEncoder(encoder);

    IKivDecoder* const decoder =
        TorvaKivCreateVideoDecoder(zel::ZelI420, KIV_CODEC_H264, 0, &loopback, allocator.Get());
    ASSERT_NE(decoder, nullptr);
    decoder->SetDecoderFlag(1);
    int shown = 0;
    // Shows the same coded picture again and again until the window reaches the right edge, x =
    // 640 - 360 = 280. After 1000 rounds, at least 20 seconds, it gives up and the check below
    // fails.
    for (; shown < 1000 && loopback.window.x != kWidth - kHeight; ++shown) {
        // Gives the search for a face time to run beside the decoding. The first round does not
        // wait, so that the window before any find can be checked.
        if (shown > 0) std::this_thread::sleep_for(std::chrono::milliseconds(20));
        uint8_t picture_out = 0;
        decoder->DecodeFrame(static_cast<uint32_t>(shown) * 33, loopback.unit.data(),
                             static_cast<int32_t>(loopback.unit.size()), &picture_out, 1);
        if (shown == 0) {
            // A square as high as the picture starts in the middle: (640 - 360) / 2 = 140.
            EXPECT_EQ(loopback.window, (KivRect{140, 0, kHeight, kHeight})) << "nobody was found yet";
        }
    }
    EXPECT_EQ(loopback.window, (KivRect{kWidth - kHeight, 0, kHeight, kHeight}));
    // The loop leaves shown at the number of decoded units, so each call must have delivered its
    // picture, including those before the face was found.
    EXPECT_EQ(loopback.pictures, shown) << "none waits for a face";
    TorvaKivDestroyVideoDecoder(decoder);
    EXPECT_EQ(TorvaKivUninit(), ZEL_S_OK);
}

TEST(HostOfACall, SendsAndReceivesThroughTwoChannelsOfAnEngine) {
    ASSERT_EQ(TorvaKivInit(0), ZEL_S_OK);
    {
        kivtest::DirectLink link;
        const KivPtr window(new kivtest::PictureCounter);
        KivPtr<IKivEngine> engine;
        ASSERT_EQ(TorvaKivCreateEngine(engine.Out()), ZEL_S_OK);
        KivPtr<IKivVideoListenChannel> receiver;
        ASSERT_EQ(
            engine->CreateVideoListenChannel(1, 1, zel::ZelI420, KIV_CODEC_H264, 0, nullptr, receiver.Out()),
            ZEL_S_OK);
        receiver->SetRTPChannel(&link);
        receiver->AppendVideoDeliverer(window.Get());
        // The receiver listens before the sender starts, so the first pictures, which the later
        // ones build on, are not missed.
        ASSERT_EQ(receiver->Start(), ZEL_S_OK);
        KivPtr<IKivVideoSourceChannel> sender;
        ASSERT_EQ(engine->CreateVideoSourceChannel(2, 0, KIV_SOURCE_VIDEO, nullptr, sender.Out()), ZEL_S_OK);
        ASSERT_EQ(kivtest::StartSending(*sender, link), ZEL_S_OK);

        uint32_t time = 1000;
        EXPECT_TRUE(kivtest::ShowPictures(*sender, *kivtest::MakeAllocator(), *window, 10, time));
        EXPECT_EQ(window->width, 320u);
    }
    EXPECT_EQ(TorvaKivUninit(), ZEL_S_OK);
}

}  // namespace
