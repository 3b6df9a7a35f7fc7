#pragma once

#include <cstdint>

namespace torva {

// Fields of an H.264 unit's header, from its first byte on.
constexpr uint8_t GetNalUnitType(const uint8_t* header) {
    return header[0] & 0x1F;
}
constexpr uint8_t GetNalRefIdc(const uint8_t* header) {
    return header[0] >> 5 & 3;
}
constexpr uint8_t GetNalTemporalId(const uint8_t* header) {
    return header[3] >> 5;
}  // types 14 and 20 only

}  // namespace torva
