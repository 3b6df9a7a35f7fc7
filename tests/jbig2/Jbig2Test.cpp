/*
 * Checks the JBIG2 coder and decoder for bi-level and 8-bit images against fixed streams, by round
 * trips and with input they must refuse. Mask draws a test image from a function of x and y and
 * lends it out as a BiLevelImage. The fixture owns one coder and one decoder, both set up for
 * pictures up to 1920x1088, and its Encode and Decode wrap their calls. Both log into g_log, where
 * the tests look for the reason of a refusal.
 */
#include <gtest/gtest.h>

#include <functional>
#include <random>
#include <string>
#include <vector>

#include "ikiv_jbig2.h"

using namespace kivLjbig2;

namespace {

// Global because the log callbacks capture nothing. The fixture empties it for each test.
std::string g_log;

using ByteVector = std::vector<uint8_t>;
using Shape = std::function<bool(uint32_t x, uint32_t y)>;

// One bit a pixel, rows padded to whole 32-bit words: 33 pixels take 2 words. Without a shape the
// picture stays all zero.
struct Mask {
    Mask(uint32_t mask_width, uint32_t mask_height, const Shape& shape = {})
        : width(mask_width), height(mask_height), row_words((width + 31) / 32), words(row_words * height) {
        for (uint32_t y = 0; shape && y < height; ++y) {
            for (uint32_t x = 0; x < width; ++x) {
                // The leftmost pixel is the highest bit, so x = 33 is bit 30 of the row's second
                // word.
                if (shape(x, y)) words[y * row_words + x / 32] |= 1u << (31 - x % 32);
            }
        }
    }
    // The result points into words, so it may be used only while this Mask lives and is not copied
    // from one to another.
    BiLevelImage Image() { return {row_words, width, height, words.data()}; }

    uint32_t width;
    uint32_t height;
    // Has to be declared before words, whose size is computed from it: members are initialised in
    // the order of declaration.
    uint32_t row_words;
    std::vector<uint32_t> words;
};

class Jbig2Test : public testing::Test {
protected:
    Jbig2Test() {
        EXPECT_EQ(createKivJbig2Enc(&m_encoder), 0);
        EXPECT_EQ(createKivJbig2Dec(&m_decoder), 0);
        m_encoder->SetLogCallback([](const char* text) { g_log += text; });
        m_decoder->SetLogCallback([](const char* text) { g_log += text; });
        g_log.clear();
        EXPECT_EQ(m_encoder->init(1920, 1088, 1), 0);
        EXPECT_EQ(m_decoder->init(1920, 1088, 1), 0);
    }
    ~Jbig2Test() override {
        EXPECT_EQ(deleteKivJbig2Enc(m_encoder), 0);
        EXPECT_EQ(deleteKivJbig2Dec(m_decoder), 0);
    }

    // Empty on failure. The buffer ends where its room ends.
    ByteVector Encode(const void* image, int32_t type, uint32_t room, int32_t threshold = 100,
                      int32_t header = 0) {
        // The vector is exactly as long as the room told to the coder, so a memory checker notices
        // a write past it.
        ByteVector stream(room);
        uint32_t size = room;
        const int32_t result =
            m_encoder->encodeOneGenericRegion(stream.data(), &size, image, threshold, type, header, 0);
        // size goes in as the room and comes back as the length of the stream. A failure must
        // return -1 and leave 0 there, never a half-written length.
        EXPECT_EQ(result, size > 0 ? 0 : -1);
        stream.resize(size);
        return stream;
    }
    // The mask comes by value because Image is not const. One byte for each pixel plus 64 is far
    // more than the packed picture, so room is not what makes a call fail. The threshold of 0,
    // which 8-bit images may not have, does not matter for bi-level ones.
    ByteVector Encode(Mask mask, int32_t header = 0) {
        const BiLevelImage image = mask.Image();
        return Encode(&image, IMAGE_BI_LEVEL, mask.width * mask.height + 64, 0, header);
    }
    int32_t Decode(const ByteVector& stream, Mask& mask, int32_t header = 0) {
        BiLevelImage image = mask.Image();
        return m_decoder->decodeOneGenericRegion(stream.data(), static_cast<uint32_t>(stream.size()), &image,
                                                 IMAGE_BI_LEVEL, header, 0);
    }

    ikiv_jbig2Enc* m_encoder = nullptr;
    ikiv_jbig2Dec* m_decoder = nullptr;
};

}  // namespace

