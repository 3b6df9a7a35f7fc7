/*
 * Checks when a receive channel enlarges decoded pictures, by two or by one and a half, and how
 * good the result is. Most tests attach a Window to the channel of a LoopCall, set the two
 * switches with Allow and read the size of the next picture with SizeShown. A resize travels from
 * Window through the sink that the channel has set there, so the test needn't call the channel for
 * it. EnlargeRoadTest sends whole scenes instead and compares what arrives with the simple scaling
 * of Double.
 */
#include <gtest/gtest.h>

#include "CKivHostLink.h"
#include "IKivVideoRenderer.h"
#include "KivListenStatistics.h"
#include "LoopCall.h"

namespace kivtest {
namespace {

// A window as renderers tell of it; what it would show goes to the call's recorder.
class Window final : public CPnUnknown<IKivVideoRenderer, IKivRenderSinkHolder> {
public:
    explicit Window(KivPictureSize size = {}) : m_size(size) {}

    KivResult DeliverRawImage(const VideoRawDataPack*) override { return ZEL_S_OK; }
    KivResult DeliverImage(IKivVideoSample*) override { return ZEL_S_OK; }
    KivResult AddRenderPicture(uint32_t, const KivRenderPicture*) override { return ZEL_E_NOTIMPL; }
    KivResult RemoveRenderPicture(uint32_t) override { return ZEL_E_NOTIMPL; }
    KivResult GetRenderPictureDesc(uint32_t, KivRenderPicture*) override { return ZEL_E_NOTIMPL; }
    KivResult SetBKColor(uint32_t) override { return ZEL_E_NOTIMPL; }
    KivResult ClearStream() override { return ZEL_E_NOTIMPL; }
    KivResult Lock() override { return ZEL_E_NOTIMPL; }
    KivResult UnLock() override { return ZEL_E_NOTIMPL; }
    KivResult Redraw() override { return ZEL_E_NOTIMPL; }
    KivResult SetAspectRatioMode(uint32_t) override { return ZEL_E_NOTIMPL; }
    KivResult GetAspectRatioMode(uint32_t*) override { return ZEL_E_NOTIMPL; }
    KivResult SetRectForUserScalingMode(const KivRenderRect*, const KivRenderRect*) override {
        return ZEL_E_NOTIMPL;
    }
    KivResult GetRenderSize(uint32_t* width, uint32_t* height) override {
        *width = m_size.width;
        *height = m_size.height;
        return ZEL_S_OK;
    }
    KivResult SetRenderSink(IKivRenderNotifySink* sink) override {
        m_sink.Set(sink);
        return ZEL_S_OK;
    }
    KivResult RemoveRenderSink(IKivRenderNotifySink* sink) override {
        // Names the sink to take out, so that a channel that lets go late leaves in place the sink
        // another channel has set since.
        m_sink.Replace(sink, nullptr);
        return ZEL_S_OK;
    }
    // False: nobody listens.
    bool Resize(KivPictureSize size) {
        // Stored before the sink hears of it, so a listener that asks GetRenderSize from within
        // the call gets the new size.
        m_size = size;
        return m_sink.Call([&](IKivRenderNotifySink& sink) {
            sink.OnRenderSizeChanged(0, 0, static_cast<int32_t>(size.width), static_cast<int32_t>(size.height),
                                     this);
        });
    }

private:
    KivPictureSize m_size;
    CKivHostLink<IKivRenderNotifySink> m_sink;
};

// A consumer of the host's own that draws into a window.
class ForeignWindow final : public CPnUnknown<IKivVideoDeliverer>, public IKivExternalRenderInfoSink {
public:
    KivResult DeliverRawImage(const VideoRawDataPack*) override { return ZEL_S_OK; }
    KivResult DeliverImage(IKivVideoSample*) override { return ZEL_S_OK; }
    // A fixed size, told through another interface than Window's and without news of changes.
    void GetRenderSize(uint32_t* width, uint32_t* height) override {
        *width = 1920;
        *height = 1080;
    }
};

// Sets both switches each time, so nothing is left over from an earlier call. The values are
// widened to 32 bits first, because SetParams gets the address of a uint32_t. A failing ASSERT
// ends only this function, and the test goes on.
void Allow(LoopCall& call, bool by_two, bool by_one_and_a_half) {
    const uint32_t values[]{by_two, by_one_and_a_half};
    ASSERT_EQ(call.receiver->SetParams(KIV_ENABLE_RECEIVER_SIDE_SUPER_RESOLUTION, &values[0], nullptr, 0),
              ZEL_S_OK);
    ASSERT_EQ(call.receiver->SetParams(KIV_ENABLE_SUPERRES_1PT5, &values[1], nullptr, 0), ZEL_S_OK);
}

// The size of the next picture.
std::string SizeShown(LoopCall& call) {
    // Cleared first, so a picture from before the step can't pass for the new one. If none comes
    // in the step, the answer is "nothing", which equals no size.
    call.shown->pictures.clear();
    call.Step();
    if (call.shown->pictures.empty()) return "nothing";
    const KivVideoFormat& format = call.shown->pictures.back().format;
    return std::to_string(format.width) + "x" + std::to_string(format.height);
}

// As hosts hear it: 0 not needed, 1 not done, 2 by two, 5 by one and a half.
uint32_t GetKindTold(LoopCall& call) {
    KivListenStatistics statistics{};
    uint32_t mode = 0;
    call.receiver->GetParams(KIV_LISTEN_CHANNEL_STATISTICS, &mode, &statistics, sizeof(statistics));
    return statistics.super_resolution;
}

class EnlargeTest : public testing::Test {
protected:
    // Microseconds, so the clock starts at 33 seconds. The body runs after m_scope has been set
    // up, since members come first.
    EnlargeTest() { KivTesting::SetTime(33000 * 1000); }

