#include <gtest/gtest.h>

#include <cstdlib>

#include "CKivCodecDecoderHolder.h"

namespace {

// Made before all other static objects, and gone after them.
struct StaticOwner {
    StaticOwner() : early_result(decoder.Create()) { decoder.Destroy(); }

    torva::CKivCodecDecoderHolder decoder;
    const KivResult early_result;
};
[[gnu::init_priority(101)]] StaticOwner g_owner;

TEST(StaticObjects, UseTheLibraryBeforeMainAndAfterIt) {
    EXPECT_EQ(g_owner.early_result, ZEL_S_OK);
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(std::exit(g_owner.decoder.Create() == ZEL_S_OK ? 0 : 1), testing::ExitedWithCode(0), "");
}

}  // namespace
