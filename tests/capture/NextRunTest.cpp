#include <sys/wait.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <future>

#include "CKivProtection.h"
#include "MediaFoundationHost.h"
#include "TraceControl.h"
#include "ZelConfigHelper.h"

namespace kivtest {
namespace {

constexpr const char* kPart = "KIV_TEST_PART";

// What a process leaves for the next one. Such a test runs in several, each of which plays its part.
class NextRunTest : public testing::Test {
protected:
    static std::string GetPart() {
        const char* const part = std::getenv(kPart);
        return part ? part : "";
    }
    // The same test in a process of its own; gives how that ended, as waitpid tells it.
    static int Run(const std::string& part) {
        const auto& test = *testing::UnitTest::GetInstance()->current_test_info();
        const std::string command = "unset GTEST_TOTAL_SHARDS GTEST_SHARD_INDEX; " + std::string(kPart) + "=" +
                                    part + " exec " + std::filesystem::read_symlink("/proc/self/exe").string() +
                                    " --gtest_filter=" + test.test_suite_name() + "." + test.name() + " >&2";
        return std::system(command.c_str());
    }
};

// Keeps cameras' lists in its settings.
class SavingHost final : public torva::IKivVideoCapDeviceSink {
public:
    void SetCapability(const char* key, uint32_t key_length, const char* text, uint32_t text_length) override {
        m_settings.SetZelConfig({key, key_length}, ConfigData(std::string(text, text_length).c_str()), 5, true,
                                true);
    }
    void GetCapability(const char* key, uint32_t key_length, uint32_t) override {
        if (!m_settings.HaveZelConfig({key, key_length}, 5))
            m_settings.SetZelConfig({key, key_length}, "none", 5, true, false);
    }
    void OnCapQueryResult(KivResult) override { asked.set_value(); }

    std::promise<void> asked;  // and all is saved

private:
    zelStore::ZelConfigHelper m_settings;
};

// The camera has other formats in each run, so they tell where the list comes from.
TEST_F(NextRunTest, FindsTheListsOfThirtyDays) {
    constexpr uint64_t kHour = 3'600'000'000;
    constexpr uint64_t kFirstRun = 490896 * kHour;
    const MediaFoundationScope scope;
    const std::string part = GetPart();
    const uint64_t hours = part.empty() ? 0 : std::stoul(part);
    // A process asks each camera once.
    static int cameras = 0;
    const std::string instance = part.empty() ? "#" + std::to_string(++cameras) : part.substr(part.find('#'));
    for (const Framework& framework : {kMediaFoundation, kDirectShow}) {
        KivTesting::SetTime(kFirstRun + hours * kHour);
        KivTesting::SetCameras(
            {{.instance = "usb" + instance, .formats = {{.width = part.empty() ? 320 : 160, .height = 120}}}});
        const Device camera = ListCameras(framework).at(0);
        SavingHost host;
        camera->SetDeviceSink(&host);
        KivResult end = ZEL_S_OK;
        const auto formats = ReadFormats(camera, &end);
        EXPECT_EQ(end, ZEL_E_PLATFORM);
        host.asked.get_future().wait();
        ASSERT_EQ(formats.size(), 1u);
        EXPECT_EQ(formats[0].width, hours < 720 ? 320u : 160u);
        camera->SetDeviceSink(nullptr);
    }
    if (!part.empty()) return;
    EXPECT_EQ(Run("719" + instance), 0);
    EXPECT_EQ(Run("720" + instance), 0);
}

// A driver takes the process down while it is asked for its formats.
TEST_F(NextRunTest, KnowsOfADriverThatBrokeDown) {
    const KivTestScope scope;
    static int cameras = 0;
    KivTesting::SetCameras({{.instance = "usb#broken_driver" + std::to_string(++cameras)}});
    const Device camera = ListCameras(kDirectShow).at(0);
    if (!GetPart().empty()) {
        KoSetTraceMask(2);
        KoSetTraceWriter([](int32_t, const char*, std::string_view line) {
            if (line.find("IAMStreamConfig::GetStreamCaps()") != line.npos) raise(SIGKILL);
        });
        ReadFormats(camera);
        return;
    }
    EXPECT_FALSE(torva::CKivProtection::GetValue());
    const int status = Run("asking");
    EXPECT_TRUE(WIFSIGNALED(status) || WEXITSTATUS(status) == 128 + SIGKILL) << status;
    EXPECT_TRUE(torva::CKivProtection::GetValue());
    ReadFormats(camera);
    EXPECT_FALSE(torva::CKivProtection::GetValue()) << "this time it went well";
}

}  // namespace
}  // namespace kivtest
