#include <gtest/gtest.h>

#include <functional>

#include "CKivEncoderCreateParam.h"
#include "EngineHost.h"
#include "FailingAllocation.h"
#include "H264Units.h"
#include "IKivAIBasedContentDetectionEngine.h"
#include "IKivPortraitFilter.h"
#include "IKivVideoGestureFilter.h"
#include "IKivVideoProcessing.h"
#include "KivClientSettings.h"
#include "KivTesting.h"
#include "KoSingleton.h"
#include "SilentDecoderSink.h"

namespace kivtest {
namespace {

class SilentEncoderSink final : public IKivEncoderSink {
public:
    void OnEncodeParamChanged(uint32_t, uint32_t, float, uint32_t, uint32_t, float) override {}
    void OnCaptureFrameRateChanged(float) override {}
    void OnEncoderOutputBytesInfo(const KivOutputBytesInfo*) override {}
    void OnEncoderIDRFrame(uint32_t, uint32_t) override {}
    void OnEncodeContentChanged(uint32_t, uint32_t) override {}
};

// Whatever allocation fails, the host gets an answer and no exception, and nothing is left behind.
TEST(Memory, FactoriesAnswerWhenItIsShort) {
    const KivTestScope scope;
    KivTesting::KeepLog(-1);
    KivPtr<IKivEngine> engine;
    ASSERT_EQ(TorvaKivCreateEngine(engine.Out()), ZEL_S_OK);
    KivEncodeParam record{};
    record.mode_num = record.stream_count = 1;
    record.encode_width[0] = 320;
    record.encode_height[0] = 180;
    record.encode_frame_rate[0] = 30;
    record.max_target_bitrate[0] = record.max_bitrate[0] = 300'000;
    record.uProfileLevelIdc[0] = 66 << 16 | 31;
    SilentEncoderSink encoder_sink;
    SilentDecoderSink decoder_sink;
    const auto make_encoder = [&](uint32_t ware_type) {
        const CKivEncoderCreateParam create{};
        return TorvaKivCreateVideoEncoder(&record, &ware_type, &encoder_sink, &create);
    };

    const struct {
        const char* what;
        std::function<IPnUnknown*()> make;  // null: not made
    } cases[] = {
        {"engine",
         [] {
             KivPtr<IKivEngine> made;
             TorvaKivCreateEngine(made.Out());
             return made.Detach();
         }},
        {"send channel",
         [&] {
             KivPtr<IKivVideoSourceChannel> made;
             engine->CreateVideoSourceChannel(1, 0, KIV_SOURCE_VIDEO, nullptr, made.Out());
             return made.Detach();
         }},
        {"receive channel",
         [&] {
             KivPtr<IKivVideoListenChannel> made;
             engine->CreateVideoListenChannel(1, 1, zel::ZelI420, KIV_CODEC_H264, 0, nullptr, made.Out());
             return made.Detach();
         }},
        {"processing",
         [] {
             KivPtr<IKivVideoProcessing> made;
             TorvaKivCreateVideoProcessing(zel::ZelI420, nullptr, made.Out(), false);
             return made.Detach();
         }},
        {"portrait filter",
         [] {
             KivPtr<IKivPortraitFilter> made;
             TorvaKivCreatePortraitFilter(made.Out(), false);
             return made.Detach();
         }},
        {"content detection",
         [] {
             KivPtr<IKivAIBasedContentDetectionEngine> made;
             KivCreateAiBasedContentDetectionEngine(made.Out(), nullptr, nullptr, 0);
             return made.Detach();
         }},
        {"gesture filter",
         [] {
             KivPtr<IKivVideoGestureFilter> made;
             TorvaKivCreateGestureFilter(made.Out());
             return made.Detach();
         }},
        {"encoder", [&] { return make_encoder(0); }},
        {"multi encoder", [&] { return make_encoder(2); }},
        {"decoder",
         [&] { return TorvaKivCreateVideoDecoder(zel::ZelI420, KIV_CODEC_H264, 0, &decoder_sink, nullptr); }}};
    for (const auto& one : cases) {
        IPnUnknown* made = nullptr;
        bool failed = true;
        for (int successes = 0; failed; ++successes) {
            if (made) made->Release();  // without what failed
            KoCleanUp();                // what a process has only once is made anew
            {
                const FailingAllocation allocation(successes);
                ASSERT_NO_THROW(made = one.make()) << one.what << ", allocation " << successes;
            }
            failed = FailingAllocation::Failed();
        }
        ASSERT_NE(made, nullptr) << one.what;
        made->Release();
    }
    // The object that is asked for cameras
    IKivEnumVideoCapDevice* cameras = nullptr;
    const FailingAllocation allocation(0);
    EXPECT_EQ(TorvaKivCreateEnumVideoCapDevice(0, &cameras), ZEL_E_PLATFORM);
}

// Neither do calls to channels throw, and their ends need no memory.
TEST(Memory, ChannelsAnswerWhenItIsShort) {
    const KivTestScope scope;
    KivTesting::KeepLog(-1);
    KivPtr<IKivEngine> engine;
    ASSERT_EQ(TorvaKivCreateEngine(engine.Out()), ZEL_S_OK);
    const KivPtr<PictureCounter> window(new PictureCounter);
    DirectLink link;

    // Each step with another allocation that fails, until there is none left.
    const auto run = [](
                         const char* step, const std::function<void()>& call,
                         const std::function<void()>& prepare, const std::function<void()>& check = [] {}) {
        int successes = 0;
        do {
            SCOPED_TRACE(testing::Message() << step << ", allocation " << successes);
            prepare();
            {
                const FailingAllocation allocation(successes);
                ASSERT_NO_THROW(call());
            }
            check();
            ++successes;
        } while (FailingAllocation::Failed());
    };
    KivPtr<IKivVideoSourceChannel> source;
    const auto begin_sending = [&] {
        engine->CreateVideoSourceChannel(1, 0, KIV_SOURCE_VIDEO, nullptr, source.Out());
    };
    const auto send = [&] { StartSending(*source, link); };
    const auto end_sending = [&] { source.Reset(); };
    run("send", send, begin_sending);
    run("end sending", end_sending, [&] { begin_sending(), send(); });

    KivPtr<IKivVideoListenChannel> listener;
    uint32_t thread_mode = 1;
    const auto begin_listening = [&] {
        engine->CreateVideoListenChannel(2, thread_mode, zel::ZelI420, KIV_CODEC_H264, 0, nullptr,
                                         listener.Out());
    };
    const auto show = [&] { listener->AppendVideoDeliverer(window.Get()); };
    const auto hide = [&] { listener->RemoveVideoDeliverer(window.Get()); };
    const auto start = [&] { listener->Start(); };
    const auto ask = [&] {
        char report[4096];
        listener->QueryMetrics(0, report, sizeof(report));
    };
    Bytes picture;
    for (const Bytes& part : {kPositionUnit, kSpsWithColours, kPicture}) {
        picture.insert(picture.end(), part.begin(), part.end());
    }
    KivEncodedUnit unit{};
    unit.codec = KIV_RTP_H264;
    unit.data = picture.data() + 4;
    unit.length = static_cast<uint32_t>(picture.size() - 4);
    unit.marker = 1;
    const auto receive = [&] {
        unit.rtp_time_stamp += 3000;
        link.SendMediaData(&unit);
    };
    const auto stop = [&] { listener->Stop(); };
    const auto end_listening = [&] { listener.Reset(); };
    run("show", show, begin_listening);
    run("hide", hide, [&] { begin_listening(), show(); });
    run("start", start, begin_listening);
    run("ask", ask, begin_listening);
    const auto listen = [&] { begin_listening(), show(), start(), listener->SetRTPChannel(&link); };
    run("stop", stop, listen);
    run("end listening", end_listening, listen);
    thread_mode = 0;  // decodes on this thread
    run("receive", receive, listen, [&] {
        const int before = window->Count();
        receive();
        EXPECT_GT(window->Count(), before) << "the stream goes on";
    });
}

}  // namespace
}  // namespace kivtest
