#include <gtest/gtest.h>

#include <deque>

#include "BrovH264ParserContext.h"
#include "GetZmlHostPath.h"
#include "KoSingleton.h"
#include "SendHost.h"
#include "TextPage.h"

namespace kivtest {
namespace {

// What a line does that carries `bandwidth`, and reports a full buffer from 0.6 s of backlog on.
class Line {
public:
    explicit Line(SendCall& call) : m_call(call) {
        call.rtp.on_unit = [this](const KivEncodedUnit& unit) {
            m_waiting.push_back({unit.time_stamp, unit.length + 60});
            m_bytes += unit.length + 60;
        };
    }
    void Run(uint64_t now_ms, uint32_t elapsed_ms, uint32_t bandwidth) {
        m_budget += bandwidth / 8.0 * elapsed_ms / 1000;
        while (!m_waiting.empty() && m_budget >= m_waiting.front().length) {
            m_budget -= m_waiting.front().length;
            m_bytes -= m_waiting.front().length;
            oldest = std::max(oldest, now_ms - m_waiting.front().time_stamp);
            m_waiting.pop_front();
            ++arrived;
        }
        if (m_waiting.empty()) m_budget = 0;
        const bool full = m_bytes * 8.0 / bandwidth >= 0.6;
        m_call.channel->UpdateSendingBufferStatus(static_cast<uint32_t>(m_bytes), full ? 2 : 0, 1000000, 0);
    }

    uint64_t oldest = 0;  // ms, of what reached the viewer
    uint32_t arrived = 0;

private:
    struct Waiting {
        uint32_t time_stamp;
        uint32_t length;
    };
    SendCall& m_call;
    std::deque<Waiting> m_waiting;
    double m_budget = 0;
    uint64_t m_bytes = 0;
};

TEST(Sharing, PagesStayFreshWhenTheLineFalls) {
    const KivTestScope scope;
    uint64_t now = 50000;
    KivTesting::SetTime(now * 1000);
    SendCall call(KIV_SOURCE_SHARE);
    SetUplink(*call.channel, 3000000);
    ASSERT_EQ(SetViewers(*call.channel, {{1, 1280, 720, 3000000, 15}, {2, 1280, 720, 3000000, 15}}), ZEL_S_OK);
    ASSERT_EQ(call.channel->StartSend(), ZEL_S_OK);
    Line line(call);
    uint32_t told = 3000000;
    std::deque<std::pair<uint64_t, uint32_t>> estimates;  // reach the engine two seconds late
    Picture page;
    for (int i = 0; i < 15 * 10; ++i) {
        const uint32_t bandwidth = i < 30 || i > 110 ? 3000000 : 300000;
        estimates.emplace_back(now + 2000, bandwidth);
        if (estimates.front().first <= now) {
            if (std::exchange(told, estimates.front().second) != told) SetUplink(*call.channel, told);
            estimates.pop_front();
        }
        if (i % 10 == 0) page = MakePage(1280, 720, i / 10);
        call.Deliver(page, now);
        for (int part = 0; part < 2; ++part) {
            now += 50;
            KivTesting::AdvanceTime(50000);
            line.Run(now, 50, bandwidth);
        }
    }
    EXPECT_LT(line.oldest, 3000u);
    EXPECT_GT(line.arrived, 200u);
    call.channel->StopSend();
    // Both viewers see the last page.
    for (const uint8_t vid : {1, 2}) {
        Judge judge;
        BrovH264ParserContext parser;
        std::optional<Picture> last;
        for (const RtpStack::Received& picture : call.rtp.received[vid]) {
            last = judge.Decode(picture.bytes);
            parser.ParseSEI(picture.bytes);
        }
        EXPECT_EQ(parser.Results().content_info.m_iSharpnessValue, 100);
        ASSERT_TRUE(last);
        EXPECT_EQ(last->width, 1280);
        EXPECT_GT(GetLumaPsnr(page, *last), 16) << int{vid};  // another page: below 10
    }
}

// A host that shares its screen, page after page or a film, and writes down what it hears of the content.
class ScreenHost {
public:
    explicit ScreenHost(int width = 640) : m_width(width) {
        KivTesting::SetTime(m_now * 1000);
        const auto side = static_cast<uint32_t>(width);
        EXPECT_EQ(SetViewers(*call.channel, {{1, side, side * 9 / 16, 1000000, 15}}), ZEL_S_OK);
    }
    void Set(KivChannelParam param, uint32_t value) {
        EXPECT_EQ(call.channel->SetParams(param, &value, nullptr, 0), ZEL_S_OK);
    }
    void Wait(uint32_t ms) {
        m_now += ms;
        KivTesting::AdvanceTime(ms * 1000);
    }
    // When the host was told so, in milliseconds from now; none: it wasn't.
    std::optional<uint64_t> Share(bool film, uint32_t ms, const std::string& told = "") {
        std::optional<uint64_t> after;
        call.notices.Take();
        told_count = 0;
        for (const uint64_t begin = m_now; m_now < begin + ms; ++m_time) {
            call.Deliver(Show(film), m_now);
            Wait(100);
            for (const std::string& note : call.notices.Take()) {
                if (!note.starts_with("content")) continue;
                ++told_count;
                last_told = note;
                if (note == told && !after) after = m_now - 100 - begin;
            }
        }
        return after;
    }
    uint64_t GetTime() const { return m_now; }

