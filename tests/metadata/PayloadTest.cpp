/*
 * Pins the byte layout of the three-byte source info and of the immersive record with its optional
 * position and mask. Expected bytes are written out as hex, so an encoder and a decoder that
 * change together still fail here. Source info is compared in both directions. The immersive
 * record is first encoded against fixed bytes, then taken through a round trip, and last cut short
 * or given false lengths. Refused source info must leave its target as it was.
 */
#include <algorithm>
#include <numeric>

#include "ImmersiveVideoEncDec.h"
#include "MediaSourceInfo.h"
#include "MetadataTestData.h"

using namespace torva;

TEST(MediaSourceInfo, PacksSixFieldsIntoThreeBytes) {
    // The first six members take 6, 4, 4, 2, 4 and 4 bits, highest first. The first case is 000100
    // 1010 0000 00 0011 0010, which regroups to 12 80 32. That uses up all 24 bits, so the seventh
    // member has no place in the bytes and is 0 in these cases.
    const struct {
        MediaSourceInfo info;
        const char* bytes;
    } cases[] = {
        {{4, 10, 0, 0, 3, 2, 0}, "12 80 32"},
        {{63, 15, 15, 3, 15, 15, 0}, "FF FF FF"},
        {{0, 0, 9, 2, 0, 0, 0}, "00 26 00"},
    };
    for (const auto& [info, bytes] : cases) {
        const auto packed = superresmeta_encode(info);
        EXPECT_EQ(ByteVector(packed.begin(), packed.end()), Hex(bytes));
        MediaSourceInfo read{};
        EXPECT_EQ(superresmeta_decode(packed, read), PAYLOAD_OK);
        EXPECT_EQ(read, info);
    }
    // A tag that has outgrown its field must not change its neighbour.
    EXPECT_EQ(superresmeta_encode({4, 10, 0, 0, 3, 18, 0}), superresmeta_encode({4, 10, 0, 0, 3, 2, 0}));
}

TEST(MediaSourceInfo, NeedsThreeBytesAndTakesMore) {
    MediaSourceInfo info{1, 2, 3, 1, 5, 6, 0};
    const MediaSourceInfo before = info;
    EXPECT_EQ(superresmeta_decode({}, info), PAYLOAD_INVALIDARG);
    EXPECT_EQ(superresmeta_decode(Hex("12 80"), info), PAYLOAD_TRUNCATED);
    EXPECT_EQ(info, before);
    EXPECT_EQ(superresmeta_decode(Hex("12 80 32 80"), info), PAYLOAD_OK);
    EXPECT_EQ(info, (MediaSourceInfo{4, 10, 0, 0, 3, 2, 0}));
}

namespace {

const CodecImmersivePosition kPosition{0, 100, 50, 320, 180, 1920, 1080};

ByteVector EncodeImmersive(const CodecImmersiveRecord& record) {
    immersive::ImmersiveVideoEncDec codec;
    std::span<const uint8_t> output;
    // The codec hands out a view of the bytes, so they are copied into the returned vector while
    // the local codec still lives.
    EXPECT_EQ(codec.Encode(record, output), PAYLOAD_OK);
    return {output.begin(), output.end()};
}

}  // namespace

TEST(ImmersiveRecord, HasTheBytesThatPeersExpect) {
    const ByteVector mask = Hex("AB FF 7F FF AC");
    const CodecImmersiveMask plain{0, 0, mask.data(), 5, 160, 90, 0, {}};
    const CodecImmersiveMask full{2, 0x77, mask.data(), 5, 160, 90, 1, {1, 2, 3, 0xFFFF}};
    // After 01 come the kind and the length of the rest. Kind 17 carries a position, 18 a mask, 19
    // both and 16 neither. A position takes 1 + 4 + 1 + 8 = 14 bytes (000E), with the share size
    // ahead of the place. In the last case 42 is mask type 2 plus bit 0x40, which goes with the
    // four extra words and the 77, so the length is 14 + 1 + 4 + 8 + 1 + 5 = 33 (0021).
    const struct {
        CodecImmersiveRecord record;
        const char* bytes;
    } cases[] = {
        {{16, nullptr, nullptr}, "01 10 0000"},
        {{17, &kPosition, nullptr}, "01 11 000E 00 0780 0438 01 0064 0032 0140 00B4"},
        {{18, nullptr, &plain}, "01 12 000A 00 00A0 005A ABFF7FFFAC"},
        {{19, &kPosition, &full},
         "01 13 0021 00 0780 0438 01 0064 0032 0140 00B4 42 00A0 005A 0001 0002 0003 FFFF 77 ABFF7FFFAC"},
    };
    for (const auto& [record, bytes] : cases) EXPECT_EQ(EncodeImmersive(record), Hex(bytes)) << record.kind;
}

