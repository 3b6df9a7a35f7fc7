// What both converters do with samples and packs.

#include <gtest/gtest.h>

#include "CKivVideoColorspaceConverter.h"
#include "CKivVideoColorspaceConverterNew.h"
#include "ColorPicture.h"

using namespace torva;

namespace {

template <class Converter>
class SampleConverter : public testing::Test {
protected:
    SampleConverter() { EXPECT_EQ(m_converter.Init(nullptr), 1u); }

    SampleSource m_samples;
    Converter m_converter;
};
using Converters = testing::Types<CKivVideoColorspaceConverter, CKivVideoColorspaceConverterNew>;
TYPED_TEST_SUITE(SampleConverter, Converters);

uint32_t GetLength(const KivPtr<IKivVideoSample>& sample) {
    uint32_t length = 0;
    sample->GetDataLength(&length);
    return length;
}

}  // namespace

TYPED_TEST(SampleConverter, TurnsPacksIntoI420) {
    for (const auto& [width, height] : {std::pair{24u, 16u}, {16u, 24u}, {21u, 13u}}) {
        const uint32_t w = width & ~1u, h = height & ~1u;
        for (const uint32_t type : {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 20, 28}) {
            OwnedPicture picture(type, width, height, 3);
            FillWithTestColors(picture);
            for (const uint32_t angle : {0, 90, 180, 270}) {
                SCOPED_TRACE(testing::Message() << type << ", " << width << "x" << height << " by " << angle);
                const bool quarter = angle % 180 != 0;
                const auto sample = this->m_samples.Get(zel::ZelI420, quarter ? h : w, quarter ? w : h);
                VideoRawDataPack pack = picture.Pack(angle);
                ASSERT_EQ(this->m_converter.ConvertPack(sample.Get(), &pack, 0), ZEL_S_OK);
                EXPECT_EQ(GetLength(sample), w * h * 3 / 2);
                ASSERT_TRUE(Shows(PictureAccess(sample.Get()), [&](uint32_t x, uint32_t y) {
                    return angle == 0     ? TestColor(x, y)
                           : angle == 90  ? TestColor(y, h - 1 - x)
                           : angle == 180 ? TestColor(w - 1 - x, h - 1 - y)
                                          : TestColor(w - 1 - y, x);
                }));
            }
        }
    }
}

TYPED_TEST(SampleConverter, RefusesWhatDoesNotFit) {
    const OwnedPicture picture(zel::ZelYUY2, 24, 16);
    const auto sample = this->m_samples.Get(zel::ZelI420, 24, 16);
    struct Case {
        uint32_t rotation, offset;
        KivResult result;
    };
    for (const auto& [rotation, offset, result] : {Case{90, 0, ZEL_E_OUTOFMEMORY},
                                                   {270, 0, ZEL_E_OUTOFMEMORY},
                                                   {0, 2, ZEL_E_OUTOFMEMORY},
                                                   {0, ~0u, ZEL_E_OUTOFMEMORY},
                                                   {45, 0, ZEL_E_INVALIDARG},
                                                   {360, 0, ZEL_E_INVALIDARG}}) {
        VideoRawDataPack pack = picture.Pack(rotation);
        EXPECT_EQ(this->m_converter.ConvertPack(sample.Get(), &pack, offset), result);
    }
    VideoRawDataPack empty = picture.Pack();
    empty.planes[0] = nullptr;
    EXPECT_EQ(this->m_converter.ConvertPack(sample.Get(), &empty, 0), ZEL_E_INVALIDARG);
    const auto large = this->m_samples.Get(zel::ZelI420, 24, 18);
    EXPECT_EQ(this->m_converter.Convert(large.Get(), sample.Get(), 0), ZEL_E_OUTOFMEMORY);
    EXPECT_TRUE(this->m_samples.IsUntouched(sample));
    const auto unmoved = this->m_samples.Get(zel::ZelYV12, 24, 16);
    EXPECT_EQ(this->m_converter.Convert(sample.Get(), unmoved.Get(), 2), ZEL_S_OK);
}

