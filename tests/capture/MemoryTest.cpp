#include "CKivEnumVideoCapDeviceWrapper.h"
#include "CKivVideoCapEngineWrapper.h"
#include "CameraLife.h"
#include "FailingAllocation.h"
#include "MediaFoundationHost.h"

namespace kivtest {
namespace {

// Whatever allocation of a host's call fails, he gets an answer and no exception; and what ends something does
// so.
TEST(CameraMemoryTest, HostsGetAnAnswerWhenItIsShort) {
    for (const uint32_t framework : {torva::KIV_CAP_FRAMEWORK_DSHOW, torva::KIV_CAP_FRAMEWORK_MF}) {
        const MediaFoundationScope scope;
        KivTesting::KeepLog(-1);
        KivPtr<torva::CKivEnumVideoCapDeviceWrapper> cameras;
        Device device;
        Engine engine;
        EngineSink sink;
        const KivPtr<Viewer> viewer(new Viewer);
        const KivVideoFormat wanted{.width = 640, .height = 480, .frame_rate = 30};
        KivVideoFormat format;
        torva::KivCameraCapability capability;
        char name[256];
        uint32_t length = 0;

        const auto list = [&] {
            cameras = KivPtr(new torva::CKivEnumVideoCapDeviceWrapper);
            cameras->InitVideoCapFramework(framework);
            cameras->CreateEnumVideoCaptureDevice();
        };
        const auto find = [&] { cameras->Next(device.Out()); };
        const auto make = [&] {
            KivPtr made(new torva::CKivVideoCapEngineWrapper);
            made->CreateVideoCaptureEngine(device.Get(), &wanted, MakeAllocator().Get());
            engine = made;
        };
        const auto start = [&] { engine->Start(false); };
        const struct {
            const char* what;
            std::function<void()> prepare, call;
        } steps[] = {
            {"find", list, find},
            {"name", [&] { list(), find(); }, [&] { device->GetFriendlyName(name, &(length = sizeof(name))); }},
            {"unique name", [&] { list(), find(); },
             [&] { device->GetUniqueNameUTF8(name, &(length = sizeof(name))); }},
            {"compare", [] {}, [&] { device->IsSameDevice("usb#vid_1", 9); }},
            {"formats", [&] { list(), find(); }, [&] { device->GetCapCapabilities(0, &capability); }},
            {"choose", [&] { ReadFormats(device); },
             [&] { device->SelectCaptureFormat(framework, &wanted, &format); }},
            {"listen", [] {}, [&] { device->SetDeviceSink(nullptr); }},
            {"set a sink", make, [&] { engine->SetSink(&sink); }},
            {"append", make, [&] { engine->AppendVideoDeliverer(viewer.Get()); }},
            {"start", make, start},
            {"stop", [&] { make(), start(); }, [&] { engine->Stop(); }},
            {"release", [&] { make(), start(); }, [&] { engine.Reset(); }},
        };
        for (const auto& step : steps) {
            int successes = 0;
            do {
                step.prepare();
                const FailingAllocation allocation(successes);
                ASSERT_NO_THROW(step.call()) << step.what << ", allocation " << successes;
                ++successes;
            } while (FailingAllocation::Failed());
        }
    }
}

}  // namespace
}  // namespace kivtest
