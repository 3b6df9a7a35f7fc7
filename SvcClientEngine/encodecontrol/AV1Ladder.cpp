#include "AV1Ladder.h"

#include <algorithm>
#include <iterator>

#include "AV1Levels.h"
#include "KivSubscribedStreams.h"

namespace torva {

const AV1Rung kAV1Ladder[10] = {
    {320, 180, 200000},     {480, 270, 300000},     {640, 360, 500000},   {768, 432, 550000},
    {960, 540, 600000},     {1152, 648, 660000},    {1280, 720, 1640000}, {1920, 1080, 12000000},
    {2560, 1440, 12000000}, {3840, 2160, 12000000},
};

namespace {

constexpr int32_t kTopRung = std::size(kAV1Ladder) - 1;
constexpr int32_t kTopRungOfLevel40 = 7;

int32_t RungByBitrate(uint32_t bitrate) {
    const auto enough =
        std::ranges::find_if(kAV1Ladder, [&](const AV1Rung& r) { return bitrate <= r.max_bitrate; });
    return static_cast<int32_t>(enough - kAV1Ladder);
}

int32_t RungBySize(const KivVideoEncCapability& demand) {
    for (int32_t rung = kTopRung; rung > 0; --rung) {
        const uint32_t pixels = kAV1Ladder[rung].width * kAV1Ladder[rung].height;
        if (pixels <= demand.maxPicSize && pixels * demand.uMaxFPS <= demand.MaxDecodeRate) return rung;
    }
    return 0;
}

}  // namespace

int32_t ChooseAV1Rung(const KivVideoEncCapability& demand) {
    return std::min({RungByBitrate(demand.uMaxBitRate), RungBySize(demand),
                     demand.level == kAV1Level50 ? kTopRung : kTopRungOfLevel40});
}

float AV1FrameRate(int32_t rung, uint32_t max_bitrate, uint32_t max_fps) {
    const bool low = (rung == 0 && max_bitrate <= 110000) || (rung == 1 && max_bitrate <= 220000);
    return static_cast<float>(std::min(max_fps, low ? 24u : 30u));
}

}  // namespace torva
