#include "CKivVideoSEIEncoder.h"
#include "CodecSession.h"
#include "H264Units.h"
#include "LoadedLibrary.h"

namespace kivtest {
namespace {

using MetadataOptions = CallTest;

TEST_F(MetadataOptions, GoOutWithTheNextPicture) {
    const auto encoder = MakeEncoder(MakeRecord({{320, 180, 300000}}), m_owner);
    std::vector<Bytes> units;  // of metadata
    m_owner.on_output = [&](const KivEncodedOutput& output) {
        if ((output.bs_buf[4] & 0x1F) == 6) units.emplace_back(output.bs_buf, output.bs_buf + output.nTotalLen);
    };
    const KivOverlapPosition position{1920, 1080, 100, 50, 320, 180};
    const CodecRect people[] = {{100, 50, 200, 100}, {120, 60, 40, 40}};
    const CodecROIRecord regions{2, people, 0, 320, 180, 1};
    const uint32_t masks = 1;
    EXPECT_EQ(encoder->SetOption(ENCODER_CONFIG_OVERLAP_POS, &position), ZEL_E_FAIL);
    EXPECT_EQ(encoder->SetOption(ENCODER_CONFIG_IMMERSIVE_SWITCH, &masks), ZEL_E_FAIL);  // yet it is kept
    // Regions and masks wait for the first picture.
    EXPECT_EQ(encoder->SetOption(ENCODER_CONFIG_SEI_META_INFO, &regions), ZEL_S_OK);
    const CodecImmersivePosition place{0, 100, 50, 320, 180, 1920, 1080};
    const Bytes mask_bytes(400, 0xAB);
    const CodecImmersiveMask mask{0, 0, mask_bytes.data(), 400, 160, 90, 0, {}};
    const CodecImmersiveRecord record{19, &place, &mask};
    EXPECT_EQ(encoder->SetOption(ENCODER_CONFIG_SEI_RECT_INFO, &record), ZEL_S_OK);
    Run(*encoder, 2);
    ASSERT_EQ(units.size(), 1u);
    EXPECT_GT(units[0].size(), 400u);

    EXPECT_EQ(encoder->SetOption(ENCODER_CONFIG_OVERLAP_POS, &position), ZEL_S_OK);
    Run(*encoder, 2);
    ASSERT_EQ(units.size(), 2u);
    EXPECT_EQ(units[1], kPositionUnit);
}

TEST_F(MetadataOptions, AreMadeForHardwareEncodersToo) {
    CKivVideoSEIEncoder maker;
    KivTesting::FailNext("CodecEncoder::Open", 3);
    EXPECT_EQ(maker.CreatEncodeSEI(), ZEL_E_FAIL);
    EXPECT_FALSE(IsLibraryLoaded("cobh264.dll"));
    EXPECT_EQ(maker.CreatEncodeSEI(), ZEL_S_OK);
    CodecEncoder* const codec = maker.GetEncodeSEI();
    EXPECT_EQ(maker.CreatEncodeSEI(), ZEL_S_OK);
    EXPECT_EQ(maker.GetEncodeSEI(), codec);

    const CodecImmersivePosition place{0, 100, 50, 320, 180, 1920, 1080};
    const CodecImmersiveRecord record{17, &place, nullptr};
    codec->SetParam(ENCODER_OPTION_IMMERSIVE_RECORD, &record);
    CodecSeiUnit unit{};
    codec->GetParam(ENCODER_OPTION_RECT_INFO_UNIT, &unit);
    std::vector<uint8_t> buffer;
    const KivSeiUnit copy = CKivVideoSEIEncoder::CopySEIPayload(unit, buffer);
    EXPECT_TRUE(copy.valid);
    EXPECT_EQ(Bytes(copy.data, copy.data + copy.length), kPositionUnit);
    codec->GetParam(ENCODER_OPTION_RECT_INFO_UNIT, &unit);
    EXPECT_FALSE(CKivVideoSEIEncoder::CopySEIPayload(unit, buffer).valid);
    maker.UninitEncodeSEI();
    EXPECT_FALSE(IsLibraryLoaded("cobh264.dll"));

    for (const uint8_t header : {0x65, 0x41, 0x06, 0x67, 0x68}) {
        EXPECT_EQ(CKivVideoSEIEncoder::IsVclNal({&header, 1}), header == 0x65 || header == 0x41);
    }
    EXPECT_FALSE(CKivVideoSEIEncoder::IsVclNal({}));
}

}  // namespace
}  // namespace kivtest
