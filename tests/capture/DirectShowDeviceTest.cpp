/*
 * Checks what a DirectShow camera tells about itself: whether it is listed and under what name,
 * its path and driver version, its formats, its settings page and the inputs of a capture card.
 * Cameras are set before they are listed, and a test then talks to the device or to an engine made
 * from it. The fixture turns answers into strings, so expected values can be written down as text.
 * Formats that were read are remembered by the process beyond the life of a device, which the test
 * of formats has to allow for.
 */
#include "KivString.h"
#include "ListKeeper.h"
#include "PropertyFrame.h"

namespace kivtest {
namespace {

using KivTesting::Camera;

class DirectShowDeviceTest : public testing::Test {
protected:
    // m_scope is a member and so is already built when this body runs.
    DirectShowDeviceTest() { KivTesting::KeepLog(2); }

    // length goes in as the room there is and comes out as the length of the text. One byte of the
    // zeroed array is held back, so the text has an end in any case. A call that fails gives
    // "none".
    static std::string Read(const Device& device,
                            KivResult (torva::IKivVideoCapDevice::*read)(char*, uint32_t*)) {
        char text[512] = {};
        uint32_t length = sizeof(text) - 1;
        return ((*device).*read)(text, &length) == ZEL_S_OK ? std::string(text, length) : "none";
    }
    static std::string GetName(const Device& device) {
        return Read(device, &torva::IKivVideoCapDevice::GetFriendlyName);
    }
    // The value is handed over as raw bytes of UTF-16, so its size is the number of units times
    // sizeof(WCHAR), not the number of letters.
    static void SetRegistryText(const std::string& path, const char* name, const std::string& text) {
        const KivWString wide = KivStringToWString(text);
        KivTesting::SetRegistryValue(HKEY_LOCAL_MACHINE, path.c_str(), name, REG_SZ,
                                     {reinterpret_cast<const char*>(wide.data()), wide.size() * sizeof(WCHAR)});
    }
    // Puts each format into one string as type, size and rates, for example "5 160x120 5-30"; %g
    // drops the decimals of a whole rate. The result with which the reading ended goes to end.
    static std::vector<std::string> ListFormats(const Device& device, KivResult* end = nullptr) {
        std::vector<std::string> formats;
        for (const torva::KivCameraCapability& one : ReadFormats(device, end)) {
            char text[64];
            std::snprintf(text, sizeof(text), "%u %ux%u %g-%g", one.video_type, one.width, one.height,
                          one.min_frame_rate, one.max_frame_rate);
            formats.push_back(text);
        }
        return formats;
    }

private:
    KivTestScope m_scope;
};

// Two of the six cameras are left out: "VDP Source" because of its name and "Posing" because of
// its software name. "Program" shows that a software camera as such is listed.
TEST_F(DirectShowDeviceTest, ListsCamerasThatCanBeUsed) {
    KivTesting::SetCameras({
        {.instance = "usb#vid_1111&pid_0001#a", .name = "VDP Source"},
        {.instance = "usb#vid_1111&pid_0002#b", .name = "Front"},
        {.instance = "",
         .name = "Posing",
         .software_name =
             "@device:sw:{860BB310-5D01-11D0-BD3B-00A0C911CE86}\\{80FDF9B0-32FD-457B-8BE7-D367F3854959}"},
        {.instance = "usb#vid_1111&pid_0003#c", .name = std::nullopt},
        {.instance = "", .name = "Program", .software_name = "@device:sw:{1}\\Program"},
        {.instance = "usb#vid_1111&pid_0004#d", .name = "Back"},
    });
    // The key is the camera's instance with each # turned into a backslash. The text found there
    // wins over the camera's own "Back", and only the part behind the semicolon is shown.
    SetRegistryText("System\\CurrentControlSet\\Enum\\USB\\vid_1111&pid_0004\\d", "FriendlyName",
                    "@driver.inf,%name%;The back one");
    const auto cameras = ListCameras(kDirectShow);
    ASSERT_EQ(cameras.size(), 4u);
    EXPECT_EQ(GetName(cameras[0]), "Front");
    // A camera without a name is still listed; only the question for its name fails.
    EXPECT_EQ(GetName(cameras[1]), "none");
    EXPECT_EQ(GetName(cameras[2]), "Program");
    EXPECT_EQ(GetName(cameras[3]), "The back one");
    const auto unique = &torva::IKivVideoCapDevice::GetUniqueNameUTF8;
    const std::string path = "\\\\?\\usb#vid_1111&pid_0002#b#{65e8773d-8f56-11d0-a3b9-00a0c9223196}\\global";
    EXPECT_EQ(Read(cameras[0], unique), path);
    EXPECT_EQ(Read(cameras[2], unique), "@device:sw:{1}\\Program");

    // "Front" and its end need 6.
    char name[] = "unused";
    // The room counts the end of the text too. If the text doesn't fit, the call still succeeds,
    // but it tells 0 and leaves an empty string. The first round has put "Front" there, so the
    // second one shows that the buffer really is emptied.
    for (const auto& [room, length] : {std::pair(6u, 5u), {5u, 0u}, {1u, 0u}}) {
        uint32_t told = room;
        EXPECT_EQ(cameras[0]->GetFriendlyName(name, &told), ZEL_S_OK);
        EXPECT_EQ(told, length);
        EXPECT_EQ(std::strlen(name), length);
    }

    // Letter case and the class in braces differ from those in path, and yet it is the same
    // camera.
    const std::string news = "\\\\?\\USB#VID_1111&PID_0002#B#{6994ad05-93ef-11d0-a3cc-00a0c9223196}\\GLOBAL";
    EXPECT_EQ(cameras[0]->IsSameDevice(path.data(), path.size()), ZEL_S_OK);
    EXPECT_EQ(cameras[0]->IsSameDevice(news.data(), news.size()), ZEL_S_OK);
    EXPECT_EQ(cameras[0]->IsSameDeviceW(KivStringToWString(news).c_str()), ZEL_S_OK);
    // Another camera is told by ZEL_E_PLATFORM, so this result means "not the same" here and not
    // that something broke.
    EXPECT_EQ(cameras[1]->IsSameDevice(news.data(), news.size()), ZEL_E_PLATFORM);

    KivTesting::SetCameras({});
    EXPECT_TRUE(ListCameras(kDirectShow).empty());
    KivPtr<torva::IKivEnumVideoCapDevice> none;
    // Having no cameras gives an empty list, but a failure to make the enumerator comes back as an
    // error of its own.
    KivTesting::FailNext("ICreateDevEnum::CreateClassEnumerator", 0x80004005);
    EXPECT_EQ(kDirectShow.enumerate(none.Out()), ZEL_E_MODULE_INIT);
}

TEST_F(DirectShowDeviceTest, DriverIsFoundByThePath) {
    const Device camera = ListCameras(kDirectShow).at(0);
    const std::string instance = "\\usb#vid_046d&pid_0825&mi_00#6&2ab3f2c&0&0000#";
    char first[64] = {}, second[64] = {};
    // 10 bytes are too few for the 46 of instance. The call fails and still leaves the length it
    // needs in first_length.
    uint32_t first_length = 10, second_length = sizeof(second);
    EXPECT_EQ(camera->GetDriverVersion(first, &first_length, second, &second_length), ZEL_E_FAIL);
    EXPECT_EQ(first_length, instance.size());
    // The version is found in two steps: the camera's key below ENUM has "Driver", and its text
    // names the key below Class that has "DriverVersion". Neither the capitals nor the backslash
    // at the end of the first path may matter.
    SetRegistryText("SYSTEM\\CURRENTCONTROLSET\\ENUM\\usb\\vid_046d&pid_0825&mi_00\\6&2ab3f2c&0&0000\\",
                    "Driver", "{ca3e7ab9}\\0004");
    SetRegistryText("SYSTEM\\CurrentControlSet\\Control\\Class\\{ca3e7ab9}\\0004", "DriverVersion",
                    "10.0.22621.1");
    // The failed call has left 46 here, so the whole room must be told again.
    first_length = sizeof(first);
    ASSERT_EQ(camera->GetDriverVersion(first, &first_length, second, &second_length), ZEL_S_OK);
    EXPECT_EQ(std::string(first, first_length), instance);
    EXPECT_EQ(std::string(second, second_length), "10.0.22621.1");
}

TEST_F(DirectShowDeviceTest, FormatsAreReadOnceForEachKindOfCamera) {
    const uint32_t yuy2 = Letters("YUY2");
    // A range becomes a list: its smallest and largest size, then common sizes that lie between.
    // Sizes must sit on the step of 8 counted from the smallest: 184 is 120 + 8 * 8, while 180
    // would fall between two steps. Fixed sizes give one string each.
    const struct {
        Camera camera;
        std::vector<std::string> formats;
        bool lasting = true;  // hosts keep the list for later runs
    } cases[] = {
        {{.instance = "usb#vid_1#range", .formats = {{yuy2, 160, 120, 1280, 720, 8, 5, 30}}},
         {"5 160x120 5-30", "5 1280x720 5-30", "5 320x240 5-30", "5 640x480 5-30", "5 176x144 5-30",
          "5 352x288 5-30", "5 704x576 5-30", "5 320x184 5-30", "5 640x360 5-30"}},
        {{.instance = "usb#vid_1#fixed",
          .formats = {{0, 640, 480, 0, 0, 0, 15, 15}, {Letters("MJPG"), 1920, 1080}}},
         {"10 640x480 15-15", "19 1920x1080 30-30"}},
        // These two are asked by their pins, which know one rate only.
        {{.instance = "usb#vid_eb1a&pid_2863#irregular", .formats = {{yuy2, 320, 240, 640, 480, 8, 5, 30}}},
         {"5 320x240 30-30"},
         false},
        {{.instance = "usb#vid_1#tape", .formats = {{yuy2, 720, 576, 0, 0, 0, 25, 25}}, .tape = true},
         {"5 720x576 25-25"},
         false},
    };
    static int run = 0;  // the process remembers cameras
    ++run;
    for (const auto& one : cases) {
        Camera unknown = one.camera;
        // Gives each run in this process a new camera, such as "usb#vid_1#range1" and then
        // "usb#vid_1#range2". Otherwise a repeated run would find the formats already known.
        unknown.instance += std::to_string(run);
        KivTesting::SetCameras({unknown});
        const Device camera = ListCameras(kDirectShow).at(0);
        ListKeeper host;  // has none yet
        // With this empty answer the host has nothing to offer, and the device goes on to ask the
        // driver.
        host.answer = [&](const std::string&) { camera->SetCapabilities("", "", 0); };
        camera->SetDeviceSink(&host);
        KivResult end = ZEL_S_OK;
        EXPECT_EQ(ListFormats(camera, &end), one.formats);
        // This is how a list ends that was read to its end. The failures in the next test give
        // other codes.
        EXPECT_EQ(end, ZEL_E_PLATFORM);
        EXPECT_EQ(host.Await(), ZEL_S_OK);
        // The host is declared after the camera and so is destroyed before it. The camera has to
        // let go of it first.
        camera->SetDeviceSink(nullptr);
        const std::string kept = host.GetKept().begin()->second;
        // The host is given something to keep in either case, but for a camera that isn't lasting
        // the list in it is empty.
        EXPECT_EQ(kept.find("\"Capabilitys\":[]") == std::string::npos, one.lasting) << kept;
        // A second device of the same camera doesn't ask the driver again.
        KivTesting::FailNext("IMoniker::BindToObject", 0x80004005);
        // Binding would fail now, so an equal list can only come from what the process remembers.
        EXPECT_EQ(ListFormats(ListCameras(kDirectShow).at(0)), one.formats);
        // Nothing was bound, so the failure is still waiting. It must not strike the next camera.
        KivTesting::Reset();
    }
}

// What the driver answers or does, the host hears, and may ask again.
TEST_F(DirectShowDeviceTest, FailuresOfTheDriverAreTold) {
    // One device goes through all the cases, and each failure strikes once. The good list at the
    // end shows that no failure was remembered as the camera's answer. Where a driver throws, the
    // host gets ZEL_E_VIDEO_CAMERA and not the exception.
    const struct {
        const char* call;
        uint32_t code;
        KivResult told;
    } cases[] = {
        {"IMoniker::BindToObject", 0x80070005, ZEL_E_VIDEO_CAMERA_DENIED},
        {"IMoniker::BindToObject throws", 1, ZEL_E_VIDEO_CAMERA},
        {"IFilterGraph::AddFilter", 0x8007001F, ZEL_E_VIDEO_CAMERA_BUSY},
        {"IFilterGraph::AddFilter throws", 1, ZEL_E_VIDEO_CAMERA},
        {"IAMStreamConfig::GetNumberOfCapabilities", 0x80004002, ZEL_E_VIDEO_CAMERA_NOINTERFACE},
        {"newInterface IComOperate", 1, ZEL_E_VIDEO_CAMERA},
    };
    KivTesting::SetCameras({{.instance = "usb#vid_1#failing"}});
    const Device camera = ListCameras(kDirectShow).at(0);
    for (const auto& one : cases) {
        KivTesting::FailNext(one.call, one.code);
        KivResult told = ZEL_S_OK;
        EXPECT_TRUE(ListFormats(camera, &told).empty()) << one.call;
        EXPECT_EQ(told, one.told) << one.call;
    }
    EXPECT_EQ(ListFormats(camera), std::vector<std::string>{"10 640x480 30-30"});
}

TEST_F(DirectShowDeviceTest, SettingsPagesHaveATitle) {
    const Device camera = ListCameras(kDirectShow).at(0);
    EXPECT_EQ(camera->HasPropertyPage(), ZEL_S_OK);
    // The length counts UTF-8 bytes: six letters, of which é takes two, make 7. The frame shows
    // the title as UTF-16.
    EXPECT_EQ(camera->ShowPropertyPage("Caméra", 7, nullptr), ZEL_S_OK);
    EXPECT_EQ(KivTakePropertyFrame(), u"Caméra");
    KivTesting::UnplugCamera(Camera{}.instance);
    EXPECT_EQ(ListCameras(kDirectShow).size(), 0u);
}

// The inputs of a capture card; its fourth one is for sound.
TEST_F(DirectShowDeviceTest, HostsChooseTheInputOfACaptureCard) {
    KivTesting::SetCameras({{.analog = true}});
    const Engine engine = MakeEngine(kDirectShow, ListCameras(kDirectShow).at(0));
    // The crossbar can be had only once the engine has started, so a host has to ask for it after
    // Start.
    EXPECT_FALSE(torva::KivQuery<torva::IKivVideoCrossBar>(engine.Get()));
    ASSERT_EQ(engine->Start(true), ZEL_S_OK);
    const auto crossbar = torva::KivQuery<torva::IKivVideoCrossBar>(engine.Get());
    ASSERT_TRUE(crossbar);
    std::vector<std::string> inputs;
    char name[32];
    // Asks by number until a call fails. length is both room and answer, so it must be set anew
    // for each name.
    for (uint32_t length = sizeof(name); crossbar->GetCrossBarInput(inputs.size(), name, &length) == ZEL_S_OK;
         length = sizeof(name))
        inputs.emplace_back(name, length);
    EXPECT_EQ(inputs, (std::vector<std::string>{"Video Tuner", "Video Composite", "S-Video"}));
    EXPECT_EQ(crossbar->ConnectCrossBar(2, 0), ZEL_S_OK);
    // Output 1 and the sound input 3 are refused. A refused choice leaves the earlier one in
    // place, so input 2 is still joined to output 0 below.
    EXPECT_EQ(crossbar->ConnectCrossBar(2, 1), ZEL_E_FAIL);
    EXPECT_EQ(crossbar->ConnectCrossBar(3, 0), ZEL_E_FAIL);
    int32_t input = -1, output = -1;
    EXPECT_EQ(crossbar->GetCrossBarConnectedTo(&input, &output), ZEL_S_OK);
    EXPECT_EQ(input, 2);
    EXPECT_EQ(output, 0);
    engine->Stop();
    // The pointer is still held after Stop, but even input 0, which was listed above, can't be
    // chosen any more.
    EXPECT_EQ(crossbar->ConnectCrossBar(0, 0), ZEL_E_FAIL);
}

}  // namespace
}  // namespace kivtest
