/*
 * Pins the meta info format, in which a payload is a run of records, each with a tag byte, a kind
 * byte, a 16-bit body length and a body. The first tests encode records, compare the exact bytes
 * and decode them again; the next two go through the statuses for bad input on either side. The
 * last covers PackRoiMetadataPayload, which turns pixel rectangles into such records and puts the
 * identifier in front.
 */
#include <algorithm>
#include <cmath>
#include <cstring>

#include "MetaInfoCodec.h"
#include "MetadataPayload.h"
#include "MetadataTestData.h"

using namespace torva;

namespace {

constexpr char kIdentifier[] = "00112233-4455-6677-8899-aabbccddeeff";

TrackedRegion Named(const char* text, const char* identifier) {
    TrackedRegion region;
    // No terminator is stored, so the length alone marks the end of the text. The text must fit
    // both the array and a byte.
    region.text_length = static_cast<uint8_t>(std::strlen(text));
    std::copy_n(text, region.text_length, region.text.begin());
    std::copy_n(identifier, std::strlen(identifier), region.identifier.begin());
    return region;
}

ByteVector Encode(std::span<const MetaInfoRecord> records) {
    ByteVector payload;
    EXPECT_EQ(metainfo_encode(records, payload), MetaInfoEncodeStatus::Ok);
    return payload;
}

}  // namespace

TEST(MetaInfo, RegionList) {
    RegionList list;
    list.sequence = 0x01020304;
    list.flag_b = true;
    list.count = 2;
    // An entry is three small numbers, then the place as centre x, centre y, width and height,
    // then the angle.
    list.entries[0] = {0, 8, 0, {0, 0, 2, 1.125f}, 0};
    list.entries[1] = {1, 2, 3, {-1.002f, 30, -30, 0.5f}, 25.5f};
    const MetaInfoRecord record = list;
    const ByteVector payload = Encode({&record, 1});
    // The length 0x20 = 32 is 8 bytes of sequence, count and flags plus two entries of 12. Places
    // are stored in thousandths plus 1001: 1.125 becomes 2126 = 084E, 30 becomes 31001 = 7919, and
    // -1.002 becomes -1 = FFFF. The angle is in tenths, so 25.5 is FF.
    EXPECT_EQ(payload, Hex("06 01 0020 01020304 0002 C000"
                           "00 08 00 00 03E9 03E9 0BB9 084E"
                           "01 02 03 FF FFFF 7919 8EB9 05DD"));

    std::vector<MetaInfoRecord> records;
    ASSERT_EQ(metainfo_decode(payload, records), MetaInfoDecodeStatus::Ok);
    ASSERT_EQ(records.size(), 1u);
    const auto& read = std::get<RegionList>(records[0]);
    EXPECT_EQ(read.sequence, 0x01020304u);
    EXPECT_EQ(read.count, 2u);
    EXPECT_FALSE(read.flag_a);
    EXPECT_TRUE(read.flag_b);
    EXPECT_EQ(read.entries[0].b, 8u);
    EXPECT_EQ(read.entries[0].place.height, 1.125f);
    EXPECT_EQ(read.entries[1].a, 1u);
    EXPECT_EQ(read.entries[1].c, 3u);
    // Exact comparison is meant: the decoder must arrive at the very float that the literal gives.
    EXPECT_EQ(read.entries[1].place.center_x, -1.002f);
    EXPECT_EQ(read.entries[1].place.center_y, 30.0f);
    EXPECT_EQ(read.entries[1].place.width, -30.0f);
    EXPECT_EQ(read.entries[1].angle, 25.5f);
}

