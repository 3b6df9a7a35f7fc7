/*
 * Feeds metadata to the H.264 and AV1 parsers and checks what they report. The parameterised tests
 * run once for each carrier: Send wraps identifier and payload in SEI units or OBUs, adds ordinary
 * stream parts around them, parses the whole and returns the results. The single tests at the end
 * give the parsers hand-written units, broken ones included, and check the return code apart from
 * whether something was found.
 */
#include <algorithm>
#include <bit>
#include <memory>

#include "BrovAV1ParserContext.h"
#include "BrovH264ParserContext.h"
#include "MetadataObu.h"
#include "MetadataPayload.h"
#include "MetadataTestData.h"
#include "SeiUnit.h"

using namespace torva;

namespace {

// Sends user data through one of the two carriers, between coded pictures as a stream has them.
class Carrier {
public:
    virtual ~Carrier() = default;
    // Returns a reference into the carrier's own parser. Tests keep it over later calls, and it
    // then shows the newest results.
    virtual const FrameMetadata& Send(const std::vector<ByteVector>& messages, bool act = true) = 0;
};

class H264Carrier : public Carrier {
public:
    const FrameMetadata& Send(const std::vector<ByteVector>& messages, bool act) override {
        // A stray byte before the first start code, then an access unit delimiter. The parser has
        // to search for the start code.
        ByteVector access_unit = Hex("FF 00000001 09 10");
        for (const ByteVector& message : messages) {
            ByteVector unit;
            WriteSeiUnit(unit, message);
            access_unit = Join({access_unit, unit});
        }
        m_parser.SetUp({1280, 720, act, {}});
        // The slice behind the messages contains 00 00 03 01, an escaped sequence that must not be
        // taken for a start code.
        EXPECT_EQ(m_parser.ParseSEI(Join({access_unit, Hex("000001 65 88 00 00 03 01 00")})), 0);
        return m_parser.Results();
    }

private:
    BrovH264ParserContext m_parser;
};

class AV1Carrier : public Carrier {
public:
    const FrameMetadata& Send(const std::vector<ByteVector>& messages, bool act) override {
        // A temporal delimiter and a metadata OBU of another type, 6, which the parser has to pass
        // over.
        ByteVector unit = Hex("00000001 12 00 2A 03 06 64 80");
        for (const ByteVector& message : messages) {
            ByteVector obu;
            // The writer puts the identifier in by itself, so it is turned back into a kind here
            // and cut off below. Messages must therefore have at least 16 bytes.
            const auto kind = FindMetadataKind(std::span<const uint8_t, 16>(message.data(), 16));
            EXPECT_EQ(metadata2Obu(obu, kind, {message.begin() + 16, message.end()}), 0);
            unit = Join({unit, obu});
        }
        m_parser.SetUp({1280, 720, act, {}});
        // 30 is a frame OBU without a size field. It reaches to the end of the data, so it can't
        // stand anywhere but last.
        EXPECT_EQ(m_parser.ParseMetadataOBU(Join({unit, Hex("30 01 02 03")})), 0);
        return m_parser.Results();
    }

private:
    BrovAV1ParserContext m_parser;
};

class ParserTest : public testing::TestWithParam<bool> {
protected:
    // Built anew for each test, so no results carry over between tests, while calls within one
    // test share a parser.
    std::unique_ptr<Carrier> m_carrier =
        GetParam() ? std::unique_ptr<Carrier>(new AV1Carrier) : std::unique_ptr<Carrier>(new H264Carrier);
};

}  // namespace

INSTANTIATE_TEST_SUITE_P(Carriers, ParserTest, testing::Bool(),
                         [](const auto& info) { return info.param ? "AV1" : "H264"; });

