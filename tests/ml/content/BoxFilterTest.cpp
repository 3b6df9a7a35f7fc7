/*
 * Checks that destroying an initialised CBoxFilter allocates no memory; the optional lets the test
 * end the filter between two readings of the allocation counter.
 */
#include "CBoxFilter.h"

#include <gtest/gtest.h>

#include <optional>

#include "AllocationCount.h"
#include "KivTesting.h"

using namespace torva;

TEST(BoxFilter, EndsWithoutMemory) {
    const KivTestScope scope;
    static CBoxFilter::Kind kind{.name = "filter", .thread = "box filter", .divisor = 1, .dumps = false};
    std::optional<CBoxFilter> filter(
        std::in_place, kind, [](const ModelPicture&, std::string*) { return false; },
        [](const ModelPicture&, std::vector<ContentBox>&) {});
    ASSERT_EQ(filter->Init(), ZEL_S_OK);
    const uint64_t before = GetAllocationCount();
    filter.reset();
    EXPECT_EQ(GetAllocationCount(), before);
}
