#include <random>

#include "TranscoderHost.h"

namespace kivtest {
namespace {

class TranscoderTest : public testing::Test {
protected:
    KivTestScope scope;
    UnitRecorder sink;
};

TEST_F(TranscoderTest, MakesOneStreamOfThree) {
    constexpr int kCount = 16;
    const std::vector<Unit> first = EncodeFlat(640, 360, 80, kCount);
    const std::vector<Unit> second = EncodeFlat(320, 240, 160, kCount);
    const KivPtr<IKivTranscoder> transcoder = MakeTranscoder(MakeParam({{640, 360}, {320, 180}}), &sink);
    EXPECT_EQ(transcoder->AddInputStream(1, zel::ZelRelayedUnit), ZEL_S_OK);
    EXPECT_EQ(transcoder->AddInputStream(2, zel::ZelRelayedUnit), ZEL_S_OK);
    EXPECT_EQ(transcoder->AddInputStream(3, zel::ZelI420), ZEL_S_OK);
    for (int i = 0; i < kCount; ++i) {
        GiveUnits(*transcoder, 1, first, TimeOf(i));
        GiveUnits(*transcoder, 2, second, TimeOf(i));
        GivePicture(*transcoder, 3, Flat(320, 180, 220), TimeOf(i), 90);
        const uint32_t streams[]{1, 2, 3};
        EXPECT_EQ(transcoder->Process(TimeOf(i), streams, 3), ZEL_S_OK);
    }
    const std::vector<Unit> units = sink.Take();
    constexpr uint8_t kUpperTemporalLayer = 0x21;
    EXPECT_EQ(std::ranges::count(units, kUpperTemporalLayer, [](const Unit& unit) { return unit.data[0]; }), 0);
    const auto pictures = Decode(units);
    ASSERT_EQ(pictures.size(), 2u);
    EXPECT_EQ(pictures.at(640).size(), kCount);
    EXPECT_GE(pictures.at(320).size(), kCount * 3 / 4);
    for (const auto& [width, stream] : pictures) {
        const int scale = 640 / static_cast<int>(width);
        const Picture& last = stream.back();
        EXPECT_EQ(last.height, 360 / scale);
        const struct {
            int x, y, luma;
        } points[]{{320, 225, 80}, {90, 200, 80},  {550, 350, 80}, {70, 200, 0},   // the main picture
                   {170, 45, 160}, {270, 80, 160}, {300, 45, 0},                   // 4:3 in its slot
                   {340, 45, 220}, {362, 45, 220}, {395, 45, 0},   {120, 45, 0}};  // upright
        for (const auto& [x, y, luma] : points) {
            EXPECT_NEAR(At(last, x / scale, y / scale), luma, 6) << width << ": " << x << "," << y;
        }
    }
}

TEST_F(TranscoderTest, TwoDoNotMix) {
    UnitRecorder other_sink;
    KivPtr<IKivTranscoder> dark = MakeTranscoder(MakeParam({{320, 180}}), &sink);
    KivPtr<IKivTranscoder> light = MakeTranscoder(MakeParam({{320, 180}}), &other_sink);
    const std::vector<Unit> darkness = EncodeFlat(320, 180, 50, 20), daylight = EncodeFlat(320, 180, 200, 20);
    dark->AddInputStream(7, zel::ZelRelayedUnit);
    light->AddInputStream(7, zel::ZelRelayedUnit);
    const uint32_t stream = 7;
    for (int i = 0; i < 20; ++i) {
        if (dark) {
            GiveUnits(*dark, 7, darkness, TimeOf(i));
            dark->Process(TimeOf(i), &stream, 1);
        }
        if (i == 10) dark.Reset();
        GiveUnits(*light, 7, daylight, TimeOf(i));
        light->Process(TimeOf(i), &stream, 1);
    }
    const auto dark_pictures = Decode(sink.Take()), light_pictures = Decode(other_sink.Take());
    EXPECT_EQ(dark_pictures.at(320).size(), 11u);
    EXPECT_EQ(light_pictures.at(320).size(), 20u);
    for (const Picture& picture : dark_pictures.at(320)) EXPECT_NEAR(At(picture, 160, 90), 50, 4);
    for (const Picture& picture : light_pictures.at(320)) EXPECT_NEAR(At(picture, 160, 90), 200, 4);
}

// A stream beside an intact one starts without its key frame, begins anew in another size, is damaged,
// recovers, becomes single pictures and goes.
TEST_F(TranscoderTest, GoesOnWhileAStreamChanges) {
    const std::vector<Unit> steady = EncodeFlat(640, 360, 80, 60), first = EncodeFlat(320, 180, 120, 10),
                            larger = EncodeFlat(640, 360, 160, 20), last = EncodeFlat(160, 90, 200, 10);
    const KivPtr<IKivTranscoder> transcoder = MakeTranscoder(MakeParam({{640, 360}}), &sink);
    transcoder->AddInputStream(1, zel::ZelRelayedUnit);
    std::minstd_rand random(1);
    for (int i = 0; i < 60; ++i) {
        const uint32_t time = TimeOf(i), streams[]{1, 2};
        GiveUnits(*transcoder, 1, steady, time);
        if (i == 5) transcoder->AddInputStream(2, zel::ZelRelayedUnit);
        if (i >= 5 && i < 10) GiveUnits(*transcoder, 2, first, time);
        if (i >= 10 && i < 20) GiveUnits(*transcoder, 2, larger, TimeOf(i - 10));
        if (i >= 20 && i < 30) {
            std::vector<Unit> damaged = larger;
            for (Unit& unit : damaged) {
                for (uint8_t& byte : unit.data) byte ^= random() % 8 == 0 ? 1 << random() % 8 : 0;
                unit.data.resize(1 + random() % unit.data.size());
            }
            GiveUnits(*transcoder, 2, damaged, TimeOf(i - 10));
        }
        if (i >= 30 && i < 40) GiveUnits(*transcoder, 2, last, TimeOf(i - 30));
        if (i >= 40 && i < 50) GivePicture(*transcoder, 2, Flat(160, 90, 40), time);
        if (i == 50) transcoder->RemoveInputStream(2);
        const bool alone = i >= 50 && i < 55;
        EXPECT_EQ(transcoder->Process(time, streams, alone ? 1 : 2), ZEL_S_OK) << i;
    }
    const std::vector<Picture> pictures = Decode(sink.Take()).at(640);
    ASSERT_EQ(pictures.size(), 60u);
    for (const auto& [picture, luma] : {std::pair{9, 0}, {19, 160}, {39, 200}, {49, 40}, {54, 80}, {59, 0}}) {
        EXPECT_NEAR(At(pictures[picture], 320, 45), luma, 6) << picture;
    }
    for (const Picture& picture : pictures) EXPECT_NEAR(At(picture, 320, 225), 80, 6);
}

// A stream that lost a picture stands still until its next key frame: nobody sees the damage.
TEST_F(TranscoderTest, DamagedPicturesStayOut) {
    UnitRecorder coded;
    const KivPtr<IKivTranscoder> camera = MakeTranscoder(MakeParam({{320, 240}}, true), &coded);
    camera->AddInputStream(1, zel::ZelI420);
    const auto luma_of = [](int picture) { return static_cast<uint8_t>(40 + 30 * picture); };
    for (int i = 0; i < 6; ++i) {
        const bool key_frame = i == 5;
        GivePicture(*camera, 1, Flat(320, 240, luma_of(i)), TimeOf(i), 0, key_frame);
    }
    const std::vector<Unit> units = coded.Take();

    const KivPtr<IKivTranscoder> transcoder = MakeTranscoder(MakeParam({{320, 240}}), &sink);
    transcoder->AddInputStream(1, zel::ZelRelayedUnit);
    const uint32_t stream = 1;
    for (int i = 0; i < 6; ++i) {
        if (i != 2) GiveUnits(*transcoder, 1, units, TimeOf(i));
        EXPECT_EQ(transcoder->Process(TimeOf(i), &stream, 1), ZEL_S_OK);
    }
    const std::vector<Picture> shown = Decode(sink.Take())[320];
    ASSERT_EQ(shown.size(), 6u);
    const int expected[]{0, 1, 1, 1, 1, 5};
    for (int i = 0; i < 6; ++i) EXPECT_NEAR(At(shown[i], 160, 120), luma_of(expected[i]), 6) << i;
}

TEST_F(TranscoderTest, TakesTheNextUnitInsideItsSink) {
    const std::vector<Unit> units = EncodeFlat(320, 180, 100, 20);
    const KivPtr<IKivTranscoder> transcoder = MakeTranscoder(MakeParam({{320, 180}}, true), &sink);
    transcoder->AddInputStream(1, zel::ZelRelayedUnit);
    size_t next = 0;
    const auto give_next = [&] {
        if (next == units.size()) return;
        const Unit& unit = units[next++];
        transcoder->FrameDataIndication(1, &unit.format, unit.data.data(),
                                        static_cast<uint32_t>(unit.data.size()), unit.flags);
    };
    sink.on_unit = give_next;
    while (next != units.size()) give_next();
    EXPECT_EQ(Decode(sink.Take()).at(320).size(), 20u);
}

TEST_F(TranscoderTest, PassesSinglePicturesAndKeyFrameRequests) {
    const KivPtr<IKivTranscoder> transcoder = MakeTranscoder(MakeParam({{320, 180}}, true), &sink);
    transcoder->AddInputStream(1, zel::ZelI420);
    const auto key_frames = [&] {
        return std::ranges::count_if(sink.Take(), [](const Unit& unit) {
            return (unit.data[0] & 31) == 5 && unit.flags == KIV_TRANSPORT_END_OF_FRAME;
        });
    };
    for (int i = 0; i < 10; ++i) GivePicture(*transcoder, 1, Flat(160, 120, 90), TimeOf(i));
    EXPECT_EQ(key_frames(), 1);
    for (int i = 60; i < 70; ++i) GivePicture(*transcoder, 1, Flat(160, 120, 90), TimeOf(i), 0, i == 61);
    EXPECT_EQ(key_frames(), 1);
}

TEST_F(TranscoderTest, ReadsEveryPictureTypeWithinItsData) {
    const KivPtr<IKivTranscoder> transcoder = MakeTranscoder(MakeParam({{642, 362}}, true), &sink);
    transcoder->AddInputStream(1, zel::ZelI420);
    const struct {
        uint32_t type, bits;
    } types[]{{1, 12}, {2, 12}, {3, 12},  {4, 12},  {5, 16},  {6, 16},  {7, 24},
              {8, 24}, {9, 24}, {10, 24}, {11, 32}, {12, 32}, {15, 32}, {16, 32}};
    uint32_t time = 0;
    for (const auto& [type, bits] : types) {
        const Bytes data(642 * 362 * bits / 8, 128);
        const KivVideoFormat format{.video_type = type, .width = 642, .height = 362, .timestamp = time += 100};
        const auto length = static_cast<uint32_t>(data.size());
        EXPECT_EQ(transcoder->FrameDataIndication(1, &format, data.data(), length, 0), ZEL_S_OK);
        EXPECT_EQ(transcoder->FrameDataIndication(1, &format, data.data(), length - 1, 0), ZEL_E_INVALIDARG);
    }
    const auto pictures = Decode(sink.Take());
    EXPECT_EQ(pictures.at(642).size(), std::size(types));
    for (const Picture& picture : pictures.at(642)) EXPECT_NEAR(At(picture, 641, 361), 127, 4);

    const uint8_t byte = 0;
    const KivVideoFormat huge{.video_type = zel::ZelBGRA32, .width = 0x40000000, .height = 0x40000000};
    EXPECT_EQ(transcoder->FrameDataIndication(1, &huge, &byte, 1, 0), ZEL_E_INVALIDARG);
    const KivVideoFormat unknown{.video_type = zel::ZelARGB32, .width = 1, .height = 1};
    EXPECT_EQ(transcoder->FrameDataIndication(1, &unknown, &byte, 1, 0), ZEL_E_INVALIDARG);
}

TEST_F(TranscoderTest, AnswersAsHostsExpect) {
    KivPtr<IKivTranscoderEngine> engine;
    KivPtr<IKivTranscoder> transcoder;
    ASSERT_EQ(KivCreateTranscoderEngine(engine.Out()), ZEL_S_OK);
    uint32_t major = 0, minor = 1;
    EXPECT_EQ(engine->GetVersion(&major, &minor), ZEL_S_OK);
    EXPECT_EQ(major, 1u);
    EXPECT_EQ(minor, 0u);
    EXPECT_EQ(engine->CreateTranscoder(nullptr), ZEL_E_POINTER);
    ASSERT_EQ(engine->CreateTranscoder(transcoder.Out()), ZEL_S_OK);
    engine.Reset();

    const uint8_t on = 1;
    const uint16_t threads = 2;
    const uint32_t stream = 1;
    const KivVideoFormat unit{.video_type = zel::ZelRelayedUnit, .width = 320, .height = 180};
    KivTranscoderParam param = MakeParam({{320, 180}});
    EXPECT_EQ(transcoder->AddInputStream(1, zel::ZelRelayedUnit), ZEL_E_FAIL);
    EXPECT_EQ(transcoder->FrameDataIndication(1, &unit, &on, 1, 0), ZEL_E_POINTER);
    EXPECT_EQ(GivePicture(*transcoder, 1, Flat(16, 16, 0), 0), ZEL_S_OK);
    EXPECT_EQ(transcoder->Process(0, &stream, 1), ZEL_E_POINTER);
    EXPECT_EQ(transcoder->SetOption(TRASCODER_OPTION_HW_ENC, &on), ZEL_S_OK);  // there is none
    EXPECT_EQ(transcoder->SetOption(TRASCODER_OPTION_MULTI_THREAD, &threads), ZEL_S_OK);
    EXPECT_EQ(transcoder->SetOption(TRASCODER_OPTION_MULTI_THREAD, nullptr), ZEL_E_INVALIDARG);
    EXPECT_EQ(transcoder->Init(nullptr, &sink), ZEL_E_INVALIDARG);
    param.stream_count = 9;
    EXPECT_EQ(transcoder->Init(&param, &sink), ZEL_E_INVALIDARG);
    param.stream_count = 1;
    KivTesting::FailNext("cobh264.dll", 126, 1000);
    EXPECT_EQ(transcoder->Init(&param, &sink), ZEL_E_OUTOFMEMORY) << "nothing would come out";
    KivTesting::FailNext("cobh264.dll", 126, 0);
    ASSERT_EQ(transcoder->Init(&param, &sink), ZEL_S_OK);
    EXPECT_EQ(transcoder->AddInputStream(1, zel::ZelRelayedUnit), ZEL_S_OK);
    EXPECT_EQ(transcoder->AddInputStream(1, zel::ZelRelayedUnit), ZEL_E_PLATFORM);
    EXPECT_EQ(transcoder->FrameDataIndication(2, &unit, &on, 1, 0), ZEL_E_POINTER);
    EXPECT_EQ(transcoder->AddInputStream(2, zel::ZelI420), ZEL_S_OK);
    EXPECT_EQ(transcoder->AddInputStream(2, zel::ZelRelayedUnit), ZEL_S_OK);
    EXPECT_EQ(transcoder->FrameDataIndication(2, &unit, &on, 1, 0), ZEL_S_OK);
    EXPECT_EQ(transcoder->FrameDataIndication(1, &unit, nullptr, 1, 0), ZEL_E_INVALIDARG);
    EXPECT_EQ(transcoder->Process(0, nullptr, 1), ZEL_E_INVALIDARG);
    const auto transport = KivQuery<IKivVideoTransport>(transcoder.Get());
    ASSERT_TRUE(transport);
    EXPECT_EQ(transport->OnEncodedUnit(&unit, &on, 1, KIV_TRANSPORT_END_OF_FRAME), ZEL_S_OK);
    EXPECT_EQ(sink.Take().size(), 1u);
    EXPECT_EQ(transcoder->RemoveInputStream(1), ZEL_S_OK);
    EXPECT_EQ(transcoder->RemoveInputStream(1), ZEL_E_FAIL);

    KivTranscoderParam defaults{};
    defaults.stream_count = 2;
    defaults.streams[1].codec_type = 2;
    EXPECT_EQ(transcoder->GetDefaultConfig(&defaults), ZEL_S_OK);
    EXPECT_EQ(defaults.streams[0].width, 176u);
    EXPECT_EQ(defaults.streams[0].bitrate, 64000u);
    EXPECT_EQ(defaults.streams[1].width, 0u);
    EXPECT_EQ(defaults.layout.single_layout, KIV_SINGLE_LAYOUT_FITTED);
    KivTranscoderStatistics statistics{{1, 2, 3}, 4};
    EXPECT_EQ(transcoder->GetStatistics(&statistics), ZEL_S_OK);
    EXPECT_EQ(statistics.stream_count, 0u);
}

}  // namespace
}  // namespace kivtest