TEST(ImmersiveRecord, ComesBackWithEveryField) {
    ByteVector mask(70000);  // more than a length word holds
    std::iota(mask.begin(), mask.end(), uint8_t{1});
    const CodecImmersiveMask values{3, 0x77, mask.data(), 70000, 1920, 1080, 1, {1, 2, 3, 4}};
    // A length word of FFFF means that another word follows and is added, so 118D here stands for
    // the remaining 4493.
    const ByteVector bytes = EncodeImmersive({19, &kPosition, &values});
    // 70000 + 14 + 14 = 65535 + 4493
    EXPECT_EQ(ByteVector(bytes.begin(), bytes.begin() + 6), Hex("01 13 FFFF 118D"));

    immersive::ImmersiveVideoEncDec codec;
    immersive::ImmersiveRecord record;
    ASSERT_EQ(codec.Decode(bytes, record), PAYLOAD_OK);
    EXPECT_EQ(record.kind, 19u);
    EXPECT_EQ(record.x, 100u);
    EXPECT_EQ(record.y, 50u);
    EXPECT_EQ(record.width, 320u);
    EXPECT_EQ(record.height, 180u);
    EXPECT_EQ(record.share_width, 1920u);
    EXPECT_EQ(record.share_height, 1080u);
    EXPECT_EQ(record.mask_type, 3u);
    EXPECT_EQ(record.mask_extra, 0x77u);
    EXPECT_EQ(record.mask_width, 1920u);
    EXPECT_EQ(record.mask_height, 1080u);
    EXPECT_EQ(record.extra_values, (std::array<uint32_t, 4>{1, 2, 3, 4}));
    EXPECT_TRUE(std::ranges::equal(record.mask, mask));

    // Neither place nor mask size: the earlier ones hold.
    ASSERT_EQ(codec.Decode(Hex("01 13 0009 00 0500 02D0 00 80 ABFF"), record), PAYLOAD_OK);
    EXPECT_EQ(record.x, 100u);
    EXPECT_EQ(record.height, 180u);
    EXPECT_EQ(record.share_width, 1280u);
    EXPECT_EQ(record.mask_width, 1920u);
    // The decoded bytes were a temporary that ended with its statement, so this comparison needs a
    // mask that does not point into them.
    EXPECT_TRUE(std::ranges::equal(record.mask, Hex("ABFF")));
}

TEST(ImmersiveRecord, RefusesWhatIsCutOrMissing) {
    immersive::ImmersiveVideoEncDec codec;
    immersive::ImmersiveRecord record;
    EXPECT_EQ(codec.Decode({}, record), PAYLOAD_INVALIDARG);
    // The length 0017 is 23: 14 bytes of position, 5 of mask fields and 4 of mask.
    const ByteVector whole = Hex("01 13 0017 00 0780 0438 01 0064 0032 0140 00B4 00 00A0 005A ABFFFFAC");
    ASSERT_EQ(codec.Decode(whole, record), PAYLOAD_OK);
    for (size_t size = 1; size < whole.size(); ++size) {
        EXPECT_EQ(codec.Decode({whole.data(), size}, record), PAYLOAD_TRUNCATED) << size;
    }
    // Lengths below that of the fields, and far above the data.
    EXPECT_EQ(codec.Decode(Hex("01 12 0004 00 00A0 005A AB"), record), PAYLOAD_TRUNCATED);
    // The chained length is 3 * 65535 + 1 = 196606, while six bytes follow it.
    EXPECT_EQ(codec.Decode(Hex("01 12 FFFF FFFF FFFF 0001 00 00A0 005A AB"), record), PAYLOAD_TRUNCATED);

    std::span<const uint8_t> output;
    // The kind promises parts that the record must then supply: 17 needs a position, and 19 a mask
    // as well.
    EXPECT_EQ(codec.Encode({17, nullptr, nullptr}, output), PAYLOAD_INVALIDARG);
    EXPECT_EQ(codec.Encode({19, &kPosition, nullptr}, output), PAYLOAD_INVALIDARG);
}
