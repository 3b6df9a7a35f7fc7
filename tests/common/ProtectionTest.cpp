#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <stdexcept>

#include "CKivProtection.h"
#include "KivTesting.h"

namespace {

using torva::CKivProtection;
using torva::CKivProtectionGuard;

class Protection : public testing::Test {
protected:
    KivTestScope m_scope;
};

TEST_F(Protection, AProcessThatDiesInTheProbeIsRemembered) {
    EXPECT_FALSE(CKivProtection::GetValue());
    const pid_t child = fork();
    if (child == 0) {
        CKivProtectionGuard guard(CKivProtection::kDShow);
        CKivProtection::SetValue(CKivProtection::kDShow, 1);
        raise(SIGKILL);
    }
    int status = 0;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(WTERMSIG(status), SIGKILL);
    EXPECT_TRUE(CKivProtection::GetValue());

    KivTesting::SetSystemValue("zel_get_process_name", "Other.exe");
    EXPECT_FALSE(CKivProtection::GetValue());
    CKivProtection::SetValue(CKivProtection::kDShow, 1);
    KivTesting::SetSystemValue("zel_get_process_name", "oTHER.EXE");
    EXPECT_TRUE(CKivProtection::GetValue());
}

TEST_F(Protection, OnlyOneMeansSet) {
    for (const uint32_t value : {0u, 2u, 0xFFFFFFFFu}) {
        CKivProtection::SetValue(CKivProtection::kDShow, value);
        EXPECT_FALSE(CKivProtection::GetValue()) << value;
    }
}

TEST_F(Protection, AProbeThatThrowsClearsTheFlag) {
    try {
        CKivProtectionGuard guard(CKivProtection::kDShow);
        CKivProtection::SetValue(CKivProtection::kDShow, 1);
        EXPECT_TRUE(CKivProtection::GetValue());
        throw std::runtime_error("driver");
    } catch (const std::runtime_error&) {
    }
    EXPECT_FALSE(CKivProtection::GetValue());
}

TEST_F(Protection, ARegistryThatFailsIsNoFlag) {
    CKivProtection::SetValue(CKivProtection::kDShow, 1);
    for (const char* call : {"RegOpenKeyExA", "RegQueryValueExA"}) {
        KivTesting::FailNext(call, 5);
        EXPECT_FALSE(CKivProtection::GetValue()) << call;
    }
    for (const char* call : {"RegCreateKeyExA", "RegSetValueExA"}) {
        KivTesting::FailNext(call, 5);
        CKivProtection::SetValue(CKivProtection::kDShow, 0);
        EXPECT_TRUE(CKivProtection::GetValue()) << call;
    }
}

}  // namespace
