#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "IContentModels.h"
#include "KivProcessState.h"
#include "KivTesting.h"
#include "KivVrkFolder.h"
#include "KoSingleton.h"

namespace kivtest {
namespace {

using namespace torva;

TEST(VrkFolder, IsTheHostsOrLiesBesideTheProgram) {
    const KivTestScope scope;
    const std::filesystem::path folder = testing::TempDir() + "VrkFolderTest" + std::to_string(getpid());
    std::filesystem::create_directories(folder);
    EXPECT_TRUE(GetVrkLibraryPath().ends_with("\\x64")) << GetVrkLibraryPath();
    EXPECT_FALSE(KivHasVrk(GetVrkLibraryPath()));
    KivGetProcessState().vrk_folder.Set(folder);
    EXPECT_EQ(GetVrkLibraryPath(), folder);
    EXPECT_FALSE(KivHasVrk(folder));
    std::ofstream(folder / "vrk.dll") << "runtime";
    EXPECT_TRUE(KivHasVrk(folder));

    // The host process hears of it, also when it is the first one.
    KoCleanUp();
    KivTesting::KeepLog(2);
    EXPECT_TRUE(KivGetHostModels()->Start());
    std::string log;
    const auto is_told = [&] {
        log += KivTesting::TakeLog();
        return log.find("zmlhost path 0 is " + folder.string()) != std::string::npos;
    };
    for (int i = 0; i < 4000 && !is_told(); ++i) SleepMs(5);
    EXPECT_TRUE(is_told()) << log;
    KivGetProcessState().vrk_folder.Set("");
    std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace kivtest
