#include <algorithm>
#include <cmath>
#include <random>

#include "CFaceFinder.h"
#include "CKivVideoColorspaceConverter.h"
#include "CKivVideoProcessPeopleFocus.h"
#include "CKivVideoReframing.h"
#include "DrawnPerson.h"
#include "ProcessingHost.h"

namespace kivtest {
namespace {

using Faces = std::vector<KivRect>;

// Answers as it is told; without a text it doesn't.
class ScriptedModel final : public IFaceModel {
public:
    bool Start() override { return starts; }
    bool FindFaces(const uint8_t* picture, std::string* text) override {
        ++asked;
        std::copy_n(picture, 3, pixel.begin());
        KivTesting::AdvanceTime(std::exchange(next_takes, 0) * 1000);
        if (answer) *text = *answer;
        return answer.has_value();
    }

    // As the host tells faces of a picture of 1280x720: in small whole numbers.
    void Tell(const Faces& faces) {
        std::string list;
        for (const KivRect& face : faces) {
            list += (list.empty() ? "[" : ",[") + std::to_string(face.x / 8) + "," +
                    std::to_string(face.y / 8) + "," + std::to_string(face.width / 8) + "," +
                    std::to_string(face.height / 8) + "]";
        }
        answer = "{\"faceNum\":" + std::to_string(faces.size()) + ",\"facePos\":[" + list + "]}";
    }

    std::optional<std::string> answer;
    std::array<uint8_t, 3> pixel{};  // the first of the last picture
    bool starts = true;
    int asked = 0;
    uint64_t next_takes = 0;  // ms
};

class FacesTest : public ProcessingTest {
protected:
    FacesTest() { KivTesting::SetTime(100'000'000); }

    static void Wait(uint64_t milliseconds) { KivTesting::AdvanceTime(milliseconds * 1000); }
    static Faces GetFaces(IKivVideoReframing& reframing) {
        Faces faces(5);
        int32_t count = 5;
        EXPECT_EQ(reframing.GetFaceRects(faces.data(), &count), ZEL_S_OK);
        faces.resize(static_cast<size_t>(count));
        return faces;
    }
    static KivRect GetWindow(IKivVideoReframing& reframing) {
        KivRect window{};
        EXPECT_EQ(reframing.GetCropWindow(&window), ZEL_S_OK);
        return window;
    }
    // How much of the face the window shows.
    static double GetShown(const KivRect& face, const KivRect& window) {
        const auto overlap = [](int a, int a_length, int b, int b_length) {
            return std::max(std::min(a + a_length, b + b_length) - std::max(a, b), 0);
        };
        return 1.0 * overlap(face.x, face.width, window.x, window.width) *
               overlap(face.y, face.height, window.y, window.height) / (face.width * face.height);
    }

    std::shared_ptr<ScriptedModel> m_model = std::make_shared<ScriptedModel>();
};

class ReframingTest : public FacesTest {
protected:
    ReframingTest() {
        EXPECT_EQ(m_reframing.SetForScalor(m_pool.Get(), 1), ZEL_S_OK);
        EXPECT_EQ(m_reframing.Start(1, 0, 0, 0), ZEL_S_OK);
    }
    KivRect Follow(const Faces& faces) {
        m_model->Tell(faces);
        EXPECT_EQ(m_reframing.Process(m_picture.Get(), nullptr), ZEL_S_OK);
        return GetWindow(m_reframing);
    }

