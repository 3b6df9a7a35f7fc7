#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "qorenc.h"

enum ObuType : uint8_t {
    kObuSequenceHeader = 1,
    kObuTemporalDelimiter = 2,
    kObuMetadata = 5,
};
constexpr uint8_t kObuHasSize = 2;
constexpr uint8_t kObuHasExtension = 4;

inline uint8_t GetObuType(const AV1Unit& unit) {
    return unit.data[0] >> 3 & 15;
}

void AppendLeb128(uint64_t value, std::vector<uint8_t>& bytes);

// The OBUs of a temporal unit, each of which tells its size.
void SplitTemporalUnit(std::span<const uint8_t> bytes, std::vector<AV1Unit>& units);