TEST_P(ParserTest, SmallKindsOfOneFrame) {
    const auto content = EncodeContentInfo(49);
    const MediaSourceInfo source{4, 10, 0, 0, 3, 2, 0};
    const auto source_bytes = superresmeta_encode(source);
    const FrameMetadata& found = m_carrier->Send({
        UserData(SEI_CONTENT_INFO, {content.begin(), content.end()}),
        UserData(SEI_MEDIA_SOURCE_INFO, {source_bytes.begin(), source_bytes.end()}),
        // One view: 1.0, -2.0, 0.5 and so on.
        UserData(SEI_VIEW_INFO, Hex("0000 1234 3F800000 C0000000 3F000000 40400000 40800000 40A00000"
                                    "40C00000 40E00000 41000001")),
    });
    EXPECT_TRUE(found.has_content_info);
    EXPECT_EQ(found.content_info.m_iSharpnessValue, 49);
    EXPECT_TRUE(found.has_media_source_info);
    EXPECT_EQ(found.media_source_info, source);
    EXPECT_TRUE(found.has_view_info);
    EXPECT_EQ(found.view_info.control_id, 0x1234);
    EXPECT_EQ(found.view_info.binocular_output, 0);
    // With a single view the numbers go to the right side and the left stays zero.
    EXPECT_EQ(found.view_info.left[0].x, 0.0f);
    EXPECT_EQ(found.view_info.right[0].y, -2.0f);
    EXPECT_EQ(found.view_info.right[1].x, 3.0f);
    EXPECT_FALSE(found.has_rect_info);
    EXPECT_FALSE(found.has_meta_info);

    // The next frame has nothing of its own.
    m_carrier->Send({});
    EXPECT_FALSE(found.has_content_info || found.has_media_source_info || found.has_view_info);

    // Cut payloads are no results, and values stay.
    m_carrier->Send({UserData(SEI_MEDIA_SOURCE_INFO, Hex("1281"))});
    // The record promises two views and ends after one number. Its control id 1 was readable but
    // must not replace 0x1234.
    m_carrier->Send({UserData(SEI_VIEW_INFO, Hex("0001 0001 3F800001"))});
    EXPECT_FALSE(found.has_media_source_info || found.has_view_info);
    EXPECT_EQ(found.media_source_info, source);
    EXPECT_EQ(found.view_info.control_id, 0x1234);
}

TEST_P(ParserTest, BothViews) {
    ByteVector payload = Hex("0001 0007");
    // The second byte numbers the values, which shows where each one lands: 1 to 9 fill the left
    // view, 10 to 18 the right. They are compared as bits, so no rounding can hide a swap.
    for (uint8_t i = 1; i <= 18; ++i) payload = Join({payload, {0x3F, i, 0, 1}});
    const FrameMetadata& found = m_carrier->Send({UserData(SEI_VIEW_INFO, payload)});
    ASSERT_TRUE(found.has_view_info);
    EXPECT_EQ(found.view_info.binocular_output, 1);
    EXPECT_EQ(std::bit_cast<uint32_t>(found.view_info.left[0].x), 0x3F010001u);
    EXPECT_EQ(std::bit_cast<uint32_t>(found.view_info.right[0].x), 0x3F0A0001u);
    EXPECT_EQ(std::bit_cast<uint32_t>(found.view_info.right[2].z), 0x3F120001u);
}

TEST_P(ParserTest, ImmersiveRecordWithStartCodesInItsMask) {
    ByteVector mask;
    for (int i = 0; i < 3000; ++i) {  // long sizes in both carriers
        // 13 bytes a round make 39000. The zero runs are those that an H.264 unit has to escape,
        // so the mask survives only if writer and parser agree on that. The size takes three
        // LEB128 bytes in an OBU and more than 150 size bytes in an SEI message.
        mask = Join({mask, Hex("000000 000001 000002 000003 FF")});
    }
    const CodecImmersivePosition position{0, 256, 0, 0, 1, 0, 0};
    const CodecImmersiveMask mask_values{0, 0, mask.data(), static_cast<uint32_t>(mask.size()), 160, 90, 0, {}};
    immersive::ImmersiveVideoEncDec codec;
    ByteVector message;
    PackImmersiveMetadataPayload(codec, {19, &position, &mask_values}, message);
    const FrameMetadata& found = m_carrier->Send({message});
    ASSERT_TRUE(found.has_rect_info);
    EXPECT_EQ(found.rect_info.kind, 19u);
    EXPECT_EQ(found.rect_info.x, 256u);
    EXPECT_EQ(found.rect_info.height, 1u);
    EXPECT_EQ(found.rect_info.mask_width, 160u);
    EXPECT_EQ(found.rect_info.mask_height, 90u);
    EXPECT_TRUE(std::ranges::equal(found.rect_info.mask, mask));

    // The place stays when a record leaves it out, or promises a mask that it has not.
    m_carrier->Send({UserData(SEI_RECT_INFO, Hex("01 11 0006 00 0500 02D0 00 01"))});
    EXPECT_TRUE(found.has_rect_info);
    EXPECT_EQ(found.rect_info.x, 256u);
    EXPECT_EQ(found.rect_info.share_width, 1280u);
    // The length 0FFF promises 4095 bytes, but a few follow. The record still counts, without a
    // mask, and the old mask must not remain.
    m_carrier->Send({UserData(SEI_RECT_INFO, Hex("01 12 0FFF 00 00A0 005A FF"))});
    EXPECT_TRUE(found.has_rect_info);
    EXPECT_TRUE(found.rect_info.mask.empty());

    // A record that ends within its fields changes nothing.
    m_carrier->Send({UserData(SEI_RECT_INFO, Hex("01 11 000E 00 0007 0007 01 0009"))});
    EXPECT_FALSE(found.has_rect_info);
    EXPECT_EQ(found.rect_info.share_width, 1280u);
    EXPECT_EQ(found.rect_info.x, 256u);
}

