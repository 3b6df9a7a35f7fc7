/*
 * Encodes short H.264 and AV1 streams, puts a unit with a coded mask before the picture data of
 * each access or temporal unit, and reads it back with the project's parsers. ImmersiveMessage
 * builds the payload from PersonMask, and ExpectMask decodes what a parser found and compares it
 * with the same picture. FFmpeg then decodes the stream with and without the added units, and the
 * pictures have to be equal.
 */
#include <algorithm>

#include "BrovAV1ParserContext.h"
#include "BrovH264ParserContext.h"
#include "FFmpegStream.h"
#include "MetadataObu.h"
#include "MetadataPayload.h"
#include "SeiUnit.h"
#include "ikiv_jbig2.h"

using namespace torva;

// Whole streams that carry a mask: other decoders show the same pictures as without it, and the mask comes out.

namespace {

constexpr uint32_t kMaskWidth = 160;
constexpr uint32_t kMaskHeight = 90;

ByteVector PersonMask() {
    ByteVector mask(kMaskWidth * kMaskHeight);
    for (int y = 0; y < 90; ++y) {
        for (int x = 0; x < 160; ++x) {
            // The head is a circle of radius 20 around (80, 30). The body is one of radius 60
            // around (80, 110), below the last row, so only its top shows, from row 51 on. Row 50
            // stays empty between them.
            const bool head = (x - 80) * (x - 80) + (y - 30) * (y - 30) < 400;
            const bool body = (x - 80) * (x - 80) + (y - 110) * (y - 110) < 3600;
            mask[y * 160 + x] = head || body ? 255 : 0;
        }
    }
    return mask;
}

ByteVector ImmersiveMessage() {
    kivLjbig2::ikiv_jbig2Enc* encoder = nullptr;
    EXPECT_EQ(createKivJbig2Enc(&encoder), 0);
    EXPECT_EQ(encoder->init(kMaskWidth, kMaskHeight, 1), 0);
    ByteVector mask = PersonMask();
    const kivLjbig2::Bit8Image image{kMaskWidth, kMaskHeight, kMaskWidth, mask.data()};
    ByteVector coded(encoder->GetOutBufSize(kMaskWidth, kMaskHeight));
    // Goes in as the room in the buffer and comes back as the number of bytes written, which is
    // the mask size used below.
    uint32_t size = static_cast<uint32_t>(coded.size());
    EXPECT_EQ(encoder->encodeOneGenericRegion(coded.data(), &size, &image, 100, 1, 0, 0), 0);
    EXPECT_EQ(deleteKivJbig2Enc(encoder), 0);

    // By the record's layout this position starts 00 0001 0000. Its first three bytes are an H.264
    // start code and would split the unit if they went out unescaped.
    const CodecImmersivePosition position{0, 0, 0, 0, 0, 1, 0};  // zeros enough to need escaping
    const CodecImmersiveMask values{0, 0, coded.data(), size, kMaskWidth, kMaskHeight, 0, {}};
    immersive::ImmersiveVideoEncDec codec;
    ByteVector message;
    PackImmersiveMetadataPayload(codec, {19, &position, &values}, message);
    return message;
}

void ExpectMask(const FrameMetadata& found) {
    // A failed ASSERT leaves only this function; the calling test goes on with its next unit.
    ASSERT_TRUE(found.has_rect_info);
    kivLjbig2::ikiv_jbig2Dec* decoder = nullptr;
    ASSERT_EQ(createKivJbig2Dec(&decoder), 0);
    ASSERT_EQ(decoder->init(kMaskWidth, kMaskHeight, 1), 0);
    ByteVector mask(kMaskWidth * kMaskHeight);
    kivLjbig2::Bit8Image image{kMaskWidth, kMaskHeight, kMaskWidth, mask.data()};
    const auto coded = found.rect_info.mask;
    EXPECT_EQ(
        decoder->decodeOneGenericRegion(coded.data(), static_cast<uint32_t>(coded.size()), &image, 1, 0, 0), 0);
    // The coding has to be lossless, as the mask must match in every pixel.
    EXPECT_EQ(mask, PersonMask());
    EXPECT_EQ(deleteKivJbig2Dec(decoder), 0);
}

// Places a unit in front of the first picture data of a picture's units.
ByteVector InsertAt(const ByteVector& units, size_t offset, const ByteVector& unit) {
    return Join({{units.begin(), units.begin() + offset}, unit, {units.begin() + offset, units.end()}});
}

size_t FindSlice(const ByteVector& access_unit) {
    // Adding 3 to i, instead of taking 3 from the size, keeps the test right for units shorter
    // than three bytes, where the unsigned difference would wrap.
    for (size_t i = 0; i + 3 < access_unit.size(); ++i) {
        // The low five bits of the byte after a start code are the H.264 unit type: 1 is a slice
        // of an ordinary picture, 5 one of an IDR picture. With a four-byte start code the offset
        // found lies behind its first zero, which then stands before the inserted unit.
        const uint8_t type = access_unit[i + 3] & 0x1F;
        if (std::ranges::equal(std::span(access_unit).subspan(i, 3), Hex("000001")) && (type == 1 || type == 5))
            return i;
    }
    // This records the failure without leaving the function, so a value still has to be returned.
    ADD_FAILURE() << "no slice";
    return 0;
}

size_t FindFrameObu(const ByteVector& temporal_unit) {
    constexpr uint32_t kFrameHeader = 3;
    constexpr uint32_t kFrame = 6;
    size_t offset = 0;
    ObuView obu{};
    // ReadObu has to come first in the condition, as it fills in the type tested after it. If no
    // frame turns up, the result is the offset at which reading stopped.
    while (ReadObu(std::span(temporal_unit).subspan(offset), obu) && obu.type != kFrameHeader &&
           obu.type != kFrame) {
        offset += obu.total_size;
    }
    return offset;
}

}  // namespace

