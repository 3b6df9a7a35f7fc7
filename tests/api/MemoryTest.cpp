#include <gtest/gtest.h>

#include <functional>

#include "CKivEncoderCreateParam.h"
#include "ColorPicture.h"
#include "EngineHost.h"
#include "FailingAllocation.h"
#include "H264Units.h"
#include "IKivAIBasedContentDetectionEngine.h"
#include "IKivMultiVideoProcessing.h"
#include "IKivPortraitFilter.h"
#include "IKivTranscoder.h"
#include "IKivTranscoderEngine.h"
#include "IKivVideoGestureFilter.h"
#include "IKivVideoProcessing.h"
#include "IKivVideoProvider.h"
#include "IKivVideoRenderer.h"
#include "KivClientSettings.h"
#include "KivCompositeParam.h"
#include "KivScreen.h"
#include "KivTesting.h"
#include "KivTranscoderParam.h"
#include "KivVideoEffectOption.h"
#include "KoSingleton.h"
#include "MakeAllocator.h"
#include "SilentDecoderSink.h"
#include "windows.h"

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

// Makes each call with another allocation that fails, until there is none left: then it succeeds.
template <class Call>
void Starve(const char* step, Call call, const std::function<void()>& prepare = {},
            const std::function<void()>& check = {}) {
    SCOPED_TRACE(step);
    KivResult result = ZEL_S_OK;
    int successes = 0;
    do {
        SCOPED_TRACE(testing::Message() << "allocation " << successes);
        if (prepare) prepare();
        {
            const FailingAllocation allocation(successes);
            if constexpr (std::is_void_v<std::invoke_result_t<Call>>) {
                ASSERT_NO_THROW(call());
            } else {
                ASSERT_NO_THROW(result = call());
            }
        }
        if (check) check();
        ++successes;
    } while (FailingAllocation::Failed());
    EXPECT_EQ(result, ZEL_S_OK);
}

