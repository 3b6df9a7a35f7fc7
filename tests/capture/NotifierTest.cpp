#include <thread>

#include "CKivVideoCapDevicesNotifier.h"
#include "CameraHost.h"
#include "DeviceNews.h"

namespace kivtest {
namespace {

using KivTesting::Camera;
using Notes = std::vector<std::string>;

class DevicesSink final : public torva::IKivVideoCapDevicesNotifierSink, public CallNotes {
public:
    void OnCameraNotify(const char* name, uint32_t length, uint32_t event) override {
        EXPECT_EQ(name[length], 0);
        Note((event == torva::KIV_DEVICE_ADDED ? "+" : "-") + std::string(name, length));
    }
};

class NotifierTest : public testing::Test {
protected:
    NotifierTest() { KivTesting::SetCameras({}); }

    static KivPtr<torva::IPnUnknown> Make(DevicesSink& sink) {
        KivPtr<torva::IPnUnknown> notifier;
        torva::CreateVideoCapDevicesNotifier(&sink, notifier.Out());
        return notifier;
    }
    static Camera Named(const char* instance) {
        Camera camera;
        camera.instance = instance;
        return camera;
    }

    KivTestScope scope;
};

constexpr GUID kVideo{0x6994AD05, 0x93EF, 0x11D0, {0xA3, 0xCC, 0x00, 0xA0, 0xC9, 0x22, 0x31, 0x96}};

TEST_F(NotifierTest, EveryNotifierHearsOfEveryCamera) {
    DevicesSink first, second;
    auto notifier = Make(first);
    const auto other = Make(second);
    ASSERT_TRUE(notifier && other);
    KivTesting::PlugCamera(Named("usb#one"));
    KivTesting::UnplugCamera("usb#one");
    EXPECT_TRUE(first.Take().empty());  // not inside the system's call
    KivTesting::PumpMessages();
    const Notes heard = first.Take();
    ASSERT_EQ(heard.size(), 2u);
    EXPECT_EQ(heard[0][0], '+');
    EXPECT_EQ(heard[1], "-" + heard[0].substr(1));
    EXPECT_EQ(second.Take(), heard);

    KivReportDevice({1, 2, 3, {}}, u"something else", true);
    KivReportDevice(kVideo, std::u16string(2000, u'\u20AC'), true);
    KivTesting::PumpMessages();
    EXPECT_EQ(first.Take(), Notes{"+" + [] {
                  std::string name;
                  for (int i = 0; i < 2000; ++i) name += "\u20AC";
                  return name;
              }()});
    notifier.Reset();
    KivTesting::PlugCamera(Named("usb#two"));
    KivTesting::PumpMessages();
    EXPECT_TRUE(first.Take().empty());
    EXPECT_EQ(second.Take().size(), 2u);
}

// Inside its own call, also when that dispatches messages like a message box, or on another thread.
TEST_F(NotifierTest, HostsMayLetGoAnywhere) {
    DevicesSink sink;
    auto notifier = Make(sink);
    sink.OnNote([&](const std::string&) {
        notifier.Reset();
        KivTesting::PlugCamera(Named("usb#late"));
        KivTesting::PumpMessages();
    });
    KivTesting::PlugCamera(Named("usb#one"));
    KivTesting::PlugCamera(Named("usb#two"));
    KivTesting::PumpMessages();
    EXPECT_EQ(sink.Take().size(), 1u);

    sink.OnNote({});
    notifier = Make(sink);
    KivTesting::PlugCamera(Named("usb#three"));
    std::thread([&] { notifier.Reset(); }).join();
    KivTesting::PumpMessages();
    EXPECT_TRUE(sink.Take().empty());

    // The window's thread is gone before the host lets go.
    std::thread([&] { notifier = Make(sink); }).join();
    EXPECT_TRUE(notifier);
    notifier.Reset();
}

TEST_F(NotifierTest, FailsWithoutTheSystem) {
    DevicesSink sink;
    for (const char* call : {"RegisterDeviceNotificationW", "GetProcAddress RegisterDeviceNotificationW",
                             "user32.dll", "CreateWindowExW", "RegisterClassW"}) {
        KivTesting::FailNext(call, 5);
        EXPECT_FALSE(Make(sink)) << call;
        EXPECT_TRUE(Make(sink)) << call;
    }
}

}  // namespace
}  // namespace kivtest