    SendCall call{KIV_SOURCE_SHARE};
    std::string last_told;
    int told_count = 0;  // since it last began to share

private:
    // The film runs to and fro, and the pages come again after ten seconds.
    const Picture& Show(bool film) const {
        static std::map<std::tuple<int, bool, int>, Picture> drawn;
        const int number = film ? std::abs(m_time % 40 - 20) * 3 : m_time / 10 % 10;
        Picture& picture = drawn[{m_width, film, number}];
        if (picture.data.empty())
            picture = (film ? MakePicture(m_width, m_width * 9 / 16, number)
                            : MakePage(m_width, m_width * 9 / 16, number));
        return picture;
    }

    const int m_width;
    uint64_t m_now = 50000;
    int m_time = 0;
};

// What a shared screen shows is said by the detector, by the host's preference or, while nothing is detected,
// by the host. The host hears who said it, and the viewers' pictures begin anew.
TEST(Sharing, SettlesWhatItShows) {
    const KivTestScope scope;
    ScreenHost host(320);
    ASSERT_EQ(host.call.channel->StartSend(), ZEL_S_OK);
    const struct {
        KivChannelParam param;
        uint32_t value;
        bool film;
        const char* told;
        uint32_t type;  // that was settled last; 0: none yet
        int key_frames;
        uint64_t earliest = 0;  // ms, when it may be told
    } steps[] = {
        {KIV_VIDEO_CONTENT_DETECT, 1, false, "content 1 4", 0, 1},  // as it was; the stream begins
        {KIV_VIDEO_CONTENT_DETECT_FROM_SHARE_ENGINE, 1, true, "content 2 2", 2, 1},
        {KIV_CHANGE_SHARING_CONTENT_TYPE, 2, false, "content 1 2", 1, 1},  // the detector overrules it
        {KIV_CHANGE_SHARING_CONTENT_TYPE_PREFERRED, 2, false, "content 2 3", 2, 1},
        {KIV_CHANGE_SHARING_CONTENT_TYPE_PREFERRED, 0, false, "content 1 2", 1, 1},
        {KIV_VIDEO_CONTENT_DETECT, 0, true, "", 1, 0},
        {KIV_CHANGE_SHARING_CONTENT_TYPE, 2, true, "content 2 4", 2, 1},
        // Text to begin with; the film is noticed at once, but the next change must wait.
        {KIV_VIDEO_CONTENT_DETECT, 1, true, "content 2 2", 2, 2, 5000},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        const uint64_t begin = host.GetTime();
        host.last_told.clear();
        host.Set(step.param, step.value);
        const std::optional<uint64_t> told_after = host.Share(step.film, 9000, step.told);
        EXPECT_EQ(host.last_told, step.told);
        // Seven pictures in a row every three seconds.
        EXPECT_LT(told_after.value_or(*step.told ? 9000 : 0), step.earliest + 4000);
        EXPECT_GE(told_after.value_or(0), step.earliest);
        EXPECT_EQ(KivTesting::GetConfig("VideoContentDetectionTypeSwitch", 6).ToUint64(), step.type);
        const auto& pictures = host.call.rtp.received[1];
        EXPECT_EQ(std::ranges::count_if(
                      pictures, [&](const auto& it) { return it.key_picture && it.time_stamp >= begin; }),
                  step.key_frames);
    }

    // The next share is judged by its own pictures alone.
    host.call.channel->StopSend();
    host.Wait(2000);  // whatever is seen now holds at once
    host.call.channel->StartSend();
    EXPECT_EQ(host.Share(false, 3000, "content 2 2"), std::nullopt);
}

struct ModelsCase {
    const char* name;
    bool thresholds;
    bool late;  // the models are only asked for once the stream runs
};
class ModelsTest : public testing::TestWithParam<ModelsCase> {};

// With thresholds the models' detector waits until it is sure, and the stream follows at once. Without them the
// stream itself doesn't change twice in five seconds.
TEST_P(ModelsTest, TellWhatItShows) {
    const auto [name, thresholds, late] = GetParam();
    const KivTestScope scope;
    KivTesting::SetFeatureToggle(zelStore::EnableAIDetectionSwitchThresholdConfig, thresholds);
    ScreenHost host;
    host.Set(KIV_VIDEO_CONTENT_DETECT, 1);
    if (!late) host.Set(KIV_VIDEO_CONTENT_DETECT_BY_AI, 1);
    ASSERT_EQ(host.call.channel->StartSend(), ZEL_S_OK);
    if (late) host.Set(KIV_VIDEO_CONTENT_DETECT_BY_AI, 1);
    EXPECT_EQ(host.Share(false, 6000, "content 2 1"), std::nullopt);
    EXPECT_TRUE(host.told_count == 1 || !thresholds);  // they know what the stream is coded for
    const std::optional<uint64_t> film = host.Share(true, 4000, "content 2 1");
    ASSERT_TRUE(film);
    EXPECT_EQ(KivTesting::GetConfig("VideoContentDetectionTypeSwitch", 6).ToUint64(), 2u);
    const std::optional<uint64_t> page = host.Share(false, 12000, "content 1 1");
    ASSERT_TRUE(page);
    if (thresholds) {
        EXPECT_GE(film, 1000u);
        EXPECT_GE(page, 7500u);
        EXPECT_EQ(host.Share(true, 2500, "content 2 1"), std::nullopt);
    } else {
        EXPECT_LE(film, 2000u);
        EXPECT_LE(page, 5000u);
    }

    // The host's preference overrules them, also those answers that are still on their way.
    host.Set(KIV_CHANGE_SHARING_CONTENT_TYPE_PREFERRED, 1);
    host.Share(true, 7000);
    EXPECT_EQ(host.last_told.substr(0, 9), "content 1");
    host.Set(KIV_CHANGE_SHARING_CONTENT_TYPE_PREFERRED, 0);
    host.Share(false, 5000);
    EXPECT_TRUE(host.told_count == 0 || !thresholds);
    EXPECT_TRUE(host.Share(true, 7000, "content 2 1"));

    // The next share begins anew, also where it begins without them: its first film is believed sooner.
    for (const uint32_t asked : {1, 0}) {
        host.Set(KIV_VIDEO_CONTENT_DETECT_BY_AI, asked);
        host.call.channel->StopSend();
        host.call.channel->StartSend();
        host.Set(KIV_VIDEO_CONTENT_DETECT_BY_AI, 1);
        EXPECT_TRUE(host.Share(true, thresholds ? 2000 : 8000, "content 2 1"));
    }

    // The library takes over again.
    host.Set(KIV_VIDEO_CONTENT_DETECT_BY_AI, 0);
    EXPECT_TRUE(host.Share(false, 9000, "content 1 2"));
}
INSTANTIATE_TEST_SUITE_P(, ModelsTest,
                         testing::Values(ModelsCase{"WhenSure", true, false},
                                         ModelsCase{"WhenSureAskedLate", true, true},
                                         ModelsCase{"AtOnce", false, false}),
                         [](const auto& info) { return std::string(info.param.name); });

// Answers come when they come. By then the host may have switched detection off, or decided itself.
TEST(Sharing, LateAnswersDontOverruleTheHost) {
    const KivTestScope scope;
    KivTesting::SetTime(100'000'000);
    const auto settle = [](auto prepare) {
        KivSourceSettings source(1);
        CContentDetection content(source);
        content.Enable(true, nullptr);
        content.Settle(true);
        prepare(content);
        content.OnModelsDetected(KIV_CONTENT_MOTION);
        const auto settled = content.Settle(true);
        return settled ? settled->type : 0;
    };
    EXPECT_EQ(settle([](CContentDetection&) {}), KIV_CONTENT_MOTION);
    EXPECT_EQ(settle([](CContentDetection& content) { content.SetPreferred(KIV_CONTENT_TEXT, nullptr); }), 0u);
    EXPECT_EQ(settle([](CContentDetection& content) { content.Enable(false, nullptr); }), 0u);
    EXPECT_EQ(settle([](CContentDetection& content) { content.EnableByShareEngine(false, nullptr, nullptr); }),
              0u);
}

class CountingLibrary final : public IVideoProcess {
public:
    int32_t Reserved0() override { return 0; }
    int32_t Init(uint32_t, const void*, uint32_t) override { return 0; }
    int32_t Uninit(uint32_t) override { return 0; }
    int32_t Process(uint32_t, const VPPictureInfo*, VPPictureInfo*, uint32_t) override { return ++shown, 0; }
    int32_t Reserved4() override { return 0; }
    int32_t SetOption(uint32_t, uint32_t, const void*) override { return 0; }
    int32_t GetOption(uint32_t, uint32_t, void*) override { return 0; }

