#include <gtest/gtest.h>

#include "ReplayCorpus.h"
#include "SendChannelTarget.h"

TEST(Hostile, FuzzersCorpus) {
    const KivTestScope scope;
    EXPECT_GE(KivFuzz::ReplayCorpus("SendChannelFuzz", [](auto input, auto&&) { KivFuzz::Send(input); }), 3u);
}
