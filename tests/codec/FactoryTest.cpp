#include "CodecSession.h"

namespace kivtest {
namespace {

class Factory : public CallTest {
protected:
    // Of what a factory wrote, the lines' levels.
    static std::string TakeLevels(std::string_view speaker) {
        std::istringstream log(KivTesting::TakeLog());
        std::string levels;
        for (std::string line; std::getline(log, line);) {
            if (line.find(speaker) != std::string::npos) levels += line[0];
        }
        return levels;
    }
};

TEST_F(Factory, MakesASoftwareEncoderWhereNothingElseCanBeHad) {
    struct Case {
        uint32_t ware_type;
        uint32_t codec_type;
        bool made;
        uint32_t made_type;
        std::string levels;
    };
    const CKivEncoderCreateParam nothing{};
    for (const Case& c : {Case{0, 0, true, 0, "22"},
                          {0, 1, true, 0, "22"},
                          {0, 3, true, 0, "22"},
                          {0, 7, false, 0, "212"},
                          {1, 0, true, 0, "221"},
                          {1, 3, true, 0, "2211"},
                          {2, 0, true, 2, "22"},
                          {3, 0, true, 3, "22"},
                          {4, 0, false, 4, "2"}}) {
        SCOPED_TRACE(testing::Message() << c.ware_type << " " << c.codec_type);
        const KivEncodeParam record = MakeRecord({{320, 180, 100000}}, c.codec_type);
        uint32_t ware_type = c.ware_type;
        KivTesting::KeepLog(2);
        IKivEncoder* encoder =
            KivVideoEncoderFactory::GetInstance()->CreateVideoEncoder(&record, &ware_type, &m_owner, &nothing);
        EXPECT_EQ(encoder != nullptr, c.made);
        EXPECT_EQ(ware_type, c.made_type);
        EXPECT_EQ(TakeLevels("KivVideoEncoderFactory::"), c.levels);
        KivVideoEncoderFactory::GetInstance()->ReleaseVideoEncoder(&encoder);
    }
}

TEST_F(Factory, RefusesRecordsAndLibrariesThatAreNone) {
    KivEncodeParam record = MakeRecord({{320, 180, 100000}});
    KivTesting::FailNext("zel_load_library_s", 126);
    EXPECT_FALSE(MakeEncoder(record, m_owner));
    KivTesting::FailNext("zel_load_library_s", 126);
    DecoderOwner shown;
    EXPECT_FALSE(MakeDecoder(shown));
    record.mode_num = 7;
    EXPECT_FALSE(MakeEncoder(record, m_owner));
    record.mode_num = 6;
    const auto encoder = MakeEncoder(record, m_owner);
    ASSERT_TRUE(encoder);
    record.mode_num = -1;
    EXPECT_EQ(encoder->SetEncodeParam(&record), ZEL_E_INVALIDARG);
    EXPECT_EQ(encoder->SetEncodeParam(nullptr), ZEL_E_POINTER);
    EXPECT_EQ(encoder->EncodeFrame(nullptr), ZEL_E_INVALIDARG);
    EXPECT_EQ(encoder->SetOption(ENCODER_CONFIG_SOURCE_INFO, nullptr), ~0u);
    for (const uint32_t forgotten : {7, 8}) EXPECT_EQ(encoder->SetOption(forgotten, nullptr), ZEL_S_OK);
    EXPECT_TRUE(MakeDecoder(shown));
}

}  // namespace
}  // namespace kivtest