TEST(Stream, H264WithSeiUnits) {
    const std::vector<ByteVector> plain = CodeStream("libx264", "tune=zerolatency");
    const ByteVector message = ImmersiveMessage();
    ByteVector unit;
    WriteSeiUnit(unit, message);
    std::vector<ByteVector> stream;
    BrovH264ParserContext parser;
    for (const ByteVector& access_unit : plain) {
        stream.push_back(InsertAt(access_unit, FindSlice(access_unit), unit));
        // The parser is kept from one unit to the next, so its results are checked right after
        // each call.
        EXPECT_EQ(parser.ParseSEI(stream.back()), 0);
        ExpectMask(parser.Results());
    }

    const DecodedStream expected = DecodeStream("h264", plain);
    const DecodedStream decoded = DecodeStream("h264", stream);
    EXPECT_EQ(expected.pictures.size(), 5u);
    EXPECT_EQ(decoded.pictures, expected.pictures);
    EXPECT_EQ(decoded.warnings, std::vector<std::string>());
    // Counting the message, instead of comparing the whole list, allows for other user data in the
    // same picture.
    for (const auto& user_data : decoded.user_data) EXPECT_EQ(std::ranges::count(user_data, message), 1);
}

TEST(Stream, AV1WithMetadataUnits) {
    const std::vector<ByteVector> plain = CodeStream("libaom-av1", "usage=realtime:cpu-used=8:lag-in-frames=0");
    const ByteVector message = ImmersiveMessage();
    ByteVector unit;
    // The identifier at the front of the message is skipped, since here the metadata type tells
    // what the payload is.
    ASSERT_EQ(metadata2Obu(unit, SEI_RECT_INFO, std::span(message).subspan(kMetadataIdentifierSize)), 0);
    std::vector<ByteVector> stream;
    BrovAV1ParserContext parser;
    for (const ByteVector& temporal_unit : plain) {
        stream.push_back(InsertAt(temporal_unit, FindFrameObu(temporal_unit), unit));
        // The parser is given a start code in front of the temporal unit; the decoder's stream
        // goes without one.
        EXPECT_EQ(parser.ParseMetadataOBU(Join({Hex("00000001"), stream.back()})), 0);
        ExpectMask(parser.Results());
    }

    const DecodedStream expected = DecodeStream("libdav1d", plain);
    const DecodedStream decoded = DecodeStream("libdav1d", stream);
    EXPECT_EQ(expected.pictures.size(), 5u);
    EXPECT_EQ(decoded.pictures, expected.pictures);
    // One warning for each of the five temporal units shows that the decoder came across the added
    // unit and passed over it. The text is compared exactly, so a decoder that words it
    // differently fails here.
    EXPECT_EQ(decoded.warnings, std::vector<std::string>(5, "Unknown Metadata OBU type 16\n"));
}
