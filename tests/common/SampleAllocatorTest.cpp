#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <mutex>
#include <random>
#include <set>
#include <thread>

#include "CKivVideoSample.h"
#include "CKivVideoSampleAllocator.h"
#include "KivTesting.h"

using namespace torva;

namespace {

constexpr uint64_t kSecond = 1000000;

class SampleAllocator : public testing::Test {
protected:
    SampleAllocator() { KivTesting::SetTime(1000 * kSecond); }

    KivPtr<IKivVideoSample> Get(uint32_t size) {
        KivPtr<IKivVideoSample> sample;
        EXPECT_EQ(m_pool->GetSampleBySize(size, sample.Out()), ZEL_S_OK);
        return sample;
    }

    KivTestScope m_scope;
    KivPtr<IKivVideoSampleAllocator> m_pool;
};

// Tells when it is deleted.
class WatchedSample : public CKivVideoSample {
public:
    WatchedSample(CKivVideoSampleAllocator* pool, bool abandoned, uint32_t& deleted)
        : CKivVideoSample(1, pool), m_abandoned(abandoned), m_deleted(deleted) {}
    ~WatchedSample() override { ++m_deleted; }
    bool IsAbandoned() override { return m_abandoned; }

private:
    bool m_abandoned;
    uint32_t& m_deleted;
};

// As the pool hands it out.
void Visit(CKivVideoSampleAllocator& pool, CKivVideoSample* sample) {
    pool.AddRef();
    sample->AddRef();
    EXPECT_EQ(sample->Release(), 0u);
}

}  // namespace

TEST_F(SampleAllocator, TakesTheBestFit) {
    ASSERT_EQ(CreateVideoSampleAllocator(1, m_pool.Out()), ZEL_S_OK);
    // Buffers of 100, 200 and 300 bytes, the prefix counted.
    KivPtr small = Get(36), middle = Get(136), large = Get(236);
    IKivVideoSample* const s = small.Get();
    IKivVideoSample* const m = middle.Get();
    IKivVideoSample* const l = large.Get();
    const auto give_back = [](auto&... samples) { (samples.Reset(), ...); };
    give_back(middle, small, large);
    small = Get(150);
    EXPECT_EQ(small, m);
    middle = Get(100);
    EXPECT_EQ(middle, s);
    large = Get(1);
    EXPECT_EQ(large, l);
    give_back(small, middle, large);
    // Too large for all: the smallest grows.
    small = Get(5000);
    EXPECT_EQ(small, s);
    uint8_t* data = nullptr;
    small->GetDataPointer(&data);
    std::memset(data, 1, 5000);
}

TEST_F(SampleAllocator, RefusesWhatHasNoSizeOrTooMuch) {
    ASSERT_EQ(CreateVideoSampleAllocator(64, m_pool.Out()), ZEL_S_OK);
    KivTesting::KeepLog(0);
    IKivVideoSample* sample = nullptr;
    const KivVideoFormat compressed{.video_type = zel::ZelMJPG, .width = 16, .height = 8};
    EXPECT_EQ(m_pool->GetSample(&compressed, &sample, true), ZEL_E_OUTOFMEMORY);
    EXPECT_NE(KivTesting::TakeLog().find("CKivVideoSampleAllocator::GetSample ulSize =0, format = 16x8"),
              std::string::npos);
    for (const auto& [width, height] : {std::pair{1u << 31, 1u << 31}, {1u << 16, 1u << 15}, {~0u, 1u}}) {
        const KivVideoFormatEx huge{.format = {.video_type = zel::ZelRGBA32, .width = width, .height = height}};
        EXPECT_EQ(m_pool->GetSample(&huge.format, &sample, true), ZEL_E_OUTOFMEMORY);
        EXPECT_EQ(m_pool->GetSampleEx(&huge, &sample, true), ZEL_E_OUTOFMEMORY);
    }
    EXPECT_EQ(m_pool->GetSampleBySize(~0u, &sample), ZEL_E_OUTOFMEMORY);
    const KivVideoFormatEx format{.format = {.video_type = zel::ZelI420, .width = 16, .height = 8}};
    for (const KivResult result :
         {m_pool->GetSample(nullptr, &sample, true), m_pool->GetSample(&format.format, nullptr, true),
          m_pool->GetSampleEx(nullptr, &sample, true), m_pool->GetSampleEx(&format, nullptr, true),
          m_pool->GetSampleBySize(16, nullptr)}) {
        EXPECT_EQ(result, ZEL_E_INVALIDARG);
    }
    EXPECT_EQ(sample, nullptr);
}

