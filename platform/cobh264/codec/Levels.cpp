#include "Levels.h"

#include <algorithm>

#include <x264.h>

#include "ParameterSets.h"

namespace {

constexpr int32_t kLevel1b = 9;  // written in another way than the others, and never needed

int32_t CountMacroblocks(int32_t pixels) {
    return (pixels + 15) / 16;
}

bool IsAllowed(const x264_level_t& level, const LevelDemand& demand) {
    const int64_t columns = CountMacroblocks(demand.width);
    const int64_t rows = CountMacroblocks(demand.height);
    const int64_t picture = columns * rows;
    const int64_t longest_side = std::max(columns, rows);
    return picture <= level.frame_size && longest_side * longest_side <= int64_t{8} * level.frame_size &&
           picture * demand.references <= level.dpb &&
           static_cast<double>(picture) * demand.frame_rate <= level.mbps &&
           demand.bitrate <= level.bitrate * 1000.0;
}

const x264_level_t& FindLevel(int32_t least, const LevelDemand& demand) {
    const x264_level_t* level = x264_levels;
    while (level[1].level_idc &&
           (level->level_idc < least || level->level_idc == kLevel1b || !IsAllowed(*level, demand))) {
        ++level;
    }
    return *level;
}

}  // namespace

int32_t ChooseLevel(int32_t least, const LevelDemand& demand) {
    return FindLevel(least, demand).level_idc;
}

int32_t ChooseReferences(int32_t level, int32_t width, int32_t height, int32_t needed) {
    const int32_t allowed =
        FindLevel(level, {width, height}).dpb / (CountMacroblocks(width) * CountMacroblocks(height));
    return std::clamp<int32_t>(allowed, needed, kMaxReferences);
}
