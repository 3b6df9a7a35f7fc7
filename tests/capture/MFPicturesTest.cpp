#include "MediaFoundationHost.h"
#include "PaintedCamera.h"

namespace kivtest {
namespace {

using KivTesting::CameraBuffers;

class MFPicturesTest : public testing::TestWithParam<std::tuple<std::string, int32_t, CameraBuffers>> {
    MediaFoundationScope m_scope;
};

// Byte by byte, however the buffers show them.
TEST_P(MFPicturesTest, ReachConsumersAsTheyWere) {
    const auto& [subtype, width, buffers] = GetParam();
    KivTesting::SetTime(1'000'000'000);
    const uint32_t letters = subtype == "RGB" ? 0 : *reinterpret_cast<const uint32_t*>(subtype.data());
    Painter painter;
    KivTesting::SetCameras({{.formats = {{.subtype = letters, .width = width, .height = 66}},
                             .paint = painter,
                             .buffers = buffers}});
    const auto cameras = ListCameras(kMediaFoundation);
    ASSERT_EQ(cameras.size(), 1u);
    KivVideoFormat wanted{.width = static_cast<uint32_t>(width), .height = 66, .frame_rate = 30};
    const Engine engine = MakeEngine(kMediaFoundation, cameras[0], &wanted);
    ASSERT_TRUE(engine);
    const KivPtr<Consumer> consumer(new Consumer);
    engine->AppendVideoDeliverer(consumer.Get());
    ASSERT_EQ(engine->Start(false), ZEL_S_OK);
    KivTesting::AdvanceTime(1'000'000);
    engine->Stop();

    // RGB comes with its first row first, unless the buffers have it last.
    const uint32_t type = letters != 0                          ? Painter::GetType(letters)
                          : buffers == CameraBuffers::kBottomUp ? zel::ZelBGR24Flip
                                                                : zel::ZelBGR24;
    const auto pictures = consumer->Take();
    EXPECT_GE(pictures.size(), 25u);
    size_t next = 0;
    for (const PlainPicture& picture : pictures) {
        EXPECT_EQ(picture.format.video_type, type);
        EXPECT_EQ(picture.format.width, wanted.width);
        EXPECT_EQ(picture.format.height, 66u);
        EXPECT_EQ(picture.format.timestamp % 4, 0u);
        while (next < painter.painted->size() && (*painter.painted)[next] != picture.bytes) ++next;
        ASSERT_LT(next++, painter.painted->size());
    }
}

INSTANTIATE_TEST_SUITE_P(, MFPicturesTest,
                         testing::Combine(testing::Values("RGB", "I420", "YV12", "NV12", "YUY2", "UYVY"),
                                          testing::Values(1366, 90),
                                          testing::Values(CameraBuffers::kPlain, CameraBuffers::kTwoDimensional,
                                                          CameraBuffers::kPadded, CameraBuffers::kBottomUp)));

}  // namespace
}  // namespace kivtest
