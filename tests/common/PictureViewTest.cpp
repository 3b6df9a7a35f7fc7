#include "KivPictureView.h"

#include <gtest/gtest.h>

#include "CKivVideoSample.h"
#include "ColorPicture.h"

using namespace torva;

namespace {

PictureAccess Access(const KivPictureView& view) {
    PictureAccess picture(view.video_type, view.width, view.height);
    std::ranges::copy(view.planes, picture.planes);
    std::ranges::copy(view.strides, picture.strides);
    return picture;
}

}  // namespace

TEST(PictureView, CutsRectanglesOutOfAnyType) {
    for (uint32_t type = 1; type <= 20; ++type) {
        if (type == zel::ZelMJPG) continue;
        SCOPED_TRACE(type);
        OwnedPicture whole(type, 21, 13, 5);
        FillWithTestColors(whole);
        const KivPictureView view =
            KivViewPlanes(whole.type, whole.width, whole.height, whole.planes, whole.strides);
        const OwnedPicture copy(type, 8, 5, 3);
        KivCopyPicture(KivCutPicture(view, 6, 4, 8, 5),
                       KivViewPlanes(copy.type, copy.width, copy.height, copy.planes, copy.strides));
        EXPECT_TRUE(Shows(copy, [](uint32_t x, uint32_t y) {
            return y < 4 ? std::optional(TestColor(x + 6, y + 4)) : std::nullopt;
        }));
    }
    // Pixels of 4:2:2 can't be torn from the pair that has their colour.
    OwnedPicture pairs(zel::ZelUYVY, 16, 8);
    FillWithTestColors(pairs);
    const KivPictureView view = KivViewPlanes(pairs.type, 16, 8, pairs.planes, pairs.strides);
    EXPECT_TRUE(Shows(Access(KivCutPicture(view, 5, 0, 8, 8)),
                      [](uint32_t x, uint32_t y) { return TestColor(x + 4, y); }));
}

TEST(PictureView, CopiesRowsThatLieUpwards) {
    OwnedPicture picture(zel::ZelRGB24, 8, 6, 1);
    FillWithTestColors(picture);
    const uint8_t* const last_row[3] = {picture.planes[0] + 5 * picture.strides[0]};
    const uint32_t up[3] = {0 - picture.strides[0]};
    const OwnedPicture copy(zel::ZelRGB24, 8, 6);
    KivCopyPicture(KivViewPlanes(zel::ZelRGB24, 8, 6, last_row, up),
                   KivViewPlanes(zel::ZelRGB24, 8, 6, copy.planes, copy.strides));
    EXPECT_TRUE(Shows(copy, [](uint32_t x, uint32_t y) { return TestColor(x, 5 - y); }));
}

TEST(PictureView, WritesRowsThatLieUpwards) {
    for (const uint32_t type : {uint32_t{zel::ZelRGB24}, uint32_t{zel::ZelI420}, uint32_t{zel::ZelNV12}}) {
        SCOPED_TRACE(type);
        OwnedPicture picture(type, 8, 6);
        FillWithTestColors(picture);
        OwnedPicture turned(type, 8, 6, 2), copy(type, 8, 6);
        KivPictureView up = KivViewPlanes(type, 8, 6, turned.planes, turned.strides);
        for (int i = 0; i < 3; ++i) {
            if (!up.planes[i]) continue;
            up.planes[i] += ptrdiff_t{up.strides[i]} * (i == 0 ? 5 : 2);
            up.strides[i] = 0 - up.strides[i];
        }
        KivPaintAround(up, 0, 0, 0, 0);
        KivCopyPicture(KivViewPlanes(type, 8, 6, picture.planes, picture.strides), up);
        KivCopyPicture(up, KivViewPlanes(type, 8, 6, copy.planes, copy.strides));
        EXPECT_TRUE(Shows(copy, [](uint32_t x, uint32_t y) { return TestColor(x, y); }));
        EXPECT_TRUE(Shows(turned, [](uint32_t x, uint32_t y) { return TestColor(x, 5 - y); }));
    }
}

namespace {

// A host's sample whose rows lie upwards from the given one.
class UpwardSample final : public CKivVideoSample {
public:
    explicit UpwardSample(uint32_t first_row) : CKivVideoSample(64, nullptr), m_first_row(first_row) {
        const KivVideoFormatEx format{.format = {.video_type = zel::ZelRGB24, .width = 8, .height = 6}};
        EXPECT_TRUE(Prepare(format, 6 * kPitch));
        SetVideoFormat(&format.format);
    }
    KivResult SetVideoFormat(const KivVideoFormat* format) override {
        GetBufferPointer(&m_layout.data);
        m_layout.format = *format;
        m_layout.planar = 0;
        m_layout.data += m_first_row * kPitch;
        m_layout.pitch = 0 - kPitch;
        return ZEL_S_OK;
    }

private:
    static constexpr uint32_t kPitch = 24;
    void OnLastRelease() override { delete this; }
    const uint32_t m_first_row;
};

}  // namespace

TEST(PictureView, FillsSamplesWhoseRowsLieUpwards) {
    OwnedPicture picture(zel::ZelRGB24, 8, 6);
    FillWithTestColors(picture);
    VideoRawDataPack pack = picture.Pack();
    const KivPtr<UpwardSample> sample(new UpwardSample(5));
    ASSERT_EQ(CopyRawDataToSample(sample.Get(), &pack), ZEL_S_OK);
    uint32_t length = 0;
    sample->GetDataLength(&length);
    EXPECT_EQ(length, 8u * 6 * 3);
    const OwnedPicture copy(zel::ZelRGB24, 8, 6);
    KivCopyPicture(KivViewSample(sample.Get()), KivViewPlanes(copy.type, 8, 6, copy.planes, copy.strides));
    EXPECT_TRUE(Shows(copy, [](uint32_t x, uint32_t y) { return TestColor(x, y); }));

    const KivPtr<UpwardSample> outside(new UpwardSample(4));
    EXPECT_EQ(CopyRawDataToSample(outside.Get(), &pack), ZEL_E_OUTOFMEMORY);
}
