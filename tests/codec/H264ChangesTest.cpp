#include "CodecSession.h"
#include "LoadedLibrary.h"

namespace kivtest {
namespace {

class H264Changes : public CallTest {
protected:
    // What a plain decoder and a byte count make of one stream since the last call.
    struct Seen {
        int pictures = 0;
        int key_frames = 0;
        int width = 0;
        int height = 0;
        uint32_t top_layer = 0;
        double bytes = 0;
    };
    Seen Look(uint32_t stream) {
        Seen seen;
        for (const AccessUnit& unit : std::exchange(m_owner.streams[stream], {})) {
            const auto picture = m_judges[stream].Decode(unit.bytes);
            if (!picture) {
                ADD_FAILURE() << "undecodable";
                continue;
            }
            ++seen.pictures;
            seen.key_frames += unit.frame_type == KIV_FRAME_IDR;
            seen.width = picture->width;
            seen.height = picture->height;
            seen.top_layer = std::max(seen.top_layer, unit.temporal_id);
            seen.bytes += static_cast<double>(unit.bytes.size());
        }
        return seen;
    }

    std::array<Judge, 4> m_judges;
};

TEST_F(H264Changes, FollowNewRecordsInMidStream) {
    struct Step {
        const char* name;
        std::vector<Stream> streams;
        int pictures;  // in two seconds
        int key_frames;
        uint32_t top_layer;
    };
    const auto encoder = MakeEncoder(MakeRecord({{160, 90, 120000}}), m_owner);
    for (const Step& step : {Step{"start", {{160, 90, 120000}}, 60, 1, 2},
                             {"half the bitrate", {{160, 90, 60000}}, 60, 0, 2},
                             {"half the frame rate", {{160, 90, 60000, 15}}, 30, 0, 1},
                             {"a second stream", {{160, 90, 60000}, {320, 180, 200000}}, 60, 1, 2},
                             {"other sizes", {{96, 54, 50000}, {240, 134, 150000}}, 60, 2, 2},
                             {"one stream", {{96, 54, 50000}}, 60, 0, 2}}) {
        SCOPED_TRACE(step.name);
        const KivEncodeParam record = MakeRecord(step.streams);
        ASSERT_EQ(encoder->SetEncodeParam(&record), ZEL_S_OK);
        Run(*encoder, 15, 320, 180);  // to settle
        int key_frames = 0;
        for (size_t i = 0; i < step.streams.size(); ++i) key_frames += Look(i).key_frames;
        EXPECT_EQ(key_frames, step.key_frames);
        Run(*encoder, 60, 320, 180);
        for (size_t i = 0; i < m_owner.streams.size(); ++i) {
            SCOPED_TRACE(i);
            const Seen seen = Look(i);
            if (i >= step.streams.size()) {
                EXPECT_EQ(seen.pictures, 0);
                continue;
            }
            const Stream& stream = step.streams[i];
            EXPECT_EQ(seen.pictures, step.pictures);
            EXPECT_EQ(seen.key_frames, 0);
            EXPECT_EQ(seen.width, stream.width);
            EXPECT_EQ(seen.height, stream.height);
            EXPECT_EQ(seen.top_layer, step.top_layer);
            EXPECT_NEAR(seen.bytes * 8 / 2, stream.bitrate, stream.bitrate * 0.1);
        }
        const Stream& top = step.streams.back();
        EXPECT_EQ(m_owner.top_stream.width, top.width);
        EXPECT_EQ(m_owner.top_stream.frame_rate, top.frame_rate);
    }
}

// A source of another kind needs another codec; so do options that the host sets from inside the data sink.
TEST_F(H264Changes, SharingTakesItsOwnCodec) {
    const auto encoder =
        MakeEncoder(MakeRecord({{320, 180, 200000}, {640, 360, 500000}}, KIV_CODEC_H264_SCALABLE), m_owner);
    Run(*encoder, 3);
    EXPECT_EQ(m_owner.streams[0].back().last.data_drop_sink, nullptr);
    m_owner.streams.clear();
    m_owner.on_output = [&](const KivEncodedOutput&) {
        SetSource(*encoder, KIV_SOURCE_SHARE);
        m_owner.on_output = nullptr;
    };
    Run(*encoder, 2);
    EXPECT_EQ(m_owner.streams.size(), 2u);
    for (auto& [stream, units] : m_owner.streams) {
        ASSERT_EQ(units.size(), 2u);
        EXPECT_EQ(units[0].frame_type, KIV_FRAME_P);
        EXPECT_EQ(units[0].last.source_type, KIV_SOURCE_VIDEO);
        EXPECT_EQ(units[1].frame_type, KIV_FRAME_IDR);
        EXPECT_EQ(units[1].last.source_type, KIV_SOURCE_SHARE);
        EXPECT_EQ(units[1].last.priority, 0u);
        EXPECT_TRUE(units[1].last.vcl) << "units behind the one that ends the picture";
        ASSERT_NE(units[1].last.data_drop_sink, nullptr);
    }
    m_owner.streams.clear();

    // What the sending side drops of the sharing reaches the codec with the next picture, told once for each
    // new importance.
    const auto is_key = [&](uint32_t drop_priority) {
        encoder->NotifyDataDropped(16, drop_priority, 900, 0);
        Run(*encoder, 1);
        return std::exchange(m_owner.streams, {})[0].front().frame_type == KIV_FRAME_IDR;
    };
    EXPECT_TRUE(is_key(9));
    EXPECT_FALSE(is_key(12));
    EXPECT_TRUE(is_key(5));
    EXPECT_TRUE(is_key(0));
    EXPECT_TRUE(is_key(0));

    SetSource(*encoder, KIV_SOURCE_VIDEO);
    Run(*encoder, 1);
    for (const auto& [stream, units] : m_owner.streams) {
        EXPECT_EQ(units.back().frame_type, KIV_FRAME_IDR);
        EXPECT_TRUE(units.back().last.vcl) << stream;
    }
}

TEST_F(H264Changes, AnEncoderCanStartAnew) {
    const KivEncodeParam record = MakeRecord({{320, 180, 300000}});
    const KivEncodeParam other = MakeRecord({{160, 90, 100000}});
    const auto encoder = MakeEncoder(record, m_owner);
    for (int round = 0; round < 2; ++round) {
        Run(*encoder, 1);
        EXPECT_EQ(encoder->Init(&other, &m_owner), ZEL_S_OK);  // has no effect
        Run(*encoder, 1);
        EXPECT_EQ(m_owner.streams[0].back().last.data_drop_sink, nullptr);
        EXPECT_EQ(Look(0).key_frames, 1);
        SetSource(*encoder, KIV_SOURCE_SHARE);
        EXPECT_EQ(encoder->Uninit(), ZEL_S_OK);
        EXPECT_FALSE(IsLibraryLoaded("cobh264.dll"));
        EXPECT_EQ(encoder->Uninit(), ZEL_S_OK);
        EXPECT_EQ(encoder->SetEncodeParam(&record), ZEL_E_POINTER);
        EXPECT_EQ(encoder->Init(&record, &m_owner), ZEL_S_OK);
        encoder->SetDataSink(&m_owner);
    }
}

TEST_F(H264Changes, AnEncoderMayBeGivenBackInsideItsSink) {
    const KivEncodeParam record = MakeRecord({{160, 90, 100000}, {320, 180, 300000}});
    const CKivEncoderCreateParam nothing{};
    for (uint32_t ware_type : {KIV_ENCODER_SOFTWARE, KIV_ENCODER_MULTI}) {
        IKivEncoder* const encoder =
            KivVideoEncoderFactory::GetInstance()->CreateVideoEncoder(&record, &ware_type, &m_owner, &nothing);
        encoder->SetDataSink(&m_owner);
        m_owner.on_output = [&](const KivEncodedOutput&) {
            m_owner.on_output = nullptr;
            encoder->Release();
        };
        EXPECT_EQ(Encode(*encoder, MakePicture(320, 180, 0), 0), ZEL_S_OK);
        EXPECT_FALSE(IsLibraryLoaded("cobh264.dll"));
    }
}

TEST_F(H264Changes, GoOnAfterEachFailureOfTheLibrary) {
    for (const std::string call :
         {"BrovCreateSVCEncoder", "CodecEncoder::Open", "CodecEncoder::SetParam", "CodecEncoder::GetParam",
          "CodecEncoder::EncodePicture", "CodecEncoder::Close"}) {
        for (const bool new_codec : {false, true}) {
            SCOPED_TRACE(testing::Message() << call << (new_codec ? " of a new codec" : ""));
            m_owner.streams.clear();
            const auto encoder = MakeEncoder(MakeRecord({{320, 180, 300000}}), m_owner);
            Run(*encoder, 2, 320, 180);
            const KivEncodeParam record = MakeRecord({{160, 90, 100000}, {320, 180, 400000}});
            encoder->SetEncodeParam(&record);
            KivTesting::FailNext(call.c_str(), 5);
            if (new_codec) SetSource(*encoder, KIV_SOURCE_SHARE);
            const bool no_codec = new_codec && (call == "BrovCreateSVCEncoder" || call == "CodecEncoder::Open");
            EXPECT_EQ(Encode(*encoder, MakePicture(320, 180, m_time), m_time),
                      no_codec || call == "CodecEncoder::EncodePicture" ? ZEL_E_FAIL : ZEL_S_OK);
            KivTesting::Reset();

            // What the picture in between left behind does not disturb the next one.
            Picture source = MakePicture(320, 180, ++m_time);
            EXPECT_EQ(Encode(*encoder, source, m_time), ZEL_S_OK);
            ASSERT_EQ(m_owner.streams.size(), 2u);
            for (const uint32_t stream : {1, 0}) {
                EXPECT_EQ(m_owner.streams[stream].back().time_stamp, TimeOf(m_time));
                EXPECT_GT(GetLumaPsnr(DecodeLast(m_owner.streams[stream]), source), 28) << stream;
                source = Halve(source);
            }
            ++m_time;
        }
        EXPECT_FALSE(IsLibraryLoaded("cobh264.dll")) << call;
    }
}

}  // namespace
}  // namespace kivtest
