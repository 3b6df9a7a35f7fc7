#include <gtest/gtest.h>

#include <string>

#include "KivTesting.h"
#include "ostra.h"

namespace {

TEST(System, SaysWhatTestsSetAndOtherwiseTheTruth) {
    KivTestScope scope;
    uint32_t cores = 0;
    EXPECT_EQ(get_cpu_core(&cores, nullptr), 0);
    EXPECT_GE(cores, 1u);
    EXPECT_GE(get_memory_size(), 256u);
    char name[256];
    EXPECT_EQ(zel_get_process_name(name, sizeof(name)), 0);
    EXPECT_STREQ(name, "util_test");
    EXPECT_NE(zel_get_process_name(name, 5), 0);  // cut
    EXPECT_STREQ(name, "util");

    KivTesting::SetSystemValue("get_cpu_core", "3");
    KivTesting::SetSystemValue("VmrGetOSVersion", "12");
    KivTesting::SetSystemValue("zel_get_devicemodel", "Model 7");
    EXPECT_EQ(get_cpu_core(&cores, nullptr), 0);
    EXPECT_EQ(cores, 3u);
    EXPECT_EQ(VmrGetOSVersion(), 12u);
    EXPECT_STREQ(zel_get_devicemodel(), "Model 7");
    KivTesting::Reset();
    EXPECT_EQ(VmrGetOSVersion(), 13u);
}

}  // namespace
