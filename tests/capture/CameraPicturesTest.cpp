#include "PaintedCamera.h"

namespace kivtest {
namespace {

using KivTesting::CameraFormat;

class CameraPicturesTest : public testing::TestWithParam<std::tuple<std::string, int32_t, bool, bool>> {
    KivTestScope m_scope;
};

// Byte by byte, whatever lies between the rows of the camera's memory.
TEST_P(CameraPicturesTest, ReachConsumersAsTheyWere) {
    const auto& [subtype, width, own_buffers, own_samples] = GetParam();
    KivTesting::SetTime(1'000'000'000);
    KivTesting::SetFeatureToggle(209, own_samples);
    const uint32_t letters = subtype == "RGB" ? 0 : *reinterpret_cast<const uint32_t*>(subtype.data());
    Painter painter;
    KivTesting::SetCameras({{.formats = {{.subtype = letters, .width = width, .height = 66}},
                             .paint = painter,
                             .own_buffers = own_buffers}});
    const auto cameras = ListCameras(kDirectShow);
    ASSERT_EQ(cameras.size(), 1u);
    KivVideoFormat wanted{.width = static_cast<uint32_t>(width), .height = 66, .frame_rate = 30};
    const Engine engine = MakeEngine(kDirectShow, cameras[0], &wanted);
    ASSERT_TRUE(engine);
    const KivPtr<Consumer> consumer(new Consumer);
    engine->AppendVideoDeliverer(consumer.Get());
    ASSERT_EQ(engine->Start(false), ZEL_E_PLATFORM);
    KivTesting::AdvanceTime(1'000'000);
    KivVideoFormat told;
    EXPECT_EQ(engine->GetOutputVideoFormat(&told), ZEL_S_OK);
    engine->Stop();

    const auto pictures = consumer->Take();
    EXPECT_GE(pictures.size(), 25u);
    EXPECT_EQ(own_samples ? consumer->packs : consumer->samples, 0u);
    size_t next = 0;
    for (const PlainPicture& picture : pictures) {
        EXPECT_EQ(picture.format.video_type, Painter::GetType(letters));
        EXPECT_EQ(picture.format.width, wanted.width);
        EXPECT_EQ(picture.format.height, 66u);
        EXPECT_EQ(picture.format.timestamp % 4, 0u);
        // Pictures may be left out, but not exchanged.
        while (next < painter.painted->size() && (*painter.painted)[next] != picture.bytes) ++next;
        ASSERT_LT(next++, painter.painted->size());
    }
    EXPECT_EQ(told.video_type, Painter::GetType(letters));
    EXPECT_EQ(told.width, wanted.width);
    EXPECT_EQ(told.height, 66u);
    EXPECT_NEAR(told.frame_rate, 30, 0.001);
}

INSTANTIATE_TEST_SUITE_P(, CameraPicturesTest,
                         testing::Combine(testing::Values("RGB", "I420", "YV12", "NV12", "YUY2", "UYVY"),
                                          testing::Values(1366, 90), testing::Bool(), testing::Bool()));

}  // namespace
}  // namespace kivtest
