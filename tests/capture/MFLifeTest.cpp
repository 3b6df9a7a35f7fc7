#include "CameraLife.h"
#include "MediaFoundationHost.h"

namespace kivtest {
namespace {

std::vector<CameraLife> GetLives() {
    const auto fail = [](const char* call, uint32_t code) { KivTesting::FailNext(call, code); };
    const std::vector<KivTesting::CameraFormat> two_formats{
        {.subtype = Letters("YUY2"), .width = 320, .height = 240},
        {.subtype = Letters("I420"), .width = 160, .height = 120}};
    return {
        {.name = "ordinary", .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0"}},
        {.name = "watched_by_nobody",
         .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0", "10500 timeout 10000"},
         .watched = false},
        {.name = "busy",
         .acts = {{0, [=] { fail("IMFSourceReader::ReadSample", 0xC00D3704); }}},
         .refused = ZEL_E_VIDEO_CAMERA_BUSY},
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
         .acts = {{0, [] { Silence(true); }}},
         .heard = {"5500 start 46024101"}},
        {.name = "ends_at_once",
         .acts = {{0, [=] { fail("OnReadSample flags", MF_SOURCE_READERF_ENDOFSTREAM); }}},
         .heard = {"500 start 46024101"}},
        {.name = "fails_at_once",
         .acts = {{0, [=] { fail("OnReadSample flags", MF_SOURCE_READERF_ERROR); }}},
         .heard = {"500 start 46024101"}},
        {.name = "driver_hangs",
         .acts = {{2000, [] { Hang(true); }}, {14000, [] { Hang(false); }}},
         .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0", "12500 timeout 10000"}},
        {.name = "silent_for_2",
         .acts = {{2000, [] { Silence(true); }}, {4000, [] { Silence(false); }}},
         .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0"}},
        {.name = "silent_for_20",
         .acts = {{2000, [] { Silence(true); }}, {22000, [] { Silence(false); }}},
         .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0", "12500 timeout 10000"},
         .seconds = 35},
        {.name = "covered_for_20",
         .acts = {{2000, [] { Cover(true); }}, {22000, [] { Cover(false); }}},
         .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0", "4500 event 0 1",
                   "23500 event 0 0"},
         .seconds = 30},
        {.name = "covered_at_the_start",
         .acts = {{0, [] { Cover(true); }}, {10000, [] { Cover(false); }}},
         .heard = {"5500 start 46024101", "10033 size 160x120", "10033 type 1"}},
        {.name = "unplugged",
         .acts = {{2000, [] { KivTesting::UnplugCamera(KivTesting::Camera{}.instance); }}},
         .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0", "12500 timeout 10000"}},
        {.name = "refuses_a_rate",
         .camera = {.formats = two_formats},
         .acts = {{0, [=] { fail("IMFSourceReader::SetCurrentMediaType", MF_E_INVALIDMEDIATYPE); }}},
         .heard = {"33 size 160x120", "33 type 1", "500 start 0", "1500 event 0 0"}},
        {.name = "refuses_formats",
         .camera = {.formats = two_formats, .obedience = KivTesting::CameraObedience::kRefuses},
         .heard = {"33 size 320x240", "33 type 5", "500 start 0", "1500 event 0 0"}},
    };
}

// What a host hears, to the millisecond, whatever the lives before have left.
TEST(MFLifeTest, IsToldInTime) {
    for (const CameraLife& life : GetLives()) {
        SCOPED_TRACE(life.name);
        const MediaFoundationScope scope;
        EXPECT_EQ(Live(kMediaFoundation, life), life.heard);
    }
}

}  // namespace
}  // namespace kivtest
