/*
 * Checks which of the camera's formats the controller picks, and when it asks the camera for
 * another one. Tests offer a list with Offer and read the choice with Chosen, or let subscriptions
 * and uplinks change the largest stream and look at the formats told to the sink. The offered list
 * stays in force until the next Offer, so settings can change between two choices. Choosing is not
 * a plain read: a new format also makes the controller regenerate its record.
 */
#include "ControllerTest.h"

using namespace torva;

namespace {

class CaptureTest : public ControllerTest {
protected:
    void Offer(std::initializer_list<KivCameraCapability> formats) {
        ASSERT_EQ(controller->SetCaptureCameraCapability(static_cast<int32_t>(formats.size()), formats.begin()),
                  ZEL_S_OK);
    }
    // The null list makes the controller choose from the formats last offered, so Offer has to
    // come first.
    KivCameraCapability Chosen() {
        KivCameraCapability format{};
        EXPECT_EQ(controller->GetCaptureCapability(1, nullptr, &format), ZEL_S_OK);
        return format;
    }
};

TEST_F(CaptureTest, SettingsDecideTheSizeThatIsAskedFor) {
    KivCameraCapability format{};
    // With nothing offered yet there is nothing to choose, which fails differently from the
    // sources without a camera at the end.
    EXPECT_EQ(controller->GetCaptureCapability(1, nullptr, &format), ZEL_E_FAIL);
    Offer({{1, 160, 90, 5, 30},
           {1, 320, 180, 5, 30},
           {1, 640, 360, 5, 30},
           {1, 1280, 720, 5, 30},
           {1, 1920, 1080, 5, 30},
           {1, 2560, 1440, 5, 30},
           {1, 3840, 2160, 5, 30}});
    struct Setting {
        uint32_t quality, performance;
        bool enable1080p, enable4K;
        uint32_t height;
    };
    // The lower of the two settings decides, but not evenly: performance 3 allows 720 lines at
    // quality 4, yet only 360 at quality 5. 4K does not need the 1080p switch, and without its own
    // switch quality 7 falls back to 1080. Each row sets all four values, so nothing carries over
    // from the row before.
    for (const Setting& setting : {
             Setting{0, 7, true, true, 90},
             {1, 7, true, true, 180},
             {2, 7, true, true, 360},
             {3, 7, true, true, 360},
             {4, 2, true, true, 360},
             {4, 3, true, true, 720},
             {5, 3, true, true, 360},
             {5, 4, false, false, 720},
             {5, 4, true, true, 1080},
             {6, 4, true, true, 1440},
             {7, 4, false, true, 2160},
             {7, 4, true, false, 1080},
             {100, 4, true, true, 1440},
             {0xFFFFFFFF, 7, true, true, 360},
         }) {
        controller->SetMeetingVideoQuality(setting.quality);
        controller->SetDynamicPerformance(setting.performance);
        controller->Enable1080p(setting.enable1080p);
        controller->Enable4Kp(setting.enable4K);
        EXPECT_EQ(Chosen().height, setting.height) << setting.quality << ", " << setting.performance;
    }
    for (const uint32_t type : {KIV_SOURCE_SVS, KIV_SOURCE_SHARE}) {
        controller->SetSourceType(type);
        EXPECT_EQ(controller->GetCaptureCapability(1, nullptr, &format), ZEL_E_INVALIDARG);
    }
}

TEST_F(CaptureTest, TakesWhatTheCameraHas) {
    Offer({{1, 640, 480, 5, 30}});
    EXPECT_EQ(Chosen().height, 480);
    Offer({{1, 1280, 720, 5, 15}, {1, 1280, 720, 5, 30}});
    EXPECT_EQ(Chosen().max_frame_rate, 30);
    Offer({{1, 640, 360, 5, 10}});  // nothing at 15 frames per second
    EXPECT_EQ(Chosen().max_frame_rate, 10);
    // The larger format reaches only 10 frames per second, less than the 15 preferred, so the
    // smaller one wins until that preference is switched off.
    Offer({{1, 1280, 720, 5, 10}, {1, 640, 360, 5, 30}});
    EXPECT_EQ(Chosen().width, 640);
    controller->SetPreferCapture15Fps(false);
    EXPECT_EQ(Chosen().width, 1280);
    // Both formats are smaller than any size that is asked for, and one is chosen all the same.
    Offer({{1, 80, 60, 5, 30}, {1, 100, 80, 5, 30}});
    EXPECT_EQ(Chosen().width, 80);
}

TEST_F(CaptureTest, RegeneratesOnlyForAnotherFormat) {
    Offer({{1, 1280, 720, 5, 30}});
    Chosen();
    EXPECT_EQ(sink.modified, 1);
    Offer({{1, 1280, 720, 5, 30}});
    Chosen();
    EXPECT_EQ(sink.modified, 1);
    // The size is the same, but another frame rate makes it another format.
    Offer({{1, 1280, 720, 5, 25}});
    Chosen();
    EXPECT_EQ(sink.modified, 2);
}

TEST_F(CaptureTest, TheCameraFollowsTheLargestStream) {
    Offer({{1, 1920, 1080, 5, 30}, {1, 1280, 720, 5, 30}, {1, 640, 360, 5, 30}});
    ASSERT_EQ(Subscribe({Receiver(31, 3000000)}), ZEL_S_OK);
    ASSERT_EQ(sink.formats.size(), 1);
    EXPECT_EQ(sink.formats.back().height, 720);
    SetUplink(500000);
    ASSERT_EQ(sink.formats.size(), 2);
    EXPECT_EQ(sink.formats.back().height, 360);
    // 400000 still gives a 640x360 stream, so the camera has no reason to change.
    SetUplink(400000);
    EXPECT_EQ(sink.formats.size(), 2);

    Offer({{1, 640, 360, 5, 30}});  // for streams of every size
    SetUplink(5000000);
    SetUplink(150000);
    EXPECT_EQ(sink.formats.size(), 2);
}

// The stream takes the shape of the camera's picture. That mustn't ask for the other format again.
TEST_F(CaptureTest, FormatsOfTwoShapesDoNotTakeTurns) {
    struct Camera {
        KivCameraCapability small, large;
    };
    for (const Camera& camera : {Camera{{1, 640, 360, 5, 30}, {1, 1280, 960, 5, 30}},
                                 {{1, 640, 480, 5, 30}, {1, 2560, 1080, 5, 30}}}) {
        Offer({camera.small, camera.large});
        ASSERT_EQ(Subscribe({Receiver(31, 3000000)}), ZEL_S_OK);
        // Goes down to the small format first, so that the rise to 700000 has to ask for the large
        // one.
        SetUplink(300000);
        SetUplink(700000);  // 768x432, more than the small one shows
        // Each round reports the camera's new picture, as a real camera would. In the shape of
        // 1280x960 a stream of 432 lines is 576 wide, less than the small format's 640, and in
        // that of 2560x1080 one of 768 has 324 lines, less than 480. Neither may bring the small
        // format back.
        for (int i = 0; i < 4; ++i) {
            EXPECT_EQ(sink.formats.back().width, camera.large.width);
            SetSource(KIV_SOURCE_VIDEO, sink.formats.back().width, sink.formats.back().height);
        }
    }
}

}  // namespace
