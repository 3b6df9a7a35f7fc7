#include "CameraHost.h"
#include "KivClient.h"
#include "LoadedLibrary.h"

namespace kivtest {
namespace {

// A host that loads the engine itself may unload it after its end, also while a driver is at work for it.
TEST(LibraryEndTest, ASlowDriverKeepsTheLibrary) {
    const KivTestScope scope;
    const std::string camera = KivTesting::Camera{}.instance;
    const HMODULE library = LoadLibraryW(u"libkivclient.so");
    ASSERT_NE(library, nullptr);
    const auto init = reinterpret_cast<decltype(&TorvaKivInit)>(GetProcAddress(library, "TorvaKivInit"));
    const auto list = reinterpret_cast<decltype(&TorvaKivCreateEnumVideoCapDevice)>(
        GetProcAddress(library, "TorvaKivCreateEnumVideoCapDevice"));
    const auto uninit = reinterpret_cast<decltype(&TorvaKivUninit)>(GetProcAddress(library, "TorvaKivUninit"));
    ASSERT_EQ(init(1), ZEL_S_OK);
    {
        KivPtr<torva::IKivEnumVideoCapDevice> cameras;
        ASSERT_EQ(list(0, cameras.Out()), ZEL_S_OK);
        Device device;
        ASSERT_EQ(cameras->Next(device.Out()), ZEL_S_OK);
        KivTesting::HangCamera(camera, true);
        torva::KivCameraCapability format;
        EXPECT_EQ(device->GetCapCapabilities(0, &format), ZEL_E_VIDEO_CAMERA_QUERY);
    }
    EXPECT_EQ(uninit(), ZEL_S_OK);
    FreeLibrary(library);
    EXPECT_TRUE(IsLibraryLoaded("libkivclient.so"));
}

}  // namespace
}  // namespace kivtest
