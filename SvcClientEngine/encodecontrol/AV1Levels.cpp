#include "AV1Levels.h"

#include <algorithm>
#include <iterator>

namespace torva {

namespace {

constexpr AV1Level kLevels[] = {
    {0, 147456, 2048, 1152, 5529600},        {1, 278784, 2816, 1584, 10454400},
    {4, 665856, 4352, 2448, 24969600},       {5, 1065024, 5504, 3096, 39938400},
    {8, 2359296, 6144, 3456, 77856768},      {9, 2359296, 6144, 3456, 155713536},
    {12, 8912896, 8192, 4352, 273715200},    {13, 8912896, 8192, 4352, 547430400},
    {14, 8912896, 8192, 4352, 1094860800},   {15, 8912896, 8192, 4352, 1176502272},
    {16, 35651584, 16384, 8704, 1176502272},
};

}  // namespace

const AV1LevelSize kAV1LevelSizes[7] = {
    {147456, 426, 240},    {278784, 640, 360},    {665856, 854, 480},     {1065024, 1280, 720},
    {2359296, 1920, 1080}, {8912896, 4096, 2160}, {35651584, 8192, 4320},
};

const AV1Level& FindAV1Level(uint32_t seq_level_idx) {
    return *std::prev(std::ranges::upper_bound(kLevels, seq_level_idx, {}, &AV1Level::seq_level_idx));
}

const AV1LevelSize& FindAV1LevelSize(uint32_t pixels) {
    const auto fits = [&](const AV1LevelSize& size) { return size.width * size.height <= pixels; };
    const auto found = std::find_if(std::rbegin(kAV1LevelSizes), std::rend(kAV1LevelSizes), fits);
    return found != std::rend(kAV1LevelSizes) ? *found : kAV1LevelSizes[0];
}

}  // namespace torva
