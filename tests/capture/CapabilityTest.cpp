#include "KivCameraCapabilityText.h"
#include "KivMFPlatform.h"
#include "ListKeeper.h"
#include "MediaFoundationHost.h"

namespace kivtest {
namespace {

using torva::KivCameraCapability;

constexpr uint64_t kHour = 3'600'000'000;
constexpr uint64_t kNewYear2026 = 490896;  // hours since 1970

const std::string kText =
    R"({"Capabilitys":[{"MaxFPS":30.000000,"MinFPS":30.000000,"height":480.000000,"type":5,"width":640.000000}],)"
    R"("timestamp":490896.000000})";

std::string Replace(std::string text, const std::string& what, const std::string& with) {
    text.replace(text.find(what), what.size(), with);
    return text;
}

TEST(CapabilityTextTest, IsWhatHostsKeep) {
    const torva::KivCameraCapabilityRecord record{kNewYear2026, {{zel::ZelYUY2, 640, 480, 30, 30}}};
    EXPECT_EQ(torva::KivWriteCapabilities(record), kText);
    torva::KivCameraCapabilityRecord read;
    ASSERT_TRUE(torva::KivReadCapabilities(kText, &read));
    EXPECT_EQ(torva::KivWriteCapabilities(read), kText);
    ASSERT_TRUE(torva::KivReadCapabilities(Replace(kText, "640.000000", "640"), &read));
    EXPECT_EQ(read.capabilities.at(0).width, 640u);
    EXPECT_EQ(torva::KivWriteCapabilities({1, {}}), R"({"Capabilitys":[],"timestamp":1.000000})");
}

TEST(CapabilityTextTest, RefusesWhatIsNone) {
    const std::string bad[] = {
        "",
        "[]",
        kText.substr(0, 90),
        Replace(kText, "\"type\":5", "\"type\":5.000000"),
        Replace(kText, "MaxFPS", "maxFPS"),
        Replace(kText, "timestamp", "time"),
        Replace(kText, "[{", "{\"a\":{").replace(0, 0, ""),
        Replace(kText, "640.000000", "-640"),
        Replace(kText, "640.000000", "4294967296"),
        Replace(kText, "490896.000000", "1e30"),
        Replace(kText, "\"MinFPS\":30.000000", "\"MinFPS\":1e60"),
    };
    torva::KivCameraCapabilityRecord read;
    for (const std::string& text : bad) EXPECT_FALSE(torva::KivReadCapabilities(text, &read)) << text;
}

// What a process knows of a camera stays, so every test has cameras of its own.
class CapabilityTest : public testing::Test {
protected:
    CapabilityTest() {
        KivTesting::KeepLog(-1);
        KivTesting::SetTime(kNewYear2026 * kHour);
        static int cameras = 0;
        camera.instance = "usb#vid_abcd&pid_0001#" + std::to_string(++cameras);
        key = "MF_\\\\?\\" + camera.instance + "#{6994ad05-93ef-11d0-a3cc-00a0c9223196}\\global";
        camera.formats = {{.subtype = Letters("YUY2")}, {.subtype = Letters("MJPG"), .min_rate = 7.5f}};
        KivTesting::SetCameras({camera});
        device = ListCameras(kMediaFoundation).at(0);
        device->SetDeviceSink(&host);
    }
    ~CapabilityTest() override {
        if (device) device->SetDeviceSink(nullptr);
    }

    static std::string Stamp(uint64_t age) {
        return Replace(kText, "490896", std::to_string(kNewYear2026 - age));
    }

