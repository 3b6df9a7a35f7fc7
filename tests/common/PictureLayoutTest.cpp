#include "KivPictureLayout.h"

#include <gtest/gtest.h>

#include "CKivVideoSample.h"
#include "CKivVideoSampleAllocator.h"
#include "KivVideoTypes.h"

using namespace torva;

namespace {

// Plain descriptions of the types: bytes from one pixel to the next, and how far their planes are thinned out.
struct Plane {
    uint32_t bytes;
    uint32_t thinned;  // columns and rows are halved so many times
};
std::vector<Plane> PlanesOf(uint32_t type) {
    if (type == 1 || type == 2) return {{1, 0}, {1, 1}, {1, 1}};
    if (type == 3 || type == 4) return {{1, 0}, {2, 1}};
    if (type == 5 || type == 6) return {{2, 0}};
    if (type >= 7 && type <= 10) return {{3, 0}};
    if (type >= 11 && type <= 18) return {{4, 0}};
    if (type == 20) return {{1, 0}, {1, 0}, {1, 0}};
    return {};
}

// Of a tightly packed picture, exact for any size.
unsigned __int128 ExactSize(uint32_t type, uint32_t width, uint32_t height) {
    const unsigned __int128 w = width, h = height;
    switch (PlanesOf(type).size()) {
        case 3:
            return type == 20 ? 3 * w * h : w * h + (w / 2 * h) / 2 * 2;
        case 2:
            return w * (h + h / 2);
        case 1:
            return (w * PlanesOf(type)[0].bytes + 3) / 4 * 4 * h;
        default:
            return type == 21 ? w * h : 0;
    }
}

constexpr uint32_t kSizes[][2] = {{2, 2},        {16, 8},    {1280, 720}, {1, 1},
                                  {5, 5},        {641, 480}, {640, 481},  {65535, 65535},
                                  {1u << 31, 3}, {3, ~0u},   {~0u, ~0u},  {1u << 31, 1u << 31}};

}  // namespace

TEST(PictureLayout, SizesOfEveryType) {
    for (uint32_t type = 0; type <= 29; ++type) {
        for (const auto& [width, height] : kSizes) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", " << width << "x" << height);
            const unsigned __int128 exact = ExactSize(type, width, height);
            const uint64_t size = KivCalcVideoFrameSize({.video_type = type, .width = width, .height = height});
            if (exact < uint64_t{1} << 61) {
                EXPECT_EQ(size, static_cast<uint64_t>(exact));
            } else {
                EXPECT_GE(size, uint64_t{1} << 61);
            }
        }
    }
}

TEST(PictureLayout, WiderRowsCount) {
    struct Case {
        uint32_t type, width, height, pitch;
        std::array<uint32_t, 3> strides;
        uint64_t size, bytes_per_row;
    };
    const Case cases[] = {
        {1, 16, 8, 0, {16, 8, 8}, 192, 24},
        {1, 16, 8, 0, {32, 16, 12}, 256 + 64 + 48, 46},
        {3, 16, 8, 0, {16, 16}, 192, 24},
        {4, 5, 5, 0, {}, 25 + 12, 7},
        {7, 3, 2, 0, {}, 24, 12},
        {7, 3, 2, 20, {}, 40, 20},
        {5, 3, 2, 4, {}, 16, 8},
        {12, 4, 4, 64, {}, 256, 64},
        {20, 4, 4, 0, {8, 8, 8}, 96, 24},
        {20, 4, 4, 0, {8, 4, 4}, 96, 24},  // the planes lie a first plane's size apart
        {20, 4, 4, 0, {4, 4, 100}, 432, 108},
        {21, 4, 4, 0, {4}, 0, 0},
        {19, 4, 4, 4, {4}, 0, 0},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << "type " << c.type << ", " << c.width << "x" << c.height);
        KivVideoFormatEx format{.format = {.video_type = c.type, .width = c.width, .height = c.height},
                                .pitch = c.pitch};
        std::ranges::copy(c.strides, format.strides);
        EXPECT_EQ(KivCalcVideoFrameSizeEx(format), c.size);
        EXPECT_EQ(KivCalcVideoPitchEx(format), c.bytes_per_row);
    }
}

TEST(PictureLayout, PlanesOfAPackedFrame) {
    uint8_t frame[256];
    uint8_t* planes[3] = {};
    uint32_t strides[3] = {7, 7, 7};
    EXPECT_EQ(KivGetVideoPlanes({.video_type = 1, .width = 16, .height = 8}, frame, planes, strides), ZEL_S_OK);
    EXPECT_EQ(planes[1] - frame, 128);
    EXPECT_EQ(planes[2] - frame, 160);
    EXPECT_EQ(strides[2], 8u);

    strides[1] = 7;
    EXPECT_EQ(KivGetVideoPlanes({.video_type = 8, .width = 3, .height = 2}, frame, planes, strides), ZEL_S_OK);
    EXPECT_EQ(planes[0], frame);
    EXPECT_EQ(strides[0], 12u);
    EXPECT_EQ(strides[1], 7u);

    EXPECT_EQ(KivGetVideoPlanes({.video_type = 21, .width = 3, .height = 2}, frame, planes, strides),
              ZEL_E_INVALIDARG);
}

