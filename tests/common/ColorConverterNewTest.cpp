/*
 * Compares two colour converters by running both on the same pictures and matching the output
 * bytes, first into I420 with rotation, then out of I420. Further tests make the processing
 * library fail on demand and check the returned code, the log and the untouched destination. The
 * fixture starts both converters, and its sample source supplies the pictures and reads them back.
 */
#include <gtest/gtest.h>

#include <cstdio>
#include <random>

#include "CKivVideoColorspaceConverter.h"
#include "CKivVideoColorspaceConverterNew.h"
#include "ColorPicture.h"
#include "KivTesting.h"

using namespace torva;

namespace {

class ColorConverterNew : public testing::Test {
protected:
    ColorConverterNew() {
        // Init answers 1 for success and 0 for failure, unlike the conversions, which return
        // result codes.
        EXPECT_EQ(m_converter.Init(nullptr), 1u);
        EXPECT_EQ(m_other.Init(nullptr), 1u);
    }

    KivTestScope m_scope;
    SampleSource m_samples;
    CKivVideoColorspaceConverterNew m_converter;
    CKivVideoColorspaceConverter m_other;
};

}  // namespace

TEST_F(ColorConverterNew, MakesTheSamePicturesAsTheOther) {
    // A fixed seed gives the same pictures in every run, so a mismatch can be repeated.
    std::minstd_rand random(1);
    const auto fill = [&](PictureAccess& picture) {
        // Takes bits 8 to 15 of the random number, which gives a value from 0 to 255.
        const auto any = [&] { return static_cast<int>(random() >> 8 & 255); };
        for (uint32_t y = 0; y < picture.height; ++y) {
            for (uint32_t x = 0; x < picture.width; ++x) picture.Set(x, y, {any(), any(), any()});
        }
    };
    for (uint32_t type = 1; type <= 18; ++type) {
        OwnedPicture picture(type, 38, 22, 6);
        fill(picture);
        for (const uint32_t angle : {0, 90, 180, 270}) {
            // Each converter writes into a sample of its own, so neither result can hide the
            // other's.
            const auto one = m_samples.Get(zel::ZelI420, 46, 40), other = m_samples.Get(zel::ZelI420, 46, 40);
            VideoRawDataPack pack = picture.Pack(angle);
            EXPECT_EQ(m_converter.ConvertPack(one.Get(), &pack, 8), ZEL_S_OK);
            EXPECT_EQ(m_other.ConvertPack(other.Get(), &pack, 8), ZEL_S_OK);
            EXPECT_EQ(m_samples.Bytes(one), m_samples.Bytes(other)) << type << " by " << angle;
        }
    }
    const auto source = m_samples.Get(zel::ZelI420, 38, 22);
    PictureAccess pixels(source.Get());
    fill(pixels);
    for (const uint32_t type : {1, 2, 3, 5, 6, 7, 8, 9, 10, 12, 20}) {
        const auto one = m_samples.Get(type, 38, 22), other = m_samples.Get(type, 38, 22);
        EXPECT_EQ(m_converter.Convert(source.Get(), one.Get(), 0), ZEL_S_OK);
        EXPECT_EQ(m_other.Convert(source.Get(), other.Get(), 0), ZEL_S_OK);
        EXPECT_EQ(m_samples.Bytes(one), m_samples.Bytes(other)) << type;
    }
}

TEST(VideoProcess, TakesPairsAsTwoPlanes) {
    // A 16 by 8 picture needs 128 bytes of luma and 64 of paired chroma, 192 in all.
    uint8_t pixels[192];
    const VPPictureInfo nv12 =
        KivDescribeForVideoProcess({zel::ZelNV12, 16, 8, {pixels, pixels + 128}, {16, 16}});
    // The pairs are described as two planes that start one byte apart and share a stride of 16.
    EXPECT_EQ(nv12.planes[2], nv12.planes[1] + 1);
    EXPECT_EQ(nv12.strides[2], 16);
}

