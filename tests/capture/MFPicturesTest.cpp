#include "MediaFoundationHost.h"
#include "PaintedCamera.h"

namespace kivtest {
namespace {

using KivTesting::CameraBuffers;

void ExpectPictures(const std::string& subtype, int32_t width, CameraBuffers buffers) {
    const MediaFoundationScope scope;
    KivTesting::SetTime(1'000'000'000);
    const uint32_t letters = subtype == "RGB" ? 0 : *reinterpret_cast<const uint32_t*>(subtype.data());
    Painter painter;
    KivTesting::SetCameras({{.formats = {{.subtype = letters, .width = width, .height = kHeight}},
                             .paint = painter,
                             .buffers = buffers}});
    const auto cameras = ListCameras(kMediaFoundation);
    ASSERT_EQ(cameras.size(), 1u);
    KivVideoFormat wanted{.width = static_cast<uint32_t>(width), .height = kHeight, .frame_rate = 30};
    const Engine engine = MakeEngine(kMediaFoundation, cameras[0], &wanted);
    ASSERT_TRUE(engine);
    const KivPtr<Consumer> consumer(new Consumer);
    engine->AppendVideoDeliverer(consumer.Get());
    ASSERT_EQ(engine->Start(false), ZEL_S_OK);
    if (buffers == CameraBuffers::kPlain) KivTesting::FailNext("CameraPicture", 1);  // left out
    KivTesting::AdvanceTime(500'000);
    engine->Stop();

    // RGB comes with its first row first, unless the buffers have it last.
    const bool bottom_up = buffers == CameraBuffers::kBottomUp || buffers == CameraBuffers::kPlainBottomUp;
    const uint32_t type = letters != 0 ? Painter::GetType(letters)
                          : bottom_up  ? zel::ZelBGR24Flip
                                       : zel::ZelBGR24;
    const auto pictures = consumer->Take();
    EXPECT_GE(pictures.size(), 12u);
    size_t next = 0;
    for (const PlainPicture& picture : pictures) {
        EXPECT_EQ(picture.format.video_type, type);
        EXPECT_EQ(picture.format.width, wanted.width);
        EXPECT_EQ(picture.format.height, wanted.height);
        EXPECT_EQ(picture.format.timestamp % 4, 0u);
        while (next < painter.painted->size() && (*painter.painted)[next] != picture.bytes) ++next;
        ASSERT_LT(next++, painter.painted->size());
    }
}

// Byte by byte, however the buffers show them.
TEST(MFPicturesTest, ReachConsumersAsTheyWere) {
    for (const char* subtype : {"RGB", "I420", "YV12", "NV12", "YUY2", "UYVY"}) {
        for (const int32_t width : {1366, 90}) {
            for (const auto buffers :
                 {CameraBuffers::kPlain, CameraBuffers::kPlainBottomUp, CameraBuffers::kTwoDimensional,
                  CameraBuffers::kPadded, CameraBuffers::kBottomUp}) {
                SCOPED_TRACE(testing::Message()
                             << subtype << ", " << width << " wide, buffers " << static_cast<int>(buffers));
                ExpectPictures(subtype, width, buffers);
            }
        }
    }
}

// Four bytes a pixel: blue, green, red and another one.
TEST(MFPicturesTest, KeepTheirColoursAndStandUpright) {
    constexpr int32_t kSide = 32;
    const struct {
        const GUID& subtype;
        int32_t height;  // negative: the last row comes first
        uint32_t type;
    } cases[] = {{MFVideoFormat_RGB32, kSide, zel::ZelBGRA32},
                 {MFVideoFormat_RGB32, -kSide, zel::ZelBGRA32Flip},
                 {MFVideoFormat_ARGB32, -kSide, zel::ZelBGRA32Flip}};
    for (const auto& one : cases) {
        const MediaFoundationScope scope;
        KivTesting::SetTime(1'000'000'000);
        KivTesting::SetCameras(
            {{.formats = {{.subtype = one.subtype.Data1, .width = kSide, .height = one.height}},
              .paint = [](const CameraPicture&, std::span<uint8_t> room) {
                  std::ranges::fill(room.first(kSide * kSide * 4), uint8_t{1});
              }}});
        const auto cameras = ListCameras(kMediaFoundation);
        ASSERT_EQ(cameras.size(), 1u);
        KivVideoFormat wanted{.width = kSide, .height = kSide, .frame_rate = 30};
        const Engine engine = MakeEngine(kMediaFoundation, cameras[0], &wanted);
        ASSERT_TRUE(engine);
        const KivPtr<Consumer> consumer(new Consumer);
        engine->AppendVideoDeliverer(consumer.Get());
        ASSERT_EQ(engine->Start(false), ZEL_S_OK);
        KivTesting::AdvanceTime(500'000);
        engine->Stop();
        const auto pictures = consumer->Take();
        ASSERT_FALSE(pictures.empty());
        EXPECT_EQ(pictures[0].format.video_type, one.type);
    }
}

}  // namespace
}  // namespace kivtest
