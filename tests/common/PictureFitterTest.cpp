#include <gtest/gtest.h>

#include "CKivPictureFitter.h"
#include "ColorPicture.h"
#include "KivSideData.h"
#include "KivTesting.h"
#include "KivVideoProcess.h"

using namespace torva;

namespace {

class PictureFitter : public testing::Test {
protected:
    PictureFitter() { m_scaler->Init(VP_METHOD_SCALE, nullptr, 0); }

    // A picture that has everything.
    KivPtr<IKivVideoSample> Get(uint32_t type, uint32_t width, uint32_t height) {
        const KivVideoFormat format{type, width, height, 25, 1234, 90, 7};
        KivPtr<IKivVideoSample> sample;
        EXPECT_EQ(m_pool->GetSample(&format, sample.Out(), true), ZEL_S_OK);
        PictureAccess pixels(sample.Get());
        FillWithTestColors(pixels);
        const KivRect people[] = {{8, 6, 12, 4}, {-4, 0, 8, 6}, {0, 0, 99, 99}};
        const KivSharedRegionRecord region{1920, 1080, 100, 50, 640, 360, 1};
        const KivSampleExtInfo info{5, 6, 1, {}};
        const uint8_t mask[] = {1, 2, 3, 4, 5, 6};
        sample->SetRectListA(people, 3, 3);
        sample->SetRectListB(people, 1, 3);
        sample->SetRecords(people, 3);
        sample->SetExtInfo(&info);
        sample->SetUserFlag(1);
        sample->SetExtFlag(1);
        sample->SetImsRectInfo(&region);
        sample->SaveMask(mask, 3, 2);
        return sample;
    }

    static void ExpectSideData(IKivVideoSample* sample, const std::vector<KivRect>& people) {
        KivRect rects[8];
        uint32_t count = 4, tag = 0, flag = 0;
        sample->GetRectListA(rects, &count, &tag);
        EXPECT_EQ(std::vector(rects, rects + count), people);
        EXPECT_EQ(tag, 3u);
        sample->GetRectListB(rects, &count, &tag);
        EXPECT_EQ(std::vector(rects, rects + count), std::vector(people.begin(), people.begin() + 1));
        count = 8;
        sample->GetRecords(rects, &count);
        EXPECT_EQ(std::vector(rects, rects + count), people);
        KivSampleExtInfo info{};
        sample->GetExtInfo(&info);
        EXPECT_EQ(info.idr_pic_id, 6u);
        uint8_t user_flag = 0;
        sample->GetUserFlag(&user_flag);
        EXPECT_EQ(user_flag, 1);
        sample->GetExtFlag(&flag);
        EXPECT_EQ(flag, 1u);
        KivSharedRegionRecord region{};
        sample->GetImsRectInfo(&region);
        EXPECT_EQ(region.width, 640);
        uint32_t width = 0, height = 0;
        const uint8_t* const mask = sample->GetMask(&width, &height);
        ASSERT_TRUE(mask && width == 3 && height == 2);
        EXPECT_EQ(mask[5], 6);
        KivVideoFormat format;
        sample->GetVideoFormat(&format);
        EXPECT_EQ(format.timestamp, 1234u);
        EXPECT_EQ(format.rotation, 90u);
        EXPECT_EQ(format.extra, 7u);
    }

    KivTestScope m_scope;
    const KivPtr<IKivVideoSampleAllocator> m_pool = kivtest::MakeAllocator();
    CKivPictureFitter m_fitter{m_pool};
    const KivVideoProcessPtr m_scaler = KivCreateVideoProcess(nullptr);
};

}  // namespace

TEST_F(PictureFitter, MakesNewPicturesOfOtherTypes) {
    struct Case {
        uint32_t from, to;
    };
    std::vector<KivPtr<IKivVideoSample>> kept;
    for (const auto& [from, to] :
         {Case{3, 1}, {20, 1}, {16, 1}, {1, 3}, {12, 20}, {1, 1}, {5, 5}, {16, 16}, {20, 20}}) {
        SCOPED_TRACE(testing::Message() << from << " to " << to);
        KivPtr<IKivVideoSample>& converted = kept.emplace_back();
        ASSERT_EQ(m_fitter.Convert(Get(from, 41, 25).Get(), to, converted.Out()), ZEL_S_OK);
        ExpectSideData(converted.Get(), {{8, 6, 12, 4}, {-4, 0, 8, 6}, {0, 0, 99, 99}});
    }
    for (const auto& converted : kept) {
        const PictureAccess pixels(converted.Get());
        EXPECT_EQ(pixels.width, 40u);
        EXPECT_EQ(pixels.height, 24u);
        EXPECT_TRUE(Shows(pixels, TestColor)) << pixels.type;
    }
}

TEST_F(PictureFitter, ScalesPicturesAndTheirRegions) {
    for (const uint32_t type : {zel::ZelI420, zel::ZelRGBPlanar}) {
        const auto source = Get(type, 41, 25);
        KivPtr<IKivVideoSample> half;
        ASSERT_EQ(m_fitter.Scale(source.Get(), {20, 12}, *m_scaler, half.Out()), ZEL_S_OK);
        ExpectSideData(half.Get(), {{4, 3, 6, 2}, {-2, 0, 4, 3}, {0, 0, 20, 12}});
        const PictureAccess pixels(half.Get());
        EXPECT_EQ(pixels.width, 20u);
        // Each pixel stands for a block of one colour; those of I420 share theirs with neighbours.
        if (type == zel::ZelRGBPlanar) {
            EXPECT_TRUE(Shows(pixels, [](uint32_t x, uint32_t y) { return TestColor(x * 2, y * 2); }));
        }
    }
}

