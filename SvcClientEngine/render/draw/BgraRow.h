#pragma once

#include <cstdint>

namespace torva {

// A row of B, G, R bytes as pixels of 32 bits with full alpha. All give the same, and touch nothing beside the
// row.
void WriteBgraPlain(const uint8_t* from, uint8_t* to, uint32_t width);
void WriteBgraSsse3(const uint8_t* from, uint8_t* to, uint32_t width);

}  // namespace torva
