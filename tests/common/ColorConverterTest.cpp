#include <gtest/gtest.h>

#include <map>

#include "CKivVideoColorspaceConverter.h"
#include "CKivVideoSampleAllocator.h"
#include "ColorPicture.h"
#include "KivTesting.h"

using namespace torva;

namespace {

class ColorConverter : public testing::Test {
protected:
    ColorConverter() { EXPECT_EQ(m_converter.Init(nullptr), 1u); }

    KivResult Convert(const PictureAccess& from, const PictureAccess& to) {
        return m_converter.DoConvert(from.type, from.width, from.height, from.planes, from.strides, to.type,
                                     to.planes, to.strides);
    }
    // The one line that 30 failures of a kind leave.
    template <class Call>
    static std::string LineOf(Call call) {
        KivTesting::KeepLog(0);
        for (int i = 0; i < 30; ++i) call();
        return KivTesting::TakeLog();
    }

    KivTestScope m_scope;
    SampleSource m_samples;
    CKivVideoColorspaceConverter m_converter;
};

}  // namespace

TEST_F(ColorConverter, ConvertsPlanesOrRefusesThem) {
    struct Row {
        std::vector<uint32_t> sources;
        KivResult refusal;
    };
    constexpr KivResult kNo = ZEL_E_NOTIMPL;
    const std::vector<uint32_t> to_rgb24{1, 2, 5, 6, 8, 10, 20}, to_bgr24{1, 2, 5, 6, 7, 9, 20},
        to_422{1, 2, 7, 8, 9, 10, 20};
    const std::map<uint32_t, Row> table{
        {1, {{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 20, 28}, kNo}},
        {2, {{1, 5, 6, 7, 8, 9, 10, 20}, kNo}},
        {3, {{1, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 20}, ZEL_E_FAIL}},
        {5, {to_422, kNo}},
        {6, {to_422, kNo}},
        {7, {to_rgb24, kNo}},
        {8, {to_bgr24, kNo}},
        {9, {to_rgb24, kNo}},
        {10, {to_bgr24, kNo}},
        {11, {{1, 20}, kNo}},
        {12, {{1, 3, 20}, kNo}},
        {15, {{1, 20}, kNo}},
        {16, {{1, 20}, kNo}},
        {20, {{1, 7, 8, 11, 12, 13, 14, 16}, ZEL_E_FAIL}}};
    const auto is_rgb = [](uint32_t type) { return type >= 7 && type <= 20; };

    for (const auto& [width, height] : {std::pair{16u, 12u}, {21u, 13u}, {2u, 2u}, {1030u, 6u}}) {
        const uint32_t even_width = width & ~1u, even_height = height & ~1u;
        for (const uint32_t from : {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 20, 28}) {
            OwnedPicture source(from, width, height, 5);
            FillWithTestColors(source);
            for (const uint32_t to : {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 20}) {
                SCOPED_TRACE(testing::Message() << from << " to " << to << ", " << width << "x" << height);
                const bool is_420 = to <= 4;
                const OwnedPicture converted(to, is_420 ? even_width : width, is_420 ? even_height : height, 3);
                const KivResult result = Convert(source, converted);
                const auto row = table.find(to);
                if (row == table.end() || !std::ranges::count(row->second.sources, from)) {
                    EXPECT_EQ(result, row == table.end() ? ZEL_E_NOTIMPL : row->second.refusal);
                    EXPECT_TRUE(converted.IsUntouched());
                    continue;
                }
                ASSERT_EQ(result, ZEL_S_OK);
                const bool whole = is_rgb(from) && is_rgb(to);
                ASSERT_TRUE(Shows(converted, [&](uint32_t x, uint32_t y) {
                    return whole || (x < even_width && y < even_height) ? TestColor(x, y) : kBlack;
                }));
            }
        }
    }
}

// Some callers know one stride only.
TEST_F(ColorConverter, PlanesOfRGBHaveTheFirstStride) {
    OwnedPicture picture(20, 16, 8);
    FillWithTestColors(picture);
    picture.strides[1] = picture.strides[2] = 0;
    for (const uint32_t type : {1, 7, 12}) {
        const OwnedPicture converted(type, 16, 8);
        EXPECT_EQ(Convert(picture, converted), ZEL_S_OK);
        EXPECT_TRUE(Shows(converted, TestColor));
    }
}

TEST_F(ColorConverter, SplitsRowsFromTheLastUpwards) {
    const std::vector<uint8_t> rgb{1, 2, 3, 4, 5, 6};
    const uint8_t* const last_row[3] = {&rgb[3]};
    const uint32_t up[3] = {static_cast<uint32_t>(-3)};
    const OwnedPicture split(zel::ZelRGBPlanar, 1, 2);
    EXPECT_EQ(m_converter.DoConvert(zel::ZelRGB24, 1, 2, last_row, up, split.type, split.planes, split.strides),
              ZEL_S_OK);
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(split.planes[i][0], 4 + i);
        EXPECT_EQ(split.planes[i][1], 1 + i);
    }
}

