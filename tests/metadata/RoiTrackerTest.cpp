/*
 * Feeds a RoiTracker with frames, tracked regions and removals, and checks which regions it then
 * reports and where. The fixture sends a frame first, since regions are placed relative to it.
 * Region results come from a snapshot, so TakeSnapshot has to run after the updates and before
 * Regions is read, and Places does both. The main region and readiness are asked for without a
 * snapshot.
 */
#include <cstring>

#include "KivTesting.h"
#include "MetadataTestData.h"
#include "RoiTracker.h"

using namespace torva;

namespace {

constexpr char kAnn[] = "00000000-0000-0000-0000-00000000000a";
constexpr char kBob[] = "00000000-0000-0000-0000-00000000000b";

// Short form of a TrackedRegion, with defaults so that a test spells out only the members it is
// about.
struct Region {
    uint8_t index;
    float x;
    bool keep = false;
    const char* identifier = nullptr;
    bool text_fixed = true;
    bool drop = false;
};

TrackedRegions Tracked(bool refresh, std::initializer_list<Region> regions) {
    TrackedRegions record;
    record.refresh = refresh;
    for (const Region& region : regions) {
        TrackedRegion& entry = record.entries[record.count++];
        entry.index = region.index;
        entry.place = {region.x, 0, 0.2f, 0.2f};
        entry.keep = region.keep;
        entry.text_fixed = region.text_fixed;
        entry.drop = region.drop;
        // 36 is the length of the identifier's text; the terminating null is not copied.
        if (region.identifier) std::memcpy(entry.identifier.data(), region.identifier, 36);
    }
    return record;
}

RegionList Frame(ReferenceRegion frame) {
    RegionList list;
    list.flag_b = true;
    list.count = 1;
    list.entries[0] = frame;
    return list;
}

class RoiTrackerTest : public testing::Test {
protected:
    // This frame is centred on 0 and 2 wide, so it reaches from -1 to 1 and a region at x shows up
    // at 50 + 50 * x percent: 0.2 becomes 60.
    RoiTrackerTest() { m_tracker.Update(Frame({0, 8, 0, {0, 0, 2, 2}, 0})); }

    // The regions' places across the frame, in percent.
    std::vector<int> Places() {
        m_tracker.TakeSnapshot();
        std::vector<int> places;
        for (const RegionPlace& region : m_tracker.Regions()) {
            // Adding 0.5 before the cast rounds to the nearest whole percent, which works because
            // places in the frame are not negative.
            places.push_back(static_cast<int>(region.center_x * 100 + 0.5f));
        }
        return places;
    }

    // Declared before the tracker, so that the scope is set up first and torn down last.
    KivTestScope m_scope;
    RoiTracker m_tracker;
};

using Places = std::vector<int>;

}  // namespace

TEST_F(RoiTrackerTest, RegionsStayUntilReplacedOrRemoved) {
    m_tracker.Update(Tracked(true, {{3, 0.2f}, {1, 0.0f}}));
    // Inside the fixture, Places names the method, so the vector type needs the leading colons.
    // The outer parentheses keep the macro from splitting at the comma.
    EXPECT_EQ(Places(), (::Places{50, 60}));  // by index
    m_tracker.Update(Tracked(false, {{3, 0.4f}, {4, 0.6f}}));
    EXPECT_EQ(Places(), (::Places{50, 70, 80}));
    m_tracker.Update(RegionRemoval{0, 3});
    EXPECT_EQ(Places(), (::Places{50, 80}));
    m_tracker.Update(Tracked(true, {{9, 0.8f}}));
    EXPECT_EQ(Places(), (::Places{90}));
    // An update without refresh normally adds to what is there, but one with no regions at all
    // empties the list.
    m_tracker.Update(Tracked(false, {}));
    EXPECT_EQ(Places(), ::Places{});
}

