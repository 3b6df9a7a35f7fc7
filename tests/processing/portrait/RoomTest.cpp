#include <algorithm>
#include <cstdlib>
#include <new>

#include "FailingAllocation.h"
#include "HostPools.h"
#include "MediaFiles.h"
#include "PortraitHost.h"
#include "ProcessingHost.h"
#include "combaseapi.h"

namespace kivtest {
namespace {

constexpr Yuv kPerson{100, 220, 128};
// The room's red differences. Nothing else here has them, nor has the room when it is blurred.
constexpr uint8_t kStripes[] = {16, 240};
constexpr KivPictureSize kCamera{640, 360};

// Finds the person by his colour.
class ColorModel final : public DrawnMask {
public:
    enum Manner { kAnswers, kIsSilent, kHasNoProcess, kHasNoMask, kSaysNothingMoved, kCompares };

    bool Ask(const KivModelPicture& picture, KivFenwaModelOutput* output, bool) override {
        ++asked;
        com = CoInitializeEx(nullptr, COINIT_MULTITHREADED);
        if (SUCCEEDED(com)) CoUninitialize();
        if (manner == kHasNoProcess) return false;
        if (manner == kIsSilent) return true;
        output->answered = true;
        const std::vector<uint8_t> before =
            std::exchange(m_last, {picture.data, picture.data + size_t{3} * picture.width * picture.height});
        const bool leaves_out = manner == kSaysNothingMoved ? skips || is_stubborn
                                                            : manner == kCompares && skips && m_last == before;
        output->has_mask = !leaves_out && manner != kHasNoMask;
        output->auxValue = leaves_out ? 9 : 8;
        if (!output->has_mask) return true;
        const auto is_person = [&](uint32_t i) { return picture.data[size_t{3} * i] > 235; };
        const uint32_t pixels = picture.width * picture.height;
        for (uint32_t i = 0; i < pixels; ++i) {
            // Not up to his edge, where there is something of the room.
            output->mask[i] = i >= 2 && i + 2 < pixels && is_person(i - 2) && is_person(i + 2) ? 255 : 0;
        }
        return true;
    }

    std::atomic<Manner> manner{kAnswers};
    std::atomic<bool> is_stubborn{false};  // leaves pictures out though it may not
    std::atomic<HRESULT> com{E_FAIL};      // what the thread that asks has of it

private:
    std::vector<uint8_t> m_last;  // whoever asked about it
};

// Calls somebody whenever a picture is made.
class WatchedPool final : public HostPool {
public:
    WatchedPool() : HostPool(64) {}
    KivResult GetSampleEx(const KivVideoFormatEx* format, IKivVideoSample** out, bool) override {
        if (on_sample) on_sample();
        return m_pool->GetSampleEx(format, out, true);
    }

    std::function<void()> on_sample;  // to be set while no picture is on its way
};

// A camera shows somebody who is never twice in the same place, in a room of red stripes.
class RoomTest : public PortraitTest {
protected:
    RoomTest() : PortraitTest(KivPtr<IKivVideoSampleAllocator>(new WatchedPool)) {
        KivTesting::SetTime(100'000'000);
        m_consumer->on_picture = [this](IKivVideoSample* picture) { Look(picture); };
        EXPECT_EQ(CreateVideoProcessing(zel::ZelI420, m_pool.Get(), m_pipeline.Out()), ZEL_S_OK);
        KivQuery<IKivVideoProvider>(m_pipeline.Get())->AppendVideoDeliverer(m_consumer.Get());
        const KivVideoProcessParams params{
            .output = {.video_type = zel::ZelI420, .width = kCamera.width, .height = kCamera.height},
            .resize_method = KIV_RESIZE_NONE};
        EXPECT_EQ(m_pipeline->SetProcessParams(&params), ZEL_S_OK);
    }

