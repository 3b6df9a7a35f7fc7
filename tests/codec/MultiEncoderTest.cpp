#include "CKivMultiEncoder.h"

#include <cstring>

#include "AV1Judge.h"
#include "CodecSession.h"

namespace kivtest {
namespace {

// Stands for an encoder of one kind: 'h' H.264, 'a' AV1, 'w' hardware. It gives one output for each stream.
class FakeEncoder final : public CKivVideoEncoder {
public:
    explicit FakeEncoder(char kind) : m_kind(kind) { ++s_alive; }

    KivResult Init(const KivEncodeParam* param, IKivEncoderSink* sink) override {
        CKivVideoEncoder::Init(param, sink);
        return SetEncodeParam(param);
    }
    KivResult Uninit() override { return ZEL_S_OK; }
    KivResult SetEncodeParam(const KivEncodeParam* param) override {
        m_record = *param;
        if (param->mode_num > 0) s_records[param->stream_index[0]] = m_record;
        return ZEL_S_OK;
    }
    KivResult EncodeFrame(IKivVideoSample*) override {
        for (int32_t i = 0; i < m_record.mode_num; ++i) {
            KivEncodedOutput output{};
            output.stream_index = m_record.stream_index[i];
            output.stream_count = m_record.stream_count;
            output.codec_type = m_kind;
            output.frame_type = m_key_asked ? KIV_FRAME_IDR : KIV_FRAME_P;
            DeliverEncodedFrame(output);
        }
        m_key_asked = false;
        return ZEL_S_OK;
    }
    KivResult EncodeKeyFrame(uint32_t, int32_t) override {
        m_key_asked = true;
        return ZEL_S_OK;
    }
    KivResult SetOption(uint32_t option, const void* value) override {
        const auto* words = static_cast<const uint32_t*>(value);
        const bool byte =
            option == ENCODER_CONFIG_AV1_RGB_ENCODING || option == ENCODER_CONFIG_VIDEO_SIMULCAST_AV1;
        std::string& told = s_told[m_kind];
        told += std::to_string(option) + "=" +
                std::to_string(byte ? *static_cast<const uint8_t*>(value) : words[0]);
        if (option == ENCODER_CONFIG_VIDEO_STRATEGY || option == ENCODER_CONFIG_SOURCE_INFO)
            told += "/" + std::to_string(words[1]);
        told += " ";
        return ZEL_S_OK;
    }

    template <char kind>
    static IKivEncoder* Make(const KivEncodeParam* param, IKivEncoderSink* sink) {
        if (s_missing.find(kind) != std::string::npos) return nullptr;
        KivPtr<IKivEncoder> encoder(new FakeEncoder(kind));
        s_told[kind].clear();
        encoder->Init(param, sink);
        return encoder.Detach();
    }

    static inline std::string s_missing;  // kinds that cannot be made
    static inline int s_alive = 0;
    static inline std::map<char, std::string> s_told;           // to the youngest of each kind
    static inline std::map<int32_t, KivEncodeParam> s_records;  // the latest for each stream

private:
    ~FakeEncoder() override { --s_alive; }