TEST_P(ParserTest, RegionsLandOnTheirPixels) {
    const CodecRect rects[] = {
        {200, 100, 800, 500}, {300, 150, 64, 80}, {700, 301, 101, 99}, {1200, 640, 80, 80}};
    const CodecROIRecord regions{4, rects, 0, 1280, 720, 1};
    uint32_t sequence = 0;
    ByteVector message;
    PackRoiMetadataPayload(regions, sequence, message);

    // Without act the message is recognised but its regions aren't delivered.
    const FrameMetadata& found = m_carrier->Send({message}, false);
    EXPECT_TRUE(found.has_meta_info);
    EXPECT_FALSE(found.bDeliverROI);
    EXPECT_EQ(found.region_count, 0u);

    m_carrier->Send({message});
    EXPECT_TRUE(found.bDeliverROI);
    ASSERT_EQ(found.region_count, 4u);
    for (int i = 0; i < 4; ++i) {
        // A step of 0.001 is 0.64 pixels in a picture 1280 wide, and centre and size are rounded
        // separately, so edges can move a little.
        EXPECT_NEAR(found.regions[i].x, rects[i].left, 2);
        EXPECT_NEAR(found.regions[i].y, rects[i].top, 2);
        EXPECT_NEAR(found.regions[i].width, rects[i].width, 2);
        EXPECT_NEAR(found.regions[i].height, rects[i].height, 2);
    }

    PackRoiMetadataPayload({0, nullptr, 0, 1280, 720, 1}, sequence, message);
    m_carrier->Send({message});
    // Packing no regions still sends a main region, of zero size, so the count is 1 and not 0.
    ASSERT_EQ(found.region_count, 1u);
    EXPECT_EQ(found.regions[0], (KivRect{0, 0, 0, 0}));

    m_carrier->Send({UserData(SEI_META_INFO, Hex("07"))});
    EXPECT_FALSE(found.has_meta_info);
    m_carrier->Send({UserData(SEI_META_INFO, ByteVector(1001, 6))});
    EXPECT_FALSE(found.has_meta_info);
    // After faulty messages the region from the message before must be gone too.
    EXPECT_EQ(found.region_count, 0u);
}

TEST(BoundingBox, LeavesOutTheMainRegion) {
    const KivRect rects[] = {{0, 0, 100, 100}, {10, 20, 30, 40}, {50, 5, 10, 10}};
    // The result holds edges, not sizes: left 10, top 5, right max(40, 60) = 60 and bottom max(60,
    // 15) = 60. The first rectangle would have pulled the box to 0 and 100. With no others the box
    // stays at its default.
    EXPECT_EQ(CalcRectsBoundingBox(rects), (KivBoundingBox{10, 5, 60, 60}));
    EXPECT_EQ(CalcRectsBoundingBox({rects, 1}), KivBoundingBox());
}

