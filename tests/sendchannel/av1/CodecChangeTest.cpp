#include <gtest/gtest.h>

#include <memory>

#include "AV1Judge.h"
#include "SendHost.h"

namespace kivtest {
namespace {

// What a viewer has for one codec.
class ViewersDecoder {
public:
    explicit ViewersDecoder(uint32_t codec) : m_codec(codec) {}
    bool Takes(uint32_t codec) const { return codec == m_codec; }
    // Of RGB only what is in the luma plane otherwise.
    std::optional<Picture> Decode(const Bytes& picture, bool rgb) {
        if (m_codec == KIV_RTP_H264) return m_h264.Decode(picture);
        if (!rgb) return m_av1.Decode(picture);
        const std::optional<RgbPicture> colors = m_av1.DecodeRgb(picture);
        if (!colors) return {};
        Picture shown(colors->width, colors->height);
        std::ranges::copy(colors->planes[1], shown.data.begin());
        return shown;
    }

private:
    const uint32_t m_codec;
    Judge m_h264;
    AV1Judge m_av1;
};

struct AV1Viewer {
    uint32_t height;  // of his window
    bool takes_av1 = true;
};

class CodecChange : public testing::Test {
protected:
    CodecChange() { KivTesting::SetTime(m_now * 1000); }
    // The viewers' numbers are 1, 2 and so on.
    static void Watch(SendCall& call, const std::vector<AV1Viewer>& viewers) {
        std::vector<Viewer> windows;
        for (uint8_t vid = 1; const AV1Viewer& viewer : viewers)
            windows.push_back({vid++, viewer.height * 16 / 9, viewer.height, 4000000, 30, viewer.takes_av1});
        ASSERT_EQ(SetViewers(*call.channel, windows), ZEL_S_OK);
    }
    static void Set(SendCall& call, uint32_t id, uint32_t value) {
        ASSERT_EQ(call.channel->SetParams(id, &value, nullptr, 0), ZEL_S_OK);
    }
    void Deliver(SendCall& call, int count) {
        static std::map<int, Picture> scenes;  // by their height
        Picture& scene = scenes[m_height];
        if (scene.data.empty()) scene = MakePicture(m_height * 16 / 9, m_height, 0);
        for (int i = 0; i < count; ++i) {
            DrawNumber(scene, static_cast<uint32_t>(m_now / 100));
            call.Deliver(scene, m_now);
            m_now += 100;
            KivTesting::AdvanceTime(100000);
        }
    }
    // What each viewer gets of the next pictures: codec and height. He must be able to show all of them.
    std::string See(SendCall& call, bool rgb = false) {
        constexpr int kPictures = 5;
        for (auto& [vid, pictures] : call.rtp.received) pictures.clear();
        Deliver(call, kPictures);
        std::string seen;
        for (const auto& [vid, pictures] : call.rtp.received) {
            if (pictures.empty()) continue;
            EXPECT_EQ(pictures.size(), size_t{kPictures}) << int{vid};
            const uint32_t codec = pictures[0].codec;
            std::unique_ptr<ViewersDecoder>& decoder = m_decoders[vid];
            if (!decoder || !decoder->Takes(codec)) decoder = std::make_unique<ViewersDecoder>(codec);
            int height = 0;
            for (const RtpStack::Received& picture : pictures) {
                EXPECT_EQ(picture.codec, codec);
                EXPECT_EQ(picture.codec, call.rtp.codecs[vid]) << "the stack was told of another one";
                const std::optional<Picture> shown = decoder->Decode(picture.bytes, rgb);
                EXPECT_TRUE(shown) << int{vid} << " at " << picture.time_stamp;
                if (!shown) continue;
                EXPECT_EQ(ReadNumber(*shown), picture.time_stamp / 100) << int{vid};
                height = shown->height;
            }
            seen += (codec == KIV_RTP_AV1 ? "a" : "h") + std::to_string(height) + " ";
        }
        return seen;
    }

