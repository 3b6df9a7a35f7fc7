#include <gtest/gtest.h>

#include <limits>
#include <random>

#include "CJsonValue.h"
#include "ReplayCorpus.h"

namespace {

std::string Rewrite(const std::string& text) {
    return CJsonValue::ToString(CJsonValue::Parse(text));
}

TEST(Json, ReadsAndWrites) {
    using namespace std::string_literals;
    const struct {
        std::string text, expected;
    } cases[] = {
        {R"({"b":1,"a":{"d":[1,2],"c":"x"}})", R"({"a":{"c":"x","d":[1,2]},"b":1})"},
        {" \t[ 1 , null , 2 ]\n\0"s, "[1,2]"},
        {"[]", "[]"},
        {"{}", "{}"},
        {R"({"a":null,"a":7})", R"({"a":7})"},
        {R"({" k ":" v "})", R"({" k ":"v"})"},
        {R"(["\"\/\\\n\u0041\u1242\q|"])", "[\"\"/\\\nAB|\"]"},
        {R"(["end\u4"])", "[\"end\0\"]"s.erase(5, 1)},
        {"[1.5,2E3,1e-1]", "[1.500000,2000.000000,0.100000]"},
        {"[2147483647,2147483648,4294967296,-2147483649]", "[2147483647,2147483648,4294967296,-2147483649]"},
        {"[9223372036854775807,92233720368547758080]", "[-9223372036854775808,92233720368547758080.000000]"},
        {"[TRUE,False,nULL,12abc,abc]", "[true,false,12,0]"},
        {R"([{"a":[1]},[2],"s"])", R"([{"a":[1]},[2],"s"])"},
        {R"({"a":[1 2],"b":{"c"},"d":3})", R"({"a":[12],"b":null,"d":3})"},
        {"{\"a\":1}}", "{\"a\":1}"},
        // Malformed as a whole.
        {"", "null"},
        {"12", "null"},
        {"\"text\"", "null"},
        {"[1,2", "null"},
        {"{\"a\":1]", "null"},
        {"[\"a,b\"]", "null"},
        {"{\"\":1}", "null"},
        {"{\"a\" 1}", "null"},
        {"{\"a\":\"b}", "null"},
        {"{ }", "null"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(Rewrite(text), expected) << text;
}

TEST(Json, ANumberIsThereInEveryWidth) {
    const auto widths = [](const CJsonValue& value) {
        return std::to_string(value.AsInt()) + " " + std::to_string(value.AsUint()) + " " +
               std::to_string(value.AsInt64()) + " " + std::to_string(value.AsFloat()) + " " +
               std::to_string(value.AsDouble());
    };
    EXPECT_EQ(widths(-3), "-3 0 -3 -3.000000 -3.000000");
    EXPECT_EQ(widths(4294967295u), "-1 4294967295 4294967295 4294967296.000000 4294967295.000000");
    EXPECT_EQ(widths(-2.75), "-2 0 -2 -2.750000 -2.750000");
    EXPECT_EQ(widths(2.75f), "2 2 2 2.750000 2.750000");
    EXPECT_EQ(widths(4294967298.5), "-2147483648 2 4294967298 4294967296.000000 4294967298.500000");
    EXPECT_EQ(widths(std::numeric_limits<double>::quiet_NaN()).substr(0, 34),
              "-2147483648 0 -9223372036854775808");
    EXPECT_EQ(widths(CJsonValue::Parse("[-6442450945]")[0]),
              "2147483647 0 -6442450945 -6442450944.000000 -6442450945.000000");

    CJsonValue value;
    EXPECT_EQ(value.size(), 1u);
    EXPECT_TRUE(KivJsonSetUInt64(5000000000u, value));
    EXPECT_EQ(CJsonValue::ToString(value), "5000000000.000000");
    EXPECT_TRUE(KivJsonSetFloat(0.5f, value));
    EXPECT_EQ(value.GetKind(), CJsonValue::kFloat);
}

TEST(Json, ObjectsAreBuiltByMember) {
    CJsonValue value{CJsonValue::Object()};
    value.Member("b") = "a \"b\"";
    value.Member("a") = CJsonValue::Array{true, 1u};
    value.Member("c");
    EXPECT_TRUE(value.HasMember("c"));
    EXPECT_FALSE(value.HasMember("d"));
    EXPECT_EQ(value.size(), 3u);
    EXPECT_EQ(CJsonValue::WriteObject(value), R"({"a":[true,1],"b":"a "b"","c":null})");
    EXPECT_EQ(CJsonValue::WriteObject(value.Member("b")), "");
    value = value.Member("a");
    EXPECT_EQ(CJsonValue::WriteObject(value), "[true,1]");
}

TEST(Json, DeepNestingEnds) {
    const auto nested = [](size_t levels) { return std::string(levels, '[') + std::string(levels, ']'); };
    EXPECT_EQ(Rewrite(std::string(100000, '[')), "null");
    EXPECT_EQ(Rewrite(std::string(100000, '[') + "]"), "null");
    EXPECT_EQ(Rewrite(nested(256)), nested(256));
    EXPECT_EQ(Rewrite(nested(257)), nested(256));
    EXPECT_EQ(Rewrite(nested(10000)), nested(256));
}

TEST(Json, AnyTextIsSurvived) {
    const std::string good = R"({"caps":[{"w":640,"fps":29.97},{"name":"a\u0041\\"}],"n":[[1],[{}]],"t":true})";
    std::mt19937 random(1);
    for (int round = 0; round < 20000; ++round) {
        std::string text = good.substr(0, random() % (good.size() + 1));
        for (uint32_t edits = random() % 4; edits > 0 && !text.empty(); --edits) {
            text[random() % text.size()] = "{}[]\",:\\u0 \xFF"[random() % 12];
        }
        const std::string rewritten = Rewrite(text + "}");
        ASSERT_FALSE(rewritten.empty());
    }
    KivFuzz::ReplayCorpus("JsonFuzz", [](auto input, auto&&) { Rewrite({input.begin(), input.end()}); });
}

}  // namespace
