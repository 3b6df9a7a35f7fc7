#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "TakeNalUnit.h"

enum NalType : uint8_t {
    kNalSlice = 1,
    kNalPartitionA = 2,
    kNalIdr = 5,
    kNalSei = 6,
    kNalSps = 7,
    kNalPps = 8,
    kNalPrefix = 14,
};

inline constexpr std::array<uint8_t, 4> kStartCode = {0, 0, 0, 1};

inline uint8_t GetNalType(std::span<const uint8_t> unit) {
    return unit[0] & 0x1F;
}
inline uint8_t GetNalRefIdc(std::span<const uint8_t> unit) {
    return unit[0] >> 5 & 3;
}

using torva::TakeNalUnit;

// Writes as much of a unit as fits into `output`, without the bytes that keep start codes out of it.
std::span<const uint8_t> Unescape(std::span<const uint8_t> unit, std::span<uint8_t> output);
// Appends a unit with these bytes behind a start code.
void AppendEscaped(std::span<const uint8_t> plain, std::vector<uint8_t>& output);
