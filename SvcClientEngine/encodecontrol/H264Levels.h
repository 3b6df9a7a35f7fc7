#pragma once

#include <cstdint>

namespace torva {

// What a level of H.264 allows at most.
struct H264Level {
    uint32_t level_idc;
    uint32_t macroblocks_per_second;
    uint32_t frame_size;        // macroblocks
    uint32_t decoded_pictures;  // macroblocks
};

constexpr uint32_t ProfileIdc(uint32_t profile_level_id) {
    return profile_level_id >> 16 & 0xFF;
}
constexpr uint32_t LevelIdc(uint32_t profile_level_id) {
    return profile_level_id & 0xFF;
}

const H264Level* FindH264Level(uint32_t level_idc);  // null: no such level
bool IsH264Profile(uint32_t profile_idc);

}  // namespace torva