TEST_F(Jbig2Test, StreamsThatPeersDecode) {
    // Whole streams are compared, not just their decoded pictures. If coder and decoder changed in
    // the same way, the round trips would still pass, but other decoders could no longer read the
    // streams.
    EXPECT_EQ(Encode(Mask(160, 90)), (ByteVector{0xAB, 0xFF, 0x7F, 0xFF, 0xAC}));
    EXPECT_EQ(Encode(Mask(16, 16)), (ByteVector{0xAB, 0xFF, 0xAC}));
    EXPECT_EQ(Encode(Mask(160, 90, [](uint32_t, uint32_t) { return true; })),
              (ByteVector{0xFF, 0x74, 0x38, 0x9F, 0x52, 0x15, 0xC7, 0xFF, 0x7F, 0xFF, 0x7F, 0xFF, 0xAC}));
    const Mask squares(16, 16, [](uint32_t x, uint32_t y) { return x / 8 == y / 8; });
    EXPECT_EQ(Encode(squares), (ByteVector{0xFE, 0x99, 0x9A, 0xC8, 0x01, 0xAE, 0x01, 0xFF, 0x40, 0x20, 0xE5,
                                           0x4E, 0x53, 0x9F, 0xFF, 0xAC}));
    const ByteVector with_header = Encode(squares, 1);
    EXPECT_EQ(ByteVector(with_header.begin(), with_header.begin() + 10),
              (ByteVector{0x00, 0x03, 0xFF, 0xFD, 0xFF, 0x02, 0xFE, 0xFE, 0xFE, 0xFE}));
}

TEST_F(Jbig2Test, MasksComeBackUnchanged) {
    std::mt19937 random(7);
    const Shape shapes[] = {
        [](uint32_t, uint32_t) { return false; },
        [](uint32_t, uint32_t) { return true; },
        [](uint32_t x, uint32_t y) { return (x / 5 + y / 3) % 2 != 0; },
        [](uint32_t x, uint32_t y) {
            // The differences are unsigned and wrap, yet their squares are right: x = 10 gives
            // 2^32 - 10, whose square modulo 2^32 is 100. The result is discs with a radius of
            // about 12.
            return (x % 40 - 20) * (x % 40 - 20) + (y % 30 - 15) * (y % 30 - 15) < 150;
        },
        [&](uint32_t, uint32_t) { return random() % 2 != 0; },
        [&](uint32_t, uint32_t) { return random() % 200 == 0; },
        [](uint32_t x, uint32_t) { return x == 0; },
    };
    // 16 is the smallest side the coder takes and 1920x1088 the bound set by the fixture. Widths
    // like 17, 31, 33 and 63 leave the last word of a row partly used.
    const std::pair<uint32_t, uint32_t> sizes[] = {{16, 16},  {17, 31}, {31, 16},   {32, 20},    {33, 19},
                                                   {160, 90}, {63, 64}, {640, 360}, {1920, 1088}};
    for (const auto& [width, height] : sizes) {
        for (const Shape& shape : shapes) {
            const Mask mask(width, height, shape);
            for (const int32_t header : {0, 1}) {
                const ByteVector stream = Encode(mask, header);
                // Starts all set, so a pixel the decoder fails to write shows up.
                Mask decoded(width, height, [](uint32_t, uint32_t) { return true; });
                ASSERT_EQ(Decode(stream, decoded, header), 0) << width << "x" << height;
                // Compares the padding bits as well. They are zero in both masks to begin with, so
                // the decoder must not set them.
                ASSERT_EQ(decoded.words, mask.words) << width << "x" << height;
            }
        }
    }
}

TEST_F(Jbig2Test, ThresholdAndStrideOf8BitImages) {
    constexpr uint32_t kWidth = 45;
    constexpr uint32_t kHeight = 20;
    constexpr uint32_t kStride = 50;
    std::mt19937 random(3);
    for (const int32_t threshold : {1, 100, 127, 128, 254}) {
        ByteVector pixels(kStride * kHeight);
        for (uint8_t& pixel : pixels) {
            const int offsets[] = {0, 1, -1, -100, 100};
            // Values at the threshold and right beside it matter most. The sums may wrap: 254 +
            // 100 is stored as 98, which is why the expected result is worked out from the stored
            // pixel.
            pixel = static_cast<uint8_t>(threshold + offsets[random() % 5]);
        }
        const Bit8Image image{kWidth, kHeight, kStride, pixels.data()};
        const ByteVector stream = Encode(&image, IMAGE_8_BIT, 1000, threshold);
        // The 7 is neither 0 nor 255, so it marks bytes the decoder did not touch.
        ByteVector decoded(kStride * kHeight, 7);
        Bit8Image output{kWidth, kHeight, kStride, decoded.data()};
        ASSERT_EQ(m_decoder->decodeOneGenericRegion(stream.data(), static_cast<uint32_t>(stream.size()),
                                                    &output, IMAGE_8_BIT, 0, 0),
                  0);
        for (uint32_t i = 0; i < decoded.size(); ++i) {
            // The 5 bytes after each row of 45 must keep their 7. A pixel equal to the threshold
            // counts as below it and becomes 0.
            const int expected = i % kStride >= kWidth ? 7 : pixels[i] > threshold ? 255 : 0;
            ASSERT_EQ(decoded[i], expected) << "threshold " << threshold << ", byte " << i;
        }
    }
}

