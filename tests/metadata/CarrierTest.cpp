/*
 * Pins the byte layout of the two metadata carriers, SEI units for H.264 and metadata OBUs for
 * AV1, along with the LEB128 numbers that OBUs are built on. Writers are compared with literal
 * bytes instead of being read back, so a matching mistake in writer and reader would still show.
 */
#include "BrovAV1ParserContext.h"
#include "ContentInfo.h"
#include "MediaSourceInfo.h"
#include "MetadataObu.h"
#include "MetadataTestData.h"
#include "SeiUnit.h"

using namespace torva;

TEST(Carrier, ShortUnitsHaveTheBytesThatPeersExpect) {
    const auto source = superresmeta_encode({4, 10, 0, 0, 3, 2, 0});
    const auto content = EncodeContentInfo(0xA7);
    ByteVector unit;
    ASSERT_EQ(metadata2Nal(unit, SEI_MEDIA_SOURCE_INFO, source), 0);
    // After the start code come the SEI unit, message type 5 and the size 0x13 = 19, which is 16
    // identifier bytes and 3 of payload. The 80 holds the trailing bits and isn't counted.
    EXPECT_EQ(unit, Hex("00000001 06 05 13 ed6782eec31d41698d53de301767a759 128032 80"));
    // The unit still holds the previous bytes; the writers must replace them, not append.
    ASSERT_EQ(metadata2Nal(unit, SEI_CONTENT_INFO, content), 0);
    EXPECT_EQ(unit, Hex("00000001 06 05 12 1dab6760580511e3a0df0002a5d5c51b 1A78 80"));
    ASSERT_EQ(metadata2Obu(unit, SEI_MEDIA_SOURCE_INFO, source), 0);
    // An OBU counts more: 0x15 = 21 is the metadata type, identifier, payload and trailing byte.
    EXPECT_EQ(unit, Hex("2A 15 10 ed6782eec31d41698d53de301767a759 128032 80"));
    ASSERT_EQ(metadata2Obu(unit, SEI_MEDIA_SOURCE_INFO, ByteVector(110, 1)), 0);
    // 1 + 16 + 110 + 1 = 128 is the first size that takes two LEB128 bytes, so the whole unit has
    // 1 + 2 + 128 = 131.
    EXPECT_EQ(ByteVector(unit.begin(), unit.begin() + 4), Hex("2A 80 01 10"));
    EXPECT_EQ(unit.size(), 131u);

    // 16 + 238 = 254 is the largest size in one SEI size byte, since 255 announces a further byte.
    // One more byte of payload is refused, and so is an empty payload.
    EXPECT_EQ(metadata2Nal(unit, SEI_CONTENT_INFO, ByteVector(238, 1)), 0);
    EXPECT_EQ(unit[6], 254);
    EXPECT_EQ(metadata2Nal(unit, SEI_CONTENT_INFO, ByteVector(239, 1)), -1);
    EXPECT_EQ(metadata2Nal(unit, SEI_CONTENT_INFO, {}), -1);
    EXPECT_EQ(metadata2Obu(unit, SEI_CONTENT_INFO, {}), -1);
}

TEST(Carrier, Leb128) {
    const struct {
        uint64_t value;
        const char* bytes;
    } cases[] = {{0, "00"}, {127, "7F"}, {128, "80 01"}, {0xFFFFFFFF, "FF FF FF FF 0F"}};
    for (const auto& [value, bytes] : cases) {
        // A null target asks for the length alone.
        ByteVector written(WriteLeb128(value, nullptr));
        WriteLeb128(value, written.data());
        EXPECT_EQ(written, Hex(bytes));
        uint64_t read;
        EXPECT_EQ(ReadLeb128(written, read), written.size());
        EXPECT_EQ(read, value);
        EXPECT_EQ(ReadLeb128({written.data(), written.size() - 1}, read), 0u);
    }
    uint64_t value;
    // Nine bytes are refused even though the value is 0.
    EXPECT_EQ(ReadLeb128(Hex("80 80 80 80 80 80 80 80 00"), value), 0u);
}

TEST(Carrier, EarlyLookAtAnArrivingObu) {
    const struct {
        const char* obu;
        KivResult result;
        uint32_t type;
        const char* payload;
    } cases[] = {
        {"2A 03 06 64 80", ZEL_S_OK, 6, "64 80"},
        {"2E 08 03 06 64 80", ZEL_S_OK, 6, "64 80"},  // with an extension byte
        {"28 06 64 80", ZEL_S_OK, 6, "64 80"},        // without a size
        {"2A 04 80 01 64 80", ZEL_S_OK, 128, "64 80"},
        {"", 0x46004002, 0, ""},
        {"2A", 0x46004002, 0, ""},
        {"2A 80", 0x46004002, 0, ""},
        {"2A 01 06", 0x46004002, 0, ""},        // no payload
        {"2A 04 06 64 80", 0x46004002, 0, ""},  // a size beyond the end
        {"2A FF FF FF FF FF FF FF 7F 06 64", 0x46004002, 0, ""},
    };
    // On failure the header must stay as it was, zero and empty. On success the payload still has
    // its trailing 80.
    for (const auto& [obu, result, type, payload] : cases) {
        const ByteVector bytes = Hex(obu);
        AV1MetadataHeader header{};
        EXPECT_EQ(ParseAV1MetadataOBUHeader(bytes, header), result) << obu;
        EXPECT_EQ(header.metadata_type, type) << obu;
        EXPECT_EQ(ByteVector(header.payload.begin(), header.payload.end()), Hex(payload)) << obu;
    }
}
