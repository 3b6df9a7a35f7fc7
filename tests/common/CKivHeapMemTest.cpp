/*
 * Checks the growing aligned buffer and the aligned allocator beneath the same tests. A random
 * walk of Reserve calls is compared with a small model of capacity and allocation count, which is
 * updated before each call. Fixed cases then cover kept contents, release and the size stored
 * before a block.
 */
#include "CKivHeapMem.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>

#include "AlignedMalloc.h"

namespace {

// Grants any size, but has only the first pages of it.
class CBoundlessMem : public torva::CKivHeapMem {
public:
    using CKivHeapMem::CKivHeapMem;
    // Backs a request with at most 16384 bytes, so capacities near 2^64 can be tested without that
    // memory.
    uint8_t* AllocMemory(uint64_t size) override {
        ++allocations;
        return CKivHeapMem::AllocMemory(std::min<uint64_t>(size, 1 << 14));
    }
    uint32_t allocations = 0;
};

TEST(CKivHeapMem, ReserveGrowsOnlyWhenTheSizeDoesNotFit) {
    constexpr uint64_t kSizes[] = {
        0,          1,          63,   64, 65, 100, (1ull << 31) - 1, 1ull << 31, 1ull << 32, (1ull << 32) + 64,
        1ull << 63, ~0ull - 64, ~0ull};
    std::mt19937_64 random(3);
    for (const uint64_t alignment : {0, 1, 16, 64}) {
        for (int round = 0; round < 200; ++round) {
            CBoundlessMem memory(alignment);
            unsigned __int128 capacity = 0;
            uint32_t allocations = 0;
            for (int step = 0; step < 10; ++step) {
                const uint64_t size = random() % 2 ? kSizes[random() % std::size(kSizes)] : random() % 5000;
                unsigned __int128 need = size;
                // Rounds up to the alignment and adds one more for shifting the start: 65 at 64
                // becomes 128 + 64 = 192. The 128-bit type keeps sizes near 2^64 from wrapping.
                if (alignment > 1) need = (need + alignment - 1) / alignment * alignment + alignment;
                const bool possible = need <= ~0ull;
                if (!possible) {
                    // An impossible size must also drop the old block, so the next nonzero need
                    // allocates again.
                    capacity = 0;
                } else if (need > capacity) {
                    capacity = need;
                    ++allocations;
                }
                ASSERT_EQ(memory.Reserve(size), possible);
                ASSERT_EQ(memory.GetSize(), possible ? size : 0);
                ASSERT_EQ(memory.GetCapacity(), static_cast<uint64_t>(capacity));
                ASSERT_EQ(memory.allocations, allocations);
                ASSERT_EQ(reinterpret_cast<uintptr_t>(memory.GetData()) % std::max<uint64_t>(alignment, 1), 0u);
                // Larger sizes are not really backed by memory, so only these may be written.
                if (size > 0 && size <= 5000) std::memset(memory.GetData(), step, size);
            }
        }
    }
}

TEST(CKivHeapMem, KeepsItsContentsWhileTheSizeFits) {
    torva::CKivHeapMem memory(64);
    ASSERT_TRUE(memory.Reserve(100));
    std::memset(memory.GetData(), 7, 100);
    const uint8_t* const data = memory.GetData();
    // 100 and 128 both round to 128, so the block must stay where it is.
    ASSERT_TRUE(memory.Reserve(128));
    EXPECT_EQ(memory.GetData(), data);
    EXPECT_EQ(std::count(data, data + 100, 7), 100);
    memory.Free();
    EXPECT_EQ(memory.GetData(), nullptr);
    EXPECT_EQ(memory.GetCapacity(), 0u);
}

TEST(AlignedMalloc, GivesAlignedBlocksThatKnowTheirStart) {
    for (const uint32_t alignment : {1, 16, 64, 4096}) {
        for (const uint32_t size : {0u, 1u, 100u, 70'000u}) {
            uint8_t* block = torva::AlignedMalloc(size, alignment);
            ASSERT_NE(block, nullptr);
            EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % alignment, 0u);
            std::memset(block, 1, size);
            uint32_t kept;
            // The size lies as a 32-bit number 12 bytes before the block.
            std::memcpy(&kept, block - 12, sizeof(kept));
            EXPECT_EQ(kept, size);
            torva::AlignedFree(block);
        }
    }
}

}  // namespace
