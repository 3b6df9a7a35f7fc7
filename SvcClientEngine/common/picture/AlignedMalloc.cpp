#include "AlignedMalloc.h"

#include <cstdlib>
#include <cstring>

namespace torva {

namespace {

// Lies before each block, unaligned: its size, and what to free.
constexpr size_t kHead = sizeof(uint32_t) + sizeof(void*);

}  // namespace

uint8_t* AlignedMalloc(uint32_t size, uint32_t alignment) {
    uint8_t* const start = static_cast<uint8_t*>(std::malloc(size_t{size} + alignment - 1 + kHead));
    if (!start) return nullptr;
    const uintptr_t mask = uintptr_t{alignment} - 1;
    uint8_t* const block = start + ((reinterpret_cast<uintptr_t>(start + kHead) + mask) & ~mask) -
                           reinterpret_cast<uintptr_t>(start);
    std::memcpy(block - kHead, &size, sizeof(size));
    std::memcpy(block - sizeof(start), &start, sizeof(start));
    return block;
}

void AlignedFree(uint8_t* block) {
    if (!block) return;
    void* start;
    std::memcpy(&start, block - sizeof(start), sizeof(start));
    std::free(start);
}

}  // namespace torva
