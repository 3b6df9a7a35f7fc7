#include "CKivEnumVideoCapDeviceWrapper.h"
#include "CKivVideoCapEngineWrapper.h"
#include "MediaFoundationHost.h"

namespace kivtest {
namespace {

using KivTesting::Camera;
using torva::CKivEnumVideoCapDeviceWrapper;
using Notes = std::vector<std::string>;

Camera Make(const char* instance, std::optional<std::string> name) {
    Camera camera{.formats = {{.subtype = Letters("YUY2"), .width = 160, .height = 120},
                              {.subtype = Letters("YUY2"), .width = 320, .height = 240, .min_rate = 5}}};
    camera.instance = instance;
    camera.name = std::move(name);
    return camera;
}

class WrapperTest : public testing::Test {
protected:
    WrapperTest() { KivTesting::KeepLog(-1); }

    // The way and name of each camera of a list, as a host goes through it.
    Notes List(uint32_t framework) {
        const KivPtr cameras(new CKivEnumVideoCapDeviceWrapper);
        cameras->InitVideoCapFramework(framework);
        Notes list;
        if (cameras->CreateEnumVideoCaptureDevice() != ZEL_S_OK) return {"none"};
        devices.clear();
        Device device;
        while (cameras->Next(device.Out()) == ZEL_S_OK) {
            torva::IKivVideoCapDevice* inner = nullptr;
            char name[100] = {};
            uint32_t length = sizeof(name);
            if (device->GetFriendlyName(name, &length) != ZEL_S_OK) length = 0;
            const bool is_dshow = device->QueryCapDevice(torva::KIV_CAP_FRAMEWORK_DSHOW, &inner) == ZEL_S_OK;
            list.push_back((is_dshow ? "D " : "M ") + std::string(name, length));
            devices.push_back(device);
        }
        list.push_back("framework " + std::to_string(cameras->GetVideoCapFramework()));
        return list;
    }