    MediaFoundationScope scope;
    KivTesting::Camera camera;
    std::string key;
    ListKeeper host;
    Device device;
};

TEST_F(CapabilityTest, TheCameraIsReadOnceAndTheHostKeepsItsList) {
    KivTesting::SetTime(UINT64_MAX);
    KivCameraCapability format;
    EXPECT_EQ(device->GetCapCapabilities(0, nullptr), ZEL_E_INVALIDARG);
    EXPECT_EQ(device->GetCapCapabilities(-1, &format), ZEL_E_INVALIDARG);
    EXPECT_EQ(device->GetCapQueryTime(), UINT32_MAX);
    // Nobody answers: the camera is asked after a second.
    const uint64_t begin = KivNowMs();
    EXPECT_EQ(device->GetCapCapabilities(0, &format), ZEL_E_VIDEO_CAMERA_QUERY);
    EXPECT_EQ(host.Await(), ZEL_S_OK);
    const uint64_t waited = KivNowMs() - begin;
    EXPECT_GE(waited, 990u);
    EXPECT_LT(waited, 5000u);  // on a busy machine
    const auto formats = ReadFormats(device);
    ASSERT_EQ(formats.size(), 2u);
    EXPECT_EQ(formats[0].video_type, zel::ZelYUY2);
    EXPECT_EQ(formats[1].video_type, zel::ZelMJPG);
    EXPECT_EQ(formats[1].min_frame_rate, 7.5f);
    EXPECT_EQ(formats[1].max_frame_rate, 30);
    EXPECT_GE(device->GetCapQueryTime(), 990u);
    EXPECT_LE(device->GetCapQueryTime(), waited + 10);
    torva::KivCameraCapabilityRecord kept;
    ASSERT_TRUE(torva::KivReadCapabilities(host.GetKept().at(key), &kept));
    EXPECT_EQ(kept.capabilities.size(), 2u);
}

// From another thread, inside the call, through the store beforehand or meanwhile.
TEST_F(CapabilityTest, HostsAnswerFromEverySide) {
    const auto tell = [this](const std::string& asked, const std::string& text) {
        return device->SetCapabilities(asked, text.data(), static_cast<int32_t>(text.size()));
    };
    std::thread other;
    const std::pair<const char*, std::function<void(const std::string&)>> ways[] = {
        {"inside", [&](const std::string& asked) { EXPECT_EQ(tell(asked, kText), ZEL_S_OK); }},
        {"other thread", [&](const std::string& asked) { other = std::thread([=] { tell(asked, kText); }); }},
        {"store", [&](const std::string& asked) { KivTesting::SetConfig(asked.c_str(), kText.c_str(), 5); }},
        {"store before", nullptr},
    };
    for (const auto& [name, way] : ways) {
        SCOPED_TRACE(name);
        camera.instance += "x";
        KivTesting::SetCameras({camera});
        device = ListCameras(kMediaFoundation).at(0);
        device->SetDeviceSink(&host);
        host.answer = way;
        if (!way) {
            const std::string own =
                "MF_\\\\?\\" + camera.instance + "#{6994ad05-93ef-11d0-a3cc-00a0c9223196}\\global";
            KivTesting::SetConfig(own.c_str(), kText.c_str(), 5);
        }
        KivCameraCapability format;
        device->GetCapCapabilities(0, &format);
        EXPECT_EQ(host.Await(), ZEL_S_OK);
        const auto formats = ReadFormats(device);
        ASSERT_EQ(formats.size(), 1u);  // those of the text: the camera has two
        EXPECT_EQ(formats[0].width, 640u);
        if (other.joinable()) other.join();
    }
    EXPECT_EQ(tell("MF_another", kText), ZEL_E_PLATFORM);
    EXPECT_EQ(device->SetCapabilities(key, kText.data(), -1), ZEL_E_INVALIDARG);
}

TEST_F(CapabilityTest, ListsAreKeptForThirtyDays) {
    for (const auto& [age, count] : {std::pair<uint64_t, size_t>(719, 1), {720, 2}}) {
        camera.instance += "y";
        KivTesting::SetCameras({camera});
        device = ListCameras(kMediaFoundation).at(0);
        device->SetDeviceSink(&host);
        host.answer = [&, age = age](const std::string& asked) {
            const std::string text = Stamp(age);
            device->SetCapabilities(asked, text.data(), static_cast<int32_t>(text.size()));
        };
        KivCameraCapability format;
        device->GetCapCapabilities(0, &format);
        EXPECT_EQ(host.Await(), ZEL_S_OK);
        EXPECT_EQ(ReadFormats(device).size(), count) << age;
    }
    ASSERT_EQ(host.GetKept().size(), 1u);
    EXPECT_NE(host.GetKept().begin()->second.find("\"timestamp\":490896.0"), std::string::npos);
}

// The failure is told once; then the camera is asked anew. Without a host that keeps lists nobody is waited
// for.
TEST_F(CapabilityTest, AFailedReadingIsTriedAgain) {
    KivTesting::FailNext("IMFActivate::ActivateObject", 0x80070005);
    host.answer = [&](const std::string&) { device->SetCapabilities("nothing", "", 0); };
    KivCameraCapability format;
    KivResult result = device->GetCapCapabilities(0, &format);
    EXPECT_EQ(host.Await(), ZEL_E_VIDEO_CAMERA_DENIED);
    while (result == ZEL_E_VIDEO_CAMERA_QUERY) result = device->GetCapCapabilities(0, &format);
    EXPECT_EQ(result, ZEL_E_VIDEO_CAMERA_DENIED);
    device->SetDeviceSink(nullptr);
    result = ZEL_E_VIDEO_CAMERA_QUERY;
    while (result == ZEL_E_VIDEO_CAMERA_QUERY) result = device->GetCapCapabilities(0, &format);
    EXPECT_EQ(result, ZEL_S_OK);
}

// Reading beside starts, stops, the last release and the engine's shut-down.
TEST_F(CapabilityTest, ReadingDisturbsNobody) {
    KivTesting::SetTime(UINT64_MAX);
    device.Reset();
    const KivVideoFormat wanted{.video_type = zel::ZelYUY2, .width = 640, .height = 480, .frame_rate = 30};
    for (int i = 0; i < 12; ++i) {
        camera.instance += "z";
        KivTesting::SetCameras({camera});
        Device own = ListCameras(kMediaFoundation).at(0);
        KivCameraCapability format;
        std::thread asking([&] {
            for (int j = 0; j < 20; ++j) own->GetCapCapabilities(j % 3, &format);
        });
        Engine engine = MakeEngine(kMediaFoundation, own, &wanted);
        engine->Start(false);
        engine->Stop();
        engine.Reset();
        asking.join();
        own.Reset();
        torva::KivMFUninit();
        ASSERT_EQ(torva::KivMFInit(), ZEL_S_OK);
    }
}

TEST_F(CapabilityTest, CamerasAreKnownByTheirPlace) {
    const std::string place = "\\\\?\\" + camera.instance;
    const std::string video = "#{6994ad05-93ef-11d0-a3cc-00a0c9223196}\\global";
    const std::string capture = "#{65e8773d-8f56-11d0-a3b9-00a0c9223196}\\global";
    std::string loud = place + capture;
    for (char& letter : loud) letter = static_cast<char>(std::toupper(letter));
    const struct {
        std::string name;
        bool same, same_text, same_place;  // slots 9 and 10, 8 without the flag, 8 with it
    } names[] = {{place + video, true, true, true},
                 {place + capture, true, false, true},
                 {loud, true, false, false},
                 {place + "1" + video, false, false, false},
                 {place + "#{00000000-8f56-11d0-a3b9-00a0c9223196}\\global", false, false, true}};
    for (const auto& one : names) {
        const auto length = static_cast<uint32_t>(one.name.size());
        const std::u16string wide(one.name.begin(), one.name.end());
        EXPECT_EQ(device->IsSameDevice(one.name.data(), length) == ZEL_S_OK, one.same) << one.name;
        EXPECT_EQ(device->IsSameDeviceW(wide.c_str()) == ZEL_S_OK, one.same) << one.name;
        EXPECT_EQ(device->IsSameDeviceEx(one.name.data(), length, 0) == ZEL_S_OK, one.same_text) << one.name;
        EXPECT_EQ(device->IsSameDeviceEx(one.name.data(), length, 1) == ZEL_S_OK, one.same_place) << one.name;
    }
    char name[300];
    uint32_t length = 20;
    EXPECT_EQ(device->GetUniqueNameUTF8(name, &length), UINT32_MAX);
    length = sizeof(name);
    EXPECT_EQ(device->GetUniqueNameUTF8(name, &length), ZEL_S_OK);
    EXPECT_EQ(std::string(name, length), place + video);
    length = 6;
    EXPECT_EQ(device->GetFriendlyName(name, &length), ZEL_S_OK);
    EXPECT_EQ(length, 0u);  // "Camera" and its end need 7
    length = 7;
    EXPECT_EQ(device->GetFriendlyName(name, &length), ZEL_S_OK);
    EXPECT_STREQ(name, "Camera");
}

}  // namespace
}  // namespace kivtest