TEST_F(SampleAllocator, IdleSamplesGoWhenAnotherComesBack) {
    const KivPtr pool(new CKivVideoSampleAllocator(1, 10000, 10000));
    uint32_t deleted = 0;
    Visit(*pool, new WatchedSample(pool.Get(), false, deleted));
    Visit(*pool, new WatchedSample(pool.Get(), false, deleted));
    Visit(*pool, new WatchedSample(pool.Get(), true, deleted));
    EXPECT_EQ(deleted, 1u);  // the one whose memory is lost, at once

    KivTesting::AdvanceTime(10 * kSecond);
    uint32_t later = 0;
    Visit(*pool, new WatchedSample(pool.Get(), false, later));
    EXPECT_EQ(deleted, 1u);  // idle for ten seconds, not for longer

    KivTesting::AdvanceTime(kSecond);
    Visit(*pool, new WatchedSample(pool.Get(), false, later));
    EXPECT_EQ(deleted, 1u);  // the last pass was a second ago

    KivTesting::AdvanceTime(9 * kSecond);
    Visit(*pool, new WatchedSample(pool.Get(), false, later));
    EXPECT_EQ(deleted, 3u);
    EXPECT_EQ(later, 0u);

    uint32_t kept = 0;
    const KivPtr keeper(new CKivVideoSampleAllocator(1, 10000, 0));
    Visit(*keeper, new WatchedSample(keeper.Get(), false, kept));
    KivTesting::AdvanceTime(100 * kSecond);
    Visit(*keeper, new WatchedSample(keeper.Get(), false, kept));
    EXPECT_EQ(kept, 0u);
}

TEST_F(SampleAllocator, ASecondReturnChangesNothing) {
    const KivPtr pool(new CKivVideoSampleAllocator(1, 10000, 10000));
    KivTesting::KeepLog(1);
    IKivVideoSample* sample = nullptr;
    ASSERT_EQ(pool->GetSampleBySize(10, &sample), ZEL_S_OK);
    IKivVideoSample* other = nullptr;
    ASSERT_EQ(pool->GetSampleBySize(10, &other), ZEL_S_OK);
    sample->Release();
    other->Release();
    sample->Release();
    EXPECT_NE(KivTesting::TakeLog().find("Sample is added repeatedly"), std::string::npos);
    EXPECT_EQ(pool->AddRef(), 2u);
    EXPECT_EQ(pool->Release(), 1u);
    KivPtr<IKivVideoSample> first, second;
    ASSERT_EQ(pool->GetSampleBySize(10, first.Out()), ZEL_S_OK);
    ASSERT_EQ(pool->GetSampleBySize(10, second.Out()), ZEL_S_OK);
    EXPECT_NE(first.Get(), second.Get());
}

