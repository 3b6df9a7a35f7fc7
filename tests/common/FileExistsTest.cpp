#include "FileExists.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

namespace {

TEST(FileExists, TellsFilesByTheirWholePath) {
    const std::filesystem::path folder = testing::TempDir() + "kiv größe 大小" + std::to_string(getpid());
    std::filesystem::create_directories(folder);
    const std::filesystem::path file = folder / "model.bin";
    EXPECT_FALSE(torva::FileExists(file.c_str()));
    std::ofstream(file) << "x";
    std::string path = file;
    EXPECT_TRUE(torva::FileExists(path.c_str()));
    std::replace(path.begin(), path.end(), '/', '\\');
    EXPECT_TRUE(torva::FileExists(path.c_str()));
    EXPECT_FALSE(torva::FileExists(folder.c_str()));
    EXPECT_FALSE(torva::FileExists(""));
    EXPECT_FALSE(torva::FileExists(nullptr));
    std::filesystem::remove_all(folder);
}

}  // namespace
