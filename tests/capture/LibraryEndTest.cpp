#include "CameraHost.h"
#include "KivClient.h"
#include "LoadedLibrary.h"

namespace kivtest {
namespace {

// A host that loads the engine itself may unload it after its end, also while a driver is at work for it.
TEST(LibraryEndTest, ASlowDriverKeepsTheLibrary) {
    const KivTestScope scope;
    KivTesting::SetCameras({{.instance = "usb#slow"}});
    const HMODULE library = LoadLibraryW(u"libkivclient.so");
    ASSERT_NE(library, nullptr);
    const auto call = [&]<class... Types>(KivResult (*)(Types...), const char* name, auto... arguments) {
        return reinterpret_cast<KivResult (*)(Types...)>(GetProcAddress(library, name))(arguments...);
    };
#define CALL(function, ...) call(decltype(&function){}, #function __VA_OPT__(, ) __VA_ARGS__)
    EXPECT_EQ(CALL(TorvaKivInit, 1u), ZEL_S_OK);
    {
        KivPtr<torva::IKivEnumVideoCapDevice> cameras;
        Device camera;
        torva::KivCameraCapability first{};
        EXPECT_EQ(CALL(TorvaKivCreateEnumVideoCapDevice, 0u, cameras.Out()), ZEL_S_OK);
        ASSERT_EQ(cameras->Next(camera.Out()), ZEL_S_OK);
        KivTesting::HangCamera("usb#slow", true);
        EXPECT_EQ(camera->GetCapCapabilities(0, &first), ZEL_E_VIDEO_CAMERA_QUERY);
    }
    EXPECT_EQ(CALL(TorvaKivUninit), ZEL_S_OK);
    FreeLibrary(library);
    EXPECT_TRUE(IsLibraryLoaded("libkivclient.so"));
#undef CALL
}

}  // namespace
}  // namespace kivtest