// Eight threads get, keep, hand over and release while the clock runs; each picture is written whole.
TEST_F(SampleAllocator, ServesManyThreads) {
    uint32_t deleted = 0;
    auto* pool = new CKivVideoSampleAllocator(64, 10000, 10000);
    pool->AddRef();
    Visit(*pool, new WatchedSample(pool, false, deleted));
    {
        std::mutex mutex;
        std::vector<KivPtr<IKivVideoSample>> shared(16);
        std::vector<std::thread> threads;
        for (uint32_t number = 0; number < 8; ++number) {
            threads.emplace_back([&, number] {
                std::minstd_rand random(number + 1);
                const auto side = [&] { return static_cast<uint32_t>(random() % 64 + 1); };
                for (uint32_t round = 0; round < 2000; ++round) {
                    const KivVideoFormat format{.video_type = zel::ZelI420, .width = side(), .height = side()};
                    KivPtr<IKivVideoSample> sample;
                    ASSERT_EQ(pool->GetSample(&format, sample.Out(), true), ZEL_S_OK);
                    uint8_t* data = nullptr;
                    uint32_t length = 0;
                    sample->GetDataPointer(&data);
                    sample->GetDataLength(&length);
                    std::memset(data, static_cast<int>(number), length);
                    std::this_thread::yield();
                    ASSERT_EQ(std::count(data, data + length, number), length);
                    std::lock_guard lock(mutex);
                    std::swap(shared[random() % shared.size()], sample);
                    if (number == 0) KivTesting::AdvanceTime(kSecond / 10);
                }
            });
        }
        for (std::thread& thread : threads) thread.join();

        // Every sample outside holds the pool; the pool's own reference is the caller's.
        const uint32_t outside = std::ranges::count_if(shared, [](const auto& sample) { return bool(sample); });
        EXPECT_EQ(pool->Release(), outside);
        std::set<IKivVideoSample*> distinct;
        for (const auto& sample : shared) distinct.insert(sample.Get());
        EXPECT_EQ(distinct.size(), shared.size());
        shared.resize(1);
        EXPECT_EQ(pool->AddRef(), 2u);
        EXPECT_EQ(pool->Release(), 1u);
    }
    EXPECT_EQ(deleted, 1u);  // the last sample took the pool with it
}

TEST_F(SampleAllocator, DuplicatesI420WithItsSideData) {
    ASSERT_EQ(CreateVideoSampleAllocator(64, m_pool.Out()), ZEL_S_OK);
    const KivVideoFormatEx format{
        .format = {.video_type = zel::ZelI420, .width = 7, .height = 5, .timestamp = 33},
        .strides = {16, 10, 9}};
    KivPtr<IKivVideoSample> source, copy;
    ASSERT_EQ(m_pool->GetSampleEx(&format, source.Out(), true), ZEL_S_OK);
    const auto pixel = [](IKivVideoSample* sample, uint32_t plane, uint32_t x, uint32_t y) -> uint8_t& {
        uint8_t* data = nullptr;
        uint32_t stride = 0;
        sample->GetPlanePointer(&data, plane);
        sample->GetPlaneStride(&stride, plane);
        return data[y * stride + x];
    };
    const auto for_all = [&](auto visit) {
        for (uint32_t plane = 0; plane < 3; ++plane) {
            for (uint32_t y = 0; y < (plane ? 2 : 5); ++y) {
                for (uint32_t x = 0; x < (plane ? 3 : 7); ++x) visit(plane, x, y);
            }
        }
    };
    for_all([&](uint32_t plane, uint32_t x, uint32_t y) {
        pixel(source.Get(), plane, x, y) = plane * 64 + y * 8 + x;
    });
    const KivRect rect{1, 2, 3, 4};
    source->SetRectListA(&rect, 1, 12);
    source->SetRecords(&rect, 1);
    source->SetUserFlag(1);

    ASSERT_EQ(m_pool->DuplicateSample(source.Get(), copy.Out()), ZEL_S_OK);
    for_all([&](uint32_t plane, uint32_t x, uint32_t y) {
        EXPECT_EQ(pixel(copy.Get(), plane, x, y), plane * 64 + y * 8 + x);
    });
    KivVideoFormat copied;
    copy->GetVideoFormat(&copied);
    EXPECT_EQ(copied.timestamp, 33u);
    KivRect out{};
    uint32_t count = 4, tag = 0;
    EXPECT_EQ(copy->GetRectListA(&out, &count, &tag), ZEL_S_OK);
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(tag, 12u);
    EXPECT_EQ(out, rect);
    EXPECT_EQ(copy->GetRecords(&out, &count), ZEL_S_OK);
    EXPECT_EQ(count, 1u);
    uint8_t flag = 1;
    copy->GetUserFlag(&flag);
    EXPECT_EQ(flag, 0u);

    const KivVideoFormat other{.video_type = zel::ZelNV12, .width = 8, .height = 8};
    ASSERT_EQ(m_pool->GetSample(&other, source.Out(), true), ZEL_S_OK);
    EXPECT_EQ(m_pool->DuplicateSample(source.Get(), copy.Out()), ZEL_E_INVALIDARG);
}
