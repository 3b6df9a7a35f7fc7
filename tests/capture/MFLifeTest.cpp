#include "KivProcessState.h"
#include "MediaFoundationHost.h"

namespace kivtest {
namespace {

using KivTesting::Camera;

const std::string kInstance = Camera{}.instance;
constexpr uint64_t kSecond = 1'000'000;

struct Act {
    uint32_t at_ms;
    std::function<void()> what;
};
struct Life {
    const char* name;
    Camera camera{.formats = {{.subtype = Letters("I420"), .width = 160, .height = 120}},
                  .paint = [](const auto&, auto) {}};
    std::vector<Act> acts{};           // the first ones may come before the start
    std::vector<std::string> heard{};  // by the host, with the milliseconds since the start
    uint32_t seconds = 15;
    uint32_t framework = 2;
    KivResult start = ZEL_S_OK;
};

std::vector<std::string> Live(const Life& life) {
    const MediaFoundationScope scope;
    torva::KivGetProcessState().init_cap_framework = life.framework;
    KivTesting::KeepLog(-1);
    KivTesting::SetTime(1000 * kSecond);
    KivTesting::SetCameras({life.camera});
    EngineSink sink;
    auto act = life.acts.begin();
    const auto act_until = [&](uint32_t ms) {
        for (; act != life.acts.end() && act->at_ms <= ms; ++act) act->what();
    };
    const auto cameras = ListCameras(kMediaFoundation);
    const KivVideoFormat wanted{.video_type = zel::ZelI420, .width = 160, .height = 120, .frame_rate = 30};
    const Engine engine = MakeEngine(kMediaFoundation, cameras.at(0), &wanted);
    const KivPtr<Consumer> consumer(new Consumer);
    engine->AppendVideoDeliverer(consumer.Get());
    act_until(0);
    engine->SetSink(&sink);
    EXPECT_EQ(engine->Start(false), life.start);
    for (uint32_t ms = 100; ms <= life.seconds * 1000; ms += 100) {
        KivTesting::AdvanceTime(kSecond / 10);
        act_until(ms);
    }
    engine->Stop();
    std::vector<std::string> heard = sink.Take();
    KivTesting::AdvanceTime(12 * kSecond);
    EXPECT_TRUE(sink.Take().empty());
    return heard;
}

std::vector<Life> GetLives() {
    const auto silence = [](bool silent) { KivTesting::SilenceCamera(kInstance, silent); };
    const auto cover = [](bool covered) { KivTesting::CoverCamera(kInstance, covered); };
    const auto fail = [](const char* call, uint32_t code) { KivTesting::FailNext(call, code); };
    return {
        {.name = "ordinary", .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0"}},
        {.name = "busy",
         .acts = {{0, [=] { fail("IMFSourceReader::ReadSample", 0xC00D3704); }}},
         .start = ZEL_E_VIDEO_CAMERA_BUSY},
        {.name = "busy_at_the_first_read",
         .acts = {{0, [=] { fail("OnReadSample", 0xC00D3704); }}},
         .heard = {"500 start 46024104"}},
        {.name = "denied",
         .acts = {{0, [=] { fail("OnReadSample", 0x80070005); }}},
         .heard = {"500 start 46024102"}},
        {.name = "denied_later",
         .acts = {{3000, [=] { fail("OnReadSample", 0x80070005); }}},
         .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0", "3033 denied",
                   "13500 timeout 10000"}},
        {.name = "lost_at_once",
         .acts = {{0, [=] { fail("OnReadSample", 0xC00D3EA2); }}},
         .heard = {"500 start 46024101"}},
        {.name = "lost_at_once_choice_open",
         .acts = {{0, [=] { fail("OnReadSample", 0xC00D3EA2); }}},
         .heard = {"500 start 46024111"},
         .framework = 3},
        {.name = "silent_from_the_start",
         .acts = {{0, [=] { silence(true); }}},
         .heard = {"5500 start 46024101"}},
        {.name = "silent_for_2",
         .acts = {{2000, [=] { silence(true); }}, {4000, [=] { silence(false); }}},
         .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0"}},
        {.name = "silent_for_20",
         .acts = {{2000, [=] { silence(true); }}, {22000, [=] { silence(false); }}},
         .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0", "12500 timeout 10000"},
         .seconds = 35},
        {.name = "covered_for_20",
         .acts = {{2000, [=] { cover(true); }}, {22000, [=] { cover(false); }}},
         .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0", "4500 event 0 1",
                   "23500 event 0 0"},
         .seconds = 30},
        {.name = "covered_at_the_start",
         .acts = {{0, [=] { cover(true); }}, {10000, [=] { cover(false); }}},
         .heard = {"5500 start 46024101", "10033 size 160x120", "10033 type 1"}},
        {.name = "unplugged",
         .acts = {{2000, [] { KivTesting::UnplugCamera(kInstance); }}},
         .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0", "12500 timeout 10000"}},
        {.name = "refuses_formats",
         .camera = {.formats = {{.subtype = Letters("YUY2"), .width = 320, .height = 240},
                                {.subtype = Letters("I420"), .width = 160, .height = 120}},
                    .obedience = KivTesting::CameraObedience::kRefuses},
         .heard = {"33 size 320x240", "33 type 5", "500 start 0", "1500 event 0 0"}},
    };
}

class MFLifeTest : public testing::TestWithParam<Life> {};

// What a host hears, to the millisecond, and the same each time.
TEST_P(MFLifeTest, IsToldInTime) {
    for (int run = 0; run < 3; ++run) EXPECT_EQ(Live(GetParam()), GetParam().heard);
}

INSTANTIATE_TEST_SUITE_P(, MFLifeTest, testing::ValuesIn(GetLives()),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
}  // namespace kivtest
