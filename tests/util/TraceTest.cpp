#include "KoTrace.h"

#include <gtest/gtest.h>

#include "KivTesting.h"
#include "KoThreadManager.h"

namespace {

TEST(Trace, TracersTellOfEnteringAndLeavingWhileTheirLevelIsOn) {
    KivTestScope scope;
    for (const int32_t mask : {1, 2}) {
        KivTesting::KeepLog(mask);
        CKoT120FuncTracer outer("brov", "Outer");
        CKoUtilFuncTracer inner(true, false, "KIV", "Inner", "size=3");
        CKoUtilFuncTracer silent(false, false, "KIV", "Silent", "");
    }
    EXPECT_EQ(KivTesting::TakeLog(),
              "2 brov Enter Outer\n2 KIV Enter Inner size=3\n2 KIV Leave Inner\n2 brov Leave Outer\n");
}

TEST(Trace, PrintfWritesWhateverTheMaskIs) {
    KivTestScope scope;
    KivTesting::KeepLog(-1);
    const std::string text(3000, 'x');
    KivTracePrintf("%s=%d", text.c_str(), 7);
    KivLog(0, "unseen");
    EXPECT_EQ(KivTesting::TakeLog(), "0 KIV " + text + "=7\n");
}

TEST(Trace, TheModuleStandsInForAMissingName) {
    EXPECT_STREQ(KivGetTraceModuleName("brov"), "brov");
    EXPECT_STREQ(KivGetTraceModuleName(""), "util_test");
    EXPECT_EQ(KivGetTraceModuleName(nullptr), KivGetTraceModuleName(""));
}

TEST(ThreadManager, ListenElementsOrderByAddressThenPortThenValue) {
    using Element = CKoThreadManager::CListenElement;
    const Element ordered[] = {
        {"10.0.0.1", 9, 9}, {"10.0.0.2", 1, 7}, {"10.0.0.2", 2, 5}, {"10.0.0.2", 2, 6}, {"\xC0", 0, 0}};
    for (const Element& a : ordered) {
        for (const Element& b : ordered) EXPECT_EQ(a < b, &a < &b);
    }
    // A text and its longer form are equivalent.
    EXPECT_FALSE((Element{"10.0.0.1", 1, 1} < Element{"10.0.0.12", 1, 1}));
    EXPECT_FALSE((Element{"10.0.0.12", 1, 1} < Element{"10.0.0.1", 1, 1}));
}

}  // namespace
