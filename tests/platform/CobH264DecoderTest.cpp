#include <gtest/gtest.h>

#include "CobH264Session.h"
#include "H264ParserTarget.h"
#include "H264Units.h"
#include "KivTesting.h"
#include "LoadedLibrary.h"
#include "ReplayCorpus.h"

namespace {

using namespace cobh264_test;

constexpr int kWidth = 320;
constexpr int kHeight = 180;

Bytes Join(std::initializer_list<std::span<const uint8_t>> parts) {
    Bytes joined;
    for (const auto part : parts) joined.insert(joined.end(), part.begin(), part.end());
    return joined;
}

class CobH264DecoderTest : public testing::Test {
protected:
    std::vector<Bytes> MakeStream(int pictures, int temporal_layers = 1, uint32_t intra_period = 0) {
        CodecEncodeParam param = MakeParam(kWidth, kHeight, 1, temporal_layers, 400000);
        param.uiIntraPeriod = intra_period;
        param.enable_frame_skip = 0;
        Encoder encoder(m_library, param);
        std::vector<Bytes> stream;
        for (int time = 0; time < pictures; ++time) {
            stream.push_back(encoder.Encode(MakePicture(kWidth, kHeight, time), time * 33).GetLayer(0));
        }
        return stream;
    }

    KivTestScope m_scope;
    Library m_library;
};

TEST_F(CobH264DecoderTest, GivesTheSamePicturesAsAnother) {
    Decoder decoder(m_library);
    Judge judge;
    for (uint64_t time = 1000; const Bytes& access_unit : MakeStream(30, 3, 12)) {
        const Decoder::Result result = decoder.Decode(access_unit, ++time);
        EXPECT_EQ(result.state, 0);
        EXPECT_EQ(result.time_stamp, time);
        EXPECT_EQ(result.picture, judge.Decode(access_unit));
    }
    const auto statistics = decoder.Get<CodecDecoderStatistics>(DECODER_OPTION_STATISTICS);
    EXPECT_EQ(statistics.decoded_pictures, 30u);
    EXPECT_EQ(statistics.key_pictures, 3u);
    EXPECT_EQ(statistics.width, 320u);
}

TEST_F(CobH264DecoderTest, HandsOutEachPictureInTheCallWithoutData) {
    Decoder decoder(m_library);
    const std::vector<Bytes> stream = MakeStream(1);
    uint8_t* planes[3];
    CodecPictureInfo info{};
    const auto decode = [&](const Bytes* data) {
        return decoder->DecodeFrame2(data ? data->data() : nullptr, data ? static_cast<int>(data->size()) : 0,
                                     planes, &info);
    };
    EXPECT_EQ(decode(nullptr), 0);
    EXPECT_EQ(info.status, 0);
    EXPECT_EQ(decode(&stream[0]), 0);
    EXPECT_EQ(info.status, 0);
    EXPECT_EQ(decode(nullptr), 0);
    EXPECT_EQ(info.status, 1);
    KivTesting::FailNext("CodecDecoder::DecodeFrame2", 4);
    EXPECT_EQ(decode(&stream[0]), 4);
    EXPECT_EQ(info.status, 0);
    EXPECT_EQ(decode(nullptr), 0);
    EXPECT_EQ(info.status, 0);
}

// What a receiver is told when some of 22 pictures, the last two behind a key picture, never come.
// ' ' lost, '.' intact, 'p' damaged until the next base picture, 'K' damaged until a key picture
TEST_F(CobH264DecoderTest, ReportsLosses) {
    struct Case {
        int temporal_layers;
        std::string told;
    };
    const std::vector<Bytes> one_layer = MakeStream(22, 1, 20), three_layers = MakeStream(22, 3, 20);
    for (const Case& c : {Case{1, "......................"},
                          {1, "..... KKKKKKKKKKKKKK.."},
                          {1, "................... .."},
                          {1, "..                KK.."},
                          {1, ".................... K"},
                          {3, "..... . . . . . . . .."},
                          {3, "...... p.............."},
                          {3, "........ pppKKKKKKKK.."}}) {
        const std::vector<Bytes>& stream = c.temporal_layers == 1 ? one_layer : three_layers;
        Decoder decoder(m_library);
        std::string told;
        for (int i = 0; i < 22; ++i) {
            if (c.told[i] == ' ') {
                told += ' ';
                continue;
            }
            const Decoder::Result result = decoder.Decode(stream[i]);
            EXPECT_TRUE(result.picture);
            const bool key_lost = decoder.Get<int32_t>(DECODER_OPTION_KEY_PICTURE_LOST);
            EXPECT_EQ(result.state == CODEC_STATE_REFERENCE_LOST, key_lost);
            told += result.state == 0 ? '.' : key_lost ? 'K' : 'p';
        }
        EXPECT_EQ(told, c.told) << c.temporal_layers;
    }
}

TEST_F(CobH264DecoderTest, KeepsDamagedPicturesBackWithoutConcealment) {
    const std::vector<Bytes> stream = MakeStream(12, 1, 10);
    Decoder decoder(m_library);
    const uint32_t off = 0;
    decoder->SetParam(DECODER_OPTION_ERROR_CON_IDC, &off);
    std::string shown;
    for (int i = 0; i < 12; ++i) {
        if (i != 4) shown += decoder.Decode(stream[i]).picture ? 'x' : '.';
    }
    EXPECT_EQ(shown, "xxxx.....xx");
}

TEST_F(CobH264DecoderTest, ReportsAMissingSlice) {
    Encoder encoder(m_library, MakeParam(kWidth, kHeight, 1, 1, 400000));
    for (size_t lost = 0; lost < 4; ++lost) {
        Decoder decoder(m_library);
        encoder->ForceIntraPicture(1, -1);
        decoder.Decode(encoder.Encode(MakePicture(kWidth, kHeight, 0), 0).GetLayer(0));
        const Coded coded = encoder.Encode(MakePicture(kWidth, kHeight, 1), 33);
        Bytes access_unit;
        for (size_t i = 0; i < 4; ++i) {
            if (i != lost) access_unit = Join({access_unit, coded.GetSlices(0)->units[i]});
        }
        EXPECT_EQ(decoder.Decode(access_unit).state, CODEC_STATE_BITSTREAM_ERROR) << lost;
    }
}

// Some bytes for each row are fine, twice as well. But each slice could go on to the end.
TEST_F(CobH264DecoderTest, DecodesNoPictureAgainAndAgain) {
    CodecEncodeParam param = MakeParam(1920, 1088, 1, 1, 4000000);
    param.layers[0].slice_count = 68;
    Encoder encoder(m_library, param);
    Decoder decoder(m_library);
    const Picture grey(1920, 1088);
    EXPECT_EQ(decoder.Decode(encoder.Encode(grey, 0).GetLayer(0)).state, 0);
    const Coded coded = encoder.Encode(grey, 33);
    EXPECT_EQ(coded.GetSlices(0)->units.size(), 68u);
    const Bytes rows = coded.GetLayer(0);
    EXPECT_EQ(decoder.Decode(rows).state, 0);
    EXPECT_TRUE(decoder.Decode(Join({rows, rows})).picture);

    Bytes hostile;
    for (int i = 0; i < 12; ++i) hostile.insert(hostile.end(), rows.begin(), rows.end());
    const Decoder::Result refused = decoder.Decode(hostile);
    EXPECT_EQ(refused.state, CODEC_STATE_BITSTREAM_ERROR);
    EXPECT_FALSE(refused.picture);
    EXPECT_TRUE(decoder.Get<int32_t>(DECODER_OPTION_KEY_PICTURE_LOST));
    encoder->ForceIntraPicture(1, -1);
    EXPECT_EQ(decoder.Decode(encoder.Encode(grey, 66).GetLayer(0)).state, 0);
}

TEST_F(CobH264DecoderTest, MarksIntactKeyPictures) {
    const std::vector<Bytes> stream = MakeStream(8, 1, 4);
    Decoder decoder(m_library);
    std::string marks;
    for (const Bytes& access_unit : stream) {
        decoder.Decode(access_unit);
        marks += decoder.Get<uint32_t>(DECODER_OPTION_LTR_MARKING_FLAG) ? 'm' : '.';
    }
    EXPECT_EQ(marks, "m...m...");
    EXPECT_EQ(decoder.Get<uint32_t>(DECODER_OPTION_IDR_PIC_ID), 1u);
    EXPECT_EQ(decoder.Get<int32_t>(DECODER_OPTION_FRAME_NUM), 3);
}

TEST_F(CobH264DecoderTest, TellsWhatTheContentIs) {
    Decoder decoder(m_library);
    uint32_t told = 0;
    const auto keep = [](void* context, uint32_t type) { *static_cast<uint32_t*>(context) = type; };
    const CodecContentCallback callback = {keep, &told};
    decoder->SetParam(DECODER_OPTION_SHARP_INFO_CALLBACK, &callback);
    decoder.Decode(Join({kSharpContent, MakeStream(1)[0]}));
    EXPECT_EQ(told, 0xA7u);
}

TEST_F(CobH264DecoderTest, TellsColoursAndWhatItCannotDecode) {
    Decoder decoder(m_library);
    EXPECT_EQ(decoder.Decode(kPicture).state, CODEC_STATE_NO_PARAMETER_SETS);
    EXPECT_EQ(decoder.Decode(kSpsWithColours).state, 0);
    const Decoder::Result result = decoder.Decode(kPicture);
    EXPECT_EQ(result.state, 0);
    EXPECT_EQ(result.picture->data, Bytes(32 * 32 * 3 / 2, 128));
    const auto signal = decoder.Get<CodecVideoSignal>(DECODER_OPTION_VIDEO_SIGNAL);
    EXPECT_EQ(signal.present, 1);
    EXPECT_EQ(signal.video_format, 5u);
    EXPECT_EQ(signal.full_range, 1);
    EXPECT_EQ(signal.colour_description_present, 1);
    EXPECT_EQ(signal.colour_primaries, 9u);
    EXPECT_EQ(signal.transfer_characteristics, 14u);
    EXPECT_EQ(signal.matrix_coefficients, 9u);
    for (const Bytes& unknown :
         {kPictureOf444, kPictureOfDisguised444, Join({kSpsWithHugeReferences, kPicture})}) {
        const Decoder::Result refused = decoder.Decode(unknown);
        EXPECT_EQ(refused.state, CODEC_STATE_DATA_NOT_SUPPORTED);
        EXPECT_FALSE(refused.picture);
    }
}

class CobH264ParserTest : public CobH264DecoderTest {
protected:
    struct Parsed {
        int32_t state = 0;
        std::vector<Bytes> units;
        CodecParseInfo info{};
    };
    static Parsed Parse(const Decoder& decoder, const Bytes& data, uint64_t time_stamp = 0) {
        Parsed parsed;
        parsed.info.input_time_stamp = time_stamp;
        parsed.state = decoder->DecodeParser(data.data(), static_cast<int32_t>(data.size()), &parsed.info);
        EXPECT_EQ(parsed.info.nal_count, 0);
        parsed.state |= decoder->DecodeParser(nullptr, 0, &parsed.info);
        const uint8_t* unit = parsed.info.nal_units;
        for (int i = 0; i < parsed.info.nal_count; ++i) {
            parsed.units.emplace_back(unit, unit + parsed.info.nal_lengths[i]);
            unit += parsed.info.nal_lengths[i];
        }
        return parsed;
    }
};

TEST_F(CobH264ParserTest, GivesUnitsAndRefusesWhatCannotBeDecoded) {
    Decoder parser(m_library, true);
    EXPECT_EQ(Parse(parser, kPicture).state, CODEC_STATE_NO_PARAMETER_SETS);
    Parsed parsed = Parse(parser, kSpsWithColours, 77);
    EXPECT_EQ(parsed.units, std::vector<Bytes>{kSpsWithColours});
    EXPECT_EQ(parsed.info.iSpsWidthInPixel, 32);
    EXPECT_EQ(parsed.info.iSpsHeightInPixel, 32);
    EXPECT_EQ(parsed.info.output_time_stamp, 77u);
    // The slice comes behind a short start code and leaves behind a long one.
    parsed = Parse(parser, kPicture);
    ASSERT_EQ(parsed.units.size(), 2u);
    EXPECT_EQ(parsed.units[1], (Bytes{0, 0, 0, 1, 0x65, 0x88, 0x84, 0x3a, 0x27, 0x27, 0x5d, 0x78}));

    const std::vector<Bytes> stream = MakeStream(5);
    EXPECT_EQ(Parse(parser, stream[0]).info.iSpsHeightInPixel, kHeight);
    EXPECT_EQ(Parse(parser, stream[1]).state, 0);
    parsed = Parse(parser, stream[3]);
    EXPECT_EQ(parsed.state, CODEC_STATE_REFERENCE_LOST);
    EXPECT_TRUE(parsed.units.empty());
}

// Whatever arrives, both ways answer and go on; the sanitizers judge.
TEST_F(CobH264ParserTest, SurvivesDamagedInput) {
    const std::vector<Bytes> stream = MakeStream(40, 3, 10);
    std::minstd_rand random(1);
    for (int round = 0; round < 8; ++round) {
        Decoder decoder(m_library);
        Decoder parser(m_library, true);
        for (Bytes access_unit : stream) {
            switch (random() % 5) {
                case 0:
                    access_unit.resize(random() % access_unit.size() + 1);
                    break;
                case 1:
                    for (int i = 0; i < 5; ++i)
                        access_unit[random() % std::min<size_t>(access_unit.size(), 60)] ^= 1 << random() % 8;
                    break;
                case 2:
                    for (int i = 0; i < 20; ++i)
                        access_unit[random() % access_unit.size()] = static_cast<uint8_t>(random());
                    break;
                case 3:
                    access_unit.erase(access_unit.begin() + random() % access_unit.size());
                    break;
            }
            if (access_unit.empty()) continue;
            decoder.Decode(access_unit);
            Parse(parser, access_unit);
        }
        for (int i = 0; i < 2; ++i) decoder.Decode(stream[0]);
        EXPECT_EQ(decoder.Decode(stream[1]).state, 0);
    }
}

// Streams with what our encoder does not write: several references, weights, pyramids, fields.
TEST_F(CobH264ParserTest, ReadsTheFuzzersCorpus) {
    const auto parse = [&](std::span<const uint8_t> input, const std::string& name) {
        Decoder parser(m_library, true);
        KivFuzz::ParseAccessUnits(*parser.operator->(), input);
        // Nothing was lost on the way, so nothing may be taken for damaged.
        EXPECT_EQ(parser.Get<int32_t>(DECODER_OPTION_KEY_PICTURE_LOST), name == "444");
    };
    EXPECT_GE(KivFuzz::ReplayCorpus("ParseH264Fuzz", parse), 7u);
}

TEST(CobH264LibraryTest, GoesWhenNobodyUsesIt) {
    {
        const Library first;
        {
            const Library second;
            Encoder encoder(second, MakeParam(kWidth, kHeight, 1, 1, 100000));
            encoder.Encode(MakePicture(kWidth, kHeight, 0), 0);
            Decoder decoder(second);
            decoder.Decode(kSpsWithColours);
        }
        EXPECT_TRUE(kivtest::IsLibraryLoaded("cobh264.dll"));
    }
    EXPECT_FALSE(kivtest::IsLibraryLoaded("cobh264.dll"));
}

}  // namespace