    void Attach(IKivPortraitFilter* filter) {
        EXPECT_EQ(m_pipeline->SetOption(KIV_PROCESSING_OPTION_PORTRAIT_FILTER, filter, 8), ZEL_S_OK);
    }
    void AttachNew() {
        m_filter = MakeFilter(nullptr, m_finder);
        m_filter->SetSyncProcess(1);
        m_filter->SetBypassInferFilter(1);
        AskModels(true);
        Attach(m_filter.Get());
    }
    void AskModels(bool on, bool about_each = true, bool may_skip = true) {
        KivVideoEffectOption option;
        option.bEnableIPC = on;
        option.bEnablePEF = about_each;
        option.bEnableSkipVBG = may_skip;
        option.modeType = 2;
        m_filter->SetOption(KIV_PORTRAIT_OPTION_EFFECTS, &option, sizeof(option));
    }

    // Pictures also come while it is loaded.
    KivResult Load(uint32_t type, const std::vector<uint8_t>& data) {
        auto& pool = static_cast<WatchedPool&>(*m_pool);
        bool shows = false;
        pool.on_sample = [&, host = std::this_thread::get_id()] {
            if (std::this_thread::get_id() != host || std::exchange(shows, true)) return;
            Show();
            shows = false;
        };
        KivVideoFormatEx format{.format = {.video_type = type, .width = 128, .height = 64}};
        const KivResult result =
            m_filter->SetBgImg(&format, data.data(), static_cast<uint32_t>(data.size()), 0);
        pool.on_sample = nullptr;
        return result;
    }

    KivPtr<IKivVideoSample> Draw(const KivPictureSize& size) {
        m_draws = true;
        m_time += m_distance;
        const auto picture = MakePicture(size.width, size.height, m_has_times ? m_time : 0, {128, 128, 128});
        m_draws = false;
        const KivPictureView view = KivViewSample(picture.Get());
        const uint32_t half = size.width / 2, stripe = std::max(half / 80, 1u), width = half / 4;
        const uint32_t left = m_step * 7 % 16 * (half - width) / 16;
        for (uint32_t y = 0; y < size.height; ++y) {
            for (uint32_t x = 0; x < half; ++x) {
                const bool is_person = x - left < width;
                const auto set = [&](int plane, uint32_t column, uint8_t value) {
                    view.planes[plane][size_t{y} * view.strides[plane] + column] = value;
                };
                if (is_person) set(0, 2 * x, kPerson.y), set(0, 2 * x + 1, kPerson.y);
                if (y >= size.height / 2) continue;
                set(1, x, is_person ? kPerson.u : 128);
                set(2, x, is_person ? kPerson.v : kStripes[x / stripe % 2]);
            }
        }
        return picture;
    }
    void Show(int count = 1, const KivPictureSize& size = kCamera) {
        for (; count > 0; --count) {
            KivTesting::AdvanceTime(m_distance * 1000);
            if (m_moves) ++m_step;
            EXPECT_EQ(m_pipeline->DeliverImage(Draw(size).Get()), ZEL_S_OK);
        }
    }
    bool ShowsPerson() {
        m_shown_person = false;
        Show(2);
        return m_shown_person;
    }

    void Look(IKivVideoSample* picture) {
        if (const auto call = std::exchange(m_in_consumer, nullptr)) call();
        if (!m_looks) return;
        const KivPictureView view = KivViewSample(picture);
        int room = 0, person = 0;
        for (uint32_t y = 0; y < view.height / 2; ++y) {
            for (uint32_t x = 0; x < view.width / 2; ++x) {
                person += view.planes[1][size_t{y} * view.strides[1] + x] > 200;
                room += std::abs(view.planes[2][size_t{y} * view.strides[2] + x] - 128) > 80;
            }
        }
        EXPECT_EQ(room, 0) << "picture " << m_time;
        m_shown_person = person > 0;
        m_empty_pictures += person == 0;
    }

