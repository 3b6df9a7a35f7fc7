#include <gtest/gtest.h>

#include <memory>

#include "CKivH264SvcEncoder.h"
#include "HostEncoder.h"
#include "KivEncoderMakers.h"
#include "SendHost.h"

namespace kivtest {
namespace {

// Stands for an AV1 encoder: codes H.264 and calls it AV1.
class NamedAV1 final : public HostEncoder, private IKivDataSink {
public:
    static IKivEncoder* Make(const KivEncodeParam* param, IKivEncoderSink* sink) {
        if (s_missing) return nullptr;
        const KivEncodeParam record = AsH264(*param);
        const KivPtr<IKivEncoder> coder = KivAdopt(CreateKivH264Encoder(&record, sink));
        return KivPtr<IKivEncoder>(new NamedAV1(coder.Get())).Detach();
    }

    KivResult SetEncodeParam(const KivEncodeParam* param) override {
        const KivEncodeParam record = AsH264(*param);
        return HostEncoder::SetEncodeParam(&record);
    }
    KivResult SetDataSink(IKivDataSink* sink) override {
        m_sink = sink;
        return HostEncoder::SetDataSink(sink ? this : nullptr);
    }
    KivResult EncodeKeyFrame(uint32_t flag, int32_t) override { return HostEncoder::EncodeKeyFrame(flag, -1); }
    KivResult EncodeFrame(IKivVideoSample* sample) override {
        return s_failing ? ZEL_E_VIDEO_AV1_ENCODE : HostEncoder::EncodeFrame(sample);
    }

    static inline bool s_missing = false;
    static inline bool s_failing = false;

private:
    explicit NamedAV1(IKivEncoder* coder) : HostEncoder(coder) {}
    static KivEncodeParam AsH264(KivEncodeParam record) {
        std::ranges::fill(record.codec_array, uint32_t{KIV_CODEC_H264});
        return record;
    }
    KivResult OnOutputData(const KivEncodedOutput* output) override {
        KivEncodedOutput named = *output;
        named.codec_type = KIV_CODEC_AV1;
        return m_sink->OnOutputData(&named);
    }
    KivResult GetMetadataUnit(uint32_t kind, const KivEncodedOutput* output, KivMetadataUnit* unit) override {
        return m_sink->GetMetadataUnit(kind, output, unit);
    }

    IKivDataSink* m_sink = nullptr;
};

struct AV1Viewer {
    uint32_t height;  // of his window
    bool takes_av1 = true;
};

class CodecChange : public testing::Test {
protected:
    CodecChange() {
        KivTesting::SetTime(m_now * 1000);
        NamedAV1::s_missing = NamedAV1::s_failing = false;
    }
    // The viewers' numbers are 1, 2 and so on.
    static void Watch(SendCall& call, const std::vector<AV1Viewer>& viewers) {
        std::vector<Viewer> windows;
        for (uint8_t vid = 1; const AV1Viewer& viewer : viewers)
            windows.push_back({vid++, viewer.height * 16 / 9, viewer.height, 4000000});
        KivSubscribedStreams streams = Subscribe(windows);
        for (size_t i = 0; i < viewers.size(); ++i) {
            if (!viewers[i].takes_av1) continue;
            streams.stStream[i].level = 8;
            streams.stStream[i].maxPicSize = windows[i].width * windows[i].height;
            streams.stStream[i].MaxDecodeRate = uint64_t{streams.stStream[i].maxPicSize} * 30;
        }
        ASSERT_EQ(call.channel->SetParams(KIV_SUBSCRIBE_MULTI_STREAM, nullptr, &streams, sizeof(streams)),
                  ZEL_S_OK);
    }
    static void Set(SendCall& call, uint32_t id, uint32_t value) {
        ASSERT_EQ(call.channel->SetParams(id, &value, nullptr, 0), ZEL_S_OK);
    }
    void Deliver(SendCall& call, int count) {
        for (int i = 0; i < count; ++i) {
            call.Deliver(MakePicture(1920, 1080, m_picture++), m_now);
            m_now += 100;
            KivTesting::AdvanceTime(100000);
        }
    }
    // What each viewer gets of the next pictures: codec and height. He must be able to show all of them.
    std::string See(SendCall& call) {
        constexpr int kPictures = 5;
        for (auto& [vid, pictures] : call.rtp.received) pictures.clear();
        Deliver(call, kPictures);
        std::string seen;
        for (const auto& [vid, pictures] : call.rtp.received) {
            if (pictures.empty()) continue;
            EXPECT_EQ(pictures.size(), size_t{kPictures}) << int{vid};
            Decoder& decoder = m_decoders[vid];
            if (std::exchange(decoder.codec, pictures[0].codec) != pictures[0].codec)
                decoder.judge = std::make_unique<Judge>();
            int height = 0;
            for (const RtpStack::Received& picture : pictures) {
                const std::optional<Picture> shown = decoder.judge->Decode(picture.bytes);
                EXPECT_TRUE(shown) << int{vid} << " at " << picture.time_stamp;
                if (shown) height = shown->height;
                EXPECT_EQ(picture.codec, pictures[0].codec);
                EXPECT_EQ(picture.codec, call.rtp.codecs[vid]) << "the stack was told of another one";
            }
            seen += (pictures[0].codec == KIV_RTP_AV1 ? "a" : "h") + std::to_string(height) + " ";
        }
        return seen;
    }

