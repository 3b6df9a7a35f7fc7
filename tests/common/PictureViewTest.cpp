#include "KivPictureView.h"

#include <gtest/gtest.h>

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
