/*
 * Checks a pool that stores coded units under their time stamps: lookup, removal, what happens
 * when it is full, and use from two threads. Put stores 40 equal bytes, and Has looks a stamp up
 * and leaves what it found in m_unit and m_codec_type. A lookup does not use the unit up.
 */
#include <atomic>
#include <thread>

#include "KivTesting.h"
#include "MetadataTestData.h"
#include "cSeiNalPool.h"

using namespace torva;

namespace {

class SeiNalPoolTest : public testing::Test {
protected:
    void Put(uint32_t time_stamp, uint8_t content = 1) {
        m_pool.putSeiBufInPool(ByteVector(40, content), 3, time_stamp);
    }
    bool Has(uint32_t time_stamp) { return m_pool.getSeiBufInPool(m_unit, m_codec_type, time_stamp); }

    KivTestScope m_scope;
    cSeiNalPool m_pool;
    ByteVector m_unit;
    uint32_t m_codec_type = 0;
};

}  // namespace

TEST_F(SeiNalPoolTest, KeepsUnitsByTimeStamp) {
    Put(10, 0xAA);
    Put(0, 0xBB);
    ASSERT_TRUE(Has(10));
    EXPECT_EQ(m_unit, ByteVector(40, 0xAA));
    EXPECT_EQ(m_codec_type, 3u);
    EXPECT_TRUE(Has(10));
    Put(10);
    m_pool.removeSeiBufInPool(10);
    EXPECT_FALSE(Has(10));
    ASSERT_TRUE(Has(0));
    EXPECT_EQ(m_unit, ByteVector(40, 0xBB));
    m_pool.Clear();
    EXPECT_FALSE(Has(0));  // a free slot's time stamp is none
}

TEST_F(SeiNalPoolTest, FullPoolKeepsTheNewest) {
    // The first thirty fill the pool. Number 31 finds it full, and only the newest stored unit,
    // 30, stays beside it.
    for (uint32_t i = 1; i <= 31; ++i) Put(i);
    for (uint32_t i = 1; i <= 29; ++i) EXPECT_FALSE(Has(i)) << i;
    EXPECT_TRUE(Has(30));
    EXPECT_TRUE(Has(31));

    m_pool.Clear();
    for (int i = 0; i < 30; ++i) Put(7, 1);
    Put(8);
    EXPECT_FALSE(Has(8));
    m_pool.removeSeiBufInPool(9);  // all were lost
    EXPECT_FALSE(Has(7));
}

TEST_F(SeiNalPoolTest, UnitsOutliveTheirSlots) {
    std::atomic<bool> stop{false};
    std::thread arrival([&] {
        for (uint32_t i = 0; !stop; ++i) {
            Put(i % 4, static_cast<uint8_t>(i % 4));
            // Up to 64 units arrive between two clears, more than twice what fits, so the reader
            // also meets a pool that is overflowing.
            if (i % 64 == 0) m_pool.Clear();
        }
    });
    for (uint32_t i = 0, found = 0; found < 2000; ++i) {
        if (!Has(i % 4)) continue;
        ++found;
        // The content repeats the stamp, so a unit overwritten during the copy would show. This
        // must not become an ASSERT: returning before the join would destroy a running thread and
        // end the program.
        EXPECT_EQ(m_unit, ByteVector(40, static_cast<uint8_t>(i % 4)));
    }
    stop = true;
    arrival.join();
}