// Samples of the pool, with rows as they come and with wider ones: no two pixels share a byte, none lies
// outside.
TEST(PictureLayout, EveryPixelHasItsPlaceInTheSample) {
    const KivPtr pool(new CKivVideoSampleAllocator(64, 0, 0));
    for (uint32_t type = 1; type <= 20; ++type) {
        const std::vector<Plane> planes = PlanesOf(type);
        if (planes.empty()) continue;
        for (const auto& [width, height] : {std::pair{16u, 8u}, {5u, 5u}, {1u, 1u}, {33u, 2u}, {2u, 7u}}) {
            for (uint32_t wider : {0u, 3u, 64u}) {
                SCOPED_TRACE(testing::Message()
                             << "type " << type << ", " << width << "x" << height << "+" << wider);
                KivVideoFormatEx format{.format = {.video_type = type, .width = width, .height = height}};
                if (wider) {
                    format.pitch = width * 4 + wider;
                    for (uint32_t i = 0; i < 3; ++i) format.strides[i] = width + wider * (i + 1);
                }
                KivPtr<IKivVideoSample> sample;
                ASSERT_EQ(wider ? pool->GetSampleEx(&format, sample.Out(), true)
                                : pool->GetSample(&format.format, sample.Out(), true),
                          ZEL_S_OK);
                uint8_t* data = nullptr;
                uint32_t length = 0;
                sample->GetDataPointer(&data);
                sample->GetDataLength(&length);
                std::vector<bool> taken(length);
                for (uint32_t i = 0; i < planes.size(); ++i) {
                    uint8_t* plane = data;
                    uint32_t stride = 0;
                    sample->GetPitch(&stride);
                    if (planes.size() > 1) {
                        sample->GetPlanePointer(&plane, i);
                        sample->GetPlaneStride(&stride, i);
                    }
                    const uint32_t columns = width >> planes[i].thinned, rows = height >> planes[i].thinned;
                    for (uint32_t row = 0; row < rows; ++row) {
                        for (uint32_t byte = 0; byte < columns * planes[i].bytes; ++byte) {
                            const size_t position = plane + size_t{row} * stride + byte - data;
                            ASSERT_LT(position, length);
                            ASSERT_FALSE(taken[position]);
                            taken[position] = true;
                        }
                    }
                }
            }
        }
    }
}

TEST(VideoTypes, PixelFormats) {
    constexpr uint32_t kFlip = 0x80000000, kNone = kKivNoPixelFormat;
    const uint32_t asked[] = {kNone,     23,        24,        26,    kNone, 20,    22,   1,
                              5,         kFlip | 1, kFlip | 5, 2,     6,     2,     6,    kFlip | 2,
                              kFlip | 6, kFlip | 2, kFlip | 6, kNone, 9,     kNone, kNone};
    for (uint32_t type = 0; type < std::size(asked); ++type) {
        EXPECT_EQ(KivVideoTypeToPixelFormat(type), asked[type]) << type;
    }
    const std::pair<uint32_t, uint32_t> labels[] = {
        {23, 1},         {24, 2},         {26, 3},         {20, 5}, {22, 6}, {1, 7},  {5, 8},
        {kFlip | 1, 9},  {kFlip | 5, 10}, {2, 11},         {6, 12}, {8, 13}, {7, 14}, {kFlip | 2, 15},
        {kFlip | 6, 16}, {kFlip | 8, 17}, {kFlip | 7, 18}, {9, 20}, {31, 0}, {0, 0},  {kNone, 0}};
    for (const auto& [code, type] : labels) {
        EXPECT_EQ(KivPixelFormatToVideoType(code), type) << code;
        EXPECT_EQ(KivPixelFormatToVideoTypeEx(code), type) << code;
    }
    for (const auto& [code, type] : {std::pair{29u, 4u}, {30u, 28u}, {50u, 21u}}) {
        EXPECT_EQ(KivPixelFormatToVideoType(code), 0u) << code;
        EXPECT_EQ(KivPixelFormatToVideoTypeEx(code), type) << code;
    }
}

TEST(VideoTypes, BestCameraCapability) {
    using Capabilities = std::vector<KivCameraCapability>;
    struct Case {
        const char* what;
        Capabilities capabilities;
        int32_t chosen;
    };
    const Case cases[] = {
        {"none", {}, -1},
        {"too small, too slow, no picture",
         {{1, 1279, 720, 5, 30}, {1, 1280, 720, 5, 14}, {20, 1280, 720, 5, 30}},
         -1},
        {"a rounded rate", {{1, 1280, 720, 5, 14.9995f}}, 0},
        {"nearest size", {{1, 1920, 1080, 5, 30}, {5, 1280, 800, 5, 30}, {1, 1600, 900, 5, 30}}, 1},
        {"same width: wide screen beats nearer",
         {{1, 1280, 800, 5, 30}, {1, 1280, 960, 5, 30}, {1, 1280, 720, 5, 30}},
         2},
        {"same width: never to a lower aspect class", {{1, 1440, 1080, 5, 30}, {1, 1440, 900, 5, 30}}, 0},
        {"same width: 4:3 beats a nearer odd one", {{1, 1440, 900, 5, 30}, {1, 1440, 1080, 5, 30}}, 1},
        {"better type",
         {{19, 1280, 720, 5, 30}, {5, 1280, 720, 5, 30}, {3, 1280, 720, 5, 30}, {5, 1280, 720, 5, 30}},
         2},
        {"nearer to 30", {{1, 1280, 720, 5, 60}, {1, 1280, 720, 5, 25}}, 1},
        {"the faster one", {{1, 1280, 720, 5, 30}, {1, 1280, 720, 5, 30.9f}}, 1},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(KivSelectBestCapability(c.capabilities.size(), c.capabilities.data(), 1280, 720, 15),
                  c.chosen)
            << c.what;
    }
}