    KivPtr<IKivVideoSample> m_picture = GetSample(zel::ZelI420, 1280, 720);
    CKivVideoReframing m_reframing{m_model};
};

TEST_F(ReframingTest, ReadsWhateverAnswersCome) {
    const std::string seven =
        R"({"faceNum":7,"facePos":[[0,0,8,9],[8,0,8,9],[16,0,8,9],[24,0,8,9],[32,0,8,9],[40,0,8,9],[48,0,8,9]]})";
    const std::string one = R"({"faceNum":1,"facePos":[[10,20,30,40]]})";
    const struct {
        std::string answer;
        Faces faces;
    } cases[] = {
        {R"({"faceNum":0,"facePos":[]})", {}},
        {one, {{80, 160, 240, 320}}},
        {R"({"faceNum":4,"facePos":[[0,0,8,9],[8,0,8,9],[16,0,8,9],[24,0,8,9]]})",
         {{0, 0, 64, 72}, {64, 0, 64, 72}, {128, 0, 64, 72}, {192, 0, 64, 72}}},
        {seven, {{0, 0, 64, 72}, {64, 0, 64, 72}, {128, 0, 64, 72}, {192, 0, 64, 72}}},
        {R"({"faceNum":3,"facePos":[[1,1,8,9]]})", {{8, 8, 64, 72}}},
        {R"({"faceNum":-1,"facePos":[[1,1,8,9]]})", {}},
        {R"({"faceNum":4,"facePos":[[-10,-10,20,20],[150,80,20,20],[200,0,9,9],[5,5,-9,9]]})",
         {{0, 0, 80, 80}, {1200, 640, 80, 80}}},
        {R"({"faceNum":1,"facePos":[[-2147483648,0,2147483647,2147483647]]})", {}},
        {R"({"faceNum":2,"facePos":[[1,1],7]})", {}},
        {R"({"faceNum":1,"facePos":[[10,20,30,)", {}},
        {"[1,2]", {}},
        {"", {}},
        {one + std::string(255 - one.size(), ' '), {{80, 160, 240, 320}}},
    };
    for (const auto& [answer, faces] : cases) {
        m_model->answer = answer;
        EXPECT_EQ(m_reframing.Process(m_picture.Get(), nullptr), ZEL_S_OK) << answer;
        EXPECT_EQ(GetFaces(m_reframing), faces) << answer;
    }
}

TEST_F(ReframingTest, KeepsItsWindowOverWhatItCannotRead) {
    const KivRect face = Follow({{160, 160, 80, 80}});
    EXPECT_EQ(face, (KivRect{160, 160, 80, 80}));
    const struct {
        uint32_t type, width, height;
        KivResult result;
    } cases[] = {{zel::ZelNV12, 1280, 720, ZEL_E_VIDEO_REFRAMING},
                 {zel::ZelI420, 158, 90, ZEL_E_MODULE_INIT},
                 {zel::ZelI420, 160, 88, ZEL_E_MODULE_INIT},
                 {zel::ZelI420, 160, 90, ZEL_S_OK}};
    for (const auto& [type, width, height, result] : cases) {
        EXPECT_EQ(m_reframing.Process(GetSample(type, width, height).Get(), nullptr), result);
        EXPECT_EQ(GetFaces(m_reframing).empty(), result != ZEL_S_OK);
    }
    EXPECT_EQ(GetWindow(m_reframing), (KivRect{20, 20, 10, 10}));
    EXPECT_EQ(m_reframing.Process(nullptr, nullptr), ZEL_E_INVALIDARG);
    uint32_t values[20];
    EXPECT_EQ(m_reframing.GetPointSetA(values, 0), ZEL_S_OK);
    EXPECT_EQ(m_reframing.GetPointSetA(values, 1), ZEL_E_INVALIDARG);
    EXPECT_EQ(m_reframing.GetFaceRecord(values, -1), ZEL_E_INVALIDARG);

    const KivPictureView view = KivViewSample(m_picture.Get());
    std::fill_n(view.planes[0], view.strides[0] * view.height, uint8_t{82});
    std::fill_n(view.planes[1], view.strides[1] * view.height / 2, uint8_t{90});
    std::fill_n(view.planes[2], view.strides[2] * view.height / 2, uint8_t{240});
    EXPECT_EQ(m_reframing.Process(m_picture.Get(), nullptr), ZEL_S_OK);
    EXPECT_TRUE(m_model->pixel[0] > 240 && m_model->pixel[1] < 10 && m_model->pixel[2] < 10) << "red first";

    CKivVideoReframing unprepared(m_model);
    unprepared.SetMode(0x10001);
    EXPECT_EQ(unprepared.Process(m_picture.Get(), nullptr), ZEL_E_MODULE_INIT);
    EXPECT_EQ(GetWindow(unprepared), (KivRect{280, 0, 720, 720}));
}

TEST_F(ReframingTest, FollowsWhoWalksAndSitsStillWithWhoSits) {
    m_reframing.SetMode(0x10001);
    std::minstd_rand random(3);
    const auto noise = [&] { return static_cast<int>(random() >> 8) % 17 - 8; };
    double moved = 0;
    int last = 0, sitting = 0;
    for (int i = 0; i < 900; ++i) {
        // Sits, walks out of the picture at the right, comes back and sits at the left.
        const int x = i < 300 ? 500 : i < 600 ? 500 + (i - 300) * 4 : 1700 - std::min(i - 600, 200) * 8;
        const KivRect face{x, 250, 120, 160};
        const KivRect seen{x + noise(), 250 + noise(), 120 + noise(), 160 + noise()};
        const bool inside = x + 60 < 1280;
        const KivRect window = Follow(inside ? Faces{seen} : Faces{});
        ASSERT_TRUE(window.x >= 0 && window.x + window.width <= 1280 && window.height == 720) << i;
        if (x + 120 <= 1280) {
            ASSERT_GE(GetShown(face, window), 0.85) << i;
        }
        if (i > 20 && i < 300) {
            moved += std::abs(window.x - last);
            ++sitting;
        }
        last = window.x;
    }
    EXPECT_LT(moved / sitting, 1);
    EXPECT_NEAR(last + 360, 360, 1) << "at the left edge";
}

TEST_F(ReframingTest, StaysWithOneOfTwoPeople) {
    m_reframing.SetMode(0x10001);
    const KivRect left{200, 250, 120, 160}, right{960, 240, 112, 152};
    const KivRect window = Follow({right, left});
    for (int i = 0; i < 60; ++i) {
        EXPECT_EQ(Follow(i % 3 ? Faces{left, right} : Faces{right, left}), window) << i;
        EXPECT_EQ(Follow(i % 5 ? Faces{left} : Faces{right}), window) << "one isn't seen for once";
    }
    // Who left for good is given up.
    int answers = 0;
    while (GetShown(right, Follow({right})) < 1 && answers < 100) ++answers;
    EXPECT_TRUE(answers >= 12 && answers <= 24) << answers;
    for (int i = 0; i < 16; ++i) Follow({right});
    const KivRect settled = GetWindow(m_reframing);

    // All that is known moves with the size.
    m_picture = GetSample(zel::ZelI420, 640, 360);
    const KivRect half = Follow({right});
    EXPECT_NEAR(half.x, settled.x / 2, 1);
    EXPECT_EQ(half.width, 360);
    m_picture = GetSample(zel::ZelI420, 640, 480);
    EXPECT_EQ(Follow({}).width, 480);
}

TEST_F(ReframingTest, AsksAHostThatIsSilentLessAndLess) {
    const auto process = [&](uint64_t milliseconds) {
        const int before = m_model->asked;
        for (uint64_t time = 0; time < milliseconds; time += 10) {
            Wait(10);
            m_reframing.Process(m_picture.Get(), nullptr);
        }
        return m_model->asked - before;
    };
    m_model->answer.reset();
    EXPECT_EQ(process(10'000), 6);
    EXPECT_EQ(process(50'000), 10);
    m_model->Tell({});
    process(5'000);
    EXPECT_EQ(process(1'000), 100);
}

TEST_F(ReframingTest, DrawsWhatItFoundUpToTheEdges) {
    const KivPictureView view = KivViewSample(m_picture.Get());
    const auto luma = [&](uint32_t x, uint32_t y) { return view.planes[0][y * view.strides[0] + x]; };
    KivPaintAround(view, 0, 0, 0, 0);
    const int black = luma(0, 0);
    m_reframing.SetMode(0x10001);
    Follow({{1200, 640, 80, 80}});
    EXPECT_EQ(luma(1200, 700), black);
    m_reframing.SetMode(4);
    Follow({{1200, 640, 80, 80}});
    EXPECT_EQ(luma(1200, 719), 255);
    EXPECT_EQ(luma(1279, 640), 255);
    EXPECT_EQ(luma(560, 100), black);
    m_reframing.SetMode(3);
    Follow({{1200, 640, 80, 80}});
    EXPECT_EQ(luma(560, 100), 255) << "the window's left border";
}

class FaceFinderTest : public FacesTest {
protected:
    static Faces ToVector(const FaceList& faces) { return {faces.All().begin(), faces.All().end()}; }
    Faces Detect(uint32_t width = 1280, uint32_t height = 720) {
        return ToVector(m_finder.DetectFace(GetSample(zel::ZelI420, width, height).Get()));
    }

    CFaceFinder m_finder{m_pool, nullptr, m_model};
};

TEST_F(FaceFinderTest, GivesThePicturesBetweenTheLastFaces) {
    const KivRect face{160, 160, 80, 80};
    m_model->Tell({face});
    EXPECT_TRUE(Detect().empty());
    EXPECT_EQ(m_model->asked, 0);
    ASSERT_TRUE(m_finder.Prepare({.faces = true, .changes = 1}));
    m_model->next_takes = 40;
    EXPECT_EQ(Detect(), Faces{face});
    m_model->Tell({});
    Wait(1960);
    EXPECT_EQ(Detect(), Faces{face});
    EXPECT_EQ(Detect(640, 360), (Faces{{80, 80, 40, 40}}));
    EXPECT_EQ(m_model->asked, 1);
    EXPECT_EQ(m_finder.GetFaces(), 1);

    // A picture keeps what it brings.
    const auto own = GetSample(zel::ZelI420, 1280, 720);
    own->SetRectListA(&face, 1, 5);
    EXPECT_TRUE(ToVector(m_finder.DetectFace(own.Get())).empty());
    Wait(1);
    EXPECT_EQ(Detect(), Faces{face}) << "missed for the first time";
    EXPECT_EQ(m_finder.GetFaces(), 0);
    Wait(2001);
    EXPECT_TRUE(Detect().empty());

    // Without answers the last faces serve for a while.
    m_model->Tell({face});
    Wait(2001);
    EXPECT_EQ(Detect(), Faces{face});
    m_model->answer.reset();
    Wait(12000);
    EXPECT_EQ(Detect(), Faces{face});
    Wait(1);
    EXPECT_TRUE(Detect().empty());

    m_model->Tell({face});
    Wait(5001);
    EXPECT_EQ(ToVector(m_finder.DetectFace(GetSample(zel::ZelNV12, 1280, 720).Get())), Faces{face});
}

// What the pictures say about people is told to viewers.
TEST_F(FaceFinderTest, KeepsTheGroupTogetherWhenOneIsMissed) {
    const KivRect left{200, 250, 120, 160}, right{960, 240, 112, 152};
    ASSERT_TRUE(m_finder.Prepare({.faces = true, .changes = 1}));
    CKivVideoProcessPeopleFocus focus;
    int changes = 0;
    for (int i = 0; i < 270; ++i) {  // 9 s, before regions are renewed in any case
        const int answer = i / 60;
        m_model->Tell(answer == 1 ? Faces{left} : answer == 3 ? Faces{right} : Faces{right, left});
        const auto picture = GetSample(zel::ZelI420, 1280, 720);
        const FaceList faces = m_finder.DetectFace(picture.Get());
        picture->SetRectListA(faces.rects.data(), static_cast<int32_t>(faces.count), -1);
        changes += focus.PFProcessRoi(picture.Get()) != CKivVideoProcessPeopleFocus::Change::None;
        Wait(33);
    }
    EXPECT_EQ(changes, 1);
    EXPECT_EQ(focus.Regions().count, 3u);
}

TEST_F(FaceFinderTest, LooksForTalkMoreOftenAndTellsHowItWent) {
    m_model->Tell({{160, 160, 80, 80}});
    ASSERT_TRUE(m_finder.Prepare({.talk = true, .changes = 1}));
    for (int i = 0; i < 100; ++i) {
        EXPECT_EQ(Detect().size(), 1u);
        Wait(17);
    }
    EXPECT_EQ(m_model->asked, 34);
    EXPECT_EQ(m_finder.GetFaces(), -1);

    ASSERT_TRUE(m_finder.Prepare({.faces = true, .changes = 2}));
    EXPECT_EQ(m_finder.GetSuccessRate(), -1);
    for (int i = 0; i < 30; ++i) {
        m_model->Tell(i % 3 ? Faces{{160, 160, 80, 80}} : Faces{});
        Wait(2001);
        Detect();
    }
    EXPECT_FLOAT_EQ(m_finder.GetSuccessRate(), 20.0f / 30);

    m_model->starts = false;
    EXPECT_FALSE(m_finder.Prepare({.faces = true, .changes = 3}));
    EXPECT_TRUE(m_finder.Prepare({.changes = 3}));
    EXPECT_TRUE(Detect().empty());
}

KivPtr<IKivVideoSample> MakePicture(const BgrPicture& drawn, KivPtr<IKivVideoSample> sample) {
    CKivVideoColorspaceConverter converter;
    kivvp::IKivVP* framework = nullptr;
    converter.Init(&framework);
    const uint8_t* const planes[3] = {drawn.data.data()};
    const uint32_t strides[3] = {static_cast<uint32_t>(drawn.width) * 3};
    const KivPictureView view = KivViewPlanes(zel::ZelBGR24, static_cast<uint32_t>(drawn.width),
                                              static_cast<uint32_t>(drawn.height), planes, strides);
    EXPECT_EQ(converter.DoConvert(view, KivViewSample(sample.Get())), ZEL_S_OK);
    return sample;
}

// The whole way, through the host process and back.
TEST_F(FacesTest, HostFindsAPersonInThePipelinesPictures) {
    std::minstd_rand random(5);
    BgrPicture drawn = MakeGround(Ground::kPlain, 1280, 720, random);
    const DrawnPerson person{800, 300, 200, 2.8, {224, 172, 130}, {30, 25, 20}, {40, 60, 160}};
    Draw(drawn, person);
    const auto picture = MakePicture(drawn, GetSample(zel::ZelI420, 1280, 720));

    const KivPtr consumer(new ProcessedPictures);
    const auto pipeline = MakePipeline(consumer.Get());
    SetOutput(*pipeline, zel::ZelI420, 1280, 720, KIV_RESIZE_FIT);
    EXPECT_EQ(Get<KivProcessingStatistics>(*pipeline, KIV_PROCESSING_OPTION_STATISTICS).faces, -1);
    Set<uint8_t>(*pipeline, KIV_PROCESSING_OPTION_FACE_DETECT, 1);

    KivRect faces[kKivMaxSampleRects]{};
    uint32_t count = 0, tag = 0;
    for (int i = 0; i < 2000 && count == 0; ++i) {
        if (i > 0) std::this_thread::sleep_for(std::chrono::milliseconds(10));
        Wait(5001);
        KivQuery<IKivVideoDeliverer>(pipeline.Get())->DeliverImage(picture.Get());
        const auto processed = consumer->Take();
        ASSERT_TRUE(processed);
        count = kKivMaxSampleRects;
        EXPECT_EQ(processed->GetRectListA(faces, &count, &tag), ZEL_S_OK);
        uint8_t flag = 0;
        processed->GetUserFlag(&flag);
        EXPECT_EQ(flag, count > 0);
    }
    ASSERT_EQ(count, 1u);
    const auto& [x, y, width, height] = faces[0];
    EXPECT_NEAR(x + width / 2, person.x, 60);
    EXPECT_NEAR(y + height / 2, person.y, 80);
    EXPECT_EQ(Get<KivProcessingStatistics>(*pipeline, KIV_PROCESSING_OPTION_STATISTICS).faces, 1);
    Set<uint8_t>(*pipeline, KIV_PROCESSING_OPTION_FACE_DETECT, 0);
    EXPECT_EQ(Get<KivProcessingStatistics>(*pipeline, KIV_PROCESSING_OPTION_STATISTICS).faces, -1);
    uint8_t flag = 1;
    picture->GetUserFlag(&flag);
    EXPECT_EQ(flag, 0) << "the host's own picture stays as it is";
}

}  // namespace
}  // namespace kivtest
