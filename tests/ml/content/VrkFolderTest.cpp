#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "IContentModels.h"
#include "KivMLClient.h"
#include "KivProcessState.h"
#include "KivTesting.h"
#include "KivVrkFolder.h"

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
    KivTesting::KeepLog(7);
    EXPECT_TRUE(KivGetHostModels()->Start());
    uint32_t mode = 0;
    KivMLClient::Instance()->getModeType(&mode);  // waits for settings before it
    EXPECT_NE(KivTesting::TakeLog().find("setVrkLibPath, path=" + folder.string()), std::string::npos);
    KivGetProcessState().vrk_folder.Set("");
    std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace kivtest