    KivTestScope m_scope;
    std::map<uint8_t, std::unique_ptr<ViewersDecoder>> m_decoders;
    uint64_t m_now = 50000;
    int m_height = 720;  // of what is sent
};

TEST_F(CodecChange, EveryViewerSeesEveryPicture) {
    KivTesting::SetFeatureToggle(zelStore::EnableAV1MainVideo, true);
    KivTesting::SetFeatureToggle(zelStore::EnableAV1VideoSimul, true);
    const struct {
        KivVideoSourceType type;
        uint32_t height;
        std::vector<std::string> seen;  // after each step
    } sources[]{
        {KIV_SOURCE_SHARE, 360, {"a360 a360 ", "h360 h360 h360 ", "a360 a360 ", "h360 h360 ", "a360 a360 "}},
        {KIV_SOURCE_SHARE_HIGH_FPS,
         720,
         {"a720 a720 ", "h720 h720 h720 ", "a720 h360 ", "h720 h360 ", "a720 h360 "}},
        {KIV_SOURCE_VIDEO, 360, {"a360 a360 ", "h360 h360 h360 ", "a360 a180 ", "h360 h180 ", "a360 a180 "}},
    };
    for (const auto& source : sources) {
        const uint32_t height = source.height;
        m_height = static_cast<int>(height);
        m_decoders.clear();
        SendCall call(source.type);
        Set(call, KIV_VIDEO_ENABLE_AV1, 1);
        Set(call, KIV_VIDEO_ENABLE_AV1_RGB_ENCODING, 1);
        ASSERT_EQ(call.channel->StartSend(), ZEL_S_OK);
        const std::function<void()> steps[]{
            [&] { Watch(call, {{height}, {height}}); },
            [&] { Watch(call, {{height}, {height}, {height, false}}); },
            [&] { Watch(call, {{height}, {180}}); },
            [&] { Set(call, KIV_VIDEO_ENABLE_AV1, 0); },
            [&] { Set(call, KIV_VIDEO_ENABLE_AV1, 1); },
        };
        for (size_t i = 0; i < std::size(steps); ++i) {
            SCOPED_TRACE(testing::Message() << source.type << ", step " << i);
            // Only AV1 codes a shared screen in its own colours.
            const bool rgb = source.type == KIV_SOURCE_SHARE && source.seen[i][0] == 'a';
            call.notices.Take();
            steps[i]();
            EXPECT_EQ(See(call, rgb), source.seen[i]);
            EXPECT_EQ(call.notices.Count("rgb " + std::to_string(rgb)), source.type == KIV_SOURCE_SHARE);
            const KivEncodeParam& told = call.notices.param;
            for (int32_t k = 0; k < told.mode_num; ++k)
                EXPECT_EQ(ConvertCodeType(told.codec_array[k]), call.rtp.codecs[told.vids[k].aVidArray[0]]);
        }
    }
}

TEST_F(CodecChange, ASharedScreensColoursFollowTheHostAtOnce) {
    m_height = 360;
    SendCall call(KIV_SOURCE_SHARE);
    Set(call, KIV_VIDEO_ENABLE_AV1, 1);
    Watch(call, {{360}});
    ASSERT_EQ(call.channel->StartSend(), ZEL_S_OK);
    for (const bool rgb : {false, true, false}) {
        Set(call, KIV_VIDEO_ENABLE_AV1_RGB_ENCODING, rgb);
        EXPECT_EQ(See(call, rgb), "a360 ") << rgb;
    }
}

// He gets a larger picture where there is none for thumbnails, and so AV1.
TEST_F(CodecChange, AThumbnailsViewerIsToldWhatLeaves) {
    KivTesting::SetFeatureToggle(zelStore::EnableAV1MainVideo, true);
    m_height = 360;
    SendCall call;
    Set(call, KIV_VIDEO_ENABLE_AV1, 1);
    Set(call, KIV_DISABLE_90P, 1);
    KivSubscribedStreams viewers =
        Subscribe({{1, 640, 360, 4'000'000, 30, true}, {2, 160, 90, 400'000, 30, true}});
    viewers.stStream[1].maxPicSize = viewers.stStream[0].maxPicSize;
    viewers.stStream[1].MaxDecodeRate = viewers.stStream[0].MaxDecodeRate;
    ASSERT_EQ(call.channel->StartSend(), ZEL_S_OK);
    KivTesting::SetFeatureToggle(zelStore::EnableAV1VideoSimul, true);  // hosts may learn it late
    ASSERT_EQ(call.channel->SetParams(KIV_SUBSCRIBE_MULTI_STREAM, nullptr, &viewers, sizeof(viewers)),
              ZEL_S_OK);
    EXPECT_EQ(See(call), "a360 a180 ");
}

// Hosts may forbid AV1 while it is sent.
TEST_F(CodecChange, TheStackHearsOfH264WhereAV1IsForbidden) {
    KivTesting::SetFeatureToggle(zelStore::EnableAV1MainVideo, true);
    m_height = 360;
    SendCall call;
    Set(call, KIV_VIDEO_ENABLE_AV1, 1);
    Watch(call, {{360}});
    ASSERT_EQ(call.channel->StartSend(), ZEL_S_OK);
    EXPECT_EQ(See(call), "a360 ");
    KivTesting::SetFeatureToggle(zelStore::EnableAV1MainVideo, false);
    Watch(call, {{360}, {360}});
    EXPECT_EQ(See(call), "h360 h360 ");
}

// Also when the codecs were changed under the streams.
TEST_F(CodecChange, AKeyFrameIsForTheStreamThatWasMeant) {
    KivTesting::SetFeatureToggle(zelStore::EnableAV1MainVideo, true);
    KivTesting::SetFeatureToggle(zelStore::EnableAV1VideoSimul, true);
    for (const auto type : {KIV_SOURCE_VIDEO, KIV_SOURCE_SHARE_HIGH_FPS}) {
        SendCall call(type);
        m_height = type == KIV_SOURCE_VIDEO ? 360 : 720;
        Watch(call, {{static_cast<uint32_t>(m_height)}, {180}});  // two streams of different sizes
        ASSERT_EQ(call.channel->StartSend(), ZEL_S_OK);
        for (const bool av1 : {true, false, true}) {
            Set(call, KIV_VIDEO_ENABLE_AV1, av1);
            Deliver(call, 5);
            for (const uint8_t meant : {1, 2}) {
                SCOPED_TRACE(testing::Message() << type << " " << av1 << " " << int{meant});
                const RtpStack::Received last = call.rtp.received[meant].back();
                EXPECT_EQ(last.codec == KIV_RTP_AV1, av1 && (meant == 1 || type == KIV_SOURCE_VIDEO));
                for (auto& [vid, pictures] : call.rtp.received) pictures.clear();
                call.channel->ForceKeyFrame(false, last.resolution_idx, last.rtp_time_stamp, KIV_KEY_FRAME_PLI);
                Deliver(call, 6);
                for (const auto& [vid, pictures] : call.rtp.received) {
                    EXPECT_EQ(
                        std::ranges::count_if(pictures, [](const auto& it) { return it.key_picture != 0; }),
                        vid == meant)
                        << int{vid};
                }
            }
        }
    }
}

// Where pictures come too slowly, and the line is poor too, they are made smaller.
TEST_F(CodecChange, ASlowScreenGetsSmaller) {
    SendCall call(KIV_SOURCE_SHARE_HIGH_FPS);
    Set(call, KIV_VIDEO_ENABLE_AV1, 1);
    Watch(call, {{720}});
    SetUplink(*call.channel, 250000);
    ASSERT_EQ(call.channel->StartSend(), ZEL_S_OK);
    const auto see = [&] {  // as a viewer who has just come
        m_decoders.clear();
        call.channel->ForceKeyFrame(true, kAllResolutions, 0, KIV_KEY_FRAME_PLI);
        return See(call);
    };
    EXPECT_EQ(see(), "a720 ");
    m_now += 3'600'000;  // the machine sleeps
    KivTesting::SetTime(m_now * 1000);
    EXPECT_EQ(see(), "a720 ");
    for (int i = 0; i < 12; ++i) {
        Deliver(call, 1);
        m_now += 1000;
        KivTesting::AdvanceTime(1000000);
    }
    EXPECT_EQ(see(), "a480 ");
}

// The encoder's library may be missing or broken on this machine.
TEST_F(CodecChange, FallsBackWhereThereIsNoEncoder) {
    m_height = 360;
    SendCall call(KIV_SOURCE_SHARE);
    Set(call, KIV_VIDEO_ENABLE_AV1, 1);
    Watch(call, {{360}});
    KivTesting::FailNext("libqorenc.dll", 126, 1000);
    ASSERT_EQ(call.channel->StartSend(), ZEL_S_OK);
    EXPECT_EQ(See(call), "h360 ");
    call.channel->StopSend();
    KivTesting::FailNext("libqorenc.dll", 126, 0);
    ASSERT_EQ(call.channel->StartSend(), ZEL_S_OK);
    EXPECT_EQ(See(call), "a360 ");

    // One that fails is the host's to switch off.
    KivTesting::FailNext("av1_encoder_run", 7, 1000);
    call.notices.Take();
    Deliver(call, 3);
    EXPECT_GT(call.notices.Count("failure"), 0);
    Set(call, KIV_VIDEO_ENABLE_AV1, 0);
    EXPECT_EQ(See(call), "h360 ");
}

// A host that sets the streams itself is told what they became.
TEST_F(CodecChange, TellsOfTheCodecThatIsSent) {
    KivSourceChannelConfig config = KivDefaultSourceConfig();
    config.kind = 7;
    config.output_num = 1;
    config.outputs[0].codec_type = KIV_CODEC_AV1;
    config.outputs[0].width = 640;
    config.outputs[0].height = 360;
    config.outputs[0].frame_rate = 30;
    config.outputs[0].bitrate = 500000;
    for (const bool missing : {true, false}) {
        KivTesting::FailNext("libqorenc.dll", 126, missing ? 1000 : 0);
        NotifyRecorder host;
        const KivPtr<CKivVideoSourceChannel> channel = MakeSourceChannel(KIV_SOURCE_FILE, 1000, 1);
        channel->SetNotifySink(&host);
        ASSERT_EQ(channel->SetConfigParams(&config), ZEL_S_OK);
        EXPECT_EQ(host.param.codec_array[0], missing ? KIV_CODEC_H264 : KIV_CODEC_AV1);
        ASSERT_EQ(channel->SetConfigParams(&config), ZEL_S_OK);
        EXPECT_EQ(host.Count("param"), 1);  // nothing new
    }
}

}  // namespace
}  // namespace kivtest
