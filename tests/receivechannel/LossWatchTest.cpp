#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "CGapWatch.h"
#include "CLossWatch.h"

using namespace torva;

namespace {

struct Stream {
    std::vector<uint8_t> layers;  // temporal ids, over and over
    uint8_t max_temporal_id;
    std::function<uint32_t(uint32_t)> number;  // by the place behind the key frame
};

// Ten pictures after one that can't be decoded there is a key frame. Answers how many of 70,000 can't be.
uint32_t CountHidden(const Stream& stream, uint32_t lost) {
    CLossWatch watch;
    uint32_t hidden = 0, key = 0, next_key = 0;
    for (uint32_t i = 0; i < 70'000; ++i) {
        if (i == next_key) key = i;
        const uint8_t layer = stream.layers[(i - key) % stream.layers.size()];
        if (i == lost || layer == 0xFF) continue;
        const KivFrameInfo frame{.codec = KIV_RTP_AV1,
                                 .temporal_id = layer,
                                 .max_temporal_id = stream.max_temporal_id,
                                 .frame_num = static_cast<uint16_t>(stream.number(i - key)),
                                 .key_frame = i == key};
        if (watch.CanDecode(frame)) continue;
        ++hidden;
        if (next_key <= i) next_key = i + 10;
    }
    return hidden;
}

}  // namespace

TEST(LossWatch, HidesWhatRefersToALostPicture) {
    constexpr uint8_t kLeftOut = 0xFF;  // by a relay
    const auto counted = [](uint32_t place) { return place; };
    const struct {
        const char* what;
        Stream stream;
        uint32_t lost;
        uint32_t hidden;
    } cases[]{
        {"one layer", {{0}, 0, counted}, 12, 10},
        {"two", {{0, 1}, 1, counted}, 12, 10},
        {"two, of the upper one", {{0, 1}, 1, counted}, 13, 0},
        {"three", {{0, 2, 1, 2}, 2, counted}, 12, 10},
        {"three, of an upper one", {{0, 2, 1, 2}, 2, counted}, 14, 0},
        {"only the base layer arrives", {{0, kLeftOut}, 1, counted}, 12, 5},
        {"where the numbers wrap", {{0}, 0, counted}, 65'536, 10},
        {"the stack doesn't carry the numbers", {{0, 1}, 0, [](uint32_t) { return 0; }}, 12, 0},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        EXPECT_EQ(CountHidden(test.stream, 70'000), 0u);
        EXPECT_EQ(CountHidden(test.stream, test.lost), test.hidden);
    }
}

// Two key frames in a row get lost whole, so that the last number comes again.
TEST(LossWatch, HidesAllUpToAKeyFrameThatArrives) {
    const struct {
        uint16_t number;
        bool decodes;
    } frames[]{{0, true},  {3, false}, {1, false}, {2, false}, {1, false},
               {2, false}, {3, false}, {0, true},  {1, true}};
    CLossWatch watch;
    for (const auto& frame : frames) {
        const KivFrameInfo info{.codec = KIV_RTP_AV1,
                                .temporal_id = frame.number % 2u,
                                .max_temporal_id = 1,
                                .frame_num = frame.number,
                                .key_frame = frame.number == 0};
        EXPECT_EQ(watch.CanDecode(info), frame.decodes) << &frame - frames;
    }
}

// Every other picture of some seconds gets lost, key frames too, and then none: a key frame is needed, still.
TEST(LossWatch, KnowsOfALossBehindAStorm) {
    CLossWatch watch;
    uint32_t hidden = 0;
    for (uint16_t i = 0; i < 100; ++i) {
        if (i > 0 && i < 60 && i % 2 == 1) continue;
        const KivFrameInfo info{.codec = KIV_RTP_AV1, .temporal_id = 0, .frame_num = i, .key_frame = i == 0};
        hidden += !watch.CanDecode(info) && i >= 60;
    }
    EXPECT_GT(hidden, 0u);
}

TEST(LossWatch, LeavesSendersAloneThatNumberOtherwise) {
    const Stream streams[]{
        {{0, 1}, 0, [](uint32_t place) { return place; }},                  // without the number of layers
        {{0, 1}, 1, [](uint32_t place) { return place * 7; }},              // by packets
        {{0}, 0, [](uint32_t place) { return place * 2654435761u >> 16; }}  // at random
    };
    for (const Stream& stream : streams) EXPECT_LE(CountHidden(stream, 70'000), 30u) << &stream - streams;
}

TEST(GapWatch, TellsABreakFromARest) {
    struct Frame {
        uint32_t ms;
        uint32_t number;
        uint32_t packets;
        bool key_frame = false;
        bool lost = false;
    };
    const struct {
        const char* what;
        std::vector<Frame> frames;
    } cases[]{
        {"a page at rest, numbered by first packets",
         {{0, 1, 200, true}, {3000, 201, 1}, {6000, 202, 200}, {9000, 402, 1}}},
        {"by last packets", {{0, 200, 200, true}, {3000, 201, 1}, {6000, 401, 200}, {9000, 402, 1}}},
        {"not numbered", {{0, 0, 3, true}, {3000, 0, 1}, {6000, 0, 1}}},
        {"a picture that no other needs is missing", {{0, 1, 3, true}, {33, 4, 1}, {100, 25, 1}}},
        {"a break",
         {{0, 1, 3, true},
          {1000, 34, 1, false, true},
          {1033, 35, 1, false, true},
          {1066, 36, 3, true},
          {1100, 39, 1}}},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        CGapWatch watch;
        for (const Frame& frame : test.frames) {
            const std::vector<uint8_t> unit(frame.packets * 1200);
            const KivPacketNode node{.data = unit.data(),
                                     .length = static_cast<uint32_t>(unit.size()),
                                     .end_of_frame = true,
                                     // Both wrap on the way.
                                     .frame = {.rtp_time_stamp = frame.ms * 90 - 45000,
                                               .sequence_number = static_cast<uint16_t>(frame.number - 20),
                                               .key_frame = frame.key_frame}};
            CEncodedFrame received;
            received.Begin(node.frame);
            received.PushLayer(node, unit.size() + 4);
            EXPECT_EQ(watch.HasLost(received), frame.lost) << frame.ms;
        }
    }
}
