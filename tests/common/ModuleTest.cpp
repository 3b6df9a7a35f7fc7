#include <dlfcn.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "CKivModuleUse.h"
#include "KivModuleHandle.h"
#include "KivTesting.h"

namespace {

namespace fs = std::filesystem;
using torva::CKivModule;
using torva::CKivModuleUse;
using torva::CKivSharedModule;

class Module : public testing::Test {
protected:
    static bool IsLoaded(const char* name) {
        void* module = dlopen((kFolder / name).c_str(), RTLD_NOW | RTLD_NOLOAD);
        if (module) dlclose(module);
        return module != nullptr;
    }

    static inline const fs::path kFolder = fs::read_symlink("/proc/self/exe").parent_path();
    KivTestScope m_scope;
};

TEST_F(Module, IsLoadedForTheFirstUserUntilTheLastOneLeaves) {
    CKivSharedModule module("neighbour.dll", "use of ");
    EXPECT_EQ(module.Acquire(), 0);
    EXPECT_EQ(module.Acquire(), 0);
    const auto answer = reinterpret_cast<int (*)()>(module->GetProcAddress("GetAnswer"));
    ASSERT_NE(answer, nullptr);
    EXPECT_EQ(answer(), 42);
    EXPECT_EQ(module->GetProcAddress("GetQuestion"), nullptr);
    EXPECT_EQ(module->GetProcAddress(nullptr), nullptr);
    EXPECT_STREQ(module->GetModuleName(), "neighbour.dll");
    module.Release();
    EXPECT_TRUE(IsLoaded("neighbour.dll"));
    module.Release();
    EXPECT_FALSE(IsLoaded("neighbour.dll"));
    module.Release();
    EXPECT_EQ(module.Acquire(), 0);
    EXPECT_NE(module->GetProcAddress("GetAnswer"), nullptr);
    module.Release();
}

TEST_F(Module, IsSharedByUsesThatGiveItBackOnce) {
    CKivSharedModule module("neighbour.dll", "use of ");
    int (*answer)() = nullptr;
    {
        CKivModuleUse first(module);
        CKivModuleUse second(module);
        EXPECT_FALSE(first.Find(answer, "GetAnswer"));
        for (int i = 0; i < 2; ++i) EXPECT_EQ(first.Acquire(), 0);
        EXPECT_EQ(second.Acquire(), 0);
        for (int i = 0; i < 2; ++i) first.Release();
        EXPECT_FALSE(first.Find(answer, "GetAnswer"));
        ASSERT_TRUE(second.Find(answer, "GetAnswer"));
        EXPECT_EQ(answer(), 42);
        EXPECT_FALSE(second.Find(answer, "GetQuestion"));
        EXPECT_EQ(answer, nullptr);
    }
    EXPECT_FALSE(IsLoaded("neighbour.dll"));
}

TEST_F(Module, MissingHasNoEntryPointsAndSaysWhy) {
    KivTesting::KeepLog(0);
    CKivModule missing("nowhere.dll");
    EXPECT_EQ(missing.GetProcAddress("GetAnswer"), nullptr);
    std::string path = (kFolder / "nowhere.dll").string();
    std::replace(path.begin(), path.end(), '/', '\\');
    EXPECT_EQ(KivTesting::TakeLog(),
              "0 KIV CKivModule::LoadModule open nowhere.dll fail, error = 126,strPathName=" + path + "\n");
    EXPECT_EQ(CKivModule(nullptr).GetProcAddress("GetAnswer"), nullptr);
}

TEST_F(Module, IsNotTakenFromTheCurrentFolder) {
    const fs::path here = fs::current_path();
    const fs::path elsewhere = fs::temp_directory_path() / ("kiv_module_" + std::to_string(getpid()));
    fs::create_directory(elsewhere);
    fs::copy_file(kFolder / "neighbour.dll", elsewhere / "visitor.dll");
    fs::current_path(elsewhere);
    EXPECT_EQ(CKivModule("visitor.dll").GetProcAddress("GetAnswer"), nullptr);

    // A folder whose path is too long to be told whole must not be cut to another one.
    const std::string deep(200, 'd');
    fs::create_directories(elsewhere / deep / deep);
    fs::copy_file(kFolder / "neighbour.dll", elsewhere / deep / deep / "neighbour.dll");
    fs::copy_file(kFolder / "neighbour.dll", elsewhere / deep / "neighbour.dll");
    void* module = dlopen((elsewhere / deep / deep / "neighbour.dll").c_str(), RTLD_NOW);
    KivSetModuleHandle(static_cast<HMODULE>(module));
    EXPECT_EQ(CKivModule("neighbour.dll").GetProcAddress("GetAnswer"), nullptr);
    KivSetModuleHandle(nullptr);
    dlclose(module);
    fs::current_path(here);
    fs::remove_all(elsewhere);
}

}  // namespace
