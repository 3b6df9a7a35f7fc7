#include "KivLog.h"

#include <gtest/gtest.h>

#include <string>

#include "TraceControl.h"

namespace {

TEST(Log, LinesOfLevelsThatAreOnReachTheWriterWhole) {
    std::string seen;
    KoSetTraceWriter([&](int32_t level, const char* tag, std::string_view text) {
        seen += std::to_string(level) + tag + ":" + std::string(text) + "\n";
    });
    KoSetTraceMask(2);
    KivLog(2, "a=", -5, ",b=", 7u, ",c=", KivHex(0xAB));
    KivLog(3, "unseen ", seen += "evaluated");
    KivLog(0, std::string(2000, 'x'));
    for (const int32_t level : {2, 3}) util_adapter_trace(level, "codec", "asks nobody", 11);
    KoSetTraceWriter({});
    KoSetTraceMask(1);
    EXPECT_EQ(seen, "2KIV:a=-5,b=7,c=0xab\n0KIV:" + std::string(1024, 'x') + "\n2codec:asks nobody\n");
}

}  // namespace
