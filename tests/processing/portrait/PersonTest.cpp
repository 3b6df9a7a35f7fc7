#include <cstdlib>

#include "CKivVideoColorspaceConverter.h"
#include "DrawnPerson.h"
#include "PortraitHost.h"
#include "ostra.h"

namespace kivtest {
namespace {

class PersonTest : public PortraitTest {
protected:
    ~PersonTest() override { KoCleanUp(); }  // the host process ends
};

TEST_F(PersonTest, TheRealModelFindsHim) {
    constexpr Yuv kWall{40, 200, 90};
    FinishedPictures sink;
    const auto filter = MakeFilter(&sink, KivGetHostPersonModel());
    filter->SetSyncProcess(1);
    SetBackground(*filter, kWall);

    BgrPicture drawing(640, 360, {90, 120, 90});
    Draw(drawing, {200, 150, 90, 2.8, {224, 172, 130}, {30, 25, 20}, {40, 90, 160}});
    CKivVideoColorspaceConverter converter;
    converter.Init(nullptr);
    const uint8_t* const planes[3] = {drawing.data.data()};
    const uint32_t strides[3] = {640 * 3};
    const KivPictureView bgr = KivViewPlanes(zel::ZelBGR24, 640, 360, planes, strides);

    Yuv face{}, shirt{}, wall{}, camera_face{}, camera_shirt{};
    for (uint32_t i = 1; i <= 1000 && (i == 1 || std::abs(face.y - camera_face.y) > 2); ++i) {
        const auto picture = MakePicture(640, 360, i * 50, {});
        ASSERT_EQ(converter.DoConvert(bgr, KivViewSample(picture.Get())), ZEL_S_OK);
        camera_face = GetPixel(picture.Get(), 200, 160);
        camera_shirt = GetPixel(picture.Get(), 200, 320);
        filter->DeliverImage(picture.Get());
        const auto finished = sink.Take();
        ASSERT_EQ(finished.size(), 1u);
        face = GetPixel(finished[0].Get(), 200, 160);
        shirt = GetPixel(finished[0].Get(), 200, 320);
        wall = GetPixel(finished[0].Get(), 520, 100);
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    EXPECT_NEAR(face.y, camera_face.y, 2);
    EXPECT_NEAR(shirt.y, camera_shirt.y, 2);
    EXPECT_NEAR(wall.y, kWall.y, 2);
    EXPECT_NEAR(wall.u, kWall.u, 2);
}

}  // namespace
}  // namespace kivtest
