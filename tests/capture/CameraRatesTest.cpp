#include "CKivEnumVideoCapDeviceWrapper.h"
#include "CKivVideoCapEngineWrapper.h"
#include "MediaFoundationHost.h"

namespace kivtest {
namespace {

using KivTesting::CameraFormat;

constexpr uint32_t kYuy2 = Letters("YUY2"), kMjpg = Letters("MJPG");

constexpr CameraFormat Offer(uint32_t subtype, float min_rate, float max_rate) {
    return {.subtype = subtype, .width = 320, .height = 240, .min_rate = min_rate, .max_rate = max_rate};
}

class Counter final : public torva::CPnUnknown<torva::IKivVideoDeliverer> {
public:
    KivResult DeliverRawImage(const VideoRawDataPack*) override { return Count(); }
    KivResult DeliverImage(torva::IKivVideoSample*) override { return Count(); }
    std::atomic<int> pictures{0};

private:
    KivResult Count() {
        ++pictures;
        return ZEL_S_OK;
    }
};

// Whichever type has it, and both ways: as many pictures as were asked for, or as there are.
TEST(CameraRatesTest, HostsGetWhatTheCameraHas) {
    const struct {
        std::vector<CameraFormat> formats;
        float asked, given;
    } cases[]{
        {{Offer(kYuy2, 5, 10), Offer(kMjpg, 5, 25)}, 30, 25},
        {{Offer(kMjpg, 5, 25), Offer(kYuy2, 5, 10)}, 30, 25},
        {{Offer(kYuy2, 5, 10), Offer(kMjpg, 5, 59.9999f)}, 60, 60},
        {{Offer(kYuy2, 5, 5), Offer(kYuy2, 15, 15), Offer(kYuy2, 30, 30)}, 25, 25},
        {{Offer(kYuy2, 30, 30), Offer(kYuy2, 15, 15), Offer(kYuy2, 5, 5)}, 25, 25},
    };
    int number = 0;  // each is another camera, since lists are kept
    for (const uint32_t framework : {torva::KIV_CAP_FRAMEWORK_DSHOW, torva::KIV_CAP_FRAMEWORK_MF}) {
        for (const auto& [formats, asked, given] : cases) {
            const MediaFoundationScope scope;
            KivTesting::SetTime(1'000'000'000);
            KivTesting::SetCameras({{.instance = std::to_string(++number), .formats = formats}});
            const KivPtr cameras(new torva::CKivEnumVideoCapDeviceWrapper);
            cameras->InitVideoCapFramework(framework);
            cameras->CreateEnumVideoCaptureDevice();
            Device device;
            ASSERT_EQ(cameras->Next(device.Out()), ZEL_S_OK);
            ReadFormats(device);
            const KivVideoFormat wanted{
                .video_type = zel::ZelI420, .width = 320, .height = 240, .frame_rate = asked};
            const KivPtr engine(new torva::CKivVideoCapEngineWrapper);
            engine->CreateVideoCaptureEngine(device.Get(), &wanted, MakeAllocator().Get());
            const KivPtr<Counter> counter(new Counter);
            engine->AppendVideoDeliverer(counter.Get());
            engine->Start(false);
            KivTesting::AdvanceTime(2'000'000);
            engine->Stop();
            EXPECT_NEAR(counter->pictures / 2.0, given, 1) << framework << ", asked for " << asked;
        }
    }
}

}  // namespace
}  // namespace kivtest
