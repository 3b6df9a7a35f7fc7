#include <gtest/gtest.h>

#include "AV1Judge.h"
#include "AomStreams.h"
#include "IKivVideoTransport.h"
#include "ReceiveHost.h"

namespace kivtest {
namespace {

constexpr int kWidth = 320;
constexpr int kHeight = 180;

// A receiver on the mock clock that is sent real pictures of either codec.
class AV1 : public testing::Test {
protected:
    void Start(uint32_t codec_type) {
        KivTesting::SetTime(m_now * 1000);
        m_channel = MakeListenChannel(1, codec_type);
        m_channel->SetNotifySink(&m_heard);
        m_channel->AppendVideoDeliverer(m_shown.Get());
        ASSERT_EQ(m_channel->Start(), ZEL_S_OK);
    }
    // One picture of 33 ms. Temporal layers as AomStreams makes them.
    void Send(const AomUnits& units, uint32_t codec, bool key_frame, uint8_t temporal_id = 0) {
        for (const Bytes& unit : units) {
            KivEncodedUnit record{};
            record.codec = codec;
            record.rtp_time_stamp = static_cast<uint32_t>(m_now * 90);
            record.data = unit.data();
            record.length = static_cast<uint32_t>(unit.size());
            record.end_of_frame = &unit == &units.back();
            record.key_frame = key_frame;
            record.temporal_id_valid = 1;
            record.temporal_id = temporal_id;
            ++m_number;
            EXPECT_EQ(m_channel->OnRecvMediaData(&record, &m_number), ZEL_S_OK);
        }
        Wait();
    }
    void Wait() {
        m_now += 33;
        KivTesting::AdvanceTime(33000);
    }
    const Picture& Last() { return m_shown->pictures.back().picture; }
    static Picture Judged(AV1Judge& judge, const AomUnits& units) {
        const DecodedPlanes decoded = judge.Decode(units);
        Picture picture(decoded.width, decoded.height);
        picture.data.clear();
        for (const Bytes& plane : decoded.planes) {
            picture.data.insert(picture.data.end(), plane.begin(), plane.end());
        }
        return picture;
    }

