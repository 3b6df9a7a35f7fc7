#include <gtest/gtest.h>

#include <functional>

#include "CLossWatch.h"

using namespace torva;

namespace {

// Pictures of two temporal layers; after a loss there is a key frame every ten pictures. Answers how many of
// 100 can't be decoded.
int CountHidden(const std::function<int(int)>& number, uint8_t max_temporal_id, int lost = -1) {
    CLossWatch watch;
    int hidden = 0;
    for (int i = 0, key = 0; i < 100; ++i) {
        if (i == lost) continue;
        const bool is_key = i == 0 || (hidden > 0 && i % 10 == 0);
        if (is_key) key = i;
        hidden += watch.FollowsLoss({.codec = KIV_RTP_AV1,
                                     .temporal_id = static_cast<uint32_t>((i - key) % 2),
                                     .max_temporal_id = max_temporal_id,
                                     .frame_num = static_cast<uint16_t>(number(i - key)),
                                     .key_frame = is_key});
    }
    return hidden;
}

}  // namespace

TEST(LossWatch, HidesWhatRefersToALostPicture) {
    const auto counted = [](int place) { return place; };
    EXPECT_EQ(CountHidden(counted, 1), 0);
    EXPECT_EQ(CountHidden(counted, 1, 13), 0) << "nothing refers to it";
    EXPECT_EQ(CountHidden(counted, 1, 14), 5);
}

TEST(LossWatch, LeavesSendersAloneThatNumberOtherwise) {
    EXPECT_EQ(CountHidden([](int) { return 0; }, 0), 0);
    EXPECT_LE(CountHidden([](int place) { return place; }, 0), 20) << "without the number of layers";
    EXPECT_LE(CountHidden([](int place) { return 7 * place; }, 1), 20) << "by packets";
}