TEST_F(RoiTrackerTest, OnePersonHasOneRegion) {
    m_tracker.Update(Tracked(true, {{1, 0.0f, false, kAnn, false}, {2, 0.2f, false, kBob, false}}));
    m_tracker.Update(Tracked(false, {{5, 0.4f, false, kAnn}}));
    // Ann's new region at index 5 pushes out her old one at index 1, which leaves Bob at 60 and
    // Ann at 70.
    EXPECT_EQ(Places(), (::Places{60, 70}));
    // Without an identifier of its own, index 1 is still known to be Ann.
    m_tracker.Update(Tracked(false, {{1, 0.6f}}));
    EXPECT_EQ(Places(), (::Places{80, 60}));
    // A refresh forgets who is who.
    m_tracker.Update(Tracked(true, {{1, 0.0f}, {5, 0.4f, false, kAnn}}));
    EXPECT_EQ(Places(), (::Places{50, 70}));
}

TEST_F(RoiTrackerTest, FilterLeavesOutWhatShouldNotBeShown) {
    m_tracker.Update(Tracked(true, {{1, -1.0f}, {2, 1.0f}, {3, 1.001f}, {4, 0, false, nullptr, true, true}}));
    EXPECT_EQ(Places(), (::Places{0, 100}));  // the frame's edges belong to it
    // As soon as some regions are marked keep, the unmarked ones are left out.
    m_tracker.Update(Tracked(true, {{1, 0}, {2, 0.2f, true}, {3, 0.4f}, {4, 0.6f, true}, {5, 0.8f}}));
    EXPECT_EQ(Places(), (::Places{60, 80}));
    // With no region marked, five are too many and none is shown, although three were shown in an
    // earlier test.
    m_tracker.Update(Tracked(true, {{1, 0}, {2, 0.2f}, {3, 0.4f}, {4, 0.6f}, {5, 0.8f}}));
    EXPECT_EQ(Places(), ::Places{});

    m_tracker.Update(Tracked(true, {{1, 0}}));
    EXPECT_EQ(Places(), (::Places{50}));
    // The tracked region is still stored. What hides it is the frame, first by the 0 in its second
    // value and then, with the 8 back, by a height of 0.
    m_tracker.Update(Frame({0, 0, 0, {0, 0, 2, 2}, 0}));
    EXPECT_EQ(Places(), ::Places{});
    m_tracker.Update(Frame({0, 8, 0, {0, 0, 2, 0}, 0}));
    EXPECT_EQ(Places(), ::Places{});
}

TEST_F(RoiTrackerTest, RotatedFrame) {
    m_tracker.Update(Tracked(true, {{1, 1.0f}}));
    m_tracker.Update(Frame({0, 8, 0, {0, 0, 2, 2}, 90}));
    m_tracker.TakeSnapshot();
    ASSERT_EQ(m_tracker.Regions().size(), 1u);
    // A quarter turn takes the middle of the right edge, (1, 0.5), to the middle of the top edge,
    // (0.5, 0).
    EXPECT_NEAR(m_tracker.Regions()[0].center_x, 0.5f, 1e-6f);
    EXPECT_NEAR(m_tracker.Regions()[0].center_y, 0.0f, 1e-6f);
}

TEST_F(RoiTrackerTest, MainRegionNeedsBothEntriesAndReadinessItsFlags) {
    EXPECT_TRUE(m_tracker.IsReady());
    EXPECT_FALSE(m_tracker.MainRegion());
    RegionList list = Frame({0, 8, 0, {0, 0, 2, 1}, 0});
    list.count = 2;
    list.entries[1].place = {0.5f, 0.25f, 1, 0.5f};
    m_tracker.Update(list);
    ASSERT_TRUE(m_tracker.MainRegion());
    // The second entry is measured against the first: x is 0.5 + 0.5 / 2, y is 0.5 + 0.25 / 1 and
    // the height is 0.5 / 1. These are exact binary fractions, so plain equality works.
    EXPECT_EQ(m_tracker.MainRegion()->center_x, 0.75f);
    EXPECT_EQ(m_tracker.MainRegion()->center_y, 0.75f);
    EXPECT_EQ(m_tracker.MainRegion()->height, 0.5f);
    list.entries[0].place.height = 0;
    list.flag_a = true;
    m_tracker.Update(list);
    EXPECT_FALSE(m_tracker.MainRegion());
    EXPECT_FALSE(m_tracker.IsReady());
}
