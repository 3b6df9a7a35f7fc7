#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <thread>
#include <vector>

#include "CKivVideoProcessPeopleFocus.h"
#include "KivTesting.h"
#include "MakeAllocator.h"
#include "PeopleGroup.h"

using namespace torva;

namespace torva {
void PrintTo(const KivRect& rect, std::ostream* out) {
    *out << "(" << rect.x << "," << rect.y << " " << rect.width << "x" << rect.height << ")";
}
}  // namespace torva

namespace {

using People = std::vector<KivRect>;
using Change = CKivVideoProcessPeopleFocus::Change;

constexpr KivPictureSize k720p{1280, 720};

TEST(PeopleGroup, FramesPeopleWithRoomAroundThem) {
    const struct {
        People people;
        KivRect frame;
    } cases[] = {
        {{{600, 200, 100, 150}}, {500, 50, 300, 450}},
        {{{10, 600, 100, 100}}, {0, 420, 298, 299}},
        {{{-30, 100, 100, 150}}, {0, 0, 200, 450}},
        {{{300, 200, 100, 150}, {700, 220, 120, 160}}, {180, 40, 760, 500}},
        {{{600, 640, 40, 60}, {660, 650, 30, 40}}, {540, 509, 210, 210}},  // small, near the lower edge
        {{{0, 0, 9, 9}, {50, 0, 9, 9}, {90, 0, 9, 9}, {50, 50, 9, 9}}, {0, 0, 1279, 719}},
    };
    for (const auto& [people, frame] : cases) {
        EXPECT_EQ(FramePeople(people, k720p), frame) << testing::PrintToString(people);
    }
}

TEST(PeopleGroup, ShowsEverybodyWhereverTheyAre) {
    std::minstd_rand random(7);
    for (int i = 0; i < 20000; ++i) {
        const int width = static_cast<int>(160 + random() % 1761),
                  height = static_cast<int>(90 + random() % 991);
        People people(1 + random() % 4);
        for (KivRect& person : people) {
            do {
                person.width = static_cast<int>(4 + random() % (width / 2));
                person.height = static_cast<int>(4 + random() % (height / 2));
            } while (!HasShapeOfPerson(person));
            person.x = static_cast<int>(random() % width) - person.width / 4;
            person.y = static_cast<int>(random() % height) - person.height / 4;
        }
        const KivRect frame =
            FramePeople(people, {static_cast<uint32_t>(width), static_cast<uint32_t>(height)});
        const int right = frame.x + frame.width, bottom = frame.y + frame.height;
        ASSERT_TRUE(frame.x >= 0 && frame.y >= 0 && right < width && bottom < height);
        for (const KivRect& person : people) {
            // Of very wide people a column may lack on either side.
            ASSERT_TRUE(frame.x - 1 <= std::max(person.x, 0) && frame.y <= std::max(person.y, 0) &&
                        right + 1 >= std::min(person.x + person.width, width - 1) &&
                        bottom >= std::min(person.y + person.height, height - 1))
                << testing::PrintToString(people) << " in " << testing::PrintToString(frame);
        }
    }
}

class PeopleFocus : public testing::Test {
protected:
    PeopleFocus() { KivTesting::SetTime(100'000'000); }

    KivPtr<IKivVideoSample> MakePicture(const People& people, KivPictureSize size = k720p) {
        const KivVideoFormat format{zel::ZelI420, size.width, size.height};
        KivPtr<IKivVideoSample> picture;
        EXPECT_EQ(m_pool->GetSample(&format, picture.Out(), true), ZEL_S_OK);
        picture->SetRectListA(people.data(), static_cast<int32_t>(people.size()), 3);
        return picture;
    }
    Change Process(const People& people, KivPictureSize size = k720p) {
        return m_focus.PFProcessRoi(MakePicture(people, size).Get());
    }
    People Regions() const {
        const KivFocusRegions& regions = m_focus.Regions();
        return {regions.rects.begin(), regions.rects.begin() + regions.count};
    }
    static void Wait(uint64_t milliseconds) { KivTesting::AdvanceTime(milliseconds * 1000); }