TEST_F(ColorConverterNew, TellsOfTheLibrarysFailures) {
    const auto source = m_samples.Get(zel::ZelI420, 16, 8), destination = m_samples.Get(zel::ZelNV21, 16, 8);
    KivTesting::KeepLog(0);
    // Makes the next 30 calls of the library fail with -3, one for each pass of the loop below.
    KivTesting::FailNext("IVideoProcess::Process", static_cast<uint32_t>(-3), 30);
    for (int i = 0; i < 30; ++i) {
        EXPECT_EQ(m_converter.Convert(source.Get(), destination.Get(), 0), ZEL_E_FAIL);
    }
    // Thirty failures in a row must leave a single line, so repeats are held back.
    EXPECT_EQ(KivTesting::TakeLog(),
              "0 KIV CKivVideoColorspaceConverterNew::DoConvert , vp colorspace process failed! ret = -3"
              ",src type = 1,dst type = 4,width = 16,height = 8\n");
    EXPECT_TRUE(m_samples.IsUntouched(destination));
    // The forced failures are used up, so the same converter must work again without a new Init.
    EXPECT_EQ(m_converter.Convert(source.Get(), destination.Get(), 0), ZEL_S_OK);

    const auto gray = m_samples.Get(zel::ZelGray8, 16, 8);
    KivTesting::KeepLog(0);
    // Gray is refused as a source while the picture is being described, so both the inner and the
    // outer function log, again once each for 30 calls.
    for (int i = 0; i < 30; ++i) {
        EXPECT_EQ(m_converter.Convert(gray.Get(), destination.Get(), 0), ZEL_E_FAIL);
    }
    EXPECT_EQ(
        KivTesting::TakeLog(),
        "0 KIV CKivVideoColorspaceConverterNew::ConvertSampleToVPPictureInfo, not support format, type = 21\n"
        "0 KIV CKivVideoColorspaceConverterNew::DoConvert , ConvertSampleToVPPictureInfo failed! "
        "ret = 1174421508,src type = 21,dst type = 4,width = 16,height = 8\n");
}

TEST_F(ColorConverterNew, BringsTheLibrarysOwnLinesIntoTheLog) {
    const auto sample = m_samples.Get(zel::ZelI420, 16, 8);
    VideoRawDataPack pack = OwnedPicture(zel::ZelYUY2, 16, 8).Pack();
    // A YUY2 row of 16 pixels takes 32 bytes, so the library has to reject this stride.
    pack.strides[0] = 1;
    KivTesting::KeepLog(0);
    EXPECT_EQ(m_converter.ConvertPack(sample.Get(), &pack, 0), ZEL_E_FAIL);
    char owner[32];
    // The library's lines end with the address of the converter that owns it, which tells several
    // converters apart in the log.
    std::snprintf(owner, sizeof(owner), ",this=%p\n", static_cast<void*>(&m_converter));
    const std::string log = KivTesting::TakeLog();
    EXPECT_EQ(log.find("0 VideoProcess method 1 failed with -2"), 0u) << log;
    EXPECT_NE(log.find(owner), std::string::npos) << log;
}

TEST_F(ColorConverterNew, IsOfNoUseAfterAFailedStart) {
    kivvp::IKivVP* framework = nullptr;
    EXPECT_EQ(m_converter.Init(&framework), 1u);
    EXPECT_NE(framework, nullptr);
    KivTesting::KeepLog(0);
    KivTesting::FailNext("CreateVideoProcess", 7);
    EXPECT_EQ(m_converter.Init(&framework), 0u);
    // A failed start must also clear the pointer that the earlier successful one had filled.
    EXPECT_EQ(framework, nullptr);
    EXPECT_EQ(KivTesting::TakeLog(),
              "0 KIV CKivVideoColorspaceConverterNew::Init() CreateVideoProcess failed. errorcode = 7\n");
    const auto source = m_samples.Get(zel::ZelI420, 16, 8), destination = m_samples.Get(zel::ZelNV12, 16, 8);
    // Without its library object the converter answers with an invalid argument instead of a plain
    // failure, until a later Init succeeds.
    EXPECT_EQ(m_converter.Convert(source.Get(), destination.Get(), 0), ZEL_E_INVALIDARG);
    EXPECT_EQ(m_converter.Init(&framework), 1u);
    EXPECT_EQ(m_converter.Convert(source.Get(), destination.Get(), 0), ZEL_S_OK);
}
