/*
 * Checks colour conversion, scaling, the refusal of bad records, and the reporting of failures and
 * times, through one interface whose calls take a method number and two picture records. Test
 * pictures carry content whose result can be worked out beforehand: one flat colour for
 * conversion, an even slope for scaling. Refusals are mostly tested by spoiling one thing in a
 * record that works. The last test orders failures from the test library.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "KivTesting.h"
#include "LumvexInstance.h"
#include "VpTestPicture.h"

namespace {

struct TestPicture : VpTestPicture {
    TestPicture(uint32_t format, int width, int height) : VpTestPicture(format, width, height) {
        const VpPicture picture = Descriptor();
        std::ranges::copy(picture.plane, info.planes);
        std::ranges::copy(picture.stride, info.strides);
        // Two-plane types keep both chroma values side by side, so the third pointer is the second
        // moved by one byte.
        if (PlaneCount() == 2) info.planes[2] = info.planes[1] + 1;
        info.width = width;
        info.height = height;
        info.format = format;
    }

    VPPictureInfo info{};
};

// An orange: red 240, green 128, blue 16, as the first bytes of each plane.
struct Type {
    uint32_t format;
    std::vector<std::vector<uint8_t>> pixel;
};
// These are the orange by BT.601 in limited range: Y is 16 + 0.257 * 240 + 0.504 * 128 + 0.098 *
// 16, about 144.
const std::vector<uint8_t> kY{144}, kU{62}, kV{185};
const Type kTypes[] = {{23, {kY, kU, kV}},
                       {24, {kY, kV, kU}},
                       {26, {kY, {62, 185}}},
                       {29, {kY, {185, 62}}},
                       {20, {{144, 62, 144, 185}}},
                       {22, {{62, 144, 185, 144}}},
                       {1, {{240, 128, 16}}},
                       {5, {{16, 128, 240}}},
                       {2, {{240, 128, 16, 0}}},
                       {6, {{16, 128, 240, 0}}},
                       {7, {{0, 16, 128, 240}}},
                       {8, {{0, 240, 128, 16}}},
                       {0x80000006, {{16, 128, 240, 0}}},
                       {9, {{240}, {128}, {16}}}};

void Fill(TestPicture& picture, const Type& type) {
    for (size_t i = 0; i < picture.PlaneCount(); ++i) {
        // The pattern runs on from row to row without starting anew, so each row has to hold whole
        // patterns: 34 pixels of three bytes are 102 bytes, 34 patterns.
        for (size_t at = 0; at < picture[i].bytes.size(); ++at) {
            picture[i].bytes[at] = type.pixel[i][at % type.pixel[i].size()];
        }
    }
}

TEST(Lumvex, ConvertsEveryTypeIntoEveryOther) {
    const auto vp = kivtest::CreateLumvex();
    EXPECT_EQ(vp->Init(VP_METHOD_COLORSPACE, nullptr, true), 0);
    for (const Type& from : kTypes) {
        for (const Type& to : kTypes) {
            // 34x18 halves to 17x9, so chroma planes of odd size are covered too. A flat colour
            // loses nothing when chroma is halved, which leaves only rounding for the tolerance of
            // 4.
            TestPicture source(from.format, 34, 18), converted(to.format, 34, 18);
            Fill(source, from);
            ASSERT_EQ(vp->Process(VP_METHOD_COLORSPACE, &source.info, &converted.info, 0), 0)
                << from.format << " to " << to.format;
            TestPicture expected(to.format, 34, 18);
            Fill(expected, to);
            for (size_t i = 0; i < expected.PlaneCount(); ++i) {
                for (size_t at = 0; at < expected[i].bytes.size(); ++at) {
                    ASSERT_NEAR(converted[i].bytes[at], expected[i].bytes[at], 4)
                        << from.format << " to " << to.format << ", plane " << i << ", byte " << at;
                }
            }
        }
    }
}

TEST(Lumvex, RefusesWhatItCannotConvert) {
    const auto vp = kivtest::CreateLumvex();
    TestPicture picture(kVpI420, 16, 16), small(kVpI420, 8, 8);
    VPPictureInfo empty{}, unknown = picture.info;
    unknown.format = 50;
    EXPECT_NE(vp->Process(VP_METHOD_COLORSPACE, &picture.info, &empty, 0), 0);
    EXPECT_NE(vp->Process(VP_METHOD_COLORSPACE, &empty, &picture.info, 0), 0);
    EXPECT_NE(vp->Process(VP_METHOD_COLORSPACE, &unknown, &picture.info, 0), 0);
    EXPECT_NE(vp->Process(VP_METHOD_COLORSPACE, &picture.info, &unknown, 0), 0);
    EXPECT_NE(vp->Process(VP_METHOD_COLORSPACE, &picture.info, &small.info, 0), 0);
    EXPECT_NE(vp->Process(99, &picture.info, &picture.info, 0), 0);
    EXPECT_EQ(vp->Uninit(VP_METHOD_SCENE_CHANGE), 0);
}

// Brightness rises by 4 with each column and by 3 with each row, which every good filter keeps.
double Slope(double x, double y) {
    return 4 * x + 3 * y;
}

void ExpectScaled(const VPPictureInfo& scaled, int sourceWidth, int sourceHeight) {
    for (int i = 0; i < 3; ++i) {
        const int shift = scaled.format == 9 || i == 0 ? 0 : 1;
        const int width = scaled.width >> shift, height = scaled.height >> shift;
        const double ratioX = double(sourceWidth >> shift) / width,
                     ratioY = double(sourceHeight >> shift) / height;
        // The border is left out, since filters lack neighbours there and the slope need not hold.
        // A 3x2 chroma plane, from 6x4, has no inner row and so isn't checked.
        for (int y = 1; y < height - 1; ++y) {
            for (int x = 1; x < width - 1; ++x) {
                // Pixel centres are mapped, not corners: from 36 to 24 columns the ratio is 1.5,
                // so x = 1 lies at 1.5 * 1.5 - 0.5 = 1.75 in the source.
                ASSERT_NEAR(scaled.planes[i][y * scaled.strides[i] + x],
                            Slope((x + 0.5) * ratioX - 0.5, (y + 0.5) * ratioY - 0.5), 1.6)
                    << "plane " << i << " at " << x << "," << y;
            }
        }
    }
}

TEST(Lumvex, ScalesIntoItsOwnMemoryOrGivenPlanes) {
    const auto vp = kivtest::CreateLumvex();
    for (const uint32_t format : {kVpI420, kVpRGBPlanar}) {
        TestPicture source(format, 36, 24);
        for (int i = 0; i < 3; ++i) {
            const int width = source.info.strides[i];
            for (size_t at = 0; at < source[i].bytes.size(); ++at) {
                // The largest value is 4 * 35 + 3 * 23 = 209, so the slope fits a byte and doesn't
                // wrap.
                source[i].bytes[at] = uint8_t(Slope(at % width, at / width));
            }
        }
        for (const auto& [width, height] :
             {std::pair(24, 16), std::pair(26, 22), std::pair(18, 12), std::pair(14, 10), std::pair(12, 8),
              std::pair(6, 4), std::pair(72, 48), std::pair(36, 24)}) {
            SCOPED_TRACE(std::to_string(format) + " to " + std::to_string(width) + "x" +
                         std::to_string(height));
            TestPicture given(format, width, height);
            ASSERT_EQ(vp->Process(VP_METHOD_SCALE, &source.info, &given.info, 0), 0);
            EXPECT_EQ(given.info.planes[0], given[0].bytes.data());
            ExpectScaled(given.info, 36, 24);

            // Without planes in the record, the instance supplies the memory and fills in planes
            // and strides.
            VPPictureInfo own{};
            own.width = width;
            own.height = height;
            ASSERT_EQ(vp->Process(VP_METHOD_SCALE, &source.info, &own, 0), 0);
            // ExpectScaled picks the plane sizes by format, and this record went in with none.
            own.format = format;
            ExpectScaled(own, 36, 24);

            // The record may still hold the planes of an earlier picture.
            const VpTestPicture before = given;
            // Super resolution has to replace the stale pointers by its own memory: the copy of
            // the bytes shows that nothing was written through them.
            VPPictureInfo larger = given.info;
            ASSERT_EQ(vp->Process(VP_METHOD_SUPER_RESOLUTION, &source.info, &larger, 0), 0);
            ExpectScaled(larger, 36, 24);
            EXPECT_TRUE(given == before);
            EXPECT_NE(larger.planes[0], given.info.planes[0]);
        }
    }
}

TEST(Lumvex, RefusesWhatItCannotScale) {
    const auto vp = kivtest::CreateLumvex();
    TestPicture source(kVpI420, 36, 24), scaled(kVpI420, 24, 16);
    auto scale = [&](auto change) {
        VPPictureInfo from = source.info, to = scaled.info;
        // Each case spoils fresh copies, so no change reaches the next one. The first case changes
        // nothing, to show that the records work as they are.
        change(from, to);
        return vp->Process(VP_METHOD_SCALE, &from, &to, 0);
    };
    EXPECT_EQ(scale([](auto&, auto&) {}), 0);
    EXPECT_NE(scale([](auto& from, auto&) { from.planes[2] = nullptr; }), 0);
    EXPECT_NE(scale([](auto& from, auto&) { from.format = 26; }), 0);
    EXPECT_NE(scale([](auto& from, auto&) { from.height = 0; }), 0);
    EXPECT_NE(scale([](auto&, auto& to) { to.strides[0] = 23; }), 0);
    EXPECT_NE(scale([](auto&, auto& to) { to.width = 0; }), 0);
    EXPECT_NE(scale([](auto&, auto& to) { to.planes[0] = nullptr, to.width = 50000; }), 0);
    EXPECT_NE(vp->Process(VP_METHOD_SCALE, nullptr, &scaled.info, 0), 0);
}

TEST(Lumvex, RefusesWhatItCannotImprove) {
    const auto vp = kivtest::CreateLumvex();
    const TestPicture source(kVpI420, 36, 24);
    for (const VPMethod method :
         {VP_METHOD_DENOISE, VP_METHOD_BOOST, VP_METHOD_SCENE_CHANGE, VP_METHOD_ADJUST}) {
        TestPicture second(kVpI420, 36, 24);
        const auto process = [&](auto change) {
            VPPictureInfo picture = source.info;
            change(picture);
            return vp->Process(method, &picture, &second.info, 0);
        };
        EXPECT_EQ(process([](auto&) {}), 0) << method;
        EXPECT_NE(process([](auto& picture) { picture.planes[2] = nullptr; }), 0) << method;
        // A chroma row is 18 bytes wide here, so 17 is one too few.
        EXPECT_NE(process([](auto& picture) { picture.strides[1] = 17; }), 0) << method;
        EXPECT_NE(process([](auto& picture) { picture.format = kVpNV12; }), 0) << method;
        EXPECT_NE(process([](auto& picture) { picture.height = 1; }), 0) << method;
        EXPECT_NE(vp->Process(method, nullptr, &second.info, 0), 0) << method;
    }
}

TEST(Lumvex, TellsFailuresAndTimes) {
    const KivTestScope scope;
    const auto vp = kivtest::CreateLumvex();
    std::string told;
    const VPTraceCallback callback = [](void* context, uint32_t level, const char* text) {
        *static_cast<std::string*>(context) += std::to_string(level) + " " + text + "\n";
    };
    const int32_t level = 2;
    EXPECT_EQ(vp->SetOption(VP_METHOD_INSTANCE, VP_OPTION_TRACE_LEVEL, &level), 0);
    EXPECT_EQ(vp->SetOption(VP_METHOD_INSTANCE, VP_OPTION_TRACE_CALLBACK, &callback), 0);
    // The context is the pointer itself, which the callback casts back, while level and callback
    // are passed by the address of a variable.
    EXPECT_EQ(vp->SetOption(VP_METHOD_INSTANCE, VP_OPTION_TRACE_CONTEXT, &told), 0);

    TestPicture source(kVpI420, 36, 24);
    VPPictureInfo scaled{};
    EXPECT_EQ(vp->Process(VP_METHOD_SCALE, &source.info, &scaled, 0), VP_RET_INVALID_PARAM);
    EXPECT_EQ(vp->Process(VP_METHOD_SCALE, &source.info, &scaled, 0), VP_RET_INVALID_PARAM);
    // Two equal failures in a row give one line. The leading 0 is the level, and 0x17 is format
    // 23.
    EXPECT_EQ(told, "0 method 7 failed with -2: 36x24, format 0x17, to 0x0, format 0x0\n");

    double microseconds = 0;
    EXPECT_EQ(vp->GetOption(VP_METHOD_SCALE, VP_OPTION_PROCESS_TIME, &microseconds), 0);
    // Only failed calls came before, so they are timed too.
    EXPECT_GT(microseconds, 0);

    KivTesting::FailNext("CreateVideoProcess", 5);
    // Starts as a real pointer, so that null afterwards proves that the failed call cleared it. vp
    // still owns the instance.
    IVideoProcess* none = vp.get();
    EXPECT_EQ(CreateVideoProcess(&none), 5);
    EXPECT_EQ(none, nullptr);
    KivTesting::FailNext("IVideoProcess::Process", 5);
    // With a valid size the 5 can come only from the ordered failure, which is used up by one
    // call: the next succeeds.
    scaled.width = scaled.height = 8;
    EXPECT_EQ(vp->Process(VP_METHOD_SCALE, &source.info, &scaled, 0), 5);
    EXPECT_EQ(vp->Process(VP_METHOD_SCALE, &source.info, &scaled, 0), 0);
}

}  // namespace