    struct Decoder {  // of a viewer; a new one for each codec
        uint32_t codec = KIV_RTP_NO_CODEC;
        std::unique_ptr<Judge> judge;
    };

    KivTestScope m_scope;
    std::map<uint8_t, Decoder> m_decoders;
    uint64_t m_now = 50000;
    int m_picture = 0;
};

TEST_F(CodecChange, EveryViewerSeesEveryPicture) {
    KivTesting::SetFeatureToggle(zelStore::EnableAV1MainVideo, true);
    KivTesting::SetFeatureToggle(zelStore::EnableAV1VideoSimul, true);
    const struct {
        KivVideoSourceType type;
        std::vector<std::string> seen;  // after each step
    } sources[]{
        {KIV_SOURCE_SHARE,
         {"a1080 a1080 ", "h1080 h1080 h1080 ", "a1080 a1080 ", "h1080 h1080 ", "a1080 a1080 "}},
        {KIV_SOURCE_SHARE_HIGH_FPS,
         {"a720 a720 ", "h720 h720 h720 ", "a720 h360 ", "h720 h360 ", "a720 h360 "}},
        {KIV_SOURCE_VIDEO, {"a720 a720 ", "h720 h720 h720 ", "a720 a180 ", "h720 h180 ", "a720 a180 "}},
    };
    for (const auto& source : sources) {
        m_decoders.clear();
        SendCall call(source.type);
        Set(call, KIV_VIDEO_ENABLE_AV1, 1);
        Set(call, KIV_VIDEO_ENABLE_AV1_RGB_ENCODING, 1);
        ASSERT_EQ(call.channel->StartSend(), ZEL_S_OK);
        const std::function<void()> steps[]{
            [&] { Watch(call, {{1080}, {1080}}); },      [&] { Watch(call, {{1080}, {1080}, {1080, false}}); },
            [&] { Watch(call, {{1080}, {180}}); },       [&] { Set(call, KIV_VIDEO_ENABLE_AV1, 0); },
            [&] { Set(call, KIV_VIDEO_ENABLE_AV1, 1); },
        };
        for (size_t i = 0; i < std::size(steps); ++i) {
            SCOPED_TRACE(testing::Message() << source.type << ", step " << i);
            call.notices.Take();
            steps[i]();
            EXPECT_EQ(See(call), source.seen[i]);
            // Only AV1 codes a shared screen in its own colours.
            const std::string rgb = "rgb " + std::to_string(source.seen[i][0] == 'a');
            EXPECT_EQ(call.notices.Count(rgb), source.type == KIV_SOURCE_SHARE);
        }
    }
}

// The encoder's library may be missing or broken on this machine.
TEST_F(CodecChange, FallsBackWhereThereIsNoEncoder) {
    SendCall call(KIV_SOURCE_SHARE);
    Set(call, KIV_VIDEO_ENABLE_AV1, 1);
    Watch(call, {{1080}});
    NamedAV1::s_missing = true;
    ASSERT_EQ(call.channel->StartSend(), ZEL_S_OK);
    EXPECT_EQ(See(call), "h1080 ");
    call.channel->StopSend();
    NamedAV1::s_missing = false;
    ASSERT_EQ(call.channel->StartSend(), ZEL_S_OK);
    EXPECT_EQ(See(call), "a1080 ");

    // One that fails is the host's to switch off.
    NamedAV1::s_failing = true;
    call.notices.Take();
    Deliver(call, 3);
    EXPECT_GT(call.notices.Count("failure"), 0);
    Set(call, KIV_VIDEO_ENABLE_AV1, 0);
    EXPECT_EQ(See(call), "h1080 ");
}

// A host that sets the streams itself is told what they became.
TEST_F(CodecChange, TellsOfTheCodecThatIsSent) {
    struct Host final : NotifyRecorder {
        KivResult OnSourceParameterChanged(uint32_t, uint32_t kind, uint64_t value) override {
            if (kind == KIV_SOURCE_CHANNEL_ENCODED_PARAMETER)
                codec_type = reinterpret_cast<const KivEncodeParam*>(value)->codec_array[0];
            return ZEL_S_OK;
        }
        uint32_t codec_type = ~0u;
    };
    KivSourceChannelConfig config = KivDefaultSourceConfig();
    config.kind = 7;
    config.output_num = 1;
    config.outputs[0].codec_type = KIV_CODEC_AV1;
    config.outputs[0].width = 640;
    config.outputs[0].height = 360;
    config.outputs[0].frame_rate = 30;
    config.outputs[0].bitrate = 500000;
    for (const bool missing : {true, false}) {
        NamedAV1::s_missing = missing;
        Host host;
        const KivPtr<CKivVideoSourceChannel> channel = MakeSourceChannel(KIV_SOURCE_FILE, 1000, 1);
        channel->SetNotifySink(&host);
        ASSERT_EQ(channel->SetConfigParams(&config), ZEL_S_OK);
        EXPECT_EQ(host.codec_type, uint32_t{missing ? KIV_CODEC_H264 : KIV_CODEC_AV1});
        host.codec_type = ~0u;
        ASSERT_EQ(channel->SetConfigParams(&config), ZEL_S_OK);
        EXPECT_EQ(host.codec_type, ~0u);  // nothing new
    }
}

}  // namespace
}  // namespace kivtest

// Takes the place of the engine's own, which the linker then leaves out.
namespace torva {
const KivEncoderMakers kKivEncoderMakers{CreateKivH264Encoder, kivtest::NamedAV1::Make, nullptr};
}
