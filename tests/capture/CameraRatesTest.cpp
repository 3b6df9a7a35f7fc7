#include "CKivEnumVideoCapDeviceWrapper.h"
#include "CKivVideoCapEngineWrapper.h"
#include "MediaFoundationHost.h"

namespace kivtest {
namespace {

using KivTesting::CameraFormat;

constexpr uint32_t kYuy2 = Letters("YUY2"), kMjpg = Letters("MJPG");
constexpr uint32_t kWidth = 64, kHeight = 48;

constexpr CameraFormat Offer(uint32_t subtype, float min_rate, float max_rate, int32_t width = kWidth) {
    return {.subtype = subtype,
            .width = width,
            .height = static_cast<int32_t>(width * kHeight / kWidth),
            .min_rate = min_rate,
            .max_rate = max_rate};
}

// By the wrappers that hosts hold, which choose from the camera's list, or as long as there is none.
Engine MakeEngine(const Framework& framework, bool knows_list, const KivVideoFormat& wanted) {
    if (!knows_list) return MakeEngine(framework, ListCameras(framework).at(0), &wanted);
    const KivPtr cameras(new torva::CKivEnumVideoCapDeviceWrapper);
    cameras->InitVideoCapFramework(framework.started == ZEL_S_OK ? torva::KIV_CAP_FRAMEWORK_MF
                                                                 : torva::KIV_CAP_FRAMEWORK_DSHOW);
    cameras->CreateEnumVideoCaptureDevice();
    Device device;
    cameras->Next(device.Out());
    ReadFormats(device);
    KivPtr engine(new torva::CKivVideoCapEngineWrapper);
    engine->CreateVideoCaptureEngine(device.Get(), &wanted, MakeAllocator().Get());
    return engine;
}

// The size asked for, at the rate nearest to the one asked for, not slower if it can be.
TEST(CameraRatesTest, HostsGetWhatTheCameraHas) {
    const struct {
        const char* what;
        std::vector<CameraFormat> formats;
        float asked, given;
    } cases[]{
        {"the slow type first", {Offer(kYuy2, 5, 10), Offer(kMjpg, 5, 25)}, 30, 25},
        {"the slow type last", {Offer(kMjpg, 5, 25), Offer(kYuy2, 5, 10)}, 30, 25},
        {"rounded", {Offer(kYuy2, 5, 10), Offer(kMjpg, 5, 59.9999f)}, 60, 60},
        {"a little less", {Offer(kYuy2, 5, 5), Offer(kYuy2, 29.97f, 29.97f), Offer(kYuy2, 15, 15)}, 30, 29.97f},
        {"one rate each", {Offer(kYuy2, 5, 5), Offer(kYuy2, 15, 15), Offer(kYuy2, 30, 30)}, 25, 25},
        {"the same the other way", {Offer(kYuy2, 30, 30), Offer(kYuy2, 15, 15), Offer(kYuy2, 5, 5)}, 25, 25},
        {"too fast", {Offer(kYuy2, 90, 90), Offer(kYuy2, 60, 60)}, 25, 25},
        {"the very one", {Offer(kYuy2, 5, 30, 128), Offer(kYuy2, 25, 25)}, 25, 25},
        {"and a range", {Offer(kYuy2, 5, 30, 128), Offer(kYuy2, 15, 15), Offer(kYuy2, 5, 30)}, 15, 15},
        {"tells none", {Offer(kYuy2, 0, 0)}, 25, 25},
        {"none asked for", {Offer(kYuy2, 5, 30, 128), Offer(kYuy2, 5, 25)}, 0, 25},
        {"faster in another size", {Offer(kYuy2, 5, 10), Offer(kYuy2, 5, 30, 128)}, 30, 10},
    };
    int number = 0;  // each is another camera, since lists are kept
    for (const Framework& framework : {kDirectShow, kMediaFoundation}) {
        for (const bool knows_list : {false, true}) {
            for (const auto& [what, formats, asked, given] : cases) {
                SCOPED_TRACE(testing::Message() << what << ", list known " << knows_list << ", DirectShow "
                                                << (framework.started != ZEL_S_OK));
                const MediaFoundationScope scope;
                KivTesting::SetTime(1'000'000'000);
                KivTesting::SetCameras({{.instance = std::to_string(++number), .formats = formats}});
                const KivVideoFormat wanted{
                    .video_type = zel::ZelI420, .width = kWidth, .height = kHeight, .frame_rate = asked};
                const Engine engine = MakeEngine(framework, knows_list, wanted);
                const KivPtr<Consumer> consumer(new Consumer);
                engine->AppendVideoDeliverer(consumer.Get());
                engine->Start(false);
                KivTesting::AdvanceTime(2'000'000);
                engine->Stop();
                const auto pictures = consumer->Take();
                EXPECT_NEAR(pictures.size() / 2.0, given, 1);
                ASSERT_FALSE(pictures.empty());
                EXPECT_EQ(pictures[0].format.width, kWidth);
            }
        }
    }
}

}  // namespace
}  // namespace kivtest