TYPED_TEST(SampleConverter, LeavesTheSampleAloneWithoutAPicture) {
    const auto good = this->m_samples.Get(zel::ZelI420, 24, 16);
    for (const uint32_t type : {1, 3, 5, 7, 12, 20}) {
        SCOPED_TRACE(type);
        const auto sample = this->m_samples.Get(type, 24, 16);
        for (const auto& [width, height] : {std::pair{1u, 16u}, {24u, 1u}}) {
            for (const uint32_t from : {1, 3, 5, 20}) {
                if (from == 20 && type > 6) continue;  // RGB to RGB needs no pairs of pixels
                const auto thin = this->m_samples.Get(from, width, height);
                EXPECT_NE(this->m_converter.Convert(thin.Get(), sample.Get(), 0), ZEL_S_OK) << from;
            }
        }
        EXPECT_TRUE(this->m_samples.IsUntouched(sample));

        VideoRawDataPack pack = OwnedPicture(zel::ZelBGRA32, 24, 16).Pack();
        uint8_t planar = 0;
        sample->IsPlanar(&planar);
        planar ? sample->SetPlanePointerRaw(nullptr, 1) : sample->SetDataPointerRaw(nullptr);
        EXPECT_EQ(this->m_converter.Convert(sample.Get(), good.Get(), 0), ZEL_E_INVALIDARG);
        EXPECT_EQ(this->m_converter.Convert(good.Get(), sample.Get(), 0), ZEL_E_INVALIDARG);
        EXPECT_EQ(this->m_converter.ConvertPack(sample.Get(), &pack, 0), ZEL_E_INVALIDARG);
        const auto untyped = this->m_samples.Get(24 * 16 * 4);
        untyped->SetDataPointerRaw(nullptr);
        EXPECT_EQ(this->m_converter.ConvertPack(untyped.Get(), &pack, 0), ZEL_E_INVALIDARG);
    }
    for (const uint32_t angle : {0, 90}) {
        VideoRawDataPack grey = OwnedPicture(zel::ZelRGB24, 8, 8).Pack(angle);
        grey.format.video_type = zel::ZelGray8;
        EXPECT_NE(this->m_converter.ConvertPack(good.Get(), &grey, 0), ZEL_S_OK);
    }
    EXPECT_TRUE(this->m_samples.IsUntouched(good));
}

// Many producers tell the first stride alone.
TYPED_TEST(SampleConverter, FindsLaterStrides) {
    for (const uint32_t type : {1, 2, 3, 4, 20, 28}) {
        OwnedPicture picture(type, 24, 16);
        FillWithTestColors(picture);
        VideoRawDataPack pack = picture.Pack();
        pack.strides[1] = pack.strides[2] = 0;
        const auto sample = this->m_samples.Get(zel::ZelI420, 24, 16);
        ASSERT_EQ(this->m_converter.ConvertPack(sample.Get(), &pack, 0), ZEL_S_OK);
        EXPECT_TRUE(Shows(PictureAccess(sample.Get()), TestColor)) << type;
    }
}

TYPED_TEST(SampleConverter, SucceedsOnlyWithAPicture) {
    for (const uint32_t from : {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 20, 21}) {
        const auto source = this->m_samples.Get(from, 21, 13);
        PictureAccess pixels(source.Get());
        if (from != zel::ZelGray8) FillWithTestColors(pixels);
        for (uint32_t to = zel::ZelI420; to <= zel::ZelRGBPlanar; ++to) {
            if (to == zel::ZelMJPG) continue;
            const auto sample = this->m_samples.Get(to, 21, 13);
            if (this->m_converter.Convert(source.Get(), sample.Get(), 0) != ZEL_S_OK) continue;
            EXPECT_NE(from, zel::ZelGray8) << "to " << to;
            EXPECT_TRUE(Shows(PictureAccess(sample.Get()),
                              [](uint32_t x, uint32_t y) {
                                  return x < 20 && y < 12 ? std::optional(TestColor(x, y)) : std::nullopt;
                              }))
                << from << " to " << to;
        }
    }
}

// An upright picture in the middle of a lying one, with half of an odd margin.
TYPED_TEST(SampleConverter, FitsUprightPictures) {
    const auto color = [](uint32_t x, uint32_t y) { return TestColor(x / 90 * 2, y / 160 * 2); };
    const auto source = this->m_samples.Get(zel::ZelI420, 720, 1280);
    PictureAccess pixels(source.Get());
    for (uint32_t y = 0; y < 1280; ++y) {
        for (uint32_t x = 0; x < 720; ++x) pixels.Set(x, y, color(x, y));
    }
    for (const uint32_t type : {zel::ZelI420, zel::ZelNV12}) {
        const auto wide = this->m_samples.Get(type, 2274, 1280);
        ASSERT_EQ(this->m_converter.Convert(source.Get(), wide.Get(), 1554), ZEL_S_OK);
        EXPECT_TRUE(Shows(PictureAccess(wide.Get()), [&](uint32_t x, uint32_t y) -> std::optional<Color> {
            if (x < 776 || x > 1497) return kBlack;
            // Luma and chroma can't both begin at 777.
            const uint32_t column = x - 777;
            if (column > 718 || column % 90 == 0 || column % 90 == 89) return std::nullopt;
            return color(column, y);
        }));
    }
}

