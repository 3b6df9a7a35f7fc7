#include "CKivLateRelease.h"
#include "CameraHost.h"
#include "CountReferences.h"

namespace kivtest {
namespace {

// The library's thread takes no events any more, and on this one the object must not end.
TEST(LateReleaseTest, AnObjectStaysWhenTheProcessEnds) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto release_at_the_end = [] {
        const KivPtr<Consumer> object(new Consumer);
        GetThread(0)->Stop();
        { const torva::CKivLateRelease late(object.Get()); }
        std::_Exit(CountReferences(*object) == 2 ? 0 : 1);
    };
    EXPECT_EXIT(release_at_the_end(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace kivtest
