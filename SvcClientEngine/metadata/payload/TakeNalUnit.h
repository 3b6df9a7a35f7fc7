#pragma once

#include <cstdint>
#include <span>

namespace torva {

// Takes the next H.264 unit, without start code and trailing zeros, from the front of `data`; empty at the end.
std::span<const uint8_t> TakeNalUnit(std::span<const uint8_t>& data);

}  // namespace torva