TYPED_TEST(SampleConverter, LeavesBlackAroundSmallerPictures) {
    const auto source = this->m_samples.Get(zel::ZelI420, 21, 13);
    PictureAccess pixels(source.Get());
    FillWithTestColors(pixels);
    for (const uint32_t type : {1, 2, 3, 5, 6, 7, 8, 9, 10, 12, 20}) {
        for (const auto& [width, height] : {std::pair{20u, 12u}, {21u, 13u}, {26u, 12u}, {20u, 17u}}) {
            SCOPED_TRACE(testing::Message() << type << ", " << width << "x" << height);
            const auto sample = this->m_samples.Get(type, width, height);
            ASSERT_EQ(this->m_converter.Convert(source.Get(), sample.Get(), 0), ZEL_S_OK);
            ASSERT_TRUE(Shows(PictureAccess(sample.Get()), [](uint32_t x, uint32_t y) {
                return x < 20 && y < 12 ? TestColor(x, y) : kBlack;
            }));
        }
    }
}

TYPED_TEST(SampleConverter, CopiesPacksOfTheSamplesType) {
    struct Case {
        uint32_t type, copied, length;
    };
    // Rows of 24 bits a pixel end on multiples of four bytes in samples.
    for (const auto& [type, copied, length] :
         {Case{2, 126, 126}, {4, 126, 126}, {5, 168, 168}, {7, 252, 264}, {10, 252, 264}, {13, 336, 336}}) {
        SCOPED_TRACE(type);
        OwnedPicture picture(type, 14, 6, 2);
        FillWithTestColors(picture);
        VideoRawDataPack pack = picture.Pack();
        pack.format.timestamp = 33;
        for (const auto& sample : {this->m_samples.Get(type, 14, 6), this->m_samples.Get(400)}) {
            ASSERT_EQ(this->m_converter.ConvertPack(sample.Get(), &pack, 0), ZEL_S_OK);
            EXPECT_TRUE(Shows(PictureAccess(sample.Get()), TestColor));
            EXPECT_EQ(pack.data_length, copied);
            EXPECT_EQ(GetLength(sample), length);
            KivVideoFormat format{};
            sample->GetVideoFormat(&format);
            EXPECT_EQ(format.timestamp, 33u);
        }
        const auto small = this->m_samples.Get(length - 1);
        EXPECT_EQ(this->m_converter.ConvertPack(small.Get(), &pack, 0), ZEL_E_OUTOFMEMORY);
        EXPECT_TRUE(this->m_samples.IsUntouched(small));
    }
    VideoRawDataPack compressed = OwnedPicture(zel::ZelRGB24, 8, 8).Pack();
    compressed.format.video_type = zel::ZelMJPG;
    EXPECT_EQ(this->m_converter.ConvertPack(this->m_samples.Get(300).Get(), &compressed, 0), ZEL_E_NOTIMPL);
}

TYPED_TEST(SampleConverter, ConvertsPacksOfOtherTypes) {
    OwnedPicture picture(zel::ZelRGB24, 14, 6, 2);
    FillWithTestColors(picture);
    for (const uint32_t type : {2, 3, 5, 8, 20}) {
        const auto sample = this->m_samples.Get(type, 14, 6);
        VideoRawDataPack pack = picture.Pack(90);  // turned into I420 only
        EXPECT_EQ(this->m_converter.ConvertPack(sample.Get(), &pack, 0), ZEL_S_OK);
        EXPECT_TRUE(Shows(PictureAccess(sample.Get()), TestColor)) << type;
    }
}

TYPED_TEST(SampleConverter, NeedsItsFramework) {
    TypeParam unready;
    const auto sample = this->m_samples.Get(zel::ZelI420, 16, 8),
               other = this->m_samples.Get(zel::ZelI420, 16, 8);
    VideoRawDataPack pack = OwnedPicture(zel::ZelI420, 16, 8).Pack();
    EXPECT_EQ(unready.ConvertPack(sample.Get(), &pack, 0), ZEL_E_INVALIDARG);
    EXPECT_EQ(unready.Convert(other.Get(), sample.Get(), 0), ZEL_E_INVALIDARG);
}
