/*
 * Looks up H.264 level limits and recognised profile numbers in two constant tables.
 */
#include "H264Levels.h"

#include <algorithm>
#include <iterator>

namespace torva {

namespace {

// Columns follow H264Level, so level 31 allows 108000 macroblocks per second, which is 30 pictures
// of 3600.
constexpr H264Level kLevels[] = {
    {9, 1485, 99, 396},  // 1b
    {10, 1485, 99, 396},       {11, 3000, 396, 900},        {12, 6000, 396, 2376},
    {13, 11880, 396, 2376},    {20, 11880, 396, 2376},      {21, 19800, 792, 4752},
    {22, 20250, 1620, 8100},   {30, 40500, 1620, 8100},     {31, 108000, 3600, 18000},
    {32, 216000, 5120, 20480}, {40, 245760, 8192, 32768},   {41, 245760, 8192, 32768},
    {42, 522240, 8704, 34816}, {50, 589824, 22080, 110400}, {51, 983040, 36864, 184320},
};

constexpr uint32_t kProfiles[] = {44, 66, 77, 88, 100, 110, 122, 244};

}  // namespace

// The match is exact, without rounding to a neighbouring level. The result points into the static
// table, so callers must not free it.
const H264Level* FindH264Level(uint32_t level_idc) {
    const auto found = std::ranges::find(kLevels, level_idc, &H264Level::level_idc);
    return found != std::end(kLevels) ? found : nullptr;
}

bool IsH264Profile(uint32_t profile_idc) {
    return std::ranges::count(kProfiles, profile_idc) != 0;
}

}  // namespace torva
