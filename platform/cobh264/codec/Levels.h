#pragma once

#include <cstdint>

// What a stream asks of its receivers.
struct LevelDemand {
    int32_t width;
    int32_t height;
    int32_t references = 0;
    double frame_rate = 0;
    double bitrate = 0;  // bit/s
};

// The lowest level from `least` on that allows all of it, or else the highest there is.
int32_t ChooseLevel(int32_t least, const LevelDemand& demand);
// So many references as the level and the size allow, and never fewer than are needed.
int32_t ChooseReferences(int32_t level, int32_t width, int32_t height, int32_t needed);