    MediaFoundationScope scope;
    std::vector<Device> devices;
};

TEST_F(WrapperTest, CamerasComeByTheWayThatNamesThem) {
    KivTesting::SetCameras({Make("usb#a", "A"), Make("usb#b", "B")});
    EXPECT_EQ(List(0), (Notes{"D A", "D B", "framework 0"}));
    EXPECT_EQ(List(1), (Notes{"D A", "D B", "framework 1"}));
    EXPECT_EQ(List(2), (Notes{"M A", "M B", "framework 2"}));
    EXPECT_EQ(List(3), (Notes{"M A", "M B", "framework 2"}));
    EXPECT_EQ(List(4), Notes{"none"});
    KivTesting::SetCameras({Make("usb#a", "A"), Make("usb#b", "")});
    EXPECT_EQ(List(3), (Notes{"D A", "D ", "framework 1"}));
    // One that tells none, for example because it is being pulled out, takes no other along.
    KivTesting::SetCameras({Make("usb#a", "A"), Make("usb#b", std::nullopt), Make("usb#c", "C")});
    EXPECT_EQ(List(2), (Notes{"M A", "M C", "framework 2"}));
    EXPECT_EQ(List(3), (Notes{"D A", "D ", "D C", "framework 1"}));
    KivTesting::SetCameras({});
    EXPECT_EQ(List(0), Notes{"framework 2"});
    EXPECT_EQ(List(3), Notes{"framework 1"});
}

// DirectShow can't read the second one's name, but Media Foundation can.
TEST_F(WrapperTest, ACameraWithoutANameIsReplacedByItsTwin) {
    const auto list = [](const std::vector<Camera>& as_dshow, const std::vector<Camera>& as_mf) {
        const KivPtr cameras(new CKivEnumVideoCapDeviceWrapper);
        cameras->InitVideoCapFramework(0);
        KivTesting::SetCameras(as_dshow);
        EXPECT_EQ(cameras->CreateEnumVideoCaptureDevice(), ZEL_S_OK);
        KivTesting::SetCameras(as_mf);
        Notes found;
        Device device;
        for (int i = 0; i < 4; ++i) {
            if (cameras->Next(device.Out()) != ZEL_S_OK) {
                found.push_back("none");
                continue;
            }
            torva::IKivVideoCapDevice* inner = nullptr;
            char name[100] = {};
            uint32_t length = sizeof(name);
            EXPECT_EQ(device->GetFriendlyName(name, &length), ZEL_S_OK);
            found.push_back((device->QueryCapDevice(2, &inner) == ZEL_S_OK ? "M " : "D ") +
                            std::string(name, length));
        }
        return found;
    };
    const Camera a = Make("usb#a", "A"), b = Make("usb#b", "B"), c = Make("usb#c", "C");
    const Camera nameless = Make("usb#b", std::nullopt);
    EXPECT_EQ(list({a, nameless, c}, {a, b, c}), (Notes{"D A", "M B", "D C", "none"}));
    EXPECT_EQ(list({a, nameless, c}, {a, c}), (Notes{"D A", "none", "D C", "none"}));
    // Nobody had a name: the other list follows.
    EXPECT_EQ(list({nameless}, {b}), (Notes{"M B", "M B", "none", "none"}));
}

// Media Foundation's can't be skipped.
TEST_F(WrapperTest, AListCanBeWalkedAgain) {
    KivTesting::SetCameras({Make("usb#a", "A"), Make("usb#b", "B")});
    for (const auto& [framework, next] : {std::pair(0u, "B"), {1u, "B"}, {2u, "A"}}) {
        const KivPtr cameras(new CKivEnumVideoCapDeviceWrapper);
        cameras->InitVideoCapFramework(framework);
        ASSERT_EQ(cameras->CreateEnumVideoCaptureDevice(), ZEL_S_OK);
        Device device;
        while (cameras->Next(device.Out()) == ZEL_S_OK) {
        }
        EXPECT_EQ(cameras->Reset(), ZEL_S_OK);
        EXPECT_EQ(cameras->Skip(1), framework == 2 ? ZEL_E_PLATFORM : ZEL_S_OK);
        ASSERT_EQ(cameras->Next(device.Out()), ZEL_S_OK);
        char name[10] = {};
        uint32_t length = sizeof(name);
        device->GetFriendlyName(name, &length);
        EXPECT_STREQ(name, next);
    }
}

TEST_F(WrapperTest, AnEmptyListIsLookedThroughAgain) {
    KivTesting::SetCameras({});
    const KivPtr cameras(new CKivEnumVideoCapDeviceWrapper);
    cameras->InitVideoCapFramework(2);
    ASSERT_EQ(cameras->CreateEnumVideoCaptureDevice(), ZEL_S_OK);
    Device device;
    EXPECT_NE(cameras->Next(device.Out()), ZEL_S_OK);
    KivTesting::SetCameras({Make("usb#a", "A")});
    EXPECT_EQ(cameras->Next(device.Out()), ZEL_S_OK);
}

TEST_F(WrapperTest, FormatsAreChosenFromTheWholeList) {
    KivTesting::SetCameras({Make("usb#formats", "A")});
    List(2);
    ASSERT_EQ(devices.size(), 1u);
    torva::KivCameraCapability first{};
    while (devices[0]->GetCapCapabilities(0, &first) == ZEL_E_VIDEO_CAMERA_QUERY) std::this_thread::yield();
    EXPECT_EQ(first.width, 160u);
    const struct {
        KivVideoFormat wanted;
        uint32_t width;
        float rate;
    } cases[] = {{{.width = 320, .height = 240, .frame_rate = 15}, 320, 15},
                 {{.width = 300, .height = 200, .frame_rate = 30}, 320, 30},
                 {{.width = 320, .height = 240, .frame_rate = 60}, 320, 30},
                 {{.width = 999, .height = 999, .frame_rate = 15}, 160, 15}};
    for (const auto& one : cases) {
        KivVideoFormat chosen;
        EXPECT_EQ(devices[0]->SelectCaptureFormat(2, &one.wanted, &chosen), ZEL_S_OK);
        EXPECT_EQ(chosen.width, one.width);
        EXPECT_EQ(chosen.frame_rate, one.rate);
        EXPECT_EQ(devices[0]->SelectCaptureFormat(0, &one.wanted, &chosen), ZEL_S_OK);
        EXPECT_EQ(chosen.width, one.wanted.width);
    }
}

// By either way, and by the other one after a host has changed its mind. Without a stop the engine ends too.
TEST_F(WrapperTest, EnginesDeliverPictures) {
    KivTesting::SetTime(1'000'000'000);
    const KivVideoFormat wanted{.video_type = zel::ZelYUY2, .width = 320, .height = 240, .frame_rate = 30};
    const std::pair<uint32_t, uint32_t> ways[] = {{0, 1}, {1, 1}, {2, 2}, {1, 2}};
    for (const auto& [listed, used] : ways) {
        SCOPED_TRACE(testing::Message() << listed << " " << used);
        KivTesting::SetCameras({Make("usb#engine", "A")});
        List(listed);
        const Device device = devices.at(0);
        devices.clear();
        if (listed != 0) device->SetVideoCapFramework(used);
        KivPtr engine(new torva::CKivVideoCapEngineWrapper);
        ASSERT_EQ(engine->CreateVideoCaptureEngine(device.Get(), &wanted, MakeAllocator().Get()), ZEL_S_OK);
        EXPECT_EQ(device->GetVideoCapFramework(), used);
        const KivPtr<Consumer> consumer(new Consumer);
        engine->AppendVideoDeliverer(consumer.Get());
        engine->Start(false);
        KivTesting::AdvanceTime(1'000'000);
        const auto pictures = consumer->Take();
        ASSERT_GE(pictures.size(), 25u);
        EXPECT_EQ(pictures[0].format.width, 320u);
        engine.Reset();
        consumer->Take();
        KivTesting::AdvanceTime(1'000'000);
        EXPECT_TRUE(consumer->Take().empty());
    }
}

// Through the engine that hosts hold; only a running capture card has inputs.
TEST_F(WrapperTest, HostsReachTheInputsOfACaptureCard) {
    KivTesting::SetCameras({{.analog = true}});
    List(1);
    const KivPtr engine(new torva::CKivVideoCapEngineWrapper);
    ASSERT_EQ(engine->CreateVideoCaptureEngine(devices.at(0).Get(), nullptr, MakeAllocator().Get()), ZEL_S_OK);
    EXPECT_FALSE(torva::KivQuery<torva::IKivVideoCrossBar>(engine.Get()));
    ASSERT_EQ(engine->Start(true), ZEL_S_OK);
    const auto inputs = torva::KivQuery<torva::IKivVideoCrossBar>(engine.Get());
    ASSERT_TRUE(inputs);
    EXPECT_EQ(inputs->ConnectCrossBar(1, 0), ZEL_S_OK);
    int32_t input = -1, output = -1;
    EXPECT_EQ(inputs->GetCrossBarConnectedTo(&input, &output), ZEL_S_OK);
    EXPECT_EQ(input, 1);
}

}  // namespace
}  // namespace kivtest