TEST(MetaInfo, TrackedRegionsWithNamesAndRemoval) {
    TrackedRegions regions;
    regions.sequence = 7;
    regions.refresh = true;
    regions.flag_c = true;
    regions.count = 2;
    regions.entries[0] = Named("Alice", kIdentifier);
    regions.entries[0].keep = true;
    regions.entries[0].score = 20.25f;
    regions.entries[0].index = 1;
    regions.entries[0].place = {0, 0, 0.5f, 0.5f};
    regions.entries[1].flag_e = regions.entries[1].text_fixed = regions.entries[1].drop = true;
    regions.entries[1].index = 255;
    const std::array<MetaInfoRecord, 2> records{regions, RegionRemoval{8, 3}};
    const ByteVector payload = Encode(records);
    // The length 0x38 = 56 is 8 + 36 + 12. In A7E90115 the top bits are flags, 7E9 = 2025 is the
    // score in hundredths, 01 the index, and 15 = 21 counts the 16 identifier bytes together with
    // the 5 of the name. Those 21 bytes are padded to 24. The second entry has neither name nor
    // identifier and ends after its place.
    EXPECT_EQ(payload, Hex("06 02 0038 00000007 80 02 8000"
                           "A7E90115 03E9 03E9 05DD 05DD 00112233445566778899AABBCCDDEEFF 416C696365 000000"
                           "5800FF00 03E9 03E9 03E9 03E9"
                           "06 03 0008 00000008 03 000000"));

    std::vector<MetaInfoRecord> read;
    ASSERT_EQ(metainfo_decode(payload, read), MetaInfoDecodeStatus::Ok);
    ASSERT_EQ(read.size(), 2u);
    const auto& tracked = std::get<TrackedRegions>(read[0]);
    EXPECT_TRUE(tracked.refresh);
    EXPECT_TRUE(tracked.flag_c);
    ASSERT_EQ(tracked.count, 2u);
    EXPECT_TRUE(tracked.entries[0].keep);
    EXPECT_FALSE(tracked.entries[0].text_fixed);
    EXPECT_EQ(tracked.entries[0].score, 20.25f);
    EXPECT_EQ(std::string_view(tracked.entries[0].text.data(), tracked.entries[0].text_length), "Alice");
    EXPECT_EQ(std::string_view(tracked.entries[0].identifier.data(), 36), kIdentifier);
    EXPECT_TRUE(tracked.entries[1].text_fixed);
    EXPECT_TRUE(tracked.entries[1].drop);
    EXPECT_FALSE(tracked.entries[1].HasIdentifier());
    EXPECT_EQ(std::get<RegionRemoval>(read[1]).index, 3);
}

TEST(MetaInfo, EncodingRefusesWhatDoesNotFit) {
    using Status = MetaInfoEncodeStatus;
    const auto list = [](uint32_t count, float x) {
        RegionList result;
        result.count = count;
        result.entries[0].place.center_x = x;
        return result;
    };
    // Fills the whole array with one entry; count decides how much of it is encoded.
    const auto tracked = [](uint32_t count, const TrackedRegion& entry) {
        TrackedRegions result;
        result.count = count;
        result.entries.fill(entry);
        return result;
    };
    TrackedRegion outside;
    outside.place.height = 30.01f;
    // 50 characters and 16 identifier bytes are padded to 68, so an entry takes 80 bytes and
    // twenty of them 1600. That count passes the check for 21 below, so the refusal comes from the
    // space.
    const TrackedRegion long_name = Named("12345678901234567890123456789012345678901234567890", kIdentifier);
    // NAN is listed because it compares false with both limits, so a test for "too small or too
    // large" would let it through. The first bad identifier has a dash between the two digits of a
    // byte, the second ends in a letter that isn't a hexadecimal digit.
    const struct {
        MetaInfoRecord record;
        Status status;
    } cases[] = {
        {list(11, 0), Status::TooManyRegions},
        {list(1, -30.01f), Status::RegionOutside},
        {list(1, NAN), Status::RegionOutside},
        {tracked(21, {}), Status::TooManyTrackedRegions},
        {tracked(20, long_name), Status::NoSpaceForTrackedRegions},
        {tracked(1, outside), Status::TrackedRegionOutside},
        {tracked(1, Named("", "0011223344556677889-9aabbccddeef")), Status::BadIdentifier},
        {tracked(1, Named("", "0011223344556677-8899aabbccddeefg")), Status::BadIdentifier},
    };
    for (const auto& [record, status] : cases) {
        // What stands in front stays, nothing of the failed call does.
        ByteVector payload = Hex("AB");
        // The valid removal comes first, so a failure in the second record must take back the
        // first one as well.
        const std::array<MetaInfoRecord, 2> records{RegionRemoval{}, record};
        EXPECT_EQ(metainfo_encode(records, payload), status);
        EXPECT_EQ(payload, Hex("AB"));
    }
}