TEST_F(ColorConverter, OffersSamplesFewerTypes) {
    const auto source = m_samples.Get(zel::ZelI420, 16, 8);
    const KivRect rect{1, 2, 3, 4};
    source->SetRectListA(&rect, 1, 12);
    for (const uint32_t type : {4, 11, 13, 14, 15, 16, 17, 18}) {
        const auto destination = m_samples.Get(type, 16, 8);
        EXPECT_EQ(m_converter.Convert(source.Get(), destination.Get(), 0), ZEL_E_NOTIMPL);
        EXPECT_TRUE(m_samples.IsUntouched(destination));
        KivRect copied{};
        uint32_t count = 1, tag = 0;
        EXPECT_EQ(destination->GetRectListA(&copied, &count, &tag), ZEL_S_OK);
        EXPECT_EQ(copied, rect);
        EXPECT_EQ(tag, 12u);
    }
}

TEST_F(ColorConverter, LogsOneFailureInThirty) {
    const auto fail = [&](uint32_t from, uint32_t to, bool bad_source) {
        return [&, from, to, bad_source] {
            OwnedPicture source(from, 16, 8), destination(to, 16, 8);
            (bad_source ? source : destination).strides[0] = 1;
            EXPECT_EQ(Convert(source, destination), ZEL_E_FAIL);
        };
    };
    const std::string start = "0 KIV CKivVideoColorspaceConverter::";
    EXPECT_EQ(LineOf(fail(5, 1, true)),
              start + "convert2I420 , colorspace process failed! ret = -2,type = 5,width = 16,height = 8\n");
    EXPECT_EQ(LineOf(fail(1, 20, true)),
              start + "convert2RGBP , colorspace process failed!, ret=-2,type = 1,width = 16,height = 8\n");
    EXPECT_EQ(LineOf(fail(6, 9, true)),
              start +
                  "convert2RGB24VFlip , colorspace process (UYVY) failed(UYVY -> I420)! ret = -2"
                  ",width = 16,height = 8\n");
    EXPECT_EQ(LineOf(fail(5, 8, false)),
              start +
                  "convert2BGR24 , colorspace process (YUY2) failed(I420 -> RGB24)! ret = -2"
                  ",width = 16,height = 8\n");
    EXPECT_EQ(LineOf(fail(10, 5, true)),
              start +
                  "convert2YUY2 , colorspace process (YUY2) failed(BGR24Flip -> I420)! ret = -2"
                  ",width = 16,height = 8\n");
    EXPECT_EQ(LineOf(fail(7, 6, false)),
              start +
                  "convert2UYVY , colorspace process (UYVY) failed(I420 -> UYVY)! ret = -2"
                  ",width = 16,height = 8\n");

    const auto sample = m_samples.Get(zel::ZelI420, 8, 16);
    const auto fail_pack = [&](uint32_t type, uint32_t rotation) {
        return [&, type, rotation] {
            const OwnedPicture picture(type, 16, 8);
            VideoRawDataPack pack = picture.Pack(rotation);
            pack.strides[0] = 1;
            EXPECT_EQ(m_converter.ConvertPack(sample.Get(), &pack, 0), ZEL_E_FAIL);
        };
    };
    EXPECT_EQ(LineOf(fail_pack(10, 90)),
              start +
                  "convert2I420Rotation , colorspace process failed! ret = -2,type = zel::ZelBGR24Flip"
                  ",width = 16,height = 8\n");
    EXPECT_EQ(LineOf(fail_pack(1, 270)),
              start +
                  "convert2I420Rotation, colorspace process failed! ret = -2,type = zel::ZelI420"
                  ", width = 16,height = 8\n");

    // The angle of the refused call is forgotten.
    OwnedPicture upright(1, 8, 16);
    FillWithTestColors(upright);
    VideoRawDataPack pack = upright.Pack();
    EXPECT_EQ(m_converter.ConvertPack(sample.Get(), &pack, 0), ZEL_S_OK);
    EXPECT_TRUE(Shows(PictureAccess(sample.Get()), TestColor));
}

TEST(CountedColorConverter, ConvertsUntilItsOneRelease) {
    EXPECT_EQ(CreateColorspaceConverter(nullptr), ZEL_E_INVALIDARG);
    IKivVideoColorspaceConverter* converter = nullptr;
    ASSERT_EQ(CreateColorspaceConverter(&converter), ZEL_S_OK);
    SampleSource samples;
    const auto sample = samples.Get(zel::ZelI420, 16, 8), copy = samples.Get(zel::ZelNV12, 16, 8);
    OwnedPicture picture(zel::ZelBGRA32, 16, 8);
    FillWithTestColors(picture);
    VideoRawDataPack pack = picture.Pack();
    EXPECT_EQ(converter->ConvertPack(sample.Get(), &pack, 0), ZEL_S_OK);
    EXPECT_EQ(converter->Convert(sample.Get(), copy.Get(), 0), ZEL_S_OK);
    EXPECT_TRUE(Shows(PictureAccess(copy.Get()), TestColor));
    EXPECT_EQ(converter->Release(), 0u);
}
