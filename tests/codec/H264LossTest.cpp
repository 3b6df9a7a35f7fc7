#include "CKivH264SvcDecoder.h"
#include "CodecSession.h"

namespace kivtest {
namespace {

class H264Loss : public CallTest {
protected:
    // One access unit for each picture.
    std::vector<AccessUnit> MakeStream(uint32_t codec_type, int pictures) {
        const auto encoder = MakeEncoder(MakeRecord({{320, 180, 400000}}, codec_type), m_owner);
        Run(*encoder, pictures - 8, 320, 180);
        encoder->EncodeKeyFrame(1, -1);
        Run(*encoder, 8, 320, 180);
        return std::exchange(m_owner.streams[0], {});
    }
};

// With three temporal layers the base layer has every fourth picture; the last eight begin with a key frame.
// A lost base picture shows with the next one: the three between them might have lost less.
//
// What is told of each picture: '.' intact, 'K' a key frame is asked for, 'd' damaged, ' ' nothing came
TEST_F(H264Loss, AsksForAKeyFrameUntilOneArrives) {
    enum Damage { kLost, kCut, kFlipped };
    struct Case {
        Damage damage;
        size_t picture;
        std::string told;
    };
    for (const uint32_t codec_type : {KIV_CODEC_H264, KIV_CODEC_H264_SCALABLE}) {
        const std::vector<AccessUnit> stream = MakeStream(codec_type, 24);
        for (const Case& c : {Case{kLost, 99, "........................"},
                              {kLost, 0, " KKKKKKKKKKKKKKK........"},
                              {kLost, 4, ".... dddKKKKKKKK........"},
                              {kLost, 6, "...... d................"},
                              {kLost, 7, "....... ................"},
                              {kCut, 4, "....KKKKKKKKKKKK........"},
                              {kCut, 7, ".......d................"},
                              {kFlipped, 8, "........KKKKKKKK........"}}) {
            SCOPED_TRACE(testing::Message() << codec_type << " " << c.told);
            DecoderOwner shown;
            const auto decoder = MakeDecoder(shown, zel::ZelI420, codec_type);
            KivTesting::KeepLog(2);
            std::string told;
            for (size_t i = 0; i < stream.size(); ++i) {
                AccessUnit unit = stream[i];
                if (i == c.picture) {
                    if (c.damage == kLost) {
                        told += ' ';
                        continue;
                    }
                    if (c.damage == kCut) unit.bytes.resize(unit.bytes.size() / 2);
                    if (c.damage == kFlipped) unit.bytes[unit.bytes.size() / 2] ^= 0x55;
                }
                const KivResult result = Decode(*decoder, unit);
                const bool asked = std::exchange(shown.key_frames_lost, 0) > 0;
                told += asked ? 'K' : result == ZEL_S_OK ? '.' : 'd';
            }
            EXPECT_EQ(told, c.told);
            const size_t missing = std::ranges::count(c.told, ' ') + (c.picture == 0 ? 15 : 0);
            EXPECT_EQ(shown.pictures.size(), stream.size() - missing);
            EXPECT_FALSE(shown.pictures.back().with_errors);
            EXPECT_EQ(shown.concealed,
                      std::ranges::count(shown.pictures, true, &DecoderOwner::Shown::with_errors));
            const std::string log = KivTesting::TakeLog();
            const bool damaged = c.told.find_first_of("Kd") != std::string::npos;
            const auto count = [&](std::string_view text) {
                int found = 0;
                for (size_t at = 0; (at = log.find(text, at)) != std::string::npos; ++at) ++found;
                return found;
            };
            EXPECT_EQ(count("CKivH264SvcDecoder::DecodeFrame: "), damaged);
            EXPECT_EQ(count("CKivH264SvcDecoder::DecodeFrame recovered from error"), damaged);
            if (!damaged) continue;
            const uint32_t first_failure = stream[c.told.find_first_of("Kd")].time_stamp;
            EXPECT_EQ(count("m_uFirstFailedDecodingTimestamp= " + std::to_string(first_failure) + ","), 1);
        }
    }
}

TEST_F(H264Loss, KeepsDamagedPicturesBackWhereAsked) {
    const std::vector<AccessUnit> stream = MakeStream(KIV_CODEC_H264, 16);
    for (const uint32_t concealment : {0, 7}) {
        DecoderOwner shown;
        const auto decoder = MakeDecoder(shown);
        decoder->SetOption(DECODER_CONFIG_ERROR_CON_IDC, &concealment);
        for (const AccessUnit& unit : stream) {
            if (&unit != &stream[4]) Decode(*decoder, unit);
        }
        EXPECT_EQ(shown.pictures.size(), concealment ? 15u : 12u);
    }
}

// A call over a bad line: units are lost, cut and changed on the way, and what the receiver asks for arrives
// some pictures later.
TEST_F(H264Loss, CallsRecover) {
    constexpr int kWay = 3;  // pictures
    for (uint32_t seed = 1; seed <= 4; ++seed) {
        SCOPED_TRACE(seed);
        std::minstd_rand random(seed);
        const auto encoder = MakeEncoder(MakeRecord({{160, 90, 150000}}), m_owner);
        DecoderOwner shown;
        const auto decoder = MakeDecoder(shown);
        int key_frame_due = -1;
        for (int i = 0; i < 200; ++i) {
            if (i == key_frame_due) encoder->EncodeKeyFrame(1, -1);
            Run(*encoder, 1, 160, 90);
            for (AccessUnit& unit : std::exchange(m_owner.streams[0], {})) {
                const auto fate = i < 160 ? random() % 32 : 99;
                if (fate == 0) continue;
                if (fate == 1) unit.bytes.resize(random() % unit.bytes.size() + 1);
                for (int flips = fate == 2 ? 8 : 0; flips > 0; --flips)
                    unit.bytes[random() % unit.bytes.size()] ^= 1 << random() % 8;
                if (fate == 3)
                    unit.bytes.erase(unit.bytes.begin(), unit.bytes.begin() + random() % unit.bytes.size());
                Decode(*decoder, unit);
            }
            if (std::exchange(shown.key_frames_lost, 0) && key_frame_due <= i) key_frame_due = i + kWay;
        }
        EXPECT_GT(shown.pictures.size(), 150u);
        for (size_t i = shown.pictures.size() - 20; i < shown.pictures.size(); ++i) {
            const Picture source = MakePicture(160, 90, m_time - static_cast<int>(shown.pictures.size() - i));
            EXPECT_FALSE(shown.pictures[i].with_errors);
            EXPECT_GT(GetLumaPsnr(shown.pictures[i].picture, source), 30);
        }
    }
}

}  // namespace
}  // namespace kivtest