    uint32_t shown = 0;
};

// Seven in a row, then a pause of one to three seconds, by the frame rate. A small change of that changes
// nothing.
TEST(Sharing, TheLibrarySeesFewOfManyPictures) {
    const KivPtr<IKivVideoSample> sample = MakeSample(*MakeAllocator(), MakePicture(64, 64, 1), 1000);
    const struct {
        float first_fps, fps;
        uint32_t next_burst;  // begins with this picture
    } cases[]{{30, 30, 32}, {30, 28, 32}, {30, 12, 26}, {12, 12, 26}, {5, 5, 17}, {2, 2, 8}};
    for (const auto& it : cases) {
        SCOPED_TRACE(testing::Message() << it.first_fps << " " << it.fps);
        KivSourceSettings source(1);
        CContentDetection content(source);
        CountingLibrary library;
        content.Enable(true, &library);
        uint32_t pictures = 0;
        while (library.shown < 8 && pictures < 100) {
            const float fps = pictures++ == 0 ? it.first_fps : it.fps;
            EXPECT_EQ(content.Detect(sample.Get(), {}, fps, &library, nullptr), ZEL_S_OK);
            EXPECT_TRUE(library.shown == pictures || pictures > 7);
        }
        EXPECT_EQ(pictures, it.next_burst);
    }
}

// The host prefers what was seen a moment ago, before that was settled.
TEST(Sharing, APreferenceHoldsThoughItWasReported) {
    const KivTestScope scope;
    KivTesting::SetTime(100'000'000);
    KivSourceSettings source(1);
    CContentDetection content(source);
    content.Enable(true, nullptr);
    content.Settle(true);
    content.OnEncodeContentChanged(KIV_CONTENT_MOTION, KIV_CONTENT_BY_LIBRARY);
    content.SetPreferred(KIV_CONTENT_MOTION, nullptr);
    const KivPtr<IKivVideoSample> sample = MakeSample(*MakeAllocator(), MakePicture(64, 64, 1), 1000);
    EXPECT_EQ(content.Detect(sample.Get(), {}, 10, nullptr, nullptr), ZEL_S_OK);
    EXPECT_TRUE(content.Settle(true));
    EXPECT_EQ(source.content_type, uint32_t{KIV_CONTENT_MOTION});
}

// Then the share goes on as it was coded.
TEST(Sharing, NeitherModelsNorALibrary) {
    const KivTestScope scope;
    KivTesting::SetTime(100'000'000);
    KivSourceSettings source(1);
    CContentDetection content(source);
    content.Enable(true, nullptr);
    const KivPtr models(new CKivAIBasedContentDetectionWrapper({}, 0));  // never started
    const KivPtr<IKivVideoSample> sample = MakeSample(*MakeAllocator(), MakePicture(64, 64, 1), 1000);
    for (int i = 0; i < 100; ++i) {
        EXPECT_EQ(content.Detect(sample.Get(), {}, 10, nullptr, models.Get()), ZEL_S_OK);
        KivTesting::AdvanceTime(100000);
    }
    EXPECT_TRUE(models->IsSilent());
}

TEST(Sharing, WithoutModelsTheLibraryDetects) {
    const KivTestScope scope;
    ScreenHost host(320);
    host.Set(KIV_VIDEO_CONTENT_DETECT, 1);
    KivTesting::FailNext("AKoThread::Create", 1, 9);
    host.Set(KIV_VIDEO_CONTENT_DETECT_BY_AI, 1);
    KivTesting::FailNext("AKoThread::Create", 0, 0);
    ASSERT_EQ(host.call.channel->StartSend(), ZEL_S_OK);
    EXPECT_TRUE(host.Share(true, 9000, "content 2 2"));
}

// A host process that can't be started is noticed by its silence, and from then on it is known.
TEST(Sharing, TheLibraryTakesOverFromSilentModels) {
    KoCleanUp();
    for (const bool known : {false, true}) {
        SCOPED_TRACE(known);
        const KivTestScope scope;
        KivTesting::SetSigned(GetZmlHostPath().c_str(), false);
        KivTesting::SetFeatureToggle(zelStore::EnableAIDetectionSwitchThresholdConfig, true);
        ScreenHost host(320);
        host.Set(KIV_VIDEO_CONTENT_DETECT, 1);
        host.Set(KIV_VIDEO_CONTENT_DETECT_BY_AI, 1);
        ASSERT_EQ(host.call.channel->StartSend(), ZEL_S_OK);
        EXPECT_TRUE(host.Share(true, known ? 3000 : 7000, "content 2 2"));
        // The library doesn't wait until it is sure, so the stream must.
        EXPECT_EQ(host.Share(false, 2000, "content 1 2"), std::nullopt);
        EXPECT_TRUE(host.Share(false, 7000, "content 1 2"));
    }
    KoCleanUp();
}

// One screen's changes don't tell anything about the other's, in one call or not.
TEST(Sharing, TwoScreensAtOnce) {
    const KivTestScope scope;
    KivTesting::SetFeatureToggle(zelStore::EnableAIDetectionSwitchThresholdConfig, true);
    std::string told;  // to whoever listens in the call
    zelStore::ZelConfigHelper listener;
    listener.SetCallId(7);
    for (const char* key : {"TypeInit", "TypeSwitch", "End"}) {
        listener.SubscribeConfig(
            std::string("VideoContentDetection") + key,
            [&told, key](const zelStore::ZelConfigEvent& event) {
                told += key + std::to_string(event.value.ToUint64()) + " ";
            },
            6, nullptr, false);
    }
    ScreenHost first, second;
    for (ScreenHost* host : {&first, &second}) {
        ASSERT_EQ(host->call.channel->InitCallID(7), ZEL_S_OK);
        host->Set(KIV_VIDEO_CONTENT_DETECT, 1);
        host->Set(KIV_VIDEO_CONTENT_DETECT_BY_AI, 1);
        ASSERT_EQ(host->call.channel->StartSend(), ZEL_S_OK);
        host->Share(false, 1000);
    }
    EXPECT_TRUE(first.Share(true, 4000, "content 2 1"));
    EXPECT_TRUE(second.Share(true, 4000, "content 2 1"));
    first.call.channel->StopSend();
    EXPECT_EQ(second.Share(false, 7000, "content 1 1"), std::nullopt);
    EXPECT_TRUE(second.Share(false, 3000, "content 1 1"));
    KivTesting::SettleConfig();
    EXPECT_EQ(told, "TypeInit1 TypeInit1 TypeSwitch2 TypeSwitch2 End0 TypeSwitch1 ");
}

// Where things happen is outlined, but not in the picture that others read too.
TEST(Sharing, OutlinesWhereThingsHappen) {
    const KivTestScope scope;
    ScreenHost host;
    uint32_t outlined = 0;
    uint32_t pictures = 0;
    const auto preview = KivPtr(new Preview([&](IKivVideoSample* sample) {
        const KivPictureView view = KivViewSample(sample);
        const uint8_t* row = view.planes[0] + view.height / 4 * view.strides[0];
        EXPECT_TRUE(++pictures > 15 || view.planes[0][0] != 255);  // nothing was found yet
        outlined += std::count(row, row + view.width, 255) > 6;
    }));
    host.call.channel->AppendVideoDeliverer(preview.Get());
    KivTesting::SetFeatureToggle(zelStore::EnableAIContentRoIDetect, true);
    ASSERT_EQ(host.call.channel->InitCallID(7), ZEL_S_OK);
    ASSERT_EQ(host.call.channel->StartSend(), ZEL_S_OK);
    const KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
    KivPtr<IKivVideoSample> sample;
    Picture screen;
    for (int i = 0; i < 120; ++i) {
        if (i == 100) {  // the host may switch it off for a while
            EXPECT_GT(std::exchange(outlined, 0), 10u);
            host.Set(KIV_CONTENT_ROI_DETECT_BY_AI, 0);
        } else if (i == 110) {
            EXPECT_EQ(outlined, 0u);
            host.Set(KIV_CONTENT_ROI_DETECT_BY_AI, 1);
        }
        screen = MakePage(640, 360, 1);
        const Picture film = MakePicture(640, 360, i * 3);
        for (int y = 40; y < 240; ++y)
            std::copy_n(film.Plane(0) + y * 640, 400, screen.Plane(0) + y * 640 + 200);
        sample = MakeSample(*pool, screen, 1000 + i * 100);
        host.call.channel->DeliverImage(sample.Get());
        KivTesting::AdvanceTime(100000);
    }
    EXPECT_EQ(outlined, 10u);
    const KivPictureView view = KivViewSample(sample.Get());
    Picture after(640, 360);
    after.CopyFrom(view.planes, static_cast<int>(view.strides[0]), static_cast<int>(view.strides[1]));
    EXPECT_EQ(after, screen);
}

}  // namespace
}  // namespace kivtest
