#include "ListKeeper.h"
#include "MediaFoundationHost.h"
#include "TraceControl.h"
#include "combaseapi.h"

namespace kivtest {
namespace {

// How the calling thread has COM; leaves it as it was.
HRESULT LookForCom() {
    const HRESULT result = CoInitializeEx(nullptr, COINIT_MULTITHREADED);
    if (SUCCEEDED(result)) CoUninitialize();
    return result;
}

// Those that read a camera's formats and run its graph.
TEST(ComTest, TheEnginesThreadsHaveItForSeveral) {
    static int run = 0;  // the process remembers cameras
    const MediaFoundationScope scope;
    KivTesting::SetCameras({{.instance = "usb#com" + std::to_string(++run)}});
    for (const Framework& framework : {kDirectShow, kMediaFoundation}) {
        const Device camera = ListCameras(framework).at(0);
        HRESULT reader = E_FAIL;
        ListKeeper host;
        host.answer = [&](const std::string&) {
            reader = LookForCom();
            camera->SetCapabilities("", "", 0);
        };
        camera->SetDeviceSink(&host);
        ReadFormats(camera);
        EXPECT_EQ(host.Await(), ZEL_S_OK);
        EXPECT_EQ(reader, S_FALSE);
        camera->SetDeviceSink(nullptr);
    }
    std::atomic<HRESULT> graph{E_FAIL};
    KoSetTraceMask(2);
    KoSetTraceWriter([&](int32_t, const char*, std::string_view line) {
        if (line.find("OnAsyncStart() end") != line.npos) graph = LookForCom();
    });
    const Engine engine = MakeEngine(kDirectShow, ListCameras(kDirectShow).at(0));
    EXPECT_EQ(engine->Start(true), ZEL_S_OK);
    engine->Stop();
    KoSetTraceWriter({});
    EXPECT_EQ(graph, S_FALSE);
}

// A list of cameras is made on one thread and released on another, which has COM from somebody else.
TEST(ComTest, ItEndsWhereItWasBegun) {
    const KivTestScope scope;
    KivPtr<torva::IKivEnumVideoCapDevice> cameras;
    const auto list = [&] { kDirectShow.enumerate(cameras.Out()); };
    std::thread([&] {
        list();
        EXPECT_EQ(CoInitialize(nullptr), S_FALSE);
        CoUninitialize();
        cameras.Reset();
        EXPECT_EQ(CoInitialize(nullptr), S_OK);
        CoUninitialize();
        list();
    }).join();
    std::thread([&] {
        EXPECT_EQ(CoInitialize(nullptr), S_OK);
        cameras.Reset();
        EXPECT_EQ(CoInitialize(nullptr), S_FALSE);
    }).join();
}

}  // namespace
}  // namespace kivtest
