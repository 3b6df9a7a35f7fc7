#include <atomic>
#include <cstring>
#include <memory>
#include <random>
#include <thread>

#include "ColorPicture.h"
#include "Filters.h"

namespace kivtest {
namespace {

class OptionsTest : public ProcessingTest {
protected:
    OptionsTest() {
        m_pipeline->SetNotifySink(&m_sink);
        SetOutput(*m_pipeline, zel::ZelI420, 64, 36, KIV_RESIZE_CROP);
    }
    ~OptionsTest() override {
        m_pipeline.Reset();
        ExpectAllSamplesBack(m_pictures.Get());
    }

    KivPtr<IKivVideoSample> Pass(uint32_t type = zel::ZelNV12) {
        m_pipeline->DeliverImage(GetSample(type, 64, 48).Get());
        return m_pictures->Take();
    }

    const KivPtr<ProcessedPictures> m_pictures{new ProcessedPictures};
    ProcessingSink m_sink;
    KivPtr<IKivVideoProcessing> m_pipeline = MakePipeline(m_pictures.Get());
};

constexpr KivResult kOk = ZEL_S_OK, kBad = ZEL_E_INVALIDARG;

// What a value of the right size, none, a shorter and a longer one are answered.
struct Answers {
    int32_t size;
    KivResult right, none, shorter, longer;
};
Answers Exactly(int32_t size, KivResult right = kOk) {
    return {size, right, kBad, kBad, kBad};
}
constexpr Answers kRefused{4, kBad, kBad, kBad, kBad};
constexpr Answers kObject{8, kOk, kOk, kBad, kBad};  // none takes out what is there

const Answers kSet[] = {Exactly(1, ZEL_E_NOTIMPL),
                        Exactly(1),
                        kRefused,
                        kObject,
                        kObject,
                        Exactly(4),
                        {8, kOk, kBad, kBad, kOk},
                        {1, kOk, kBad, kOk, kOk},
                        {1, kOk, kBad, kOk, kOk},  // 0: older hosts tell no size
                        kRefused,
                        Exactly(1),
                        kRefused,
                        {4, kOk, kOk, kOk, kOk},
                        Exactly(1),
                        kRefused,
                        kRefused,
                        Exactly(4),
                        Exactly(4),
                        kObject,
                        Exactly(1),
                        kRefused,
                        kRefused,
                        kRefused,
                        kRefused,
                        Exactly(4),
                        Exactly(1),
                        Exactly(4),
                        kRefused,
                        Exactly(1),
                        kRefused,
                        Exactly(1),
                        kRefused,
                        Exactly(1),
                        {4, kOk, kOk, kOk, kOk},
                        Exactly(1),
                        Exactly(1),
                        kRefused,
                        kRefused,
                        kRefused,
                        kRefused,
                        kRefused,
                        Exactly(1),
                        kRefused};

Answers GetAnswers(int32_t id) {
    switch (id) {
        case 0:
            return Exactly(1, ZEL_E_NOTIMPL);
        case 1:
            return Exactly(1);
        case 14:
            return Exactly(128);
        case 16:
        case 31:
            return Exactly(4);
        default:
            return kRefused;
    }
}

TEST_F(OptionsTest, TakeAnyValueWhilePicturesFlow) {
    ASSERT_EQ(std::size(kSet), 43u);
    std::atomic<bool> done{false};
    std::thread producer([&] {
        const KivPtr<IKivVideoSample> pictures[] = {GetSample(zel::ZelNV12, 64, 48),
                                                    GetSample(zel::ZelI420, 48, 64),
                                                    GetSample(zel::ZelBGRA32, 63, 47)};
        for (int i = 0; !done; ++i) m_pipeline->DeliverImage(pictures[i % 3].Get());
    });
    const KivPtr<TestBackground> background(new TestBackground);
    const KivPtr<TestPortraitFilter> portrait(new TestPortraitFilter);
    const KivPtr<TestGestureFilter> gesture(new TestGestureFilter);
    std::minstd_rand random(7);
    const auto set = [&](int32_t id, int32_t size, bool none) {
        // Exactly as long as it says: the address sanitizer sees what is read beyond.
        const auto bytes = std::make_unique<uint8_t[]>(std::max(size, 1));
        for (int32_t i = 0; i < size; ++i) bytes[i] = static_cast<uint8_t>(i % 4 == 0 ? random() >> 8 & 7 : 0);
        const void* value = bytes.get();
        if (id == 3) value = static_cast<IKivBgSub*>(background.Get());
        if (id == 4) value = static_cast<IKivPortraitFilter*>(portrait.Get());
        if (id == 18) value = static_cast<IKivVideoGestureFilter*>(gesture.Get());
        return m_pipeline->SetOption(id, none ? nullptr : value, size);
    };
    for (int round = 0; round < 30; ++round) {
        for (int32_t id = -1; id <= 43; ++id) {
            SCOPED_TRACE(id);
            const bool known = id >= 0 && id < 43;
            const Answers set_answers = known ? kSet[id] : kRefused;
            EXPECT_EQ(set(id, set_answers.size, false), set_answers.right);
            EXPECT_EQ(set(id, set_answers.size - 1, false), set_answers.shorter);
            EXPECT_EQ(set(id, set_answers.size + 1, false), set_answers.longer);
            EXPECT_EQ(set(id, set_answers.size, true), set_answers.none);

            const Answers get_answers = GetAnswers(id);
            const auto get = [&](int32_t size) {
                const auto bytes = std::make_unique<uint8_t[]>(size + 1);
                return m_pipeline->GetOption(static_cast<uint32_t>(id), bytes.get(), size);
            };
            EXPECT_EQ(get(get_answers.size), get_answers.right);
            EXPECT_EQ(get(get_answers.size - 1), kBad);
            EXPECT_EQ(get(get_answers.size + 1), kBad);
            EXPECT_EQ(m_pipeline->GetOption(static_cast<uint32_t>(id), nullptr, get_answers.size), kBad);
        }
        for (uint32_t id = 0; id < 10; ++id) SetParam(*m_pipeline, id, random() >> 8 & 15);
    }
    done = true;
    producer.join();
}

TEST_F(OptionsTest, RejectProcessParamsWithoutAnOutput) {
    EXPECT_EQ(m_pipeline->SetProcessParams(nullptr), kBad);
    const KivVideoProcessParams params{.output = {.video_type = 3, .height = 36},
                                       .resize_method = KIV_RESIZE_NONE};
    EXPECT_EQ(m_pipeline->SetProcessParams(&params), kBad);
    EXPECT_TRUE(Pass());
    EXPECT_EQ(m_sink.last->height, 36u);
    EXPECT_EQ(m_pipeline->SetNotifySink(nullptr), ZEL_E_POINTER);
    Set<uint32_t>(*m_pipeline, KIV_PROCESSING_OPTION_VIDEO_RESIZE_METHOD, KIV_RESIZE_NONE);
    EXPECT_TRUE(Pass());
    EXPECT_EQ(m_sink.last->height, 48u);
}

TEST_F(OptionsTest, ImmersivePicturesAreNeitherTurnedNorCut) {
    Set<uint8_t>(*m_pipeline, KIV_PROCESSING_OPTION_IMMERSIVE, 1);
    Set<uint32_t>(*m_pipeline, KIV_PROCESSING_OPTION_VIDEO_ROTATION, 90);
    Set<uint8_t>(*m_pipeline, KIV_PROCESSING_OPTION_IMMERSIVE, 1);
    EXPECT_EQ(Get<uint32_t>(*m_pipeline, KIV_PROCESSING_OPTION_VIDEO_ROTATION), 0u);
    const auto picture = Pass();
    ASSERT_TRUE(picture);
    EXPECT_EQ(*m_sink.last, (KivOutputGeometry{64, 48, 64, 48}));
    uint32_t flag = 0;
    picture->GetExtFlag(&flag);
    EXPECT_EQ(flag, 1u);
    Set<uint8_t>(*m_pipeline, KIV_PROCESSING_OPTION_IMMERSIVE, 0);
    EXPECT_EQ(Get<uint32_t>(*m_pipeline, KIV_PROCESSING_OPTION_VIDEO_ROTATION), 90u);
}

TEST_F(OptionsTest, TheFrameRateIsLimited) {
    for (uint32_t time = 1000; time < 2000; time += 10) {
        m_pipeline->DeliverImage(GetSample(zel::ZelI420, 64, 48, time).Get());
    }
    EXPECT_NEAR(m_pictures->Count(), 30, 4);
    const int before = m_pictures->Count();
    Set(*m_pipeline, KIV_PROCESSING_OPTION_FPS_FILTER, 10.0f);
    const OwnedPicture raw(zel::ZelI420, 64, 48);
    VideoRawDataPack pack = raw.Pack();
    for (uint32_t time = 3000; time < 5000; time += 20) {
        pack.format.timestamp = time;
        time % 100 < 50 ? m_pipeline->DeliverRawImage(&pack)
                        : m_pipeline->DeliverImage(GetSample(zel::ZelI420, 64, 48, time).Get());
    }
    EXPECT_NEAR(m_pictures->Count() - before, 20, 1);
    for (const float rate : {-1.0f, NAN, INFINITY, 1e30f}) {
        Set(*m_pipeline, KIV_PROCESSING_OPTION_FPS_FILTER, rate);
        EXPECT_TRUE(Pass());
    }
}

TEST_F(OptionsTest, FiltersSeePicturesAndHandThemBack) {
    const KivPtr<TestPortraitFilter> first(new TestPortraitFilter), second(new TestPortraitFilter);
    const KivPtr<TestGestureFilter> gesture(new TestGestureFilter);
    const auto attach = [&](int32_t option, const void* filter) {
        EXPECT_EQ(m_pipeline->SetOption(option, filter, 8), ZEL_S_OK);
    };
    const auto attach_portrait = [&](TestPortraitFilter* filter) {
        attach(KIV_PROCESSING_OPTION_PORTRAIT_FILTER, static_cast<IKivPortraitFilter*>(filter));
    };
    Set<uint8_t>(*m_pipeline, KIV_PROCESSING_OPTION_FACE_DETECT, 1);
    attach(KIV_PROCESSING_OPTION_GESTURE_FILTER, static_cast<IKivVideoGestureFilter*>(gesture.Get()));
    attach_portrait(first.Get());
    EXPECT_EQ(first->Take(), std::vector<std::string>{"10=1"});
    const auto picture = Pass();
    ASSERT_TRUE(picture);
    EXPECT_EQ(gesture->video_type, uint32_t{zel::ZelI420});
    // The mask is cut with the picture, of which an eighth is lost on top, and another below.
    uint32_t width = 0, height = 0;
    const uint8_t* const mask = picture->GetMask(&width, &height);
    ASSERT_TRUE(mask && width == 1 && height == 8);
    EXPECT_EQ(std::vector(mask, mask + 8), (std::vector<uint8_t>{1, 2, 2, 3, 4, 5, 5, 6}));

    // A filter that is set again stays in place.
    attach_portrait(first.Get());
    EXPECT_TRUE(Pass());
    attach_portrait(second.Get());
    EXPECT_EQ(first->sink, nullptr);
    EXPECT_TRUE(Pass());
    EXPECT_EQ(first->pictures, 2);
    EXPECT_EQ(second->pictures, 1);
    second->answer = ZEL_E_FAIL;
    const uint8_t off = 0;
    EXPECT_EQ(m_pipeline->SetOption(KIV_PROCESSING_OPTION_FACE_DETECT, &off, 1), ZEL_E_FAIL);

    attach_portrait(nullptr);
    EXPECT_EQ(second->sink, nullptr);
    EXPECT_TRUE(Pass());
    EXPECT_EQ(second->pictures, 1);

    // Pictures that keep their type are shown to filters all the same.
    Set<uint8_t>(*m_pipeline, KIV_PROCESSING_OPTION_AV1RGBENCODING, 1);
    gesture->video_type = 0;
    EXPECT_TRUE(Pass(zel::ZelBGRA32));
    EXPECT_EQ(gesture->video_type, uint32_t{zel::ZelI420});
    second->answer = ZEL_S_OK;
    Set<uint8_t>(*m_pipeline, KIV_PROCESSING_OPTION_FACE_DETECT, 0);
    SetParam(*m_pipeline, KIV_VIDEO_PROCESSING_PORTRAIT_AUX_FLAG, 1);
    second->Take();
    attach_portrait(second.Get());
    EXPECT_EQ(second->Take(), std::vector<std::string>{"11=1"});
    EXPECT_TRUE(Pass(zel::ZelBGRA32));
    EXPECT_EQ(second->pictures, 2);
    m_pipeline.Reset();
    EXPECT_EQ(second->sink, nullptr);
    second->AddRef();
    EXPECT_EQ(second->Release(), 1u);
}

TEST_F(OptionsTest, BackgroundObjectsBringPicturesOfTheirOwn) {
    const KivPtr<TestBackground> background(new TestBackground);
    const void* const object = static_cast<IKivBgSub*>(background.Get());
    EXPECT_EQ(m_pipeline->SetOption(KIV_PROCESSING_OPTION_BACKGROUND_REPLACE, object, 4), kBad);
    EXPECT_EQ(background->Deliver(GetSample(zel::ZelI420, 64, 48).Get()), ZEL_S_OK);
    EXPECT_TRUE(m_pictures->Take());
    EXPECT_EQ(background->Deliver(nullptr), kBad);
    Set<uint32_t>(*m_pipeline, KIV_PROCESSING_OPTION_VIDEO_RESIZE_METHOD, KIV_RESIZE_NONE);
    EXPECT_EQ(background->Deliver(GetSample(zel::ZelI420, 65, 49).Get()), ZEL_S_OK);
    EXPECT_EQ(m_sink.last, (KivOutputGeometry{64, 48, 64, 48}));
    Set<uint32_t>(*m_pipeline, KIV_PROCESSING_OPTION_VIDEO_RESIZE_METHOD, 9);
    EXPECT_EQ(background->Deliver(GetSample(zel::ZelI420, 64, 48).Get()), ZEL_E_NOTIMPL);
    m_pipeline.Reset();
    EXPECT_EQ(background->Deliver(GetSample(zel::ZelI420, 64, 48).Get()), ZEL_E_FAIL);
}

// The host's objects may go right after its last release, although a picture is still in the pipeline.
TEST_F(OptionsTest, AnEndedPipelineLeavesItsHostAlone) {
    const KivPtr<TestBackground> background(new TestBackground);
    m_pipeline->SetOption(KIV_PROCESSING_OPTION_BACKGROUND_REPLACE, static_cast<IKivBgSub*>(background.Get()),
                          8);
    m_pictures->on_picture = [&](IKivVideoSample*) {
        m_pipeline.Reset();
        background->AddRef();
        EXPECT_EQ(background->Release(), 1u);
        EXPECT_EQ(background->Deliver(GetSample(zel::ZelI420, 64, 48).Get()), ZEL_E_FAIL);
    };
    m_pipeline->DeliverImage(GetSample(zel::ZelI420, 64, 48).Get());
    EXPECT_EQ(m_pictures->Count(), 1);
    EXPECT_TRUE(m_sink.Take().empty());
}

// Also while its thread has a picture: the host may end what its consumers need.
TEST_F(OptionsTest, AnEndedPipelineKeepsNoConsumer) {
    const KivPtr<ProcessedPictures> next(new ProcessedPictures);
    KivQuery<IKivVideoProvider>(m_pipeline.Get())->AppendVideoDeliverer(next.Get());
    std::atomic<bool> entered{false};
    m_pictures->on_picture = [&](IKivVideoSample*) {
        entered = true;
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    };
    Set<uint8_t>(*m_pipeline, KIV_PROCESSING_OPTION_DETACH, 1);
    m_pipeline->DeliverImage(GetSample(zel::ZelI420, 64, 48).Get());
    while (!entered) std::this_thread::yield();
    m_pipeline.Reset();
    EXPECT_EQ(m_pictures->Count(), 1);
    next->AddRef();
    EXPECT_EQ(next->Release(), 1u);
}

TEST_F(OptionsTest, LightIsChangedByHandInItsOwnModeOnly) {
    using Pixel = std::pair<int, int>;  // luma and chroma
    const auto pass = [&] {
        const auto sample = GetSample(zel::ZelI420, 64, 36);
        uint8_t* row = nullptr;
        sample->GetDataPointer(&row);
        std::memset(row, 90, 64 * 36);
        std::memset(row + 64 * 36, 100, 64 * 36 / 2);
        m_pipeline->DeliverImage(sample.Get());
        m_pictures->Take()->GetDataPointer(&row);
        return Pixel{row[0], row[64 * 36]};
    };
    constexpr uint32_t kBrightness = KIV_VIDEO_PROCESSING_VIDEOBOOSTING_MANUAL_BRIGHTNESS,
                       kContrast = KIV_VIDEO_PROCESSING_VIDEOBOOSTING_MANUAL_CONTRAST,
                       kSaturation = KIV_VIDEO_PROCESSING_VIDEOBOOSTING_MANUAL_SATURATION;
    Set<uint8_t>(*m_pipeline, KIV_PROCESSING_OPTION_ENABLE_ADJUST_CONTRAST, 1);
    SetParam(*m_pipeline, kBrightness, 80);  // too early
    Set<uint32_t>(*m_pipeline, KIV_PROCESSING_OPTION_VIDEOBOOSTING_MODE, 2);
    for (const uint8_t sets_values : {1, 0}) {  // else the library's hold
        Set(*m_pipeline, KIV_PROCESSING_OPTION_ENABLE_ADJUST_CONTRAST, sets_values);
        EXPECT_EQ(pass(), (Pixel{90, 100}));
        SetParam(*m_pipeline, kBrightness, 80);
        EXPECT_EQ(pass(), (Pixel{120, 100}));
        SetParam(*m_pipeline, kBrightness, 50);
        SetParam(*m_pipeline, kContrast, 100);
        EXPECT_EQ(pass(), (Pixel{54, 100}));
        SetParam(*m_pipeline, kContrast, 50);
        SetParam(*m_pipeline, kSaturation, 100);
        EXPECT_EQ(pass(), (Pixel{90, 72}));
        SetParam(*m_pipeline, kSaturation, 50);
    }
    SetParam(*m_pipeline, kBrightness, 80);
    Set<uint32_t>(*m_pipeline, KIV_PROCESSING_OPTION_VIDEOBOOSTING_MODE, 0);
    EXPECT_EQ(pass(), (Pixel{90, 100}));
}

TEST_F(OptionsTest, RetouchingIsToldAndShows) {
    const auto sample = GetSample(zel::ZelI420, 64, 48);
    const auto luma = [&] {
        uint8_t* row = nullptr;
        sample->GetDataPointer(&row);
        std::memset(row, 128, 64 * 48 * 3 / 2);
        std::memset(row, 90, 64 * 48);
        m_pipeline->DeliverImage(sample.Get());
        const auto picture = m_pictures->Take();
        picture->GetDataPointer(&row);
        return int{row[0]};
    };
    EXPECT_EQ(luma(), 90);
    m_sink.Take();
    Set<uint8_t>(*m_pipeline, KIV_PROCESSING_OPTION_RETOUCH, 1);
    SetParam(*m_pipeline, KIV_VIDEO_PROCESSING_RETOUCH_LEVEL, 9);
    EXPECT_EQ(m_sink.Take(), std::vector<std::string>{"retouch"});
    EXPECT_GT(luma(), 100);
    Set<uint8_t>(*m_pipeline, KIV_PROCESSING_OPTION_BRIGHTEN, 1);  // has to wait
    EXPECT_GT(luma(), 100);
    EXPECT_EQ(Get<KivProcessingStatistics>(*m_pipeline, KIV_PROCESSING_OPTION_STATISTICS).brighten[0], 0u);
    Set<uint8_t>(*m_pipeline, KIV_PROCESSING_OPTION_BRIGHTEN, 0);
    Set<uint8_t>(*m_pipeline, KIV_PROCESSING_OPTION_RETOUCH, 0);
    EXPECT_EQ(m_sink.Take(), std::vector<std::string>{"no retouch"});
    EXPECT_EQ(luma(), 90);
}

TEST_F(OptionsTest, StatisticsLeaveOthersFieldsAlone) {
    KivProcessingStatistics statistics;
    std::memset(static_cast<void*>(&statistics), 0x55, sizeof(statistics));
    ASSERT_EQ(m_pipeline->GetOption(KIV_PROCESSING_OPTION_STATISTICS, &statistics, sizeof(statistics)),
              ZEL_S_OK);
    EXPECT_EQ(statistics.brighten[0], 0x55555555u);
    EXPECT_EQ(statistics.portrait_ms, 0x55555555u);
    EXPECT_EQ(statistics.unused92, 0x55555555u);
    EXPECT_EQ(statistics.scene_changes, -1);
    EXPECT_EQ(statistics.denoise_ms, -1);
    EXPECT_EQ(statistics.dropped_samples, 0u);

    Set<uint8_t>(*m_pipeline, KIV_PROCESSING_OPTION_BRIGHTEN, 1);
    Set<uint8_t>(*m_pipeline, KIV_PROCESSING_OPTION_DISABLE_DENOISE, 0);
    SetParam(*m_pipeline, KIV_VIDEO_PROCESSING_SCENE_CHANGE_DETECTION, 1);
    EXPECT_TRUE(Pass());
    statistics = Get<KivProcessingStatistics>(*m_pipeline, KIV_PROCESSING_OPTION_STATISTICS);
    EXPECT_EQ(statistics.brighten[0], 1u);
    EXPECT_EQ(statistics.scene_changes, 0);
    EXPECT_GE(statistics.denoise_ms, 0);
    EXPECT_GE(Get<int32_t>(*m_pipeline, KIV_PROCESSING_OPTION_NOISE_LEVEL), 0);
    EXPECT_TRUE(Pass());
    EXPECT_EQ(m_sink.Count("scene"), 1);
    SetParam(*m_pipeline, KIV_VIDEO_PROCESSING_SCENE_CHANGE_DETECTION, 0);
    EXPECT_TRUE(Pass());
    EXPECT_EQ(m_sink.Count("scene -1"), 1);
    Get<int32_t>(*m_pipeline, KIV_PROCESSING_OPTION_NOISE_LEVEL);
    EXPECT_EQ(Get<int32_t>(*m_pipeline, KIV_PROCESSING_OPTION_NOISE_LEVEL), -1);
}

TEST_F(OptionsTest, ADetachedPipelineDropsTheOldestPictures) {
    std::mutex stop;
    std::vector<uint32_t> times;
    std::atomic<bool> entered{false};
    const std::thread::id host = std::this_thread::get_id();
    std::thread::id worker;
    m_pictures->on_picture = [&](IKivVideoSample* sample) {
        KivVideoFormat format;
        sample->GetVideoFormat(&format);
        worker = std::this_thread::get_id();
        entered = true;
        if (worker != host) {
            const std::lock_guard wait(stop);
        }
        times.push_back(format.timestamp);
    };
    uint32_t time = 900;
    const auto deliver = [&](int pictures) {
        for (int i = 0; i < pictures; ++i) {
            m_pipeline->DeliverImage(GetSample(zel::ZelI420, 64, 48, time += 100).Get());
            while (!entered) std::this_thread::yield();
        }
    };
    const auto get_dropped = [&] {
        return Get<KivProcessingStatistics>(*m_pipeline, KIV_PROCESSING_OPTION_STATISTICS).dropped_samples;
    };
    Set<uint8_t>(*m_pipeline, KIV_PROCESSING_OPTION_DETACH, 1);
    Set(*m_pipeline, KIV_PROCESSING_OPTION_FPS_FILTER, 1000.0f);
    {
        const std::lock_guard guard(stop);
        deliver(9);
    }
    while (m_pictures->Count() < 7) std::this_thread::yield();
    EXPECT_EQ(times, (std::vector<uint32_t>{1000, 1300, 1400, 1500, 1600, 1700, 1800}));
    EXPECT_EQ(get_dropped(), 2u);

    // Not detached any more, it is behind. Nothing overtakes the picture in work, and the host's thread soon
    // does all.
    entered = false;
    {
        const std::lock_guard guard(stop);
        deliver(3);
        Set<uint8_t>(*m_pipeline, KIV_PROCESSING_OPTION_DETACH, 0);
        deliver(1);
        EXPECT_EQ(get_dropped(), 5u);
    }
    while (m_pictures->Count() < 8) std::this_thread::yield();
    while (m_pictures->Count() < 9) deliver(1);
    EXPECT_EQ(worker, host);
    EXPECT_EQ(times[7], 1900u);
    EXPECT_EQ(times[8], time);

    // Without a thread pictures still come.
    const KivPtr<ProcessedPictures> others(new ProcessedPictures);
    const auto pipeline = MakePipeline(others.Get());
    SetOutput(*pipeline, zel::ZelI420, 64, 36, KIV_RESIZE_CROP);
    KivTesting::FailNext("AKoThread::Create", ZEL_E_OUTOFMEMORY);
    Set<uint8_t>(*pipeline, KIV_PROCESSING_OPTION_DETACH, 1);
    pipeline->DeliverImage(GetSample(zel::ZelI420, 64, 48).Get());
    EXPECT_TRUE(others->Take());
}

// Whatever doesn't start leaves the pictures as they were.
TEST_F(OptionsTest, PicturesComeWithoutTheLibraryToo) {
    KivTesting::FailNext("CreateVideoProcess", 1);
    Set<uint8_t>(*m_pipeline, KIV_PROCESSING_OPTION_EXTERNAL_VP, 1);
    EXPECT_TRUE(Pass());

    KivTesting::FailNext("CreateVideoProcess", 1);
    const KivPtr<ProcessedPictures> others(new ProcessedPictures);
    const auto pipeline = MakePipeline(others.Get());
    SetOutput(*pipeline, zel::ZelNV12, 64, 36, KIV_RESIZE_FIT);
    const uint32_t mode = 1;
    EXPECT_EQ(pipeline->SetOption(KIV_PROCESSING_OPTION_VIDEOBOOSTING_MODE, &mode, 4), ZEL_E_POINTER);
    for (uint32_t id = 0; id < 9; ++id) SetParam(*pipeline, id, 1);
    Set<uint8_t>(*pipeline, KIV_PROCESSING_OPTION_DISABLE_DENOISE, 0);
    pipeline->DeliverImage(GetSample(zel::ZelI420, 64, 48).Get());
    EXPECT_TRUE(others->Take());
    EXPECT_EQ(Get<KivProcessingStatistics>(*pipeline, KIV_PROCESSING_OPTION_STATISTICS).denoise_ms, -1);
}

TEST_F(OptionsTest, PipelinesNeedAPool) {
    IKivVideoProcessing* out = nullptr;
    EXPECT_EQ(CreateVideoProcessing(1, m_pool.Get(), nullptr), kBad);
    EXPECT_EQ(CreateVideoProcessing(1, nullptr, &out), ZEL_E_FAIL);
    EXPECT_EQ(KivQuery<IKivVideoDeliverer>(KivQuery<IKivVideoProvider>(m_pipeline.Get()).Get()), m_pipeline);
}

}  // namespace
}  // namespace kivtest
