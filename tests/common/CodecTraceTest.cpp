/*
 * Checks how trace lines from the codec and video processing libraries reach the engine's log.
 * Each test sets the level to keep, calls the trace functions directly and takes the collected
 * text, so codec level numbers, cut lines and object addresses are compared exactly.
 */
#include <gtest/gtest.h>

#include "CKivCodecTraceSink.h"
#include "KivTesting.h"
#include "VideoProcessTrace.h"

namespace {

using namespace torva;

class CodecTrace : public testing::Test {
protected:
    KivTestScope m_scope;
};

// Packs its arguments into a va_list, the form KivAV1Trace takes.
void AV1Trace(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    KivAV1Trace(nullptr, format, arguments);
    va_end(arguments);
}

TEST_F(CodecTrace, CodecLinesEnterTheLogAtTheEnginesLevels) {
    KivTesting::KeepLog(5);
    // Single bits from 1 to 32 map to levels 0 to 5; the other values give -1.
    for (const int32_t level : {1, 2, 4, 8, 16, 32, 3, 64, 0, -1}) KivH264Trace(nullptr, level, "h");
    EXPECT_EQ(KivTesting::TakeLog(),
              "0 brov h\n1 brov h\n2 brov h\n3 brov h\n4 brov h\n5 brov h\n-1 brov h\n-1 brov h\n-1 brov h\n-1 "
              "brov h\n");
    AV1Trace("%s=%d\n", "tile", 7);
    KivJbig2Trace("mask");
    KivJbig2Trace(nullptr);
    EXPECT_EQ(KivTesting::TakeLog(), "1 brov tile=7\n0 brov mask\n");
    // Of 1024 characters 1023 are kept, and a zero character follows them in the log.
    AV1Trace("%s", std::string(1024, 'x').c_str());
    EXPECT_EQ(KivTesting::TakeLog(), "1 brov " + std::string(1023, 'x') + '\0' + "\n");
}

TEST_F(CodecTrace, TheProcessingLibrarysLevelComesFromTheDebugFile) {
    EXPECT_EQ(GetVideoProcessTraceLevel(), 2);
    const struct {
        const char* set;
        int32_t level;
    } cases[] = {{"0", 0}, {"1", 1}, {"2", 2}, {"3", 3}, {"4", 4}, {"5", 4}, {"7", -1}, {"-3", -1}, {"x", 2}};
    // 5 is lowered to 4, but 7 and -3 give -1; text that is no number gives the default 2.
    for (const auto& [set, level] : cases) {
        KivTesting::SetSystemValue("zel_trace_level", set);
        EXPECT_EQ(GetVideoProcessTraceLevel(), level) << set;
    }
}

TEST_F(CodecTrace, TheProcessingLibrarysLinesNameTheirObject) {
    KivTesting::KeepLog(2);
    void* const object = reinterpret_cast<void*>(0xAB);
    VideoProcessTraceSink(object, 3, "detail");
    VideoProcessTraceSink(object, 2, "abc");
    // An unknown level is logged as -1, so it passes a limit of 2 that drops level 3.
    VideoProcessTraceSink(object, 9, "odd");
    EXPECT_EQ(KivTesting::TakeLog(), "2 VideoProcess abc,,this=0xab\n-1 VideoProcess odd,,this=0xab\n");
}

}  // namespace
