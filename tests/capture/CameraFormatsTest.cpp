#include "CameraHost.h"

namespace kivtest {
namespace {

using KivTesting::Camera;
using KivTesting::CameraFormat;

// All of them have 1280x720 and 1920x1080.
std::vector<std::pair<const char*, std::vector<CameraFormat>>> GetCameras() {
    const uint32_t yuy2 = Letters("YUY2"), mjpg = Letters("MJPG"), nv12 = Letters("NV12"),
                   uyvy = Letters("UYVY"), h264 = Letters("H264");
    return {
        {"any size", {{yuy2, 160, 120, 1920, 1080, 8, 5, 30}, {mjpg, 160, 120, 1920, 1080, 8, 5, 30}}},
        {"large ones compressed",
         {{yuy2}, {yuy2, 1280, 720, 0, 0, 0, 10, 10}, {mjpg, 1280, 720}, {mjpg, 1920, 1080}}},
        {"one rate", {{nv12}, {nv12, 1280, 720}, {nv12, 1920, 1080}}},
        {"rates of its own",
         {{uyvy}, {uyvy, 1280, 720, 0, 0, 0, 14.99998f, 29.99994f}, {uyvy, 1920, 1080, 0, 0, 0, 15, 29.97f}}},
        {"a codec of its own",
         {{h264, 1920, 1080}, {h264, 1280, 720}, {mjpg, 1280, 720}, {mjpg, 1920, 1080}, {yuy2}}},
        {"fast", {{0}, {0, 1280, 720, 0, 0, 0, 60, 60}, {0, 1920, 1080, 0, 0, 0, 30, 60}}},
    };
}

// Asked for a size that it has, a camera delivers it, whatever type and rate are asked for with it.
TEST(CameraFormatsTest, SizeIsTheOneAskedFor) {
    int cases = 0;
    for (const auto& [name, formats] : GetCameras()) {
        for (const bool any_rate : {false, true}) {
            const KivTestScope scope;
            KivTesting::KeepLog(1);
            KivTesting::SetCameras({{.formats = formats, .any_rate = any_rate}});
            const auto cameras = ListCameras(kDirectShow);
            for (const uint32_t type : {zel::ZelVideoTypeNone, zel::ZelI420, zel::ZelYUY2, zel::ZelMJPG}) {
                for (const auto& [width, height] : {std::pair(1280u, 720u), std::pair(1920u, 1080u)}) {
                    for (const float rate : {15.f, 25.f, 30.f}) {
                        const KivVideoFormat wanted{
                            .video_type = type, .width = width, .height = height, .frame_rate = rate};
                        const Engine engine = MakeEngine(kDirectShow, cameras.at(0), &wanted);
                        KivVideoFormat told;
                        EXPECT_EQ(engine->Start(true), ZEL_S_OK);
                        EXPECT_EQ(engine->GetOutputVideoFormat(&told), ZEL_S_OK);
                        engine->Stop();
                        EXPECT_TRUE(told.width == width && told.height == height)
                            << name << ", any rate " << any_rate << ": asked for type " << type << ", " << width
                            << "x" << height << " at " << rate << ", got " << told.width << "x" << told.height
                            << KivTesting::TakeLog();
                        ++cases;
                    }
                }
            }
        }
    }
    EXPECT_EQ(cases, 288);
}

// Nor does any: the camera keeps its own.
TEST(CameraFormatsTest, SizeMayBeBeyondAllNumbers) {
    const KivTestScope scope;
    KivTesting::KeepLog(-1);
    for (const uint32_t type : {zel::ZelI420, zel::ZelBGR24}) {
        const KivVideoFormat wanted{
            .video_type = type, .width = 640, .height = 0x80000000, .frame_rate = 1e-30f};
        const Engine engine = MakeEngine(kDirectShow, ListCameras(kDirectShow).at(0), &wanted);
        KivVideoFormat told;
        EXPECT_EQ(engine->Start(true), ZEL_S_OK);
        EXPECT_EQ(engine->GetOutputVideoFormat(&told), ZEL_S_OK);
        engine->Stop();
        EXPECT_EQ(told.height, 480u);
    }
}

// The nearest that the camera has, if it can be in the type asked for. Asked for five it gives thirty, of which
// the engine takes as many.
TEST(CameraFormatsTest, RateIsTheNearest) {
    const KivTestScope scope;
    KivTesting::KeepLog(-1);
    KivTesting::SetCameras({{.formats = {{.subtype = Letters("MJPG"), .min_rate = 5},
                                         {.subtype = Letters("YUY2"), .min_rate = 15}}}});
    for (const auto& [asked, given] : {std::pair(5.f, 30.f), {5.1f, 15.f}, {20.f, 20.f}, {60.f, 30.f}}) {
        const KivVideoFormat wanted{
            .video_type = zel::ZelYUY2, .width = 640, .height = 480, .frame_rate = asked};
        const Engine engine = MakeEngine(kDirectShow, ListCameras(kDirectShow).at(0), &wanted);
        KivVideoFormat told;
        EXPECT_EQ(engine->Start(true), ZEL_S_OK);
        EXPECT_EQ(engine->GetOutputVideoFormat(&told), ZEL_S_OK);
        engine->Stop();
        EXPECT_NEAR(told.frame_rate, given, 0.001) << asked;
        EXPECT_EQ(told.video_type == zel::ZelYUY2, asked < 60) << asked;
    }
}

}  // namespace
}  // namespace kivtest
