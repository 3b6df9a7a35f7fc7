#include "KivParamTable.h"

#include <gtest/gtest.h>

#include "KivTesting.h"

using namespace torva;

namespace {

struct Owner {
    KivResult Take(uint32_t given, void* data) {
        value = given;
        record = data;
        return 7;
    }
    int channel = 0;
    uint32_t value = 0;
    void* record = nullptr;
};

struct Record {
    uint32_t words[2];
};

constexpr KivParamShape Refusing(KivParamShape shape, int32_t log_level) {
    shape.no_record = 1;
    shape.wrong_length = 2;
    shape.log_level = log_level;
    return shape;
}

constexpr KivParamShape Valued(KivParamRecord kind) {
    KivParamShape shape = Refusing(KivTakes<Record>(kind), 0);
    shape.reads_value = true;
    return shape;
}

constexpr KivParam<Owner> kTable[] = {
    {10, "VALUE", kKivValue, &Owner::Take},
    {11, "EXACT", Refusing(KivTakes<Record>(), 0), &Owner::Take},
    {12, "AT_LEAST", Refusing(KivTakes<Record>(KivParamRecord::kAtLeast), -1), &Owner::Take},
    {15, "UNKNOWN", Refusing(KivTakes<Record>(KivParamRecord::kAtLeastOrUnknown), 0), &Owner::Take},
    {13, "WITH_VALUE", Valued(KivParamRecord::kWithValue), &Owner::Take},
    {14, "OPTIONAL", Valued(KivParamRecord::kOptional), &Owner::Take},
};

TEST(ParamTable, ChecksWhatComesWithAParameter) {
    struct Case {
        uint32_t id;
        uint32_t value;
        KivResult none, unknown, shorter, right, longer;  // 7: the owner was called
        const char* gets;                                 // the same five: whether it got the record
    };
    const Case cases[]{
        {10, 5, 7, 7, 7, 7, 7, "-----"}, {11, 5, 1, 2, 2, 7, 2, "---r-"}, {12, 5, 1, 2, 2, 7, 7, "---rr"},
        {15, 5, 1, 7, 2, 7, 7, "-r-rr"}, {13, 5, 1, 2, 2, 7, 2, "---r-"}, {13, 0, 7, 7, 7, 7, 7, "-----"},
        {14, 5, 7, 7, 7, 7, 7, "---r-"},
    };
    Record data{};
    for (const Case& expected : cases) {
        const struct {
            void* record;
            uint32_t length;
            KivResult result;
        } calls[]{{nullptr, 8, expected.none},
                  {&data, 0, expected.unknown},
                  {&data, 7, expected.shorter},
                  {&data, 8, expected.right},
                  {&data, 9, expected.longer}};
        for (int i = 0; i < 5; ++i) {
            SCOPED_TRACE(testing::Message() << expected.id << " value " << expected.value << " call " << i);
            Owner owner;
            KivResult result = 0;
            ASSERT_TRUE(KivRunParam(kTable, "Owner::Set", owner, expected.id, &expected.value, calls[i].record,
                                    calls[i].length, &result));
            EXPECT_EQ(result, calls[i].result);
            EXPECT_EQ(owner.value, result == 7 ? expected.value : 0);
            EXPECT_EQ(owner.record, expected.gets[i] == 'r' ? &data : nullptr);
        }
    }
}

TEST(ParamTable, RefusesAMissingValueWhereOneIsRead) {
    Owner owner;
    Record data{};
    KivResult result = 0;
    for (const uint32_t id : {10, 13, 14}) {
        EXPECT_TRUE(KivRunParam(kTable, "Owner::Set", owner, id, nullptr, &data, sizeof(data), &result));
        EXPECT_EQ(result, ZEL_E_INVALIDARG) << id;
    }
    EXPECT_TRUE(KivRunParam(kTable, "Owner::Set", owner, 11, nullptr, &data, sizeof(data), &result));
    EXPECT_EQ(result, 7u);
    EXPECT_FALSE(KivRunParam(kTable, "Owner::Set", owner, 9, nullptr, nullptr, 0, &result));
}

TEST(ParamTable, TellsRefusalsUnlessARowIsQuiet) {
    const KivTestScope scope;
    KivTesting::KeepLog(4);
    Owner owner;
    const uint32_t value = 5;
    KivResult result = 0;
    KivRunParam(kTable, "Owner::Set", owner, 12, &value, nullptr, 0, &result);
    EXPECT_EQ(KivTesting::TakeLog(), "");
    KivRunParam(kTable, "Owner::Set", owner, 11, &value, nullptr, 3, &result);
    EXPECT_NE(KivTesting::TakeLog().find("Owner::Set(EXACT) Invalid parameters, dwValue = 5, pParam = "),
              std::string::npos);
}

}  // namespace