TEST(MetaInfo, DecodingStaysWithinEachRecord) {
    using Status = MetaInfoDecodeStatus;
    // A count of 1 without its entry gives two different faults. If the payload ends there, the
    // record is cut; if a 12-byte removal follows, the bytes would suffice for an entry, but they
    // lie outside the record's length. In the text cases, 51 = 81 is over the limit, and 0F = 15
    // can't hold the 16 bytes of an identifier that the flag 20 announces.
    const struct {
        const char* payload;
        Status status;
        size_t records;
    } cases[] = {
        {"", Status::Ok, 0},
        {"06 03 00", Status::NoHeader, 0},
        {"07 03 0008 00000001 01 000000", Status::BadTag, 0},
        {"06 03 0000", Status::BadLength, 0},
        {"06 03 0009 00000001 01 000000", Status::BadLength, 0},
        {"06 03 0004 00000001 06 03 0008", Status::BadLength, 0},  // a body shorter than its fields
        {"06 01 0008 00000001 000B C000", Status::TooManyRegions, 0},
        {"06 01 0008 00000001 0001 C000", Status::RegionListCut, 0},
        {"06 01 0008 00000001 0001 C000 06 03 0008 00000001 01 000000", Status::RegionListLength, 0},
        {"06 02 0008 00000001 00 15 0000", Status::TooManyTrackedRegions, 0},
        {"06 02 0008 00000001 00 01 0000", Status::TrackedRegionsCut, 0},
        {"06 02 0008 00000001 00 01 0000 06 03 0008 00000001 01 000000", Status::TrackedRegionsLength, 0},
        // A text that the record promises but that would come from the next one.
        {"06 02 0014 00000001 00 01 0000 00000104 0000 0000 0000 0000 06 03 0008 00000001 01 000000",
         Status::TrackedRegionsCut, 0},
        {"06 02 0014 00000001 00 01 0000 00000151 0000 0000 0000 0000", Status::TextTooLong, 0},
        {"06 02 0014 00000001 00 01 0000 2000010F 0000 0000 0000 0000", Status::NoRoomForIdentifier, 0},
        // Unknown kinds are skipped, longer bodies too, and records before a fault stay.
        {"06 03 0008 00000001 01 000000 06 09 0001 FF 06 03 000A 00000001 01 0000000000", Status::Ok, 2},
        {"06 03 0008 00000001 01 000000 05", Status::NoHeader, 1},
    };
    // Shared by the cases, so decoding must replace old records: the last case expects 1 after a
    // case that left 2.
    std::vector<MetaInfoRecord> records;
    for (const auto& [payload, status, count] : cases) {
        EXPECT_EQ(metainfo_decode(Hex(payload), records), status) << payload;
        EXPECT_EQ(records.size(), count) << payload;
    }

    // Decoding stops taking records at 21 and still reports Ok, so the 22nd is dropped without an
    // error.
    const std::vector<MetaInfoRecord> removals(22, RegionRemoval{});
    EXPECT_EQ(metainfo_decode(Encode(removals), records), Status::Ok);
    EXPECT_EQ(records.size(), 21u);
}

TEST(RoiPayload, GroupAndFaces) {
    // The left edge 0u - 64 stands for -64, a region that begins outside the picture. It must be
    // read as signed, or its centre would land far to the right.
    const CodecRect rects[] = {{320, 180, 640, 360}, {0u - 64, 0, 256, 72}, {1152, 648, 128, 72}};
    uint32_t sequence = 0xFFFFFFFE;
    ByteVector payload;
    PackRoiMetadataPayload({3, rects, 0, 1280, 720, 1}, sequence, payload);
    // A message takes two sequence numbers, and the count wraps from 0xFFFFFFFE to 0.
    EXPECT_EQ(sequence, 0u);
    // Places count from the picture's centre in units of half its width, 640 pixels, on both axes.
    // The whole picture is thus 2 by 1.125. The second rectangle has its centre at x = -64 + 128 =
    // 64, which is (64 - 640) / 640 = -0.9, stored as 101 = 0065. Its width 256 / 640 = 0.4 is
    // 1401 = 0579.
    EXPECT_EQ(payload, UserData(SEI_META_INFO, Hex("06 01 0020 FFFFFFFE 0002 C000"
                                                   "00 08 00 00 03E9 03E9 0BB9 084E"
                                                   "00 02 01 00 03E9 03E9 07D1 061C"
                                                   "06 02 0020 FFFFFFFE 80 02 0000"
                                                   "40000100 0065 01EF 0579 045A"
                                                   "40000200 076D 05E3 04B1 045A")));

    // One region is the whole message; none clears what the receiver knows, also without a picture.
    const char* const kCleared =
        "06 01 0014 00000000 0001 C000 00 01 00 00 03E9 03E9 0BB9 03E9"
        "06 02 0008 00000000 80 00 0000";
    PackRoiMetadataPayload({0, nullptr, 0, 0, 0, 1}, sequence, payload);
    EXPECT_EQ(payload, UserData(SEI_META_INFO, Hex(kCleared)));
    sequence = 0;
    PackRoiMetadataPayload({2, nullptr, 0, 0, 0, 1}, sequence, payload);  // hosts count what they don't give
    EXPECT_EQ(payload, UserData(SEI_META_INFO, Hex(kCleared)));
    // A region can't be placed in a picture of width 0. The payload comes out empty, and the
    // sequence stays at 2 because nothing was packed.
    PackRoiMetadataPayload({1, rects, 0, 0, 720, 1}, sequence, payload);
    EXPECT_TRUE(payload.empty());
    EXPECT_EQ(sequence, 2u);
}