// Neither do calls to channels throw, and their ends need no memory.
TEST(Memory, ChannelsAnswerWhenItIsShort) {
    const KivTestScope scope;
    KivTesting::KeepLog(-1);
    KivPtr<IKivEngine> engine;
    ASSERT_EQ(TorvaKivCreateEngine(engine.Out()), ZEL_S_OK);
    const KivPtr<PictureCounter> window(new PictureCounter);
    DirectLink link;

    KivPtr<IKivVideoSourceChannel> source;
    const auto begin_sending = [&] {
        engine->CreateVideoSourceChannel(1, 0, KIV_SOURCE_VIDEO, nullptr, source.Out());
    };
    const auto send = [&] { StartSending(*source, link); };
    const auto set_up = [&] {
        const KivCameraCapability camera{zel::ZelI420, 1280, 720, 30, 30};
        KivCameraCapability chosen{};
        source->InitCallID(7);
        source->InitZelConfig(7, 1, 0);
        source->SetCaptureCameraCapability(1, &camera);
        source->GetCaptureCapability(1, &camera, &chosen);
    };
    const auto report = [&] {
        const uint8_t vid = 1;
        const KivLinkStat line{.stream_index = 0, .vids = &vid, .vid_count = 1, .byte_rate = 20'000};
        source->UpdateLinksStat(&line);
        source->UpdateSendingBufferStatus(9, 0, 10, 0);
        source->ForceKeyFrame(true, kAllResolutions, 0, 0);
    };
    const auto stop_sending = [&] { EXPECT_EQ(source->StopSend(), ZEL_S_OK); };
    const auto end_sending = [&] { source.Reset(); };
    Starve("set up", set_up, begin_sending);
    Starve("send", send, begin_sending);
    Starve("report", report, [&] { begin_sending(), send(); });
    Starve("stop sending", stop_sending, [&] { begin_sending(), send(); });
    Starve("end sending", end_sending, [&] { begin_sending(), send(); });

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
    Starve("show", show, begin_listening);
    Starve("hide", hide, [&] { begin_listening(), show(); });
    Starve("start", start, begin_listening);
    Starve("ask", ask, begin_listening);
    const auto listen = [&] { begin_listening(), show(), start(), listener->SetRTPChannel(&link); };
    Starve("stop", stop, listen);
    Starve("end listening", end_listening, listen);
    thread_mode = 0;  // decodes on this thread
    Starve("receive", receive, listen, [&] {
        const int before = window->Count();
        receive();
        EXPECT_GT(window->Count(), before) << "the stream goes on";
    });
}

KivPtr<IKivVideoSample> MakePicture(IKivVideoSampleAllocator& pool, uint32_t type = zel::ZelI420) {
    const KivVideoFormat format{.video_type = type, .width = 64, .height = 48};
    KivPtr<IKivVideoSample> picture;
    EXPECT_EQ(pool.GetSample(&format, picture.Out(), true), ZEL_S_OK);
    PictureAccess(picture.Get()).Fill({255, 255, 255});
    return picture;
}

class RenderSink final : public IKivRenderNotifySink, public IKivRenderWindowLessSink {
public:
    void OnRenderSizeChanged(int32_t, int32_t, int32_t, int32_t, IKivVideoRenderer*) override {}
    void OnFrameArrived() override {}
};

TEST(Memory, RenderersAnswerWhenItIsShort) {
    const KivTestScope scope;
    KivTesting::KeepLog(-1);
    const KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
    const KivPtr<IKivVideoSample> picture = MakePicture(*pool);
    WNDCLASSW description{};
    description.lpfnWndProc = DefWindowProcW;
    description.lpszClassName = u"memory";
    RegisterClassW(&description);
    const HWND window =
        CreateWindowExW(0, u"memory", nullptr, 0, 0, 0, 64, 48, nullptr, nullptr, nullptr, nullptr);
    const BITMAPINFO bits{{sizeof(BITMAPINFOHEADER), 4, 4, 1, 32, BI_RGB, 0, 0, 0, 0, 0}, {}};
    void* pixels = nullptr;
    const HBITMAP bitmap = CreateDIBSection(nullptr, &bits, DIB_RGB_COLORS, &pixels, nullptr, 0);
    const KivRenderPicture logo{.bitmap = bitmap, .flags = 0, .x1 = 0, .y1 = 0, .x2 = 4, .y2 = 4};
    const KivRenderRect area{0, 0, 32, 24};
    RenderSink sink;
    const auto shows_picture = [&] {
        int32_t width = 0, height = 0;
        const std::vector<uint32_t> shown = KivTesting::TakeWindowPicture(window, &width, &height);
        return (shown.at(height / 2 * width + width / 2) & 0xFF) > 0xF0;
    };
    for (const uint32_t mode : {KIV_RENDERER_GDI, KIV_RENDERER_AUTOMATIC, KIV_RENDERER_DIRECT3D11}) {
        SCOPED_TRACE(mode);
        KivPtr<IKivVideoRenderer> renderer;
        KivPtr<IKivVideoRendererWinProfile> profile;
        const auto make = [&] {
            profile.Reset();
            renderer.Reset();
            const KivResult result = TorvaKivCreateVideoRenderer(window, renderer.Out());
            profile = KivQuery<IKivVideoRendererWinProfile>(renderer.Get());
            return result;
        };
        Starve("make", make);
        Starve("sink", [&] { return renderer->SetRenderSink(&sink); });
        Starve("mode", [&] { return profile->SetRendererMode(mode); });
        Starve("show", [&] { return renderer->DeliverImage(picture.Get()); });
        EXPECT_TRUE(shows_picture());
        Starve("add a picture", [&] { return renderer->AddRenderPicture(1, &logo); });
        Starve("redraw", [&] { return renderer->Redraw(); });
        int width = 64;
        Starve(
            "resize", [&] { return profile->OnWindowPositionChange(); },
            [&] { MoveWindow(window, 0, 0, width ^= 32, 48, FALSE); });
        Starve("place", [&] { return renderer->SetRectForUserScalingMode(&area, &area); });
        Starve("colour", [&] { return renderer->SetBKColor(0x123456); });
        Starve("display", [&] { return profile->OnDisplayChange(); });
        Starve("show again", [&] { return renderer->DeliverImage(picture.Get()); });
        EXPECT_TRUE(shows_picture());
        Starve("remove the picture", [&] { return renderer->RemoveRenderPicture(1); });
        Starve("clear", [&] { return renderer->ClearStream(); });
        const auto end = [&] {
            profile.Reset();
            renderer.Reset();
            return ZEL_S_OK;
        };
        Starve("end", end, [&] {
            make();
            profile->SetRendererMode(mode);
            renderer->DeliverImage(picture.Get());
        });
    }
    {
        KivPtr<IKivVideoRenderer> renderer;
        Starve("make without a window", [&] { return TorvaKivCreateWindowLessVideoRenderer(renderer.Out()); });
        const auto painter = KivQuery<IKivVideoRenderWindowLess>(renderer.Get());
        const HDC dc = GetDC(window);
        Starve("its host", [&] { return painter->SetSink(&sink); });
        Starve("deliver", [&] { return renderer->DeliverImage(picture.Get()); });
        Starve("paint", [&] { return painter->Draw(dc, &area); });
        ReleaseDC(window, dc);
    }
    DestroyWindow(window);
    DeleteObject(bitmap);
    KivTesting::PumpMessages();
    EXPECT_EQ(KivTesting::CountDrawingObjects(), 0u);
}

TEST(Memory, ProcessingAnswersWhenItIsShort) {
    const KivTestScope scope;
    KivTesting::KeepLog(-1);
    const KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
    const KivPtr<IKivVideoSample> picture = MakePicture(*pool, zel::ZelNV12);
    const KivPtr<PictureCounter> window(new PictureCounter);
    KivPtr<IKivVideoProcessing> processing;
    const KivVideoProcessParams params{.output = {.video_type = zel::ZelI420, .width = 32, .height = 32},
                                       .resize_method = KIV_RESIZE_FIT};
    const auto make = [&] { TorvaKivCreateVideoProcessing(zel::ZelI420, pool.Get(), processing.Out(), false); };
    const auto append = [&] {
        return KivQuery<IKivVideoProvider>(processing.Get())->AppendVideoDeliverer(window.Get());
    };
    const auto show = [&] { return processing->DeliverImage(picture.Get()); };
    make();
    Starve("output", [&] { return processing->SetProcessParams(&params); });
    Starve("append", append);
    for (const auto option : {KIV_PROCESSING_OPTION_BRIGHTEN, KIV_PROCESSING_OPTION_RETOUCH,
                              KIV_PROCESSING_OPTION_FACE_DETECT, KIV_PROCESSING_OPTION_EXTERNAL_VP,
                              KIV_PROCESSING_OPTION_DISABLE_DENOISE, KIV_PROCESSING_OPTION_DETACH}) {
        const uint8_t on = option != KIV_PROCESSING_OPTION_DISABLE_DENOISE;
        Starve("option", [&] { return processing->SetOption(option, &on, 1); });
        Starve("picture", show);
        const int before = window->Count();
        show();
        EXPECT_TRUE(window->WaitForMoreThan(before, 5000)) << option;
    }
    KivPtr<IKivPortraitFilter> filter;
    ASSERT_EQ(TorvaKivCreatePortraitFilter(filter.Out(), false), ZEL_S_OK);
    const KivVideoEffectOption effects{.bEnableIPC = 1, .modeType = 2};
    Starve("effects",
           [&] { return filter->SetOption(KIV_PORTRAIT_OPTION_EFFECTS, &effects, sizeof(effects)); });
    Starve(
        "end", [&] { return processing.Reset(), ZEL_S_OK; }, [&] { make(), append(), show(); });
}

class UnitCounter final : public IKivTranscoderSink {
public:
    KivResult OnTranscodedUnit(uint32_t, const KivVideoFormat*, const uint8_t*, uint32_t, uint32_t) override {
        ++count;
        return ZEL_S_OK;
    }
    int count = 0;
};

TEST(Memory, CompositesAndTranscodersAnswerWhenItIsShort) {
    const KivTestScope scope;
    KivTesting::KeepLog(-1);
    const KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
    const KivPtr<IKivVideoSample> picture = MakePicture(*pool, zel::ZelNV12);
    KivVideoFormat upright{};
    picture->GetVideoFormat(&upright);
    upright.rotation = 90;
    picture->SetVideoFormat(&upright);
    picture->SaveMask(std::vector<uint8_t>(16 * 9).data(), 16, 9);  // is turned, too
    const KivPtr<PictureCounter> window(new PictureCounter);
    const uint32_t streams[] = {1, 2};

    KivPtr<IKivMultiVideoProcessing> composite;
    const KivCompositeParam param{KIV_COMPOSE_STREAMS,
                                  {.video_type = zel::ZelNV12, .width = 128, .height = 96},
                                  {KIV_COMPOSE_STREAMS, KIV_SINGLE_LAYOUT_FITTED, 72, 24, {}}};
    const auto make = [&] {
        TorvaKivCreateMultiVideoProcessing(zel::ZelNV12, pool.Get(), composite.Out());
        composite->SetProcessParam(&param);
    };
    const auto append = [&] {
        return KivQuery<IKivVideoProvider>(composite.Get())->AppendVideoDeliverer(window.Get());
    };
    const auto deliver = [&](uint32_t stream) {
        IKivVideoDeliverer* input = nullptr;
        const KivResult result = composite->AddVideoStream(stream, &input);
        return result == ZEL_S_OK ? input->DeliverImage(picture.Get()) : result;
    };
    make();
    Starve("append", append);
    for (const uint32_t stream : streams) Starve("deliver", [&] { return deliver(stream); });
    Starve("commit", [&] { return composite->Commit(1, streams, 2); });
    EXPECT_EQ(window->Count(), 1);
    Starve(
        "remove", [&] { return composite->RemoveDeliverer(1); }, [&] { deliver(1); });
    Starve(
        "end", [&] { return composite.Reset(), ZEL_S_OK; }, [&] { make(), append(), deliver(1); });

    KivPtr<IKivTranscoderEngine> engine;
    KivPtr<IKivTranscoder> transcoder;
    KivTranscoderParam transcoding{};
    transcoding.stream_count = 1;
    Starve("engine", [&] { return KivCreateTranscoderEngine(engine.Out()); });
    Starve("transcoder", [&] { return engine->CreateTranscoder(transcoder.Out()); });
    transcoder->GetDefaultConfig(&transcoding);
    const KivVideoFormat format{.video_type = zel::ZelI420, .width = 64, .height = 48, .timestamp = 1000};
    const std::vector<uint8_t> pixels(64 * 48 * 3 / 2);
    UnitCounter units;
    const auto init = [&] { return transcoder->Init(&transcoding, &units); };
    const auto transcode = [&] {
        return transcoder->FrameDataIndication(1, &format, pixels.data(), static_cast<uint32_t>(pixels.size()),
                                               0);
    };
    Starve("init", init);
    Starve("input", [&] { return transcoder->AddInputStream(1, zel::ZelI420); });
    Starve(
        "encoded input", [&] { return transcoder->AddInputStream(2, 25); },
        [&] { transcoder->RemoveInputStream(2); });
    Starve("transcode", transcode);
    EXPECT_GT(units.count, 0);
    Starve(
        "uninit", [&] { return transcoder->Uninit(); },
        [&] {
            init();
            transcoder->AddInputStream(1, zel::ZelI420);
            transcode();
        });
}

}  // namespace
}  // namespace kivtest