    const std::shared_ptr<ColorModel> m_finder = std::make_shared<ColorModel>();
    const KivPtr<ProcessedPictures> m_consumer{new ProcessedPictures};
    KivPtr<IKivVideoProcessing> m_pipeline;
    KivPtr<CKivWinVideoPortraitFilter> m_filter;
    uint32_t m_time = 1000;
    uint32_t m_distance = 33;  // ms between pictures
    bool m_has_times = true;
    uint32_t m_step = 0;
    bool m_moves = true;
    bool m_draws = false;  // takes the camera's own sample
    bool m_looks = true;
    std::function<void()> m_in_consumer;  // called once
    std::atomic<bool> m_shown_person{false};
    std::atomic<int> m_empty_pictures{0};
};

const std::vector<uint8_t> kWall(128 * 64 * 3 / 2, 128);

std::vector<uint8_t> GetPath(const std::string& path) {
    return {path.begin(), path.end()};
}

TEST_F(RoomTest, IsHiddenWhileBackgroundsLoad) {
    std::vector<uint8_t> film = ReadFile(WriteFilm({}));
    const auto pictures = std::ranges::search(film, std::string_view("mdat")).end();
    std::fill(pictures, std::ranges::search(film, std::string_view("moov")).begin() - 4, uint8_t{0});
    const struct {
        uint32_t type;
        std::vector<uint8_t> data;
        KivResult result;
    } files[] = {
        {zel::ZelI420, kWall, ZEL_S_OK},
        {zel::ZelEncodedPicture, ReadFile(WriteFilm({.encoder = "png", .count = 1, .container = "image2pipe"})),
         ZEL_S_OK},
        {zel::ZelAnimationFile, GetPath(WriteFilm({.encoder = "gif", .container = "gif"})), ZEL_S_OK},
        {zel::ZelFilmFile, GetPath(WriteFilm({})), ZEL_S_OK},
        {zel::ZelFilmFile, GetPath(WriteFile("damaged.mp4", film)), ZEL_E_FAIL},
        {zel::ZelEncodedPicture, {1, 2, 3}, ZEL_E_FAIL},
    };
    // Each as the first one, and behind another.
    for (size_t i = 0; i < std::size(files); ++i) {
        AttachNew();
        for (const size_t j : {i, (i + 1) % std::size(files)}) {
            SCOPED_TRACE(j);
            EXPECT_EQ(Load(files[j].type, files[j].data), files[j].result);
            EXPECT_TRUE(ShowsPerson());
        }
    }
    EXPECT_EQ(m_finder->com, S_FALSE) << "films are read by the system's objects";
}

TEST_F(RoomTest, IsHiddenWhenNobodyTellsWhereThePersonIs) {
    const auto find = [&] {
        m_finder->manner = ColorModel::kAnswers;
        KivTesting::AdvanceTime(5'000'000);  // a model is left alone no longer than this
        EXPECT_TRUE(ShowsPerson());
    };
    for (const auto manner : {ColorModel::kIsSilent, ColorModel::kHasNoProcess, ColorModel::kHasNoMask}) {
        for (const bool has_background : {false, true}) {
            SCOPED_TRACE(std::to_string(manner) +
                         (has_background ? " before a wall" : " before the blurred room"));
            m_finder->manner = manner;
            AttachNew();
            SetEffects(*m_filter, kBackground);
            if (has_background) {
                EXPECT_EQ(Load(zel::ZelI420, kWall), ZEL_S_OK);
            }
            EXPECT_EQ(ShowsPerson(), !has_background) << "he is in his blurred room";

            find();
            m_finder->manner = manner;
            Show(9);
            EXPECT_EQ(ShowsPerson(), !has_background);

            for (const KivPictureSize& size : {KivPictureSize{360, 640}, {1280, 720}, {640, 480}}) {
                find();
                m_finder->manner = manner;
                Show(3, size);
            }
            find();
            m_finder->manner = manner;
            Attach(nullptr);
            m_looks = false;
            Show(31);
            m_looks = true;
            Attach(m_filter.Get());
            Show(3);
        }
    }

    // The last filter has the wall. One answer is lost, and nobody moves from then on.
    for (const bool obeys : {true, false}) {
        find();
        m_empty_pictures = 0;
        m_finder->manner = ColorModel::kIsSilent;
        Show();
        m_moves = false;
        m_finder->manner = ColorModel::kSaysNothingMoved;
        m_finder->is_stubborn = !obeys;
        KivTesting::AdvanceTime(300'000);
        Show(3);
        EXPECT_EQ(ShowsPerson(), obeys) << "who is looked for again";
        EXPECT_EQ(m_empty_pictures, 0) << "his last picture stays meanwhile";
        EXPECT_EQ(m_finder->skips, obeys) << "which costs less";
        KivTesting::AdvanceTime(2'000'000);
        EXPECT_EQ(ShowsPerson(), obeys);
        EXPECT_EQ(m_empty_pictures > 0, !obeys);
        m_moves = true;
    }
    AskModels(true, true, false);
    find();
    EXPECT_FALSE(m_finder->skips) << "against the host's wish";

    AskModels(false);
    EXPECT_FALSE(ShowsPerson());
}

// The process takes the second one's pictures for those of somebody who sits still.
TEST_F(RoomTest, IsHiddenWhereTwoFiltersGetTheSamePictures) {
    m_finder->manner = ColorModel::kCompares;
    KivPtr<CKivWinVideoPortraitFilter> filters[2];
    for (auto& filter : filters) {
        AttachNew();
        EXPECT_EQ(Load(zel::ZelI420, kWall), ZEL_S_OK);
        filter = m_filter;
    }
    m_distance = 40;  // so that the pipeline takes each picture
    for (int i = 0; i < 60; ++i) {
        m_moves = i < 30;
        for (const auto& filter : filters) {
            if (filter == filters[0] && i % 2 != 0) continue;  // a slower preview
            Attach(filter.Get());
            m_shown_person = false;
            Show();
            EXPECT_TRUE(m_shown_person || i == 0) << i;
            m_moves = false;
        }
    }
    EXPECT_FALSE(m_finder->skips);
    Attach(filters[0].Get());  // the other one had it look anew
    const int before = m_finder->orders;
    Show(70);
    EXPECT_TRUE(m_finder->skips) << "while only one asks";
    EXPECT_EQ(m_finder->orders - before, 1);
}

TEST_F(RoomTest, IsHiddenAsSoonAsItIsWanted) {
    AttachNew();
    SetEffects(*m_filter, kBackground);
    // A picture waits behind one that the consumer has.
    m_in_consumer = [&] {
        SetEffects(*m_filter, 0);
        Show();
        SetEffects(*m_filter, kBackground);
    };
    EXPECT_TRUE(ShowsPerson());

    // The filter comes while a picture without one is in work.
    Attach(nullptr);
    auto& pool = static_cast<WatchedPool&>(*m_pool);
    bool is_attached = false;
    pool.on_sample = [&] {
        if (m_draws || std::exchange(is_attached, true)) return;
        Attach(m_filter.Get());
    };
    Show();
    pool.on_sample = nullptr;
    EXPECT_TRUE(is_attached);
    EXPECT_TRUE(ShowsPerson());
}

TEST_F(RoomTest, IsHiddenInEachPicture) {
    AttachNew();
    EXPECT_EQ(Load(zel::ZelI420, kWall), ZEL_S_OK);
    m_filter->SetSyncProcess(0);
    m_filter->SetBypassInferFilter(0);
    for (int i = 0; i < 400; ++i) {
        if (i % 50 < 2) AskModels(i % 50 == 1);
        m_time += i % 3 / 2;
        Show(1, {256, 144});
        WaitForTheThread();
    }
    EXPECT_TRUE(m_shown_person);
}

TEST_F(RoomTest, IsHiddenWhenTheCameraIsAnotherOrTurned) {
    AttachNew();
    EXPECT_EQ(Load(zel::ZelI420, kWall), ZEL_S_OK);
    AskModels(true, false);
    m_moves = false;
    uint32_t angle = 0;
    const std::function<void()> changes[] = {
        [&] {
            angle = 180 - angle;
            m_pipeline->SetOption(KIV_PROCESSING_OPTION_VIDEO_ROTATION, &angle, sizeof(angle));
        },
        [&] {
            m_filter->StopQueue();
            ++m_step;
        },
        [&] {
            Attach(nullptr);
            Attach(m_filter.Get());
            ++m_step;
        },
    };
    for (const auto& change : changes) {
        SCOPED_TRACE(&change - changes);
        for (int i = 0; i < 4; ++i) {
            change();
            m_shown_person = false;
            Show();
            EXPECT_TRUE(m_shown_person);
        }
    }
}

// Every other picture is enough for the models, but only where they come fast and without a pause.
TEST_F(RoomTest, IsHiddenWhenTheCameraIsSlowOrPauses) {
    AttachNew();
    EXPECT_EQ(Load(zel::ZelI420, kWall), ZEL_S_OK);
    AskModels(true, false);
    for (const uint32_t distance : {83, 125, 143, 400}) {
        m_distance = distance;
        for (const bool has_times : {true, false}) {
            m_has_times = has_times;
            Show(8);
            EXPECT_TRUE(m_shown_person) << distance;
        }
    }

    m_has_times = true;
    m_moves = false;
    for (const uint32_t distance : {0, 5, 33}) {
        for (int waited = 0; waited <= 3; ++waited) {
            SCOPED_TRACE(std::to_string(waited) + " waited, " + std::to_string(distance) + " ms apart");
            m_distance = 42;
            Show(4);
            const int before = m_finder->asked;
            Show(24);
            EXPECT_EQ(m_finder->asked - before, 12);

            // What waited in the driver comes first, and he has moved since.
            KivTesting::AdvanceTime(300'000);
            m_time += 300;
            m_distance = distance;
            Show(waited);
            ++m_step;
            Show();
            EXPECT_TRUE(m_shown_person);
            m_distance = 33;
            EXPECT_TRUE(ShowsPerson());
        }
        Show();  // so that the models get the others
    }
    // Where pictures waited in the pipeline the clock tells nothing.
    Show(4);
    m_time += 300;
    ++m_step;
    EXPECT_TRUE(ShowsPerson());
}

TEST_F(RoomTest, IsHiddenWithoutMemory) {
    m_moves = false;
    bool failed = true;
    for (int successes = 0; failed; ++successes) {
        AttachNew();
        KivVideoFormatEx format{.format = {.video_type = zel::ZelI420, .width = 128, .height = 64}};
        {
            const FailingAllocation none(successes);
            const KivResult result =
                m_filter->SetBgImg(&format, kWall.data(), static_cast<uint32_t>(kWall.size()), 0);
            failed = FailingAllocation::Failed();
            EXPECT_TRUE(result == ZEL_S_OK || failed);
        }
        EXPECT_TRUE(ShowsPerson());
    }
    // Where all work is done, so that each allocation counts.
    constexpr char kThread[] = "video_portraitfilter";
    AKoThread* const thread = AKoThreadSingletonFactory::GetSingletonThread(kThread);
    const auto show = [&] {
        failed = true;
        for (int successes = 0; failed; ++successes) {
            const auto picture = Draw({256, 144});  // what models see may be blurred where it lies
            const FailingAllocation none(successes);
            try {
                m_pipeline->DeliverImage(picture.Get());
            } catch (const std::bad_alloc&) {
            }
            failed = FailingAllocation::Failed();
        }
    };
    for (const bool has_background : {true, false}) {
        AttachNew();
        SetEffects(*m_filter, kBackground | kRelighting);
        if (has_background) {
            EXPECT_EQ(Load(zel::ZelI420, kWall), ZEL_S_OK);
        }
        thread->GetEventQueue()->SendEvent(new CKoInvokeEvent(show));
        EXPECT_TRUE(ShowsPerson());
    }
    AKoThreadSingletonFactory::ResleseSingletonThread(kThread);
}

}  // namespace
}  // namespace kivtest