TEST(H264Parser, FindsMessagesAmongOthers) {
    const std::string content = "05 12 1dab6760580511e3a0df0002a5d5c51b 1A78 ";
    // A bad message size ends the search in its unit without an error, even with a good message
    // behind it. A forbidden sequence gives 13: two zeros followed by 02, by a third zero that
    // leads to no start code, or by 03 and a byte above 03. A unit that was complete before the
    // fault keeps its result, and 00 00 03 at the very end is allowed.
    const struct {
        std::string access_unit;
        int32_t result;
        bool found;
    } cases[] = {
        {"", 13, false},
        {"06" + content + "80", 13, false},  // no start code
        {"000001 06" + content + "80", 0, true},
        {"000001 06 0603AABBCC FF00 00" + content + "80", 0, true},  // other types are skipped
        {"000001 06 05 10 000102030405060708090A0B0C0D0E0F" + content + "80", 0, true},  // a stranger's
        {"000001 06 05 0F 0102030405060708090A0B0C0D0E0F" + content + "80", 0, false},   // no identifier
        {"000001 06 05 FF" + content + "80", 0, false},  // a size beyond the unit
        {"000001 06 05 12 1dab6760580511e3a0df0002a5d5c51b 1A7C 80", 0, true},
        {"000001 06 05", 0, false},
        {"000001 00000001 000001 06" + content + "80", 0, true},  // empty units
        {"000001 67" + content + "80", 0, false},
        {"000001 06" + content + "80 000002", 13, false},
        {"000001 06" + content + "80 00000305", 13, false},
        {"000001 06" + content + "80 00000304 04", 13, false},
        {"000001 06" + content + "80 00000003", 13, false},
        {"000001 06" + content + "80 00000001 65 000002", 13, true},  // the fault comes behind it
        {"000001 06" + content + "80 000003", 0, true},
    };
    for (const auto& [access_unit, result, found] : cases) {
        BrovH264ParserContext parser;
        EXPECT_EQ(parser.ParseSEI(Hex(access_unit)), result) << access_unit;
        EXPECT_EQ(parser.Results().has_content_info, found) << access_unit;
    }
}

TEST(H264Parser, RefusesGiantUnitsAndSaysSo) {
    // Static, so that the lambda can use it without a capture and still convert to a plain
    // function pointer.
    static std::string line;
    BrovH264ParserContext parser;
    const auto keep_line = [](void*, uint32_t level, const char* text) {
        line = std::to_string(level) + " " + text;
    };
    parser.SetUp({0, 0, false, {keep_line, reinterpret_cast<void*>(0xABC), 4}});
    ByteVector access_unit = Hex("000001 06");
    // FF bytes contain no zeros, so the data stays one unit. At 3145724 bytes it is accepted; the
    // single byte added below makes 3145725, the number in the message, and is refused although it
    // is under 3145728.
    access_unit.resize(0x300000 - 4, 0xFF);
    EXPECT_EQ(parser.ParseSEI(access_unit), 0);
    access_unit.push_back(0xFF);
    EXPECT_EQ(parser.ParseSEI(access_unit), 12);
    EXPECT_EQ(line, "1 [VideoParserSEI] this = 0xabc, Error:memory is enough, need 3145725 , now 3145728");
}

TEST(AV1Parser, WalksOnlyWholeObus) {
    const std::string content = "2A 14 10 1dab6760580511e3a0df0002a5d5c51b 1A78 80 ";
    // Sizes decide how far the walk gets. An empty or cut metadata OBU with a valid size is
    // stepped over, and the one behind it is found. A forbidden bit or a size beyond the end
    // leaves no place to go on from, so the walk stops there, still with result 0.
    const struct {
        std::string unit;
        int32_t result;
        bool found;
    } cases[] = {
        {"", 13, false},
        {"00000001", 13, false},
        {"00000001" + content, 0, true},
        {"00000001 2E 08 14 10 1dab6760580511e3a0df0002a5d5c51b 1A78 80", 0, true},
        {"00000001 28 10 1dab6760580511e3a0df0002a5d5c51b 1A78 80", 0, true},
        {"00000001 2A 13 10 1dab6760580511e3a0df0002a5d5c51b 1A78", 0, true},  // no trailing bits
        {"00000001 12 00 32 03 010203" + content, 0, true},
        {"00000001 2A 14 11 1dab6760580511e3a0df0002a5d5c51b 1A78 80", 0, false},  // another metadata type
        {"00000001 92 00" + content, 0, false},                                    // forbidden bit
        {"00000001 32 FFFFFFFFFFFFFF7F" + content, 0, false},                      // a size beyond the end
        {"00000001 2A 00 2A 01 80" + content, 0, true},
    };
    for (const auto& [unit, result, found] : cases) {
        BrovAV1ParserContext parser;
        EXPECT_EQ(parser.ParseMetadataOBU(Hex(unit)), result) << unit;
        EXPECT_EQ(parser.Results().has_content_info, found) << unit;
    }
}
