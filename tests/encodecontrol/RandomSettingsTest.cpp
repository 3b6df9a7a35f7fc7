#include <algorithm>
#include <array>
#include <cstring>
#include <random>
#include <span>
#include <string>

#include "ControllerTest.h"
#include "KivEncodeRule.h"
#include "KivEncodedOutput.h"

using namespace torva;

namespace {

constexpr uint32_t kBitrates[] = {110000, 190000, 400000, 850000, 1500000, 3000000, 6000000, 20000000};

// The controller between a host, a camera and a network that set whatever they can in any order.
struct Walk {
    Walk() {
        sink.controller = controller.Get();
        controller->SetEncodeControllerSink(&sink);
    }
    ~Walk() { controller->SetEncodeControllerSink(nullptr); }

    KivTestScope scope;
    RecordingSink sink;
    KivPtr<IKivEncodeController> controller = KivAdopt(CreateEncodeController(KIV_ENCODE_CONTROLLER_SIMULCAST));

    // What was set last.
    KivSubscribedStreams viewers{};
    KivSourceInfo source{KIV_SOURCE_VIDEO, 1920, 1080, 30};
    uint32_t uplink = 0x7FFFFFFF;
    bool landscape = false;

    // A report of the last step.
    uint8_t reported_vid = 0;
    uint32_t downlink = 0;
};

KivVideoEncCapability AnyViewer(std::mt19937& random, bool av1) {
    constexpr struct {
        uint32_t level, width, height;
    } kSizes[] = {{31, 160, 90},  {31, 320, 180},  {31, 640, 360},   {31, 360, 640},
                  {31, 960, 540}, {31, 1280, 720}, {40, 1920, 1080}, {51, 3840, 2160}};
    constexpr uint32_t kFrameRates[] = {0, 15, 24, 30};
    constexpr uint32_t kPixels[] = {230400, 921600, 2073600, 8294400};
    const auto [level, width, height] = kSizes[random() % std::size(kSizes)];
    KivVideoEncCapability viewer =
        WithSize(Receiver(level, kBitrates[random() % std::size(kBitrates)]), width, height);
    viewer.uMaxFPS = kFrameRates[random() % std::size(kFrameRates)];
    return av1 ? WithAV1(viewer, 5 + random() % 8, kPixels[random() % std::size(kPixels)]) : viewer;
}

struct Step {
    const char* name;
    void (*take)(Walk& walk, uint32_t value);
    bool later = false;  // counts from the next decision on
};

const Step kSteps[] = {
    {"viewers",
     [](Walk& w, uint32_t value) {
         std::mt19937 random(value);
         w.viewers = {};
         const uint32_t count = 1 + random() % kMaxSubscribedStreams;
         const uint32_t takers_of_av1 = random() % 3;  // none, some, all
         for (uint8_t vid = 1; w.viewers.uNumStreams < count;) {
             KivVideoEncCapability& viewer = w.viewers.stStream[w.viewers.uNumStreams++];
             viewer = AnyViewer(random, takers_of_av1 > random() % 2);
             while (viewer.uNumVids <= value % 3) viewer.aVids[viewer.uNumVids++] = vid++;
         }
         KivSubscribedStreams offered = w.viewers;
         w.controller->SetSubscribedStreams(&offered);
     }},
    {"one viewer, the most that is encoded",
     [](Walk& w, uint32_t value) {
         std::mt19937 random(value);
         w.viewers = {.uNumStreams = 1, .stStream = {AnyViewer(random, value % 2)}};
         w.controller->SetMaxEncoderCapability(w.viewers.stStream);
     }},
    {"uplink",
     [](Walk& w, uint32_t value) {
         KivUplinkStat statistics{};
         w.uplink = statistics.bandwidth = kBitrates[value % std::size(kBitrates)];
         w.controller->UpdateUpLinkStat(&statistics, 1);
     }},
    {"downlink",
     [](Walk& w, uint32_t value) {
         w.reported_vid = 1 + value % 12;
         w.downlink = kBitrates[value / 12 % 5];
         w.controller->UpdateLinksStat(0, 1, &w.reported_vid, w.downlink);
     }},
    {"downlink, not measured",
     [](Walk& w, uint32_t value) {
         const uint8_t vid = 1 + value % 12;
         w.controller->UpdateLinksStat(0, value % 2, &vid, 0);
     }},
    {"sending buffer",
     [](Walk& w, uint32_t value) { w.controller->SetBitrateScaleFactor(value % 6, 1 + value / 6 % 7); }},
    {"empty sending buffer", [](Walk& w, uint32_t value) { w.controller->SetBitrateScaleFactor(value % 6, 0); },
     true},
    {"source",
     [](Walk& w, uint32_t value) {
         constexpr KivSourceInfo kSources[] = {{KIV_SOURCE_VIDEO, 1920, 1080, 30},
                                               {KIV_SOURCE_VIDEO, 640, 480, 15},
                                               {KIV_SOURCE_VIDEO, 1080, 1920, 30},
                                               {KIV_SOURCE_SHARE, 1920, 1080, 30},
                                               {KIV_SOURCE_SHARE, 1366, 768, 8},
                                               {KIV_SOURCE_SHARE, 801, 2001, 30},
                                               {KIV_SOURCE_SHARE_HIGH_FPS, 1920, 1080, 30},
                                               {KIV_SOURCE_SHARE_HIGH_FPS, 2560, 1600, 30},
                                               {KIV_SOURCE_FILE, 1280, 720, 30}};
         w.source = kSources[value % std::size(kSources)];
         w.controller->SetSourceInfo(&w.source);
     }},
    {"source type",
     [](Walk& w, uint32_t value) {
         w.source.nType = std::array{KIV_SOURCE_VIDEO, KIV_SOURCE_SHARE, KIV_SOURCE_SHARE_HIGH_FPS}[value % 3];
         w.controller->SetSourceType(w.source.nType);
     }},
    {"meeting quality", [](Walk& w, uint32_t value) { w.controller->SetMeetingVideoQuality(value % 8); }},
    {"performance", [](Walk& w, uint32_t value) { w.controller->SetDynamicPerformance(value % 8); }},
    {"machine",
     [](Walk& w, uint32_t value) {
         KivVideoEncCapability machine{};
         machine.uMaxMBPS = std::array{3000, 30000, 108000, 244800, 500000}[value % 5];
         w.controller->SetDPCEncoderCapability(&machine);
     }},
    {"no 90p", [](Walk& w, uint32_t value) { w.controller->SetDisable90P(value % 2); }},
    {"1080p", [](Walk& w, uint32_t value) { w.controller->Enable1080p(value % 4); }, true},
    {"4K", [](Walk& w, uint32_t value) { w.controller->Enable4Kp(value % 2); }, true},
    {"higher bitrates", [](Walk& w, uint32_t value) { w.controller->SetHigherBRforVideo(value % 2); }, true},
    {"high fidelity", [](Walk& w, uint32_t value) { w.controller->EnableHighFidelityHfps(value % 2); }, true},
    {"AV1", [](Walk& w, uint32_t value) { w.controller->UpdateAV1Stat(value % 3); }},
    {"AV1 too slow", [](Walk& w, uint32_t value) { w.controller->SetAV1InsufficientBandwidth(value % 2); },
     true},
    {"feature",
     [](Walk&, uint32_t value) {
         KivTesting::SetFeatureToggle(std::array{zelStore::EnableAV1MainVideo, zelStore::Enable4K30FPS,
                                                 zelStore::EnableAV1VideoSimul, zelStore::Simul5th}[value % 4],
                                      value / 4 % 3 != 0);
     },
     true},
    {"periodic IDR", [](Walk& w, uint32_t value) { w.controller->SetOption(value % 2, value % 5); }},
    {"payload size", [](Walk& w, uint32_t value) { w.controller->SetEncodeMaxPayloadSize(value % 3 * 600); }},
    {"camera",
     [](Walk& w, uint32_t value) {
         constexpr KivCameraCapability kFormats[] = {{1, 640, 480, 5, 30},
                                                     {1, 640, 360, 5, 30},
                                                     {1, 1280, 720, 5, 30},
                                                     {1, 1920, 1080, 5, 15},
                                                     {1, 3840, 2160, 5, 30}};
         w.controller->SetCaptureCameraCapability(1 + value % 5, kFormats);
     },
     true},
    {"the camera is opened",
     [](Walk& w, uint32_t) {
         auto& asked_for = w.sink.formats;
         asked_for.clear();
         KivCameraCapability format;
         if (w.controller->GetCaptureCapability(1, nullptr, &format) != ZEL_S_OK) return;
         asked_for.insert(asked_for.begin(), format);
     },
     true},
    {"prefer 15 frames", [](Walk& w, uint32_t value) { w.controller->SetPreferCapture15Fps(value % 2); }, true},
    {"encoder statistics",
     [](Walk& w, uint32_t value) {
         KivEncoderStatistics statistics{};
         const uint32_t lowest[] = {0, value % 2 * 90000, 180000, value % 5 * 90000, 500000, 0, 0, 0, 850000};
         std::memcpy(statistics.layers, lowest, sizeof(lowest));
         w.controller->SetEncoderStatistics(&statistics);
     },
     true},
    {"rules",
     [](Walk& w, uint32_t value) {
         const KivEncodeRule rules[] = {{KIV_RULE_SHARE, 0, 800, static_cast<int32_t>(5 + value % 20), 6},
                                        {KIV_RULE_SHARE_HIGH_FPS, 500, 1080, 20, 7}};
         const KivEncodeRuleList list{static_cast<int32_t>(1 + value % 2), rules};
         w.controller->SetEncodeRules(&list);
     },
     true},
    {"capturer",
     [](Walk& w, uint32_t value) {
         constexpr uint32_t kSizes[] = {1920 << 16 | 1080, 1281 << 16 | 721, 1 << 16 | 1, 7680 << 16 | 4320};
         w.controller->SetCaptureSourceResolution(kSizes[value % std::size(kSizes)]);
     }},
    {"largest size",
     [](Walk& w, uint32_t value) {
         w.controller->SetConfigMaxResolution(std::array{0, 1280 << 16 | 720, 801 << 16 | 601}[value % 3]);
     }},
    {"smallest height", [](Walk& w, uint32_t value) { w.controller->SetDownSampleMinHeight(value % 500); }},
    {"largest height", [](Walk& w, uint32_t value) { w.controller->SetDownSampleMaxHeight(300 + value); }},
    {"largest frame", [](Walk& w, uint32_t value) { w.controller->SetDownSampleMaxFS(900 + value * 8); }},
    {"landscape",
     [](Walk& w, uint32_t value) {
         w.landscape = value % 3 == 0;
         w.controller->SetLegacyLandscape(w.landscape);
     }},
    {"size follows uplink",
     [](Walk& w, uint32_t value) { w.controller->SetChangeSharingResolutionForUplink(value % 2); }},
    {"reference bitrate",
     [](Walk& w, uint32_t value) { w.controller->SetModelReferenceBitrate(2097152 << value % 2); }, true},
    {"newer share control",
     [](Walk& w, uint32_t value) {
         KivTesting::SetFeatureToggle(zelStore::EnableNewEncodeControlForNormalSharing, value % 2);
         w.controller->InitZelConfig(1, 2, 0);
     },
     true},
};

bool Lists(const uint8_t* vids, uint32_t count, uint8_t vid) {
    return std::find(vids, vids + count, vid) != vids + count;
}

// Of the viewers of a class, the first one's bitrate counts.
bool DecidesBitrate(const KivVideoEncCapability& viewer, const Walk& walk) {
    KivSubscribedStreams classes{};
    walk.controller->GetSubscribedStreams(&classes);
    return std::ranges::any_of(std::span(classes.stStream, classes.uNumStreams),
                               [&](const auto& first) { return first.aVids[0] == viewer.aVids[0]; });
}

void ExpectStreamSuits(const KivVideoEncCapability& viewer, const KivEncodeParam& record, int32_t i,
                       const Walk& walk) {
    const bool av1 = record.codec_array[i] == KIV_CODEC_AV1;
    ASSERT_TRUE(!av1 || viewer.maxPicSize != 0);
    if (walk.source.nType == KIV_SOURCE_SHARE) return;  // goes by the largest viewer

    // No viewer gets less than the smallest picture there is.
    const bool fast_share = walk.source.nType == KIV_SOURCE_SHARE_HIGH_FPS;
    const auto [shorter, longer] = std::minmax(viewer.uMaxWidth, viewer.uMaxHeight);
    ASSERT_LE(record.encode_width[i], std::max(longer, fast_share ? 640u : 320u));
    ASSERT_LE(record.encode_height[i], std::max(shorter, fast_share ? 360u : 180u));
    ASSERT_TRUE(!av1 || record.encode_width[i] * record.encode_height[i] <= viewer.maxPicSize);
    ASSERT_TRUE(viewer.uMaxFPS == 0 || record.encode_frame_rate[i] <= viewer.uMaxFPS);
    ASSERT_TRUE(record.max_bitrate[i] <= int64_t{viewer.uMaxBitRate} || !DecidesBitrate(viewer, walk));
    if (Lists(viewer.aVids, viewer.uNumVids, walk.reported_vid)) {
        ASSERT_LE(record.max_bitrate[i], walk.downlink);
    }
}

void ExpectGoodRecord(const KivEncodeParam& record, const Walk& walk) {
    ASSERT_GE(record.mode_num, 1);
    ASSERT_EQ(record.stream_count, record.mode_num);
    uint64_t sum = 0;
    for (int32_t i = 0; i < record.mode_num; ++i) {
        SCOPED_TRACE("stream " + std::to_string(i));
        const uint32_t width = record.encode_width[i];
        const uint32_t height = record.encode_height[i];
        ASSERT_TRUE(width >= 2 && height >= 2 && width % 2 == 0 && height % 2 == 0) << width << "x" << height;
        ASSERT_TRUE(i == 0 || (record.encode_width[i - 1] <= width && record.encode_height[i - 1] <= height));
        ASSERT_EQ(record.resolution_idx[i], KivPackResolution(width, height));
        ASSERT_EQ(record.stream_index[i], i);
        if (walk.source.nType == KIV_SOURCE_SHARE && !walk.landscape) {
            ASSERT_LE(width, static_cast<uint32_t>(walk.source.nWidth));
            ASSERT_LE(height, static_cast<uint32_t>(walk.source.nHeight));
        }
        ASSERT_TRUE(record.encode_frame_rate[i] >= 1 && record.encode_frame_rate[i] <= 30);
        ASSERT_GT(record.max_target_bitrate[i], 0);
        ASSERT_LE(record.max_target_bitrate[i], record.max_bitrate[i]);
        sum += record.max_bitrate[i];
    }
    ASSERT_LE(sum, walk.uplink);

    for (const KivVideoEncCapability& viewer : std::span(walk.viewers.stStream, walk.viewers.uNumStreams)) {
        for (const uint8_t vid : std::span(viewer.aVids, viewer.uNumVids)) {
            SCOPED_TRACE("vid " + std::to_string(vid));
            int streams = 0;
            for (int32_t i = 0; i < record.mode_num; ++i) {
                if (!Lists(record.vids[i].aVidArray, record.vids[i].nNumVids, vid)) continue;
                ++streams;
                ExpectStreamSuits(viewer, record, i, walk);
            }
            ASSERT_EQ(streams, 1);
        }
    }
}

void TakeStep(const Step& step, uint32_t value, Walk& walk) {
    walk.reported_vid = 0;
    step.take(walk, value);
    if (step.later) walk.controller->SetSourceInfo(&walk.source);
    KivEncodeParam record;
    walk.controller->GetEncodeConfiguration(&record);
    ExpectGoodRecord(record, walk);

    // A host that repeats a setting sees nothing.
    const size_t formats = walk.sink.formats.size();
    walk.controller->SetSourceInfo(&walk.source);
    ASSERT_EQ(std::memcmp(&record, &walk.sink.param, sizeof(record)), 0) << "changed by a repeated setting";
    ASSERT_EQ(walk.sink.formats.size(), formats) << "camera reopened by a repeated setting";
    for (size_t i = 1; i < formats; ++i) {
        ASSERT_NE(std::memcmp(&walk.sink.formats[i - 1], &walk.sink.formats[i], sizeof(KivCameraCapability)),
                  0);
    }
}

TEST(RandomSettingsTest, WhateverIsSetTheRecordKeepsToEveryLimit) {
    for (uint32_t seed = 0; seed < 1000 && !HasFailure(); ++seed) {
        std::mt19937 random(seed);
        Walk walk;
        std::string steps = "walk " + std::to_string(seed);
        for (int i = 0; i < 30 && !HasFailure(); ++i) {
            const Step& step = kSteps[i == 0 ? 0 : random() % std::size(kSteps)];
            const uint32_t value = random() % 1000;
            steps += std::string("\n  ") + step.name + ", " + std::to_string(value);
            SCOPED_TRACE(steps);
            TakeStep(step, value, walk);
        }
    }
}

}  // namespace
