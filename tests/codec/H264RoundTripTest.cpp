#include "CodecSession.h"

namespace kivtest {
namespace {

using H264RoundTrip = CallTest;

const std::vector<Stream> kSizes = {
    {88, 50, 50000}, {176, 100, 120000}, {352, 200, 300000}, {704, 400, 800000}};

// What one receiver makes of a stream, and what others make of the same bytes.
struct Receiver {
    explicit Receiver(uint32_t codec_type) : decoder(MakeDecoder(shown, zel::ZelI420, codec_type)) {}

    void Take(const AccessUnit& unit, size_t place) {
        ASSERT_EQ(Decode(*decoder, unit), ZEL_S_OK);
        ASSERT_EQ(shown.pictures.size(), 1u);
        const DecoderOwner::Shown picture = std::exchange(shown.pictures, {}).front();
        EXPECT_EQ(picture.time_stamp, unit.time_stamp);
        EXPECT_EQ(unit.frame_type == KIV_FRAME_IDR, place == 0);
        const auto expected = judge.Decode(unit.bytes);
        EXPECT_TRUE(expected && picture.picture == *expected);
        last = picture.picture;
        if (unit.temporal_id > 0) return;
        ++base_pictures;
        const auto alone = base_judge.Decode(unit.bytes);
        EXPECT_TRUE(alone && *alone == last) << "without the upper temporal layers";
    }

    DecoderOwner shown;
    KivPtr<IKivDecoder> decoder;
    Judge judge;
    Judge base_judge;
    Picture last;
    int base_pictures = 0;
};

TEST_F(H264RoundTrip, EveryStreamShowsTheSamePicturesInTheEngineAndElsewhere) {
    const int pictures = PictureCount(9);
    for (size_t count = 1; count <= kSizes.size(); ++count) {
        const uint32_t codec_type = count % 2 ? KIV_CODEC_H264_SCALABLE : KIV_CODEC_H264;
        SCOPED_TRACE(testing::Message() << count << " streams of codec type " << codec_type);
        EncoderOwner owner;
        const auto encoder = MakeEncoder(MakeRecord({kSizes.end() - count, kSizes.end()}, codec_type), owner);
        ASSERT_TRUE(encoder);
        std::vector<std::unique_ptr<Receiver>> receivers(count);
        for (auto& receiver : receivers) receiver = std::make_unique<Receiver>(codec_type);

        Picture source;
        for (int time = 0; time < pictures; ++time) {
            source = MakePicture(704, 400, time);
            ASSERT_EQ(Encode(*encoder, source, time), ZEL_S_OK);
            ASSERT_EQ(owner.streams.size(), count);
            for (auto& [stream, units] : owner.streams) {
                SCOPED_TRACE(testing::Message() << "stream " << stream << ", picture " << time);
                ASSERT_EQ(units.size(), 1u);
                receivers[stream]->Take(std::exchange(units, {}).front(), time);
                if (HasFatalFailure()) return;
            }
        }
        for (size_t stream = count; stream-- > 0; source = Halve(source)) {
            const Receiver& receiver = *receivers[stream];
            EXPECT_GT(GetLumaPsnr(receiver.last, source), 30) << stream;
            EXPECT_EQ(receiver.base_pictures, (pictures + 3) / 4);
            EXPECT_EQ(receiver.shown.key_frames_lost, 0);
        }
    }
}

TEST_F(H264RoundTrip, TheFourSmallestOfSixStreamsServeAllReceivers) {
    const auto encoder = MakeEncoder(
        MakeRecord({{64, 36, 1}, {96, 54, 1}, {160, 90, 1}, {320, 180, 1}, {480, 270, 1}, {640, 360, 1}}),
        m_owner);
    Run(*encoder, 2);
    ASSERT_EQ(m_owner.streams.size(), 4u);
    const KivEncodedOutput& top = m_owner.streams[3].back().last;
    EXPECT_EQ(top.width, 320u);
    EXPECT_EQ(top.stream_count, 4u);
    EXPECT_EQ(Bytes(top.vids, top.vids + top.vid_count), (Bytes{23, 24, 25}));
}

}  // namespace
}  // namespace kivtest