    const char m_kind;
    KivEncodeParam m_record{};
    bool m_key_asked = false;
};

class MultiEncoder : public CallTest {
protected:
    static KivEncodeParam RecordOf(std::string_view codecs) {
        static const std::vector<Stream> sizes = {{160, 90, 1},  {320, 180, 2}, {480, 270, 3},
                                                  {640, 360, 4}, {960, 540, 5}, {1280, 720, 6}};
        KivEncodeParam record = MakeRecord({sizes.begin(), sizes.begin() + codecs.size()});
        for (size_t i = 0; i < codecs.size(); ++i)
            record.codec_array[i] = codecs[i] == 'a' ? KIV_CODEC_AV1 : KIV_CODEC_H264;
        return record;
    }
    // Who gave what for one picture: kind, stream, number of streams, '!' for a key frame that was asked for.
    std::string Encode(IKivEncoder& encoder) {
        std::string given;
        m_owner.on_output = [&](const KivEncodedOutput& output) {
            given += {static_cast<char>(output.codec_type), static_cast<char>('0' + output.stream_index), '/',
                      static_cast<char>('0' + output.stream_count)};
            given += output.frame_type == KIV_FRAME_IDR ? "! " : " ";
        };
        encoder.EncodeFrame(MakeSample(*m_allocator, Picture(16, 16), 0).Get());
        return given;
    }
};

struct Step {
    std::string codecs;  // of the record's streams, the smallest first
    std::string given;
    std::string missing = "";
    int option = 0;  // switched off (-) or on before the record is set
};

struct Script {
    CKivEncoderCreateParam allowed;  // AV1, hardware, AV1 also below the top stream
    std::vector<Step> steps;
};

TEST_F(MultiEncoder, GivesEachStreamToOneEncoder) {
    constexpr int kAV1 = ENCODER_CONFIG_ENABLE_AV1;
    constexpr int kHardware = ENCODER_CONFIG_ENABLE_ACCLERATOR;
    // An encoder that had another stream, or none, starts with a key frame.
    const Script scripts[] = {
        {{0, 0, 0},
         {{"hhh", "h0/3 h1/3 h2/3 "},
          {"h", "h0/1 "},
          {"", ""},
          {"hhhhhh", "h0/6! h1/6! h2/6! h3/6! h4/6! h5/6! "}}},
        {{0, 0, 0}, {{"", ""}, {"h", "h0/1! "}}},
        {{0, 1, 0},
         {{"hhh", "w2/3 h0/3 h1/3 "},
          {"h", "w0/1! "},
          {"hh", "h0/2! h1/2! ", "", -kHardware},
          {"hh", "w1/2 h0/2 ", "", kHardware}}},
        // Hardware that failed is not tried again.
        {{0, 1, 0}, {{"hhh", "h0/3 h1/3 h2/3 ", "w"}, {"hhh", "h0/3 h1/3 h2/3 "}}},
        {{1, 0, 0},
         {{"hha", "a2/1 h0/3 h1/3 "}, {"aaa", "a2/1 h0/3 h1/3 "}, {"hhh", "h0/3 h1/3 h2/3! "}, {"a", "a0/1 "}}},
        {{1, 0, 1},
         {{"aaa", "a0/1 a1/1 a2/1 "},
          {"haa", "a1/1! a2/1! h0/3! "},
          {"aaa", "a0/1! a1/1! a2/1! "},
          {"hh", "h0/2! h1/2! "},
          {"aaaaaa", "a0/1 a1/1 a2/1 a3/1 a4/1 a5/1 "}}},
        {{1, 1, 0}, {{"hh", "w1/2 h0/2 "}, {"ha", "a1/1 h0/2 "}, {"hh", "w1/2! h0/2 "}}},
        {{1, 1, 1}, {{"hh", "w1/2 h0/2 "}, {"ah", "a0/1 h1/2! "}}},  // hardware only without AV1
        // AV1 is tried again with every record.
        {{1, 0, 0},
         {{"hha", "h0/3 h1/3 h2/3 ", "a"}, {"hha", "h0/3 h1/3 h2/3 ", "a"}, {"hha", "a2/1 h0/3 h1/3 "}}},
        {{1, 0, 1},
         {{"ha", "a1/1 h0/2 "}, {"hhh", "h0/3 h1/3! h2/3! ", "", -kAV1}, {"ha", "a1/1 h0/2 ", "", kAV1}}},
        // Where it isn't enabled one encoder codes the largest stream that asks for it, also later on.
        {{0, 0, 0},
         {{"haa", "a2/1 h0/3 h1/3 "},
          {"haa", "a2/1 h0/3 h1/3 "},
          {"haa", "a2/1 h0/3 h1/3 ", "", kAV1},
          {"hah", "h0/3 h1/3 h2/3! "},
          {"hhh", "h0/3 h1/3 h2/3 ", "", -kAV1},
          {"ha", "a1/1 h0/2 "}}},
    };
    for (const Script& script : scripts) {
        const KivEncoderMakers makers{FakeEncoder::Make<'h'>, FakeEncoder::Make<'a'>, FakeEncoder::Make<'w'>};
        const KivPtr<IKivEncoder> encoder(new CKivMultiEncoder(script.allowed, makers));
        for (const Step& step : script.steps) {
            SCOPED_TRACE(testing::Message()
                         << "allowed " << int{script.allowed.bEnableAV1}
                         << int{script.allowed.bHardWareAccelerator} << int{script.allowed.bEnableAV1ForSimul}
                         << ", record " << step.codecs);
            FakeEncoder::s_missing = step.missing;
            const uint8_t on = step.option > 0;
            if (step.option) encoder->SetOption(std::abs(step.option), &on);
            const KivEncodeParam record = RecordOf(step.codecs);
            if (&step == &script.steps.front()) {
                ASSERT_EQ(encoder->Init(&record, &m_owner), ZEL_S_OK);
                encoder->SetDataSink(&m_owner);
            } else {
                ASSERT_EQ(encoder->SetEncodeParam(&record), ZEL_S_OK);
            }
            EXPECT_EQ(Encode(*encoder), step.given);

            // A key frame for one stream is one for that stream only.
            for (int32_t stream = 0; stream < record.mode_num; ++stream) {
                encoder->EncodeKeyFrame(1, stream);
                std::string expected = step.given;
                std::erase(expected, '!');
                const size_t place = expected.find(std::to_string(stream) + "/");
                expected.insert(place + 3, "!");
                EXPECT_EQ(Encode(*encoder), expected);
            }
            uint32_t codec_type = 99;
            encoder->GetCodecType(&codec_type);
            EXPECT_EQ(codec_type, step.given[0] == 'a' ? KIV_CODEC_AV1 : KIV_CODEC_H264);
        }
        encoder->Uninit();
        EXPECT_EQ(FakeEncoder::s_alive, 0);
    }
}

// What is called then may give another record, for which the encoder that is at work isn't needed.
TEST_F(MultiEncoder, LosesAnEncoderInItsOwnDelivery) {
    FakeEncoder::s_missing.clear();
    for (const char* codecs : {"ha", "hh"}) {  // the largest in AV1, by hardware
        const KivEncoderMakers makers{FakeEncoder::Make<'h'>, FakeEncoder::Make<'a'>, FakeEncoder::Make<'w'>};
        const KivPtr<IKivEncoder> encoder(new CKivMultiEncoder({1, 1, 0}, makers));
        KivEncodeParam record = RecordOf(codecs);
        encoder->Init(&record, &m_owner);
        encoder->SetDataSink(&m_owner);
        m_owner.on_output = [&, first = true](const KivEncodedOutput&) mutable {
            if (!std::exchange(first, false)) return;
            const uint8_t off = 0;
            encoder->SetOption(ENCODER_CONFIG_ENABLE_ACCLERATOR, &off);
            record = RecordOf("hh");
            encoder->SetEncodeParam(&record);
        };
        encoder->EncodeFrame(MakeSample(*m_allocator, Picture(16, 16), 0).Get());
        EXPECT_EQ(Encode(*encoder), "h0/2 h1/2 ");
    }
    EXPECT_EQ(FakeEncoder::s_alive, 0);
}

TEST_F(MultiEncoder, TellsLaterEncodersWhatWasSetBefore) {
    const KivEncoderMakers makers{FakeEncoder::Make<'h'>, FakeEncoder::Make<'a'>, FakeEncoder::Make<'w'>};
    const KivPtr<IKivEncoder> encoder(new CKivMultiEncoder({1, 0, 0}, makers));
    FakeEncoder::s_missing.clear();
    KivEncodeParam record = RecordOf("hh");
    record.nAV1Speed = 4;
    encoder->Init(&record, &m_owner);
    const auto get_speed = [&] {
        int32_t speed = 0;
        encoder->GetOption(ENCODER_CONFIG_AV1_ENCODER_SPEED, &speed);
        return speed;
    };
    EXPECT_EQ(get_speed(), 4);
    const auto set = [&](uint32_t option, auto value) { encoder->SetOption(option, &value); };
    set(ENCODER_CONFIG_SOURCE_INFO, KivSourceInfo{KIV_SOURCE_VIDEO, 1280, 720, 30});
    set(ENCODER_CONFIG_SOURCE_INFO, KivSourceInfo{KIV_SOURCE_SHARE, 1280, 720, 30});
    set(ENCDOER_CONFIG_TEMPORAL_LAYER_NUM, uint32_t{2});
    set(ENCODER_CONFIG_AV1_ENCODER_SPEED, int32_t{8});
    EXPECT_EQ(get_speed(), 8);
    set(ENCODER_CONFIG_IMMERSIVE_SWITCH, uint32_t{5});
    set(ENCODER_CONFIG_AV1_RGB_ENCODING, uint8_t{1});
    set(ENCODER_CONFIG_VIDEO_SIMULCAST_AV1, uint8_t{1});
    for (const KivVideoStrategy strategy : {KivVideoStrategy{4, 9}, {1, 6}, {4, 5}})
        set(ENCODER_CONFIG_VIDEO_STRATEGY, strategy);

    const std::string told = "2=3/1280 11=2 13=8 19=5 22=1 30=1 14=4/5 14=1/6 ";
    record = RecordOf("ha");
    encoder->SetEncodeParam(&record);
    EXPECT_EQ(FakeEncoder::s_told['a'], told);
    set(ENCODER_CONFIG_ENABLE_ACCLERATOR, uint8_t{1});
    encoder->SetEncodeParam(&record);
    EXPECT_EQ(FakeEncoder::s_told['w'], told);

    // Encoders that rest hear what is set too.
    record = RecordOf("ah");
    encoder->SetEncodeParam(&record);
    set(ENCODER_CONFIG_VIDEO_SIMULCAST_AV1, uint8_t{0});
    for (const char kind : {'a', 'w'}) EXPECT_EQ(FakeEncoder::s_told[kind], told + "30=0 ");
}

TEST_F(MultiEncoder, GivesEachEncoderItsPartOfTheRecord) {
    // Fills the entry of one stream, and what holds for all, with values that occur nowhere else.
    const auto fill = [](KivEncodeParam& record, int32_t entry, int32_t stream) {
        int32_t value = 100 * (stream + 1);
        for (auto* field : {&record.mode_idx, &record.max_target_bitrate, &record.layer_qp, &record.min_qp,
                            &record.max_qp, &record.max_bitrate})
            (*field)[entry] = ++value;
        for (auto* field : {&record.encode_width, &record.encode_height, &record.bandwidth_to_smoothsend,
                            &record.resolution_idx, &record.uProfileLevelIdc, &record.uTier, &record.uProfile,
                            &record.uLevel})
            (*field)[entry] = ++value;
        record.encode_frame_rate[entry] = static_cast<float>(++value);
        record.vids[entry] = {2, {7, static_cast<uint8_t>(stream)}};
        record.stream_index[entry] = stream;
        record.reserved0 = 1;
        record.nAV1Speed = 2;
    };
    const auto fill_settings = [](KivEncodeParam& record) {
        record.rc_mode = 3;
        record.padding = 4;
        record.enable_periodic_intra = 5;
        record.idr_interval = 6;
        record.enable_long_term_reference = 7;
        record.denoise_mode = 8;
        record.max_nalu_size = 9;
    };
    KivEncodeParam record{};
    record.mode_num = record.stream_count = 3;
    for (int32_t stream = 0; stream < 3; ++stream) fill(record, stream, stream);
    fill_settings(record);
    for (const bool av1 : {false, true}) {
        record.codec_array[2] = av1 ? KIV_CODEC_AV1 : KIV_CODEC_H264;
        const KivEncoderMakers makers{FakeEncoder::Make<'h'>, FakeEncoder::Make<'a'>, FakeEncoder::Make<'w'>};
        const KivPtr<IKivEncoder> encoder(new CKivMultiEncoder({1, 0, 0}, makers));
        FakeEncoder::s_missing.clear();
        encoder->Init(&record, &m_owner);
        for (int32_t stream = 0; stream < 3; ++stream) {
            KivEncodeParam part{};
            part.mode_num = 1;
            fill(part, 0, stream);
            if (stream == 2 && av1) {
                part.stream_count = 1;
                part.codec_array[0] = KIV_CODEC_AV1;
            } else {
                part.stream_count = 3;
                part.is_split_part = 1;
                part.is_top_stream = stream == 2;
                fill_settings(part);
            }
            EXPECT_EQ(std::memcmp(&FakeEncoder::s_records[stream], &part, sizeof(part)), 0)
                << stream << " " << av1;
        }
    }
}

TEST_F(MultiEncoder, TheLogNamesEachEncoderThatFails) {
    const CKivEncoderCreateParam software{0, 0, 0};
    const KivEncodeParam record = MakeRecord({{160, 90, 100000}, {320, 180, 250000}});
    for (int call = 0; call < 2; ++call) {
        uint32_t ware_type = KIV_ENCODER_MULTI_SIMUL;
        const KivPtr<IKivEncoder> encoder = KivAdopt(KivVideoEncoderFactory::GetInstance()->CreateVideoEncoder(
            &record, &ware_type, &m_owner, &software));
        SetSource(*encoder, KIV_SOURCE_VIDEO);
        KivTesting::KeepLog(1);
        KivTesting::FailNext("CodecEncoder::EncodePicture", 5, 2);
        encoder->EncodeFrame(MakeSample(*m_allocator, MakePicture(320, 180, 0), 0).Get());
        const std::string log = KivTesting::TakeLog();
        for (const char* part : {"m_pH264Encoder[0]", "m_pH264Encoder[1]", "iret=5"})
            EXPECT_NE(log.find(part), std::string::npos) << call << part;
    }
}

TEST_F(MultiEncoder, CodesSimulcastThroughTheFactory) {
    const CKivEncoderCreateParam everything{1, 1, 1};
    KivEncodeParam record = MakeRecord({{160, 90, 100000}, {320, 180, 250000}, {640, 360, 700000}});
    record.codec_array[2] = KIV_CODEC_AV1;
    const auto show_last = [](const std::vector<AccessUnit>& units) {
        if (units.back().last.codec_type != KIV_CODEC_AV1) return DecodeLast(units);
        AV1Judge judge;
        Picture last;
        for (const AccessUnit& unit : units) last = judge.Decode(unit.bytes).value_or(Picture());
        return last;
    };
    uint32_t ware_type = KIV_ENCODER_MULTI_SIMUL;
    IKivEncoder* encoder =
        KivVideoEncoderFactory::GetInstance()->CreateVideoEncoder(&record, &ware_type, &m_owner, &everything);
    ASSERT_TRUE(encoder);
    EXPECT_EQ(ware_type, KIV_ENCODER_MULTI_SIMUL);
    encoder->SetDataSink(&m_owner);
    SetSource(*encoder, KIV_SOURCE_VIDEO);
    Run(*encoder, 3);
    encoder->EncodeKeyFrame(1, 1);
    Run(*encoder, 1);
    EXPECT_EQ(m_owner.top_stream.width, 640);
    ASSERT_EQ(m_owner.streams.size(), 3u);
    for (uint32_t stream = 0; stream < 3; ++stream) {
        const std::vector<AccessUnit>& units = m_owner.streams[stream];
        ASSERT_EQ(units.size(), 4u);
        EXPECT_EQ(show_last(units).width, 160 << stream);
        EXPECT_EQ(units[3].last.codec_type, stream == 2 ? KIV_CODEC_AV1 : KIV_CODEC_H264);
        EXPECT_EQ(units[3].frame_type == KIV_FRAME_IDR, stream == 1);
        EXPECT_EQ(units[3].last.resolution_idx, record.resolution_idx[stream]);
        EXPECT_EQ(units[3].last.vids[0], 20 + stream);
    }

    // Whoever watches the largest stream after a pause can show its first picture.
    KivEncodeParam small = record;
    small.mode_num = small.stream_count = 1;
    for (const KivEncodeParam* next : {&small, &record}) {
        m_owner.streams.clear();
        encoder->SetEncodeParam(next);
        Run(*encoder, 2);
    }
    EXPECT_EQ(show_last(m_owner.streams[2]).width, 640);
    KivVideoEncoderFactory::GetInstance()->ReleaseVideoEncoder(&encoder);
    EXPECT_EQ(encoder, nullptr);
}

}  // namespace
}  // namespace kivtest
