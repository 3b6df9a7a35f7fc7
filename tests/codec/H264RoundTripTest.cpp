#include "CodecSession.h"

namespace kivtest {
namespace {

class H264RoundTrip : public testing::Test {
protected:
    // Pictures of a 30 Hz camera, from `first` on.
    void Encode(IKivEncoder& encoder, int first, int count, int width = 640, int height = 360) {
        for (int i = first; i < first + count; ++i) {
            const auto sample = MakeSample(*m_allocator, MakePicture(width, height, i), TimeOf(i));
            ASSERT_EQ(encoder.EncodeFrame(sample.Get()), ZEL_S_OK) << i;
        }
    }
    static uint32_t TimeOf(int picture) { return 1000 + picture * 100 / 3; }

    KivTestScope m_scope;
    KivPtr<IKivVideoSampleAllocator> m_allocator = MakeAllocator();
    EncoderOwner m_owner;
};

TEST_F(H264RoundTrip, EveryStreamShowsTheSamePicturesInTheEngineAndElsewhere) {
    for (const uint32_t codec_type : {KIV_CODEC_H264, KIV_CODEC_H264_SCALABLE}) {
        SCOPED_TRACE(codec_type);
        m_owner.streams.clear();
        const auto encoder = MakeEncoder(
            MakeRecord({{160, 90, 100000}, {320, 180, 250000}, {640, 360, 700000}}, codec_type), m_owner);
        ASSERT_TRUE(encoder);
        Encode(*encoder, 0, 30);
        ASSERT_EQ(m_owner.streams.size(), 3u);
        for (const auto& [stream, units] : m_owner.streams) {
            SCOPED_TRACE(stream);
            ASSERT_EQ(units.size(), 30u);
            DecoderOwner shown;
            const auto decoder = MakeDecoder(shown, zel::ZelI420, codec_type);
            ASSERT_TRUE(decoder);
            Judge judge;
            for (size_t i = 0; i < units.size(); ++i) {
                EXPECT_EQ(Decode(*decoder, units[i]), ZEL_S_OK);
                const auto expected = judge.Decode(units[i].bytes);
                ASSERT_TRUE(expected);
                ASSERT_EQ(shown.pictures.size(), i + 1);
                EXPECT_EQ(shown.pictures[i].time_stamp, TimeOf(static_cast<int>(i)));
                EXPECT_TRUE(shown.pictures[i].picture == *expected);
                EXPECT_EQ(units[i].frame_type == KIV_FRAME_IDR, i == 0);
            }
            Picture source = MakePicture(640, 360, 29);
            for (int halvings = 2 - static_cast<int>(stream); halvings > 0; --halvings) source = Halve(source);
            EXPECT_GT(GetLumaPsnr(shown.pictures.back().picture, source), 27);
            EXPECT_EQ(shown.key_frames_lost, 0);
        }
    }
}

}  // namespace
}  // namespace kivtest