TEST_F(PictureFitter, ScalesIntoAPlaceBetweenBars) {
    const auto source = Get(zel::ZelRGBPlanar, 40, 24);
    const KivRect place{2, 4, 20, 12};
    KivPtr<IKivVideoSample> barred;
    ASSERT_EQ(m_fitter.Scale(source.Get(), {24, 20}, *m_scaler, barred.Out(), &place), ZEL_S_OK);
    EXPECT_TRUE(Shows(PictureAccess(barred.Get()), [](uint32_t x, uint32_t y) {
        return x < 2 || x > 21 || y < 4 || y > 15 ? kBlack : TestColor((x - 2) * 2, (y - 4) * 2);
    }));
    KivRect people[2];
    uint32_t count = 2, tag = 0;
    barred->GetRectListA(people, &count, &tag);
    EXPECT_EQ(people[0], (KivRect{6, 7, 6, 2}));
    EXPECT_EQ(people[1], (KivRect{0, 4, 4, 3}));
    uint32_t width = 0, height = 0;
    const uint8_t* mask = barred->GetMask(&width, &height);
    ASSERT_TRUE(mask && width == 3 && height == 2);
    EXPECT_EQ(std::vector(mask, mask + 6), (std::vector<uint8_t>{1, 2, 3, 4, 5, 6}));

    // Cut and low
    const KivRect twice_as_wide{0, 10, 48, 10};
    KivCopySideData(source.Get(), barred.Get(), &twice_as_wide);
    mask = barred->GetMask(&width, &height);
    EXPECT_EQ(std::vector(mask, mask + 6), (std::vector<uint8_t>{0, 0, 0, 4, 4, 5}));
}

TEST_F(PictureFitter, LeavesRoomForWholeBlocks) {
    CKivPictureFitter fitter(m_pool, {64, 8});
    for (const uint32_t type : {1, 3, 7, 20}) {
        SCOPED_TRACE(type);
        KivPtr<IKivVideoSample> blocks;
        ASSERT_EQ(fitter.Convert(Get(zel::ZelI420, 70, 26).Get(), type, blocks.Out()), ZEL_S_OK);
        PictureAccess picture(blocks.Get());
        EXPECT_EQ(picture.height, 26u);
        EXPECT_TRUE(Shows(picture, TestColor));
        for (int i = 0; i < 3; ++i) {
            EXPECT_EQ(reinterpret_cast<uintptr_t>(picture.planes[i]) % 64, 0u);
            EXPECT_EQ(picture.strides[i] % 64, 0u);
        }
        // All planes together have 32 rows.
        uint32_t length = 0;
        blocks->GetDataLength(&length);
        EXPECT_GE(length, picture.strides[0] * 32 * (type == 20 ? 3 : 1));
    }
}

TEST_F(PictureFitter, TellsWhatWentWrong) {
    const auto source = Get(zel::ZelI420, 40, 24);
    KivPtr<IKivVideoSample> out;
    EXPECT_EQ(m_fitter.Convert(source.Get(), zel::ZelMJPG, out.Out()), ZEL_E_OUTOFMEMORY);
    EXPECT_EQ(m_fitter.Convert(source.Get(), zel::ZelARGB32, out.Out()), ZEL_E_NOTIMPL);
    KivTesting::FailNext("IVideoProcess::Process", static_cast<uint32_t>(-3));
    EXPECT_EQ(m_fitter.Scale(source.Get(), {20, 12}, *m_scaler, out.Out()), static_cast<KivResult>(-3));
    EXPECT_EQ(m_fitter.Convert(Get(zel::ZelI420, 1, 24).Get(), zel::ZelNV12, out.Out()), ZEL_E_INVALIDARG);
    source->SetPlanePointerRaw(nullptr, 2);
    EXPECT_EQ(m_fitter.Convert(source.Get(), zel::ZelI420, out.Out()), ZEL_E_INVALIDARG);
    EXPECT_EQ(m_fitter.Scale(source.Get(), {20, 12}, *m_scaler, out.Out()), ZEL_E_INVALIDARG);
    EXPECT_FALSE(out);
}

TEST(PictureFitterSize, IsThatOfTheStreamButNoLarger) {
    struct Case {
        KivPictureSize stream, picture, fitted;
    };
    for (const auto& [stream, picture, fitted] : {Case{{1280, 720}, {1920, 1080}, {1280, 720}},
                                                  {{1280, 720}, {1080, 1920}, {720, 1280}},
                                                  {{360, 640}, {1920, 1080}, {640, 360}},
                                                  {{1920, 1080}, {1920, 1200}, {1920, 1080}},
                                                  {{1280, 720}, {640, 360}, {640, 360}},
                                                  {{1280, 720}, {800, 800}, {720, 800}},
                                                  {{720, 1280}, {800, 800}, {800, 720}}}) {
        EXPECT_EQ(CKivPictureFitter::FitStream(stream, picture), fitted);
    }
}