TEST_F(Jbig2Test, NoiseThatOutgrowsItsBufferFails) {
    std::mt19937 random(1);
    Mask noise(640, 360, [&](uint32_t, uint32_t) { return random() % 2 != 0; });
    const BiLevelImage image = noise.Image();
    // One bit a pixel plus 64 bytes: 640 x 360 / 8 + 64 = 28864. Random bits do not compress, so
    // this picture needs more and must fail cleanly, while 40000 bytes are enough.
    EXPECT_EQ(m_encoder->GetOutBufSize(640, 360), 28864u);
    EXPECT_TRUE(Encode(&image, IMAGE_BI_LEVEL, 28864).empty());
    EXPECT_GT(Encode(&image, IMAGE_BI_LEVEL, 40000).size(), 28864u);
}

TEST_F(Jbig2Test, SizesAndArguments) {
    EXPECT_EQ(createKivJbig2Enc(nullptr), -1);
    EXPECT_EQ(deleteKivJbig2Dec(nullptr), -1);
    EXPECT_EQ(m_encoder->GetVersion(), 0x100000u);
    EXPECT_EQ(m_encoder->GetOutBufSize(160, 90), 1864u);

    ByteVector pixels(1920 * 1089);
    const struct {
        uint32_t width, height;
        int32_t threshold;
        uint32_t room;
        bool works;
    } cases[] = {
        {16, 16, 1, 96, true},     {16, 16, 254, 96, true},      {16, 16, 0, 96, false},
        {16, 16, 255, 96, false},  {16, 16, 100, 95, false},     {15, 16, 100, 500, false},
        {16, 15, 100, 500, false}, {16, 1089, 100, 5000, false}, {1920, 1088, 100, 261184, true},
    };
    for (const auto& [width, height, threshold, room, works] : cases) {
        const Bit8Image image{width, height, width, pixels.data()};
        EXPECT_EQ(!Encode(&image, IMAGE_8_BIT, room, threshold).empty(), works) << width << "x" << height;
    }
    g_log.clear();
    const Bit8Image no_pixels{16, 16, 16, nullptr};
    EXPECT_TRUE(Encode(&no_pixels, IMAGE_8_BIT, 96).empty());
    // Skips what the log holds before the message. Without the message find returns npos and
    // substr throws, which fails the test as well.
    EXPECT_EQ(g_log.substr(g_log.find("bit8")), "bit8Imag ptr is NULL \n");
    // 32 pixels fit in one word a row, but the image claims two. The room of 200 is more than the
    // 128 needed, so the word count must be the reason for the refusal.
    const BiLevelImage wrong_words{2, 32, 16, reinterpret_cast<uint32_t*>(pixels.data())};
    EXPECT_TRUE(Encode(&wrong_words, IMAGE_BI_LEVEL, 200).empty());

    const Bit8Image image{16, 16, 16, pixels.data()};
    EXPECT_EQ(m_encoder->init(1921, 90, 1), -1);
    EXPECT_TRUE(Encode(&image, IMAGE_8_BIT, 96).empty());  // a coder without bounds takes nothing
    // With 0 as the last argument the size has to match exactly: 16x16 is refused although it is
    // smaller. In the fixture, 1 lets smaller pictures through.
    EXPECT_EQ(m_encoder->init(160, 90, 0), 0);
    EXPECT_TRUE(Encode(&image, IMAGE_8_BIT, 96).empty());
    EXPECT_EQ(Encode(Mask(160, 90)).size(), 5u);
    EXPECT_TRUE(Encode(Mask(161, 90)).empty());
}

TEST_F(Jbig2Test, DecoderRefusesForeignStreams) {
    const struct {
        ByteVector stream;
        int32_t header;
        const char* complaint;
    } cases[] = {
        {{}, 0, "jbig2Size 0"},
        {{0xFF, 0xAC}, 0, "m_jbig2Size 2\n"},
        {{0xAB, 0xFF, 0xAB}, 0, "The ending two bytes are not 0xff and 0xac !\n"},
        {{0xAB, 0xFF, 0xAC}, 1, ""},
        {{1, 3, 0xFF, 0xFD, 0xFF, 2, 0xFE, 0xFE, 0xFE, 0xAB, 0xFF, 0xAC},
         1,
         "The first byte in header info do not meet: 0x1\n"},
        {{0, 3, 0xFF, 0xFD, 0xFF, 2, 0xFE, 0xFE, 0xFF, 0xAB, 0xFF, 0xAC},
         1,
         "Pos in header info do not meet templelate 0\n"},
    };
    for (const auto& [stream, header, complaint] : cases) {
        g_log.clear();
        Mask mask(16, 16);
        EXPECT_EQ(Decode(stream, mask, header), -1);
        EXPECT_NE(g_log.find(complaint), std::string::npos) << g_log;
    }
}
