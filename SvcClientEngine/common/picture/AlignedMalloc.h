#pragma once

#include <cstdint>

namespace torva {

// For masks and scratch planes. The alignment is a power of two. Null: no memory.
uint8_t* AlignedMalloc(uint32_t size, uint32_t alignment);
void AlignedFree(uint8_t* block);

}  // namespace torva