    const KivTestScope m_scope;
    uint64_t m_now = 33 * 1000;  // ms
    uint16_t m_number = 0;
    KivPtr<CKivVideoListenChannel> m_channel;
    KivPtr<PictureRecorder> m_shown{new PictureRecorder};
    ListenRecorder m_heard;
};

class Relaying final : public CPnUnknown<IKivVideoTransport> {
public:
    explicit Relaying(CKivVideoListenChannel& to) : m_to(to) {}
    KivResult OnEncodedUnit(const KivVideoFormat* format, const uint8_t* data, uint32_t length,
                            uint32_t flags) override {
        return m_to.DecodeRelayedNal(format, data, length, flags);
    }

private:
    CKivVideoListenChannel& m_to;
};

TEST_F(AV1, IsShownAndRecoversFromLosses) {
    Start(KIV_CODEC_AV1);
    const KivPtr<CKivVideoListenChannel> second = MakeListenChannel(1, KIV_CODEC_AV1);
    const KivPtr<PictureRecorder> relayed(new PictureRecorder);
    second->AppendVideoDeliverer(relayed.Get());
    const KivPtr<Relaying> transport(new Relaying(*second));
    m_channel->SetVideoTransport(transport.Get(), true);

    AomEncoder encoder({.width = kWidth, .height = kHeight, .temporal_layers = 2, .bitrate = 800});
    AV1Judge judge;
    int since_key_frame = 0, time = 0;
    // Until the receiver has heard of the key frame that it asked for, if it did.
    const auto run = [&](int count, int lost) {
        for (int i = 0; i < count; ++i, ++time, ++since_key_frame) {
            const bool key_frame = time == 0 || m_heard.Count("key") > 0;
            if (key_frame) since_key_frame = 0;
            m_heard.Take();
            const AomUnits units = encoder.Encode(MakePicture(kWidth, kHeight, time), key_frame);
            const Picture expected = Judged(judge, units);
            if (i == lost) {
                Wait();
                continue;
            }
            const size_t before = m_shown->Count();
            Send(units, KIV_RTP_AV1, key_frame, since_key_frame % 2);
            if (lost % 2 == 0 && i > lost && since_key_frame > i - lost) continue;  // may be damaged
            ASSERT_EQ(m_shown->Count(), before + 1) << time;
            EXPECT_TRUE(Last() == expected) << time;
        }
    };
    run(20, -1);
    EXPECT_EQ(since_key_frame, 20);
    run(20, 5);  // of the upper layer
    EXPECT_EQ(since_key_frame, 40);
    run(40, 6);
    EXPECT_LT(since_key_frame, 34);
    EXPECT_GT(since_key_frame, 20);

    ASSERT_EQ(relayed->Count(), m_shown->Count());
    for (size_t i = 0; i < relayed->Count(); ++i) {
        EXPECT_TRUE(relayed->pictures[i].picture == m_shown->pictures[i].picture) << i;
    }
    m_channel->SetVideoTransport(transport.Get(), false);
}

// The sender may change the codec at any picture. What comes before the new stream's key frame is asked to be
// one.
TEST_F(AV1, TakesTurnsWithH264) {
    Start(KIV_CODEC_H264);
    EncoderOwner owner;
    const KivPtr<IKivEncoder> h264 = MakeEncoder(MakeRecord({{kWidth, kHeight, 8000000}}), owner);
    const auto pool = MakeAllocator();
    AomEncoder av1({.width = kWidth, .height = kHeight, .bitrate = 800});
    int time = 0;
    for (int turn = 0; turn < 6; ++turn) {
        const bool is_av1 = turn % 2 == 1;
        const int key_at = turn < 4 ? 0 : 5;
        AV1Judge av1_judge;
        Judge h264_judge;
        m_heard.Take();
        for (int i = 0; i < 20; ++i, ++time) {
            SCOPED_TRACE(testing::Message() << turn << " " << i);
            const bool key_frame = i == key_at;
            const Picture picture = MakePicture(kWidth, kHeight, time);
            AomUnits units;
            Picture expected;
            if (is_av1) {
                units = av1.Encode(picture, key_frame);
                if (i >= key_at) expected = Judged(av1_judge, units);
            } else {
                if (key_frame) h264->EncodeKeyFrame(0, 0);
                owner.streams.clear();
                h264->EncodeFrame(MakeSample(*pool, picture, static_cast<uint32_t>(m_now)).Get());
                if (owner.streams[0].empty()) {  // left out for the bit rate's sake
                    Wait();
                    continue;
                }
                const Bytes& access_unit = owner.streams[0].at(0).bytes;
                units = {Bytes(access_unit.begin() + 4, access_unit.end())};
                if (i >= key_at) expected = h264_judge.Decode(access_unit).value_or(Picture());
            }
            const size_t before = m_shown->Count();
            Send(units, is_av1 ? KIV_RTP_AV1 : KIV_RTP_H264, key_frame);
            if (i < key_at) continue;
            if (i == key_at) {
                EXPECT_EQ(m_heard.Count("key") > 0, key_at > 0);
            }
            ASSERT_EQ(m_shown->Count(), before + 1);
            EXPECT_TRUE(Last() == expected);
        }
    }
}

// Units alone are for H.264: no pictures come then.
TEST_F(AV1, ComesInTheTypeThatTheHostWantsNow) {
    Start(KIV_CODEC_AV1);
    AomEncoder encoder({.width = kWidth, .height = kHeight, .bitrate = 800});
    int time = 0;
    constexpr uint32_t kTypes[]{zel::ZelI420, zel::ZelBGR24, kKivParseOnly, zel::ZelNV12};
    for (const uint32_t type : kTypes) {
        m_channel->SetOption(ListenChannelOption_OutputType, &type);
        m_shown->pictures.clear();
        for (int i = 0; i < 8; ++i, ++time) {
            const bool key_frame = time == 0 || m_heard.Count("key") > 0;
            m_heard.Take();
            Send(encoder.Encode(MakePicture(kWidth, kHeight, time), key_frame), KIV_RTP_AV1, key_frame);
        }
        ASSERT_EQ(m_shown->pictures.empty(), type == kKivParseOnly);
        if (type != kKivParseOnly) {
            EXPECT_EQ(m_shown->pictures.back().format.video_type, type);
        }
    }
}

}  // namespace
}  // namespace kivtest
