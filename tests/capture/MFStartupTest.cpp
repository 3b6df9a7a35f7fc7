#include "KivMFAllowList.h"
#include "KivMFPlatform.h"
#include "KivSystemVersion.h"
#include "KivTesting.h"
#include "MediaFoundationHost.h"
#include "mferror.h"

namespace kivtest {
namespace {

class MFStartupTest : public testing::Test {
protected:
    MFStartupTest() { KivTesting::KeepLog(2); }

    // "C:\...\system32\<name>" as the platform has it.
    static std::string InSystemFolder(const char* name) {
        char folder[260];
        GetSystemDirectoryA(folder, sizeof(folder));
        return std::string(folder) + "\\" + name;
    }

    KivTestScope scope;
};

TEST_F(MFStartupTest, NeedsItsLibrariesAndASystemNewEnough) {
    const struct {
        const char* failure;
        uint32_t count;
        const char* last_words;  // in the log
    } cases[] = {{"GetVersionExW", 2, ""},
                 {"Mf.dll", 1, "2 KIV Load library Mf.dl!\n0 KIV Load library Mf.dll failed!\n"},
                 {"Mfplat.dll", 1, "0 KIV Load library Mfplat.dll failed!\n"},
                 {"mfreadwrite.dll", 1, "0 KIV Load library Mfreadwrite.dll failed!\n"},
                 {"GetProcAddress MFStartup", 1, "0 KIV KivMFInit() Load Media Foundation failed!\n"},
                 {"MFStartup", 1, "2 KIV KivMFInit() Failed!\n"}};
    for (const auto& one : cases) {
        KivTesting::TakeLog();
        KivTesting::FailNext(one.failure, E_FAIL, one.count);
        EXPECT_EQ(torva::KivMFInit(), ZEL_E_PLATFORM) << one.failure;
        const std::string log = KivTesting::TakeLog();
        EXPECT_NE(log.find(one.last_words), std::string::npos) << log;
        EXPECT_EQ(log.empty(), *one.last_words == 0);
        EXPECT_EQ(torva::KivGetMF()->EnumDeviceSources, nullptr);
    }
    // The extended question may fail where the plain one doesn't.
    KivTesting::FailNext("GetVersionExW", 1);
    EXPECT_EQ(torva::KivMFInit(), ZEL_S_OK);
    EXPECT_NE(torva::KivGetMF()->EnumDeviceSources, nullptr);
    EXPECT_EQ(torva::KivMFUninit(), ZEL_S_OK);
    EXPECT_EQ(torva::KivMFUninit(), ZEL_S_OK);

    for (const auto& [version, result] : {std::pair("6.0.6002.1", ZEL_E_PLATFORM), {"6.1.7601.1", ZEL_S_OK}}) {
        KivTesting::SetFileVersion(InSystemFolder("kernel32.dll").c_str(), version);
        EXPECT_EQ(torva::KivMFInit(), result) << version;
        torva::KivMFUninit();
    }
}

TEST_F(MFStartupTest, SomeMachinesAreKnown) {
    EXPECT_TRUE(torva::KivCheckInMFAllowList("Maker Surface Pro 7"));
    EXPECT_TRUE(torva::KivCheckInMFAllowList("Latitude 7275"));
    EXPECT_FALSE(torva::KivCheckInMFAllowList("surface pro"));
    EXPECT_FALSE(torva::KivCheckInMFAllowList(""));
    KivTesting::SetFileVersion(InSystemFolder("IntelCameraPlugin64.dll").c_str(), "3.2.1.0");
    EXPECT_TRUE(torva::KivCheckInMFAllowList(""));
    KivTesting::SetFileVersion(InSystemFolder("kernel32.dll").c_str(), "6.3.9600.1");
    EXPECT_FALSE(torva::KivCheckInMFAllowList(""));
    uint32_t major = 0, minor = 0, build = 0;
    EXPECT_TRUE(torva::GetKernel32Version(major, minor, build));
    EXPECT_EQ(std::tuple(major, minor, build), std::tuple(6u, 3u, 9600u));
}

TEST_F(MFStartupTest, ResultsHaveCodes) {
    const std::pair<uint32_t, KivResult> results[] = {
        {0, ZEL_S_OK},
        {1, ZEL_S_OK},
        {0xC00D3704, ZEL_E_VIDEO_CAMERA_BUSY},
        {0x80070005, ZEL_E_VIDEO_CAMERA_DENIED},
        {0xC00D3EA2, ZEL_E_VIDEO_MF_CAMERA_LOST},
        {0xC00D7167, ZEL_E_VIDEO_MF_CAMERA_START},
        {0x80004005, ZEL_E_VIDEO_CAMERA},
    };
    for (const auto& [result, code] : results)
        EXPECT_EQ(torva::KivMFResultToCode(static_cast<HRESULT>(result)), code);
}

}  // namespace
}  // namespace kivtest