    KivTestScope m_scope;
    KivPtr<IKivVideoSampleAllocator> m_pool = kivtest::MakeAllocator();
    CKivVideoProcessPeopleFocus m_focus;
};

const KivRect kPerson{600, 200, 100, 150};
const KivRect kFrame{500, 50, 300, 450};

KivRect Moved(KivRect person, int x, int y) {
    return {person.x + x, person.y + y, person.width, person.height};
}

TEST_F(PeopleFocus, HoldsOnUntilSomebodyMovesByHalfHisSize) {
    EXPECT_EQ(Process({}), Change::None);
    EXPECT_EQ(Process({{600, 200, 100, 0}, {600, 200, 45, 160}, {600, 200, 320, 90}}), Change::None);
    EXPECT_EQ(Process({{600, 200, 100, 0}, kPerson}), Change::Replaced);
    EXPECT_EQ(Regions(), (People{kFrame, kPerson}));
    EXPECT_EQ(m_focus.Regions().background_type, 3);

    EXPECT_EQ(Process({Moved(kPerson, -49, 74)}), Change::None);
    EXPECT_EQ(Regions(), (People{kFrame, kPerson}));
    EXPECT_EQ(Process({Moved(kPerson, 50, 0)}), Change::Replaced);
    EXPECT_EQ(Process({Moved(kPerson, 50, -75)}), Change::Replaced);

    Wait(9999);
    EXPECT_EQ(Process({Moved(kPerson, 50, -74)}), Change::None);
    Wait(1);
    EXPECT_EQ(Process({Moved(kPerson, 50, -74)}), Change::Replaced);
}

TEST_F(PeopleFocus, DoesNotJumpWhileADetectorLosesPeople) {
    const KivRect other = Moved(kPerson, 300, 0);
    EXPECT_EQ(Process({kPerson, other}), Change::Replaced);
    const People both = Regions();
    ASSERT_EQ(both.size(), 3u);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(Process({kPerson}), Change::None);
    EXPECT_EQ(Process({kPerson, other}), Change::None);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(Process({other}), Change::None);
    EXPECT_EQ(Regions(), both);
    EXPECT_EQ(Process({other}), Change::Replaced);
    EXPECT_EQ(Regions().size(), 2u);
}

TEST_F(PeopleFocus, TellsAgainAndClearsWhoLeft) {
    m_focus.ResendRegions();
    EXPECT_EQ(Process({}), Change::None);
    EXPECT_EQ(Process({kPerson}), Change::Replaced);
    EXPECT_EQ(Process({kPerson}), Change::None);

    // Key frames don't keep alive whom nobody sees any more, another size does.
    Wait(6000);
    const KivPictureSize half{640, 360};
    EXPECT_EQ(Process({}, half), Change::Replaced);
    EXPECT_EQ(Regions()[1], (KivRect{300, 100, 50, 75}));
    EXPECT_EQ(m_focus.Regions().picture, half);
    Wait(6000);
    m_focus.ResendRegions();
    EXPECT_EQ(Process({}, half), Change::Replaced);
    EXPECT_EQ(Process({}, half), Change::None);
    Wait(6000);
    EXPECT_EQ(Process({}, half), Change::None);
    Wait(1);
    EXPECT_EQ(Process({}, half), Change::Cleared);
    EXPECT_TRUE(Regions().empty());
    m_focus.ResendRegions();
    EXPECT_EQ(Process({}, half), Change::None);
    EXPECT_EQ(Process({kPerson}), Change::Replaced);
}

TEST_F(PeopleFocus, BeginsWithTheRegionsOfDeliveredPictures) {
    const KivPictureSize large{2560, 1440};
    const KivRect person{1200, 400, 200, 300};
    m_focus.UpdatePeopleFocusRegions(MakePicture({person}, large).Get());
    Wait(5000);
    EXPECT_EQ(Process({}), Change::None);
    m_focus.UpdatePeopleFocusRegions(MakePicture({person}, large).Get());
    Wait(4999);
    EXPECT_EQ(Process({}), Change::Replaced);
    EXPECT_EQ(Regions(), (People{kFrame, kPerson}));

    // Only to begin with.
    m_focus.UpdatePeopleFocusRegions(MakePicture({Moved(person, 500, 0)}, large).Get());
    EXPECT_EQ(Process({}), Change::None);
}

TEST_F(PeopleFocus, PicturesAreDeliveredWhileOthersAreProcessed) {
    const auto nobody = MakePicture({}), misfit = MakePicture({{0, 0, 500, 100}});
    std::jthread producer([&] {
        for (int i = 0; i < 2000; ++i) m_focus.UpdatePeopleFocusRegions(misfit.Get());
    });
    for (int i = 0; i < 2000; ++i) ASSERT_EQ(m_focus.PFProcessRoi(nobody.Get()), Change::None);
}

TEST_F(PeopleFocus, FramesLieInThePictureWhateverADetectorSays) {
    std::minstd_rand random(5);
    const int32_t values[] = {INT32_MIN, -70000, -1, 0, 1, 300, 70000, INT32_MAX - 1, INT32_MAX};
    const auto value = [&] { return values[random() % std::size(values)]; };
    for (int i = 0; i < 5000; ++i) {
        People people(random() % 5);
        for (KivRect& person : people) person = {value(), value(), value(), value()};
        Wait(1000);
        Process(people, i % 50 ? k720p : KivPictureSize{2, 2});
        const auto& [rects, count, tag, picture] = m_focus.Regions();
        ASSERT_TRUE(rects[0].x >= 0 && rects[0].width >= 0 && rects[0].y >= 0 && rects[0].height >= 0);
        ASSERT_LE(rects[0].x + rects[0].width, static_cast<int32_t>(picture.width));
        ASSERT_LE(rects[0].y + rects[0].height, static_cast<int32_t>(picture.height));
    }
}

// Up to three people walk about, and each is missed now and then.
TEST_F(PeopleFocus, KeepsWalkersInViewWithoutJitter) {
    std::minstd_rand random(3);
    const auto between = [&](int from, int to) { return from + static_cast<int>(random() % (to - from)); };
    double visible = 0, shown = 0;
    int changes = 0;
    for (int scene = 0; scene < 40; ++scene) {
        struct Walker {
            KivRect place;
            int speed;
        };
        std::vector<Walker> walkers(1 + scene % 3);
        for (auto& [place, speed] : walkers) {
            const int height = between(100, 300);
            place = {between(0, 1000), between(0, 400), height * between(5, 10) / 10, height};
            speed = between(-6, 7);
        }
        for (int picture = 0; picture < 300; ++picture) {
            People found;
            for (auto& [place, speed] : walkers) {
                if (place.x + speed < 0 || place.x + speed + place.width > 1280) speed = -speed;
                place.x += speed;
                if (between(0, 10)) found.push_back(Moved(place, between(-3, 4), between(-3, 4)));
            }
            Wait(100);
            changes += Process(found) == Change::Replaced;
            const KivRect& frame = m_focus.Regions().rects[0];
            for (const auto& [place, speed] : walkers) {
                visible += place.width * place.height;
                shown += GetCoveredPercent(place, frame) / 100.0 * place.width * place.height;
            }
        }
    }
    EXPECT_GT(shown / visible, 0.97);
    EXPECT_LT(changes, 40 * 15);  // one in two seconds
}

}  // namespace
