#include <gtest/gtest.h>

#include "ConfigData.h"
#include "ZELIdentity.h"

namespace {

TEST(Identity, HasATextForEachSession) {
    zel::ZELIdentity identity;
    EXPECT_EQ(identity.IdentityToString(), "cid=0");
    identity.SetIdentity(uint64_t{0xF3} << 32 | 512);
    EXPECT_EQ(identity.GetSessionType(), 3u);
    std::string texts;
    for (uint32_t type = 0; type < 7; ++type) {
        identity.SetSessionType(static_cast<zel::ZelSessionType>(type));
        texts += identity.IdentityToString() + " ";
    }
    EXPECT_EQ(texts, "cid=512[A] cid=512[V] cid=512[VS] cid=512[AS] cid=512[AP] cid=512[GS] cid=512 ");
    identity.SetSessionType(static_cast<zel::ZelSessionType>(18));
    EXPECT_EQ(identity.GetIdentity(), uint64_t{2} << 32 | 512);
    EXPECT_EQ(identity.GetSessionType(), 18u);
}

TEST(ConfigValue, ReadsAsWhatItIs) {
    const struct {
        ConfigData value;
        bool valid, truth;
        uint64_t number;
        std::string text;
    } cases[] = {
        {{}, false, false, 0, ""},
        {"", true, false, 0, ""},
        {nullptr, true, false, 0, ""},
        {"false", true, false, 0, "false"},
        {"12 seconds", true, true, 12, "12 seconds"},
        {"-3", true, true, static_cast<uint64_t>(-3), "-3"},
        {false, true, false, 0, "0"},
        {-5, true, true, static_cast<uint64_t>(-5), "-5"},
        {0xFFFFFFFFFFFFFFFFu, true, true, 0xFFFFFFFFFFFFFFFFu, "18446744073709551615"},
    };
    for (const auto& [value, valid, truth, number, text] : cases) {
        const ConfigData copy(value);
        EXPECT_EQ(copy.IsValid(), valid) << text;
        EXPECT_EQ(static_cast<bool>(copy), truth) << text;
        EXPECT_EQ(copy.ToUint64(), number) << text;
        EXPECT_EQ(copy.ToString(), text);
    }
}

TEST(ConfigValue, GivesARecordToABufferOfItsSizeOnly) {
    const uint32_t record[3] = {1, 2, 3};
    ConfigData value(record, sizeof(record));
    value = ConfigData(value);
    uint32_t out[4] = {9, 9, 9, 9};
    EXPECT_FALSE(value.CopyBufferTo(out, sizeof(record) - 1));
    EXPECT_FALSE(value.CopyBufferTo(out, sizeof(record) + 1));
    EXPECT_EQ(out[0], 9u);
    EXPECT_TRUE(value.CopyBufferTo(out, sizeof(record)));
    EXPECT_TRUE(out[0] == 1 && out[1] == 2 && out[2] == 3 && out[3] == 9);
    EXPECT_FALSE(ConfigData(nullptr, 4).CopyBufferTo(out, 5));
}

}  // namespace
