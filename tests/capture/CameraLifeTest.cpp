#include "CameraLife.h"
#include "RunOnMockTime.h"

namespace kivtest {
namespace {

using KivTesting::Camera;
using KivTesting::CameraObedience;

const std::string kInstance = Camera{}.instance;
const Camera kOrdinary = CameraLife{}.camera;

std::vector<CameraLife> GetLives() {
    return {
        {.name = "ordinary", .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0"}},
        {.name = "watched_by_nobody",
         .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0"},
         .watched = false},
        {.name = "denied",
         .acts = {{0, [] { KivTesting::FailNext("IMediaControl::Run", 0x80070005); }}},
         .heard = {"500 start 46024102"}},
        {.name = "fails_once",
         .acts = {{0, [] { KivTesting::FailNext("IMediaControl::Run", 0x80004005); }}},
         .heard = {"533 size 160x120", "533 type 1", "1000 start 0", "2000 event 0 0"}},
        {.name = "fails",
         .acts = {{0, [] { KivTesting::FailNext("IMediaControl::Run", 0x80004005, 9); }}},
         .heard = {"1000 start 46024101"}},
        {.name = "lacks_an_interface",
         .acts = {{0, [] { KivTesting::FailNext("IMediaControl::Run", 0x80004002); }},
                  {1000, [] { EXPECT_EQ(torva::KivGetProcessState().init_cap_framework, 2u); }}},
         .heard = {"500 start 46024112"}},
        {.name = "is_joined_by_the_backup_plan",
         .acts = {{0, [] { KivTesting::FailNext("ICaptureGraphBuilder2::RenderStream", 0x80040217); }}},
         .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0"}},
        {.name = "is_joined_anew",
         .acts = {{0,
                   [] { KivTesting::FailNext("ICaptureGraphBuilder2::RenderStream half way", 0x80040217); }}},
         .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0"}},
        {.name = "driver_breaks_down",
         .acts = {{0, [] { KivTesting::FailNext("ICaptureGraphBuilder2::RenderStream throws", 1, 9); }}},
         .heard = {"1000 start 46024101"}},
        {.name = "silent_from_the_start",
         .acts = {{0, [] { Silence(true); }}},
         .heard = {"5000 start 46024110"}},
        {.name = "driver_hangs_at_the_start",
         .acts = {{0, [] { Hang(true); }}, {16000, [] { Hang(false); }}},
         .heard = {"15000 start 46024101", "16033 size 160x120", "16033 type 1"},
         .seconds = 17},
        {.name = "driver_hangs",  // also when it is asked for its shutter
         .acts = {{2000, [] { Hang(true); }}, {14000, [] { Hang(false); }}},
         .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0", "8500 timeout 3000"}},
        {.name = "silent_for_2",
         .acts = {{2000, [] { Silence(true); }}, {4000, [] { Silence(false); }}},
         .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0"}},
        {.name = "silent_for_20",
         .acts = {{2000, [] { Silence(true); }}, {22000, [] { Silence(false); }}},
         .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0", "8500 timeout 3000"},
         .seconds = 30},
        {.name = "silent_twice",
         .acts = {{2000, [] { Silence(true); }},
                  {6000, [] { Silence(false); }},
                  {8000, [] { Silence(true); }},
                  {12000, [] { Silence(false); }}},
         .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0"}},
        {.name = "covered_for_20",
         .acts = {{2000, [] { Cover(true); }}, {22000, [] { Cover(false); }}},
         .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0", "4500 event 0 1",
                   "23500 event 0 0"},
         .seconds = 30},
        {.name = "covered_then_silent",
         .acts = {{2000, [] { Cover(true); }}, {10000, [] { Cover(false), Silence(true); }}},
         .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0", "4500 event 0 1",
                   "15500 timeout 3000"},
         .seconds = 20},
        {.name = "covered_at_the_start",
         .acts = {{0, [] { Cover(true); }}, {10000, [] { Cover(false); }}},
         .heard = {"5000 start 46024110", "10033 size 160x120", "10033 type 1"}},
        {.name = "unplugged_for_2",
         .acts = {{2000, [] { KivTesting::UnplugCamera(kInstance); }},
                  {4000, [] { KivTesting::PlugCamera(kOrdinary); }}},
         .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0"}},
        {.name = "unplugged",
         .acts = {{2000, [] { KivTesting::UnplugCamera(kInstance); }}},
         .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0", "8500 timeout 3000"}},
        {.name = "refuses_formats",
         .camera = {.formats = {{.subtype = Letters("YUY2"), .width = 80, .height = 60}},
                    .obedience = CameraObedience::kRefuses},
         .heard = {"33 size 80x60", "33 type 5", "500 start 0", "1500 event 0 0"}},
        {.name = "keeps_its_size",
         .camera = {.formats = {{.subtype = Letters("YUY2"), .width = 80, .height = 60},
                                {.subtype = Letters("I420"), .width = 160, .height = 120}},
                    .obedience = CameraObedience::kKeepsOwnSize},
         .heard = {"33 size 80x60", "33 type 5", "500 start 0", "1500 event 0 0"}},
        {.name = "compressed",
         .camera = {.formats = {{.subtype = Letters("YUY2"), .width = 80, .height = 60},
                                {.subtype = Letters("MJPG"), .width = 160, .height = 120}}},
         .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0"}},
        {.name = "other_type",
         .camera = {.formats = {{.subtype = Letters("UYVY"), .width = 80, .height = 60},
                                {.subtype = Letters("UYVY"), .width = 160, .height = 120}}},
         .heard = {"33 size 160x120", "33 type 6", "500 start 0", "1500 event 0 0"}},
        {.name = "other_type_behind_an_unreadable_one",
         .camera = {.formats = {{.subtype = Letters("P010"), .width = 160, .height = 120},
                                {.subtype = Letters("UYVY"), .width = 80, .height = 60}}},
         .heard = {"533 size 80x60", "533 type 6", "1000 start 0", "2000 event 0 0"}},
        {.name = "capture_card",
         .camera = {.formats = kOrdinary.formats, .analog = true},
         .acts = {{2000, [] { Silence(true); }}, {6000, [] { Silence(false); }}},
         .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0"}},
        {.name = "tape",
         .camera = {.formats = kOrdinary.formats, .tape = true},
         .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0"}},
        // Nobody can ask it for a size: it fails once, and is then taken as it is.
        {.name = "tape_of_another_size",
         .camera = {.formats = {{.subtype = Letters("YUY2"), .width = 72, .height = 58}}, .tape = true},
         .heard = {"533 size 72x58", "533 type 5", "1000 start 0", "2000 event 0 0"}},
    };
}

// What a host hears, to the millisecond, whatever the lives before have left.
TEST(CameraLifeTest, IsToldInTime) {
    for (const CameraLife& life : GetLives()) {
        SCOPED_TRACE(life.name);
        const KivTestScope scope;
        EXPECT_EQ(Live(kDirectShow, life), life.heard);
    }
}

// A host that waits for the start does so once, and not for its end again.
TEST(CameraLifeTest, AHungStartIsLeftBehind) {
    const KivTestScope scope;
    KivTesting::KeepLog(0);
    KivTesting::SetTime(1'000'000'000);
    KivTesting::SetCameras({kOrdinary});
    Engine engine = MakeEngine(kDirectShow, ListCameras(kDirectShow).at(0));
    const KivPtr<Consumer> consumer(new Consumer);
    engine->AppendVideoDeliverer(consumer.Get());
    Hang(true);
    KivResult started = ZEL_S_OK;
    EXPECT_EQ(RunOnMockTime([&] { started = engine->Start(true); }), 15000u);
    EXPECT_EQ(started, ZEL_E_VIDEO_CAMERA);
    Hang(false);
    KivTesting::AdvanceTime(1'000'000);
    EXPECT_TRUE(consumer->Take().empty());
    EXPECT_EQ(engine->Start(true), ZEL_S_OK);
    KivTesting::AdvanceTime(1'000'000);
    EXPECT_FALSE(consumer->Take().empty());
    engine->Stop();
    engine.Reset();

    // A camera that was only asked something is bound, too. Its formats would be read on a thread that may keep
    // it a little longer.
    Device device = ListCameras(kDirectShow).at(0);
    EXPECT_EQ(device->HasPropertyPage(), ZEL_S_OK);
    Hang(true);
    EXPECT_EQ(RunOnMockTime([&] { device.Reset(); }), 1200u);
    Hang(false);
}

}  // namespace
}  // namespace kivtest
