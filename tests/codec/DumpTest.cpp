#include "DumpFolder.h"

namespace kivtest {
namespace {

class CodecDump : public CallTest {
protected:
    Bytes Read(std::string_view start, std::string_view end) const { return m_folder.Read(start, end); }

    const DumpFolder m_folder;
};

TEST_F(CodecDump, KeepsAHundredPicturesOfTheEncodersInput) {
    const auto encoder = MakeEncoder(MakeRecord({{32, 16, 50000}}), m_owner);
    CKivDataDumpManager::SetDataDumpFlag(KIV_DUMP_ENCODER_INPUT | KIV_DUMP_LIMITED);
    Run(*encoder, 103, 32, 16);
    EXPECT_EQ(CKivDataDumpManager::IsDataDumpFlagSet(KIV_DUMP_ENCODER_INPUT), 0u);
    const Bytes dumped = Read("Cobh264EncoderInput_", "_dump.data");
    ASSERT_EQ(dumped.size(), 100u * 32 * 16 * 3 / 2);
    const Bytes last = MakePicture(32, 16, 99).data;
    EXPECT_TRUE(std::equal(last.begin(), last.end(), dumped.end() - static_cast<ptrdiff_t>(last.size())));
    // Each has its index, the time and its size, then type, time stamp, width and height.
    const Bytes info = Read("Cobh264EncoderInput_", "_dump.info");
    ASSERT_EQ(info.size(), 100u * 28);
    EXPECT_EQ(Bytes(info.begin() + 12, info.begin() + 28),
              (Bytes{1, 0, 0, 0, 100, 0, 0, 0, 32, 0, 0, 0, 16, 0, 0, 0}));
}

TEST_F(CodecDump, KeepsWhatAV1EncodersGetAndGive) {
    const auto encoder = MakeEncoder(MakeRecord({{64, 32, 50000}}, KIV_CODEC_AV1), m_owner);
    CKivDataDumpManager::SetDataDumpFlag(KIV_DUMP_ENCODER_INPUT | KIV_DUMP_ENCODED_TO_RTP);
    Run(*encoder, 3, 64, 32);
    encoder->Uninit();  // ends the files

    Bytes pictures;
    for (int i = 0; i < 3; ++i) {
        const Bytes picture = MakePicture(64, 32, i).data;
        pictures.insert(pictures.end(), picture.begin(), picture.end());
    }
    EXPECT_EQ(Read("AV1EncoderInput_", "_dump.data"), pictures);

    // An IVF file, as players read it.
    Bytes file = {'D', 'K', 'I', 'F', 0, 0, 32, 0, 'A', 'V', '0', '1', 0, 0, 0, 0,
                  232, 3,   0,   0,   1, 0, 0,  0, 0,   0,   0,   0,   0, 0, 0, 0};
    for (const AccessUnit& unit : m_owner.streams[0]) {
        const auto size = static_cast<uint32_t>(unit.bytes.size());
        const Bytes header = {static_cast<uint8_t>(size),
                              static_cast<uint8_t>(size >> 8),
                              0,
                              0,
                              static_cast<uint8_t>(unit.time_stamp),
                              0,
                              0,
                              0,
                              0,
                              0,
                              0,
                              0};
        file.insert(file.end(), header.begin(), header.end());
        file.insert(file.end(), unit.bytes.begin(), unit.bytes.end());
    }
    EXPECT_EQ(Read("OBU2RTP_layer_", "_dump.data"), file);
}

TEST_F(CodecDump, TellsWhenPicturesLeftTheDecoder) {
    const auto encoder = MakeEncoder(MakeRecord({{32, 16, 50000}}), m_owner);
    DecoderOwner shown;
    auto decoder = MakeDecoder(shown);
    CKivDataDumpManager::SetDataDumpFlag(KIV_DUMP_RENDER_TIMES);
    Run(*encoder, 2, 32, 16);
    for (const AccessUnit& unit : m_owner.streams[0]) Decode(*decoder, unit);
    decoder.Reset();
    // Index and time, then the time stamp three times, in 4, 8 and 8 bytes, width and height.
    const Bytes info = Read("DecoderToRenderTimeInfo_0x", "_dump.info");
    ASSERT_EQ(info.size(), 2u * 36);
    EXPECT_EQ(
        Bytes(info.begin() + 8, info.begin() + 36),
        (Bytes{100, 0, 0, 0, 100, 0, 0, 0, 0, 0, 0, 0, 100, 0, 0, 0, 0, 0, 0, 0, 32, 0, 0, 0, 16, 0, 0, 0}));
}

}  // namespace
}  // namespace kivtest
