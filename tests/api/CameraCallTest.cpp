/*
 * Sends a painted scene through a whole call in one process and compares what the window shows
 * with what went in. Pictures go from the mock camera through a processing pipeline to the send
 * channel, over a direct link to the receive channel, and from there to a renderer on a window.
 * The chain is built from the receiving end backwards and the camera starts last, so no picture
 * comes before its consumers are in place.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "EngineHost.h"
#include "IKivVideoCapDevice.h"
#include "IKivVideoCapEngine.h"
#include "IKivVideoProcessing.h"
#include "IKivVideoProvider.h"
#include "KivCameras.h"
#include "KivClientSettings.h"
#include "ScreenHost.h"

namespace kivtest {
namespace {

constexpr int kCameraWidth = 960, kCameraHeight = 540;
constexpr int kWindowWidth = 320, kWindowHeight = 180;

// What the camera sees.
void PaintScene(const KivTesting::CameraPicture& picture, std::span<uint8_t> room) {
    // Made on the first call and then kept, so later calls only copy.
    static const RenderFrame kFrame = MakeRenderFrame(zel::ZelNV12, kCameraWidth, kCameraHeight);
    // The copy below takes the frame in one piece, which is right only if the camera's rows have
    // no padding: one byte of luma per pixel makes 960 bytes a row.
    ASSERT_EQ(picture.pitch, uint32_t{kCameraWidth});
    ASSERT_LE(kFrame.data.size(), room.size());
    std::memcpy(room.data(), kFrame.data.data(), kFrame.data.size());
}

KivTesting::Camera MakeCamera(const std::string& instance) {
    // The first letter lies in the lowest byte, which makes 0x3231564E.
    constexpr uint32_t kNV12 = 'N' | 'V' << 8 | '1' << 16 | '2' << 24;
    return {.instance = instance,
            .formats = {{.subtype = kNV12, .width = kCameraWidth, .height = kCameraHeight}},
            .paint = PaintScene};
}

// From a camera to a window, by the capture framework of that number, on the mock clock.
class CameraCallTest : public testing::TestWithParam<uint32_t> {
protected:
    CameraCallTest() {
        KivTesting::SetTime(1'000'000'000);
        EXPECT_EQ(TorvaKivInit(1), ZEL_S_OK);
    }
    ~CameraCallTest() override {
        KivTesting::SetTime(UINT64_MAX);
        EXPECT_EQ(TorvaKivUninit(), ZEL_S_OK);
    }

private:
    // A member, so it begins before the constructor's body and ends after the destructor's: the
    // library starts and stops within it.
    KivTestScope m_scope;
};

TEST_P(CameraCallTest, WindowsShowWhatTheCameraSeesAlsoWhileItIsTurned) {
    if (!TorvaKivSupportMP4VBG()) GTEST_SKIP() << "an earlier test made Media Foundation fail";
    ASSERT_EQ(TorvaKivSetVideoFramework(GetParam()), ZEL_S_OK);
    KivTesting::SetCameras({MakeCamera("usb#call" + std::to_string(GetParam()))});

    HostWindow window(kWindowWidth, kWindowHeight);
    const KivPtr<IKivVideoRenderer> renderer = MakeRenderer(window, KIV_RENDERER_GDI);
    ASSERT_TRUE(renderer);
    renderer->SetAspectRatioMode(KIV_ASPECT_FIT);

    // Declared before the channels, which get its plain address, so that it outlives them.
    DirectLink link;
    KivPtr<IKivEngine> engine;
    KivPtr<IKivVideoListenChannel> receiver;
    KivPtr<IKivVideoSourceChannel> sender;
    ASSERT_EQ(TorvaKivCreateEngine(engine.Out()), ZEL_S_OK);
    ASSERT_EQ(engine->CreateVideoListenChannel(2, 1, zel::ZelI420, KIV_CODEC_H264, 0, nullptr, receiver.Out()),
              ZEL_S_OK);
    ASSERT_EQ(receiver->SetRTPChannel(&link), ZEL_S_OK);
    ASSERT_EQ(receiver->AppendVideoDeliverer(renderer.Get()), ZEL_S_OK);
    ASSERT_EQ(receiver->Start(), ZEL_S_OK);
    ASSERT_EQ(engine->CreateVideoSourceChannel(1, 0, KIV_SOURCE_VIDEO, nullptr, sender.Out()), ZEL_S_OK);
    ASSERT_EQ(StartSending(*sender, link, 640, 360, 3'000'000), ZEL_S_OK);

    KivPtr<IKivVideoProcessing> pipeline;
    ASSERT_EQ(TorvaKivCreateVideoProcessing(zel::ZelI420, nullptr, pipeline.Out(), false), ZEL_S_OK);
    const KivVideoProcessParams params{.output = {.video_type = zel::ZelI420, .width = 640, .height = 360},
                                       .resize_method = KIV_RESIZE_CROP};
    ASSERT_EQ(pipeline->SetProcessParams(&params), ZEL_S_OK);
    ASSERT_EQ(KivQuery<IKivVideoProvider>(pipeline.Get())->AppendVideoDeliverer(sender.Get()), ZEL_S_OK);

    KivPtr<IKivEnumVideoCapDevice> cameras;
    KivPtr<IKivVideoCapDevice> device;
    KivPtr<IKivVideoCapEngine> camera;
    const KivVideoFormat wanted{.width = kCameraWidth, .height = kCameraHeight, .frame_rate = 30};
    ASSERT_EQ(TorvaKivCreateEnumVideoCapDevice(0, cameras.Out()), ZEL_S_OK);
    ASSERT_EQ(cameras->Next(device.Out()), ZEL_S_OK);
    ASSERT_EQ(TorvaKivCreateVideoCapEngine(device.Get(), &wanted, nullptr, camera.Out()), ZEL_S_OK);
    ASSERT_EQ(camera->AppendVideoDeliverer(pipeline.Get()), ZEL_S_OK);
    camera->Start(false);

    for (const uint32_t rotation : {0u, 90u, 0u}) {
        ASSERT_EQ(pipeline->SetOption(KIV_PROCESSING_OPTION_VIDEO_ROTATION, &rotation, sizeof(rotation)),
                  ZEL_S_OK);
        // Pictures with the former rotation may still be on their way; the longer step lets them
        // pass with drawing switched off, and the shorter one draws what comes after.
        KivTesting::SwitchDrawing(false);
        KivTesting::AdvanceTime(300'000);
        KivTesting::SwitchDrawing(true);
        KivTesting::AdvanceTime(67'000);
        const RenderCase scene{.frame_width = kCameraWidth,
                               .frame_height = kCameraHeight,
                               .window_width = kWindowWidth,
                               .window_height = kWindowHeight,
                               .mode = RenderMode::kFit,
                               .rotation = static_cast<int>(rotation)};
        // The last number is the blur allowed, in the camera's pixels: 960 shown on 320 shrinks by
        // 3, so 24 of them are 8 in the window.
        EXPECT_TRUE(ShowsScene(window.TakePicture(), scene, 8, 24)) << "turned by " << rotation;
    }
    EXPECT_EQ(camera->Stop(), ZEL_S_OK);
    receiver->RemoveVideoDeliverer(renderer.Get());
    // The window is declared first and outlives the renderer, so it gives the renderer up here.
    window.SetRenderer(nullptr);
}

INSTANTIATE_TEST_SUITE_P(Frameworks, CameraCallTest, testing::Values(1, 2));

}  // namespace
}  // namespace kivtest