    const KivTestScope m_scope;
    const KivPtr<Window> m_window{new Window};
};

TEST_F(EnlargeTest, SmallPicturesGrowForLargeWindows) {
    struct Step {
        KivPictureSize window;
        const char* by_two;
        const char* by_one_and_a_half;
        const char* by_both;
    };
    // A window's area must exceed the limit, not just reach it. Doubling needs more than twice the
    // picture's area: 640x360 has 230400 pixels, so 960x480 with 460800 is too small and 960x481
    // with 461760 is enough. One and a half needs more than 1.5 times the area: 1280x720 has
    // 921600, and 1280x1080 is exactly 1382400. The pictures of 960x540 and 360x640 grow only with
    // both switches on, and then by two.
    const std::pair<KivPictureSize, std::vector<Step>> kStreams[] = {
        {{640, 360},
         {{{0, 0}, "640x360", "640x360", "640x360"},
          {{1920, 1080}, "1280x720", "640x360", "1280x720"},
          {{960, 480}, "640x360", "640x360", "640x360"},  // twice the area
          {{960, 481}, "1280x720", "640x360", "1280x720"}}},
        {{1280, 720},
         {{{1920, 1080}, "1280x720", "1920x1080", "1920x1080"},
          {{1280, 1080}, "1280x720", "1280x720", "1280x720"},  // one and a half times the area
          {{3840, 2160}, "1280x720", "1920x1080", "1920x1080"}}},
        {{960, 540}, {{{1920, 1080}, "960x540", "960x540", "1920x1080"}}},
        {{360, 640}, {{{1080, 1920}, "360x640", "360x640", "720x1280"}}}};
    for (const auto& [size, steps] : kStreams) {
        LoopCall call(KIV_SOURCE_VIDEO, static_cast<int>(size.width), static_cast<int>(size.height));
        call.receiver->AppendVideoDeliverer(m_window.Get());
        call.shown->keeps = false;
        call.Start();
        call.Steps(2);
        for (const Step& step : steps) {
            SCOPED_TRACE(std::to_string(size.width) + " for " + std::to_string(step.window.width) + "x" +
                         std::to_string(step.window.height));
            m_window->Resize(step.window);
            const std::string plain = std::to_string(size.width) + "x" + std::to_string(size.height);
            Allow(call, false, false);
            EXPECT_EQ(SizeShown(call), plain);
            // With both switches off the channel tells 1 as soon as the window has more area than
            // the picture, well below the limits for enlarging: 960x480 against 640x360 gives 1, a
            // window of 0x0 gives 0.
            EXPECT_EQ(GetKindTold(call), step.window.width * step.window.height > size.width * size.height);
            Allow(call, true, false);
            EXPECT_EQ(SizeShown(call), step.by_two);
            Allow(call, false, true);
            EXPECT_EQ(SizeShown(call), step.by_one_and_a_half);
            // Compares contents, not pointers, since `plain` is a std::string. The steps that grow
            // by one and a half, such as 1280x720 to 1920x1080, must tell 5.
            if (step.by_one_and_a_half != plain) {
                EXPECT_EQ(GetKindTold(call), 5u);
            }
            Allow(call, true, true);
            EXPECT_EQ(SizeShown(call), step.by_both);
        }
        call.receiver->RemoveVideoDeliverer(m_window.Get());
        // Nobody listens any more, but the window keeps this size, so the channel of the next
        // stream first meets a window of 1920x1080.
        EXPECT_FALSE(m_window->Resize({1920, 1080}));
        // Both switches are still on, so the size falls back only because the window is gone.
        EXPECT_EQ(SizeShown(call), std::to_string(size.width) + "x" + std::to_string(size.height));
    }
}

TEST_F(EnlargeTest, AWindowMayGoOnToTheNextStreamFirst) {
    const KivPtr<IKivVideoListenChannel> before = MakeListenChannel(1), next = MakeListenChannel(1);
    before->AppendVideoDeliverer(m_window.Get());
    next->AppendVideoDeliverer(m_window.Get());
    // The window has one sink, by now that of `next`, and this removal must not take it out.
    before->RemoveVideoDeliverer(m_window.Get());
    EXPECT_TRUE(m_window->Resize({1920, 1080})) << "the next one hears of it";
    next->RemoveVideoDeliverer(m_window.Get());
    EXPECT_FALSE(m_window->Resize({640, 360}));
}

// Says in the log when it begins and ends, and why.
TEST_F(EnlargeTest, TheLargestWindowAFullBufferAndAFailureDecide) {
    LoopCall call;
    call.shown->keeps = false;
    const KivPtr<ForeignWindow> foreign(new ForeignWindow);
    // As large as the picture, so this window alone is no reason to enlarge; the foreign one with
    // 1920x1080 is.
    m_window->Resize({640, 360});
    call.receiver->AppendVideoDeliverer(m_window.Get());
    call.receiver->AppendVideoDeliverer(foreign.Get());
    call.Start();
    call.Steps(2);
    KivTesting::KeepLog(7);
    // Takes the log and cuts out the first message on super resolution up to its bracket, or gives
    // an empty string if there is none. Taking empties the log, so each call covers only what was
    // written since the last one.
    const auto log = [] {
        const std::string text = KivTesting::TakeLog();
        const size_t start = text.find("super resolution ");
        return start == text.npos ? "" : text.substr(start, text.find('(', start) - start);
    };
    Allow(call, true, false);
    EXPECT_EQ(SizeShown(call), "1280x720");
    EXPECT_EQ(GetKindTold(call), 2u);
    EXPECT_EQ(log(), "super resolution start! Current resolution ");
    call.receiver->RemoveVideoDeliverer(foreign.Get());
    EXPECT_EQ(SizeShown(call), "640x360");
    EXPECT_EQ(log(), "super resolution end for size! Current resolution ");
    m_window->Resize({1920, 1080});
    EXPECT_EQ(SizeShown(call), "1280x720");
    Allow(call, false, false);
    // Drops the message of the start at 1920x1080. The end is logged with the next picture and not
    // by Allow, or this call would lose it.
    log();
    EXPECT_EQ(SizeShown(call), "640x360");
    EXPECT_EQ(log(), "super resolution end for disabling! Current resolution ");

    Allow(call, true, false);
    // With room for 3 pictures the channel still enlarges. With 2 it shows the picture at its own
    // size rather than dropping it.
    for (const uint32_t frames : {3, 2}) {  // one of them is being decoded
        call.receiver->SetOption(ListenChannelOption_RecvBufferSize, &frames);
        EXPECT_EQ(SizeShown(call), frames == 3 ? "1280x720" : "640x360");
    }
    const uint32_t frames = 90;
    call.receiver->SetOption(ListenChannelOption_RecvBufferSize, &frames);
    // Enlarging comes back by itself once there is room, without another Allow.
    EXPECT_EQ(SizeShown(call), "1280x720");

    // The sender uses the library too, but not now.
    call.Step();
    KivTesting::FailNext("IVideoProcess::Process", static_cast<uint32_t>(VP_RET_FAILED));
    // Lets one picture's time pass without sending a new one, so the failure meets the receiver.
    // The picture is still shown, at its own size.
    KivTesting::AdvanceTime(33000);
    EXPECT_EQ(call.shown->pictures.back().format.width, 640u);
    call.Step();
    // One failure ends enlarging for the pictures after it too.
    EXPECT_EQ(SizeShown(call), "640x360");
    // The same values as before, but setting them again is what makes the channel try anew after a
    // failure.
    Allow(call, true, false);
    EXPECT_EQ(SizeShown(call), "1280x720");
    call.receiver.Reset();
    EXPECT_FALSE(m_window->Resize({640, 360}));
}

// Twice as wide and high, as any window would scale it.
Picture Double(const Picture& picture) {
    Picture result(picture.width * 2, picture.height * 2);
    // Clamps to the edge, so the neighbours outside the picture repeat its border. Only luma is
    // read and filled, which is enough for GetLumaPsnr.
    const auto at = [&](int x, int y) {
        return int{picture.data[std::clamp(y, 0, picture.height - 1) * picture.width +
                                std::clamp(x, 0, picture.width - 1)]};
    };
    for (int y = 0; y < result.height; ++y) {
        // The centre of a doubled pixel lies a quarter of a source pixel off the source's centre,
        // towards the row above for even y and below for odd y: y = 5 takes rows 2 and 3, y = 4
        // takes rows 2 and 1. Each direction thus weighs 3 to 1, together 9, 3, 3 and 1 of 16, and
        // the 8 rounds. A nearest value of 100 among neighbours of 200 gives 2308 / 16 = 144.
        const int row = y / 2, next = row + (y % 2 ? 1 : -1);
        for (int x = 0; x < result.width; ++x) {
            const int column = x / 2, beside = column + (x % 2 ? 1 : -1);
            result.data[y * result.width + x] = static_cast<uint8_t>(
                (9 * at(column, row) + 3 * at(beside, row) + 3 * at(column, next) + at(beside, next) + 8) / 16);
        }
    }
    return result;
}

// H.264 pictures grow inside the decoder; behind it, if the channel may also enlarge by one and a half.
class EnlargeRoadTest : public EnlargeTest, public testing::WithParamInterface<bool> {};

TEST_P(EnlargeRoadTest, KeepsTheSceneAndWhatBelongsToIt) {
    LoopCall call;
    m_window->Resize({1920, 1080});
    call.receiver->AppendVideoDeliverer(m_window.Get());
    const uint32_t on = 1;
    call.sender.channel->SetParams(KIV_ROTATION_IN_TIMESTAMP, &on, nullptr, 0);
    call.sender.channel->SetParams(KIV_SET_IMMERSIVE_ENABLE_SEI, &on, nullptr, 0);
    int32_t place[7]{1920, 1080, 100, 50, 320, 180, 0};
    call.sender.channel->SetParams(KIV_SET_IMMERSIVE_OVERLAP_POS, nullptr, place, sizeof(place));
    call.Start(3000000);

    std::vector<uint8_t> mask(160 * 90);
    for (size_t i = 0; i < mask.size(); ++i) mask[i] = i % 160 < 40 ? 255 : 0;
    std::map<uint32_t, Picture> scenes;  // by time stamp
    constexpr uint32_t kQuarterTurn = 1;
    for (int i = 0; i < 8; ++i) {
        if (i == 2) Allow(call, true, GetParam());  // the first picture is out; its regions hold for the next
        // The two lowest bits of the time stamp carry the rotation, so they are cleared and set to
        // 1: 33066 becomes 33065. The receiver must read 90 degrees from it.
        const uint32_t time = (static_cast<uint32_t>(call.now) & ~3u) | kQuarterTurn;
        const Picture scene = MakePicture(1280, 720, i);
        // Only the halved scene is sent, so the full one remains as the truth to measure the
        // enlarged picture against.
        const KivPtr<IKivVideoSample> sample = MakeSample(*call.pool, Halve(scene), time);
        scenes[time] = scene;
        sample->SaveMask(mask.data(), 160, 90);
        const KivRect people[]{{100, 100, 80, 120}, {400, 90, 90, 130}};
        sample->SetRectListA(people, 2, 1);
        call.Step(sample);
    }

    std::map<uint32_t, Picture> plain;
    Judge judge;
    for (const RtpStack::Received& sent : call.sender.rtp.received[1]) {
        // Decodes what was really sent, so `plain` has the same coding losses as the channel's
        // pictures and differs only in how it was enlarged. Every unit is decoded in order, as
        // later pictures build on earlier ones.
        plain[sent.time_stamp] = Double(judge.Decode(sent.bytes).value());
    }
    ASSERT_GT(call.shown->Count(), 5u);
    for (size_t i = 1; i < call.shown->Count(); ++i) {  // the encoder takes a cut-out only once it runs
        const PictureRecorder::Shown& shown = call.shown->pictures[i];
        const uint32_t time = shown.format.timestamp;
        SCOPED_TRACE(time);
        // Checked before the lookups below, because operator[] would add an empty picture for an
        // unknown time.
        ASSERT_TRUE(scenes.contains(time) && plain.contains(time));
        EXPECT_EQ(shown.format.rotation, 90u);
        ASSERT_EQ(shown.picture.width, 1280);
        // The enlarged picture may be at most 0.1 dB worse than simple scaling.
        EXPECT_GT(GetLumaPsnr(shown.picture, scenes[time]), GetLumaPsnr(plain[time], scenes[time]) - 0.1);
        for (const int plane : {1, 2}) {
            int error = 0;
            for (int k = 0; k < 640 * 360; ++k)
                error += std::abs(shown.picture.Plane(plane)[k] - scenes[time].Plane(plane)[k]);
            EXPECT_LT(error / (640.0 * 360), 3) << plane;
        }
        // The mask comes back at its own 160x90, byte for byte, although the picture grew.
        EXPECT_EQ(shown.mask, mask);
        EXPECT_EQ(shown.position.x, 100);
        ASSERT_EQ(shown.regions.size(), 3u);  // a frame around all, then each
        // Regions grow with the picture: the second person, at 400 and 130 high in the halved
        // scene, is now at 800 and 260 high, give or take what coding the regions costs.
        EXPECT_NEAR(shown.regions[2].x, 800, 8);
        EXPECT_NEAR(shown.regions[2].height, 260, 8);
    }
}

INSTANTIATE_TEST_SUITE_P(Roads, EnlargeRoadTest, testing::Bool());

}  // namespace
}  // namespace kivtest
