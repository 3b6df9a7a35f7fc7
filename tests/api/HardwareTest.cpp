#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "EngineHost.h"
#include "KivClientSettings.h"
#include "KivHardware.h"
#include "KivTesting.h"
#include "LoadedLibrary.h"

namespace kivtest {
namespace {

constexpr const char* kIntel = "libmfxhw64.dll";
constexpr const char* kAmd = "amfrt64.dll";
constexpr const char* kSystem = nullptr;  // the system's folder
constexpr const char* kProgramW6432 = "%ProgramW6432%";
constexpr const char* kProgramsX86 = "%ProgramFiles(x86)%";
constexpr const char* kIntelW6432 = "%ProgramW6432%\\Intel\\Media SDK";
constexpr const char* kIntelX86 = "%ProgramFiles(x86)%\\Intel\\Media SDK";

struct Installed {
    const char* file;
    const char* folder;
    const char* version;  // null: it doesn't tell
};

enum Found { kNothing, kFoundIntel, kFoundAmd };

// Runtimes of one machine.
class Machine {
public:
    explicit Machine(const std::vector<Installed>& runtimes) {
        for (const Installed& runtime : runtimes) {
            KivTesting::InstallRuntime(runtime.file, runtime.folder);
            char folder[MAX_PATH];
            if (runtime.folder) {
                ExpandEnvironmentStringsA(runtime.folder, folder, sizeof(folder));
            } else {
                GetSystemDirectoryA(folder, sizeof(folder));
            }
            m_paths.push_back(std::string(folder) + "\\" + runtime.file);
            KivTesting::SetFileVersion(m_paths.back().c_str(), runtime.version ? runtime.version : "");
        }
    }
    Machine(const Machine&) = delete;
    Machine& operator=(const Machine&) = delete;
    ~Machine() {  // a child process's versions would stay
        for (const std::string& path : m_paths) KivTesting::SetFileVersion(path.c_str(), "");
    }

private:
    const KivTestScope m_scope;
    std::vector<std::string> m_paths;
};

// What a start finds, as hosts hear of it.
void ExpectAtStart(Found found, const char* amd_version) {
    ASSERT_EQ(TorvaKivInit(0), ZEL_S_OK);
    KivVideoCapFrameworkInfo info{};
    TorvaKivVideoCapFramework(&info);
    EXPECT_EQ(info.intel_runtime, found == kFoundIntel);
    if (found != kFoundIntel) {  // else AMD's isn't looked for
        EXPECT_EQ(info.amd_runtime, found == kFoundAmd);
    }
    EXPECT_EQ(std::string(info.amd_version, strnlen(info.amd_version, sizeof(info.amd_version))), amd_version);
    EXPECT_EQ(TorvaKivCheckHardwareAcceleratorSupportH264(), found != kNothing);
    for (const uint32_t asked : {0xFFFFFFFFu, 2u}) {
        EXPECT_EQ(TorvaKivCheckHardwareAcceleratorDecoderSupport(asked), found != kNothing ? 3 & asked : 0);
    }
    EXPECT_EQ(IsLibraryLoaded(kIntel), found == kFoundIntel);
    EXPECT_EQ(TorvaKivUninit(), ZEL_S_OK);
    EXPECT_FALSE(IsLibraryLoaded(kIntel));
}

void TryAllPlaces() {
    const struct {
        std::vector<Installed> runtimes;
        Found found;
        const char* amd_version;  // the last one found
    } cases[]{
        {{}, kNothing, "unknown"},
        {{{kIntel, kSystem, "9.17.10.4229"}}, kFoundIntel, "unknown"},
        {{{kIntel, kIntelW6432, nullptr}}, kFoundIntel, "unknown"},
        {{{kIntel, kIntelX86, "8.18.5.11"}}, kFoundIntel, "unknown"},
        {{{kIntel, kProgramW6432, nullptr}, {kAmd, kIntelW6432, nullptr}}, kNothing, "unknown"},
        {{{kIntel, kSystem, "8.18.5.10"}}, kNothing, "unknown"},
        {{{kIntel, kIntelW6432, "8.18.11.21"}}, kNothing, "unknown"},
        {{{kIntel, kIntelX86, "11.21.5.7"}}, kNothing, "unknown"},
        {{{kIntel, kSystem, "7.17.6.19"}}, kNothing, "unknown"},
        {{{kIntel, kSystem, nullptr}, {kAmd, kSystem, "1.4.30.0"}}, kFoundIntel, "unknown"},
        {{{kAmd, kSystem, "1.4.22.0"}}, kNothing, "1.4.22.0"},
        // AMD's stays loaded, and is found there from now on: so the last place comes first.
        {{{kAmd, kProgramsX86, "12.34.56789.1234"}}, kFoundAmd, "12.34.56789.123"},
        {{{kAmd, kProgramW6432, nullptr}}, kFoundAmd, "0.0.0.0"},
        {{{kIntel, kSystem, "7.16.10.20"}, {kAmd, kSystem, "1.4.30.0"}}, kFoundAmd, "1.4.30.0"},
    };
    for (const auto& one : cases) {
        const Machine machine(one.runtimes);
        std::string what;
        for (const Installed& runtime : one.runtimes) {
            what += std::string(runtime.file) + " " + (runtime.folder ? runtime.folder : "") + " " +
                    (runtime.version ? runtime.version : "") + "; ";
        }
        SCOPED_TRACE(what);
        ExpectAtStart(one.found, one.amd_version);
    }
}

void TryWithoutOneEntry() {
    for (const char* name :
         {"MFXInit", "MFXClose", "MFXQueryVersion", "MFXVideoCORE_SyncOperation", "MFXVideoENCODE_Query",
          "MFXVideoENCODE_QueryIOSurf", "MFXVideoENCODE_Init", "MFXVideoENCODE_Reset", "MFXVideoENCODE_Close",
          "MFXVideoENCODE_EncodeFrameAsync", "MFXVideoDECODE_DecodeHeader", "MFXVideoDECODE_Query",
          "MFXVideoDECODE_QueryIOSurf", "MFXVideoDECODE_Init", "MFXVideoDECODE_Close",
          "MFXVideoDECODE_DecodeFrameAsync", "AMFInit", "AMFQueryVersion"}) {
        SCOPED_TRACE(name);
        const Machine machine({{std::string(name).starts_with("AMF") ? kAmd : kIntel, kSystem, "1.2.3.4"}});
        KivTesting::FailNext(("GetProcAddress " + std::string(name)).c_str(), ERROR_PROC_NOT_FOUND);
        ExpectAtStart(kNothing, "unknown");
    }
}

// A process keeps what it knows of the AMD runtime, so this one is the test's own.
TEST(Hardware, AStartFindsIntactRuntimes) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto run = [] {
        TryWithoutOneEntry();
        TryAllPlaces();
        std::exit(testing::Test::HasFailure());
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace kivtest
