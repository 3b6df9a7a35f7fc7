#include "CDelivererMgr.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <latch>
#include <semaphore>
#include <thread>

#include "CKivVideoSampleAllocator.h"
#include "CPnUnknown.h"
#include "KivTesting.h"
#include "KoThread.h"
#include "VideoRawDataPack.h"

using namespace torva;

namespace {

constexpr uint64_t kMillisecond = 1000;

class Consumer : public CPnUnknown<IKivVideoDeliverer> {
public:
    explicit Consumer(std::function<void()> call = {}) : m_call(std::move(call)) {}
    ~Consumer() override {
        if (deleted) ++*deleted;
    }

    KivResult DeliverRawImage(const VideoRawDataPack*) override {
        ++raw_pictures;
        return ZEL_S_OK;
    }
    KivResult DeliverImage(IKivVideoSample*) override {
        ++pictures;
        if (m_call) m_call();
        return ZEL_E_FAIL;
    }

    std::atomic<uint32_t> pictures{0};
    std::atomic<uint32_t> raw_pictures{0};
    std::atomic<uint32_t>* deleted = nullptr;

private:
    std::function<void()> m_call;
};

class DelivererMgr : public testing::Test {
protected:
    // The time stands still: nobody gives up waiting because the machine is busy.
    DelivererMgr() { KivTesting::SetTime(5000 * kMillisecond); }

    void Deliver(uint32_t times = 1) {
        while (times-- > 0) m_manager.DoDeliverImage(static_cast<IKivVideoSample*>(nullptr));
    }
    KivPtr<Consumer> Append(std::function<void()> call = {}) {
        KivPtr consumer(new Consumer(std::move(call)));
        EXPECT_EQ(m_manager.AppendVideoDeliverer(consumer.Get()), ZEL_S_OK);
        return consumer;
    }

    KivTestScope m_scope;
    CDelivererMgr m_manager;
};

}  // namespace

TEST_F(DelivererMgr, EachConsumerOnceAndInOrder) {
    std::string order;
    const auto a = Append([&] { order += 'a'; }), b = Append([&] { order += 'b'; });
    m_manager.AppendVideoDeliverer(a.Get());
    EXPECT_EQ(a->AddRef(), 3u);
    a->Release();
    Deliver(2);
    EXPECT_EQ(order, "abab");
    const VideoRawDataPack pack;
    m_manager.DoDeliverImage(&pack);
    EXPECT_EQ(b->raw_pictures, 1u);

    const auto stop_at = [](IKivVideoDeliverer* deliverer, void* context) -> KivResult {
        static_cast<Consumer*>(deliverer)->pictures = 100;
        return deliverer == context ? 1 : 0;
    };
    EXPECT_EQ(m_manager.ForEachVideoDeliverer(stop_at, a.Get()), ZEL_S_OK);
    EXPECT_EQ(b->pictures, 2u);
    EXPECT_EQ(m_manager.RemoveVideoDeliverer(nullptr), ZEL_E_INVALIDARG);
    m_manager.RemoveVideoDeliverer(a.Get());
    EXPECT_TRUE(m_manager.HasVideoDeliverer());
    m_manager.RemoveAllVideoDeliverers();
    EXPECT_FALSE(m_manager.HasVideoDeliverer());
    EXPECT_EQ(b->AddRef(), 2u);
    b->Release();
}

TEST_F(DelivererMgr, ConsumersMayGoWhileTheyAreListed) {
    Append(), Append();  // which nobody else keeps
    static uint32_t listed;
    listed = 0;
    const auto remove_all = [](IKivVideoDeliverer*, void* manager) -> KivResult {
        ++listed;
        static_cast<CDelivererMgr*>(manager)->RemoveAllVideoDeliverers();
        return ZEL_S_OK;
    };
    EXPECT_EQ(m_manager.ForEachVideoDeliverer(remove_all, &m_manager), ZEL_S_OK);
    EXPECT_EQ(listed, 1u);
}

TEST_F(DelivererMgr, IntervalThinsOneConsumerOnly) {
    const auto slow = Append(), fast = Append(), stranger = KivPtr(new Consumer);
    m_manager.ConfigVideoDeliverInterval(slow.Get(), 100);
    m_manager.ConfigVideoDeliverInterval(stranger.Get(), 100);
    for (uint32_t picture = 0; picture < 31; ++picture) {
        Deliver();
        KivTesting::AdvanceTime(25 * kMillisecond);
    }
    EXPECT_EQ(slow->pictures, 8u);  // at 0, 100, 200...
    EXPECT_EQ(fast->pictures, 31u);
    m_manager.ConfigVideoDeliverInterval(slow.Get(), 100);
    Deliver();
    EXPECT_EQ(slow->pictures, 9u) << "a new interval begins at once";
}

TEST_F(DelivererMgr, ConsumersLeaveInTheirOwnCall) {
    KivPtr<Consumer> first, second, third;
    first = Append([&] { m_manager.RemoveVideoDeliverer(first.Get()); });
    second = Append([&] {
        if (second->pictures == 2) m_manager.RemoveAllVideoDeliverers();
    });
    third = Append();
    m_manager.ConfigVideoDeliverInterval(first.Get(), 1);
    Deliver(3);  // a wait would have no end
    EXPECT_EQ(first->pictures, 1u);
    EXPECT_EQ(second->pictures, 2u);
    EXPECT_EQ(third->pictures, 1u);
}

TEST_F(DelivererMgr, AConsumerMayEndTheProducer) {
    auto manager = std::make_unique<CDelivererMgr>();
    const KivPtr last(new Consumer([&] { manager.reset(); })), never(new Consumer);
    manager->AppendVideoDeliverer(last.Get());
    manager->AppendVideoDeliverer(never.Get());
    manager->DoDeliverImage(static_cast<IKivVideoSample*>(nullptr));
    EXPECT_FALSE(manager);
    EXPECT_EQ(never->pictures, 0u);
}

// While one consumer is being called, removing another waits for nothing; removing that one waits for its call.
TEST_F(DelivererMgr, RemovalWaitsForTheCallThatRuns) {
    for (const bool removes_itself : {false, true}) {
        std::binary_semaphore entered(0), leave(0);
        std::atomic<bool> inside{false};
        KivPtr<Consumer> busy;
        busy = Append([&] {
            inside = true;
            if (removes_itself) m_manager.RemoveVideoDeliverer(busy.Get());
            entered.release();
            leave.acquire();
            inside = false;
        });
        std::atomic<uint32_t> deleted{0};
        IKivVideoDeliverer* waiting = nullptr;
        {
            const auto next = Append();
            next->deleted = &deleted;
            waiting = next.Get();
        }
        std::thread producer([&] { Deliver(); });
        entered.acquire();

        m_manager.RemoveVideoDeliverer(waiting);
        EXPECT_TRUE(inside);
        EXPECT_EQ(deleted, 1u);  // here and now, not when the pass is through

        std::thread helper([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            leave.release();
        });
        m_manager.RemoveVideoDeliverer(busy.Get());
        EXPECT_FALSE(inside);
        producer.join();
        helper.join();
        EXPECT_EQ(busy->AddRef(), 2u);
        busy->Release();
    }
}

TEST_F(DelivererMgr, LaterRemovalsWaitToo) {
    const auto remove = [](auto& manager, Consumer* consumer) { manager->RemoveVideoDeliverer(consumer); };
    const auto remove_all = [](auto& manager, Consumer*) { manager->RemoveAllVideoDeliverers(); };
    const auto destroy = [](auto& manager, Consumer*) { manager.reset(); };
    struct Case {
        bool removes_itself;  // or another thread begins
        void (*remove)(std::unique_ptr<CDelivererMgr>& manager, Consumer* consumer);
    };
    for (const Case& test : std::initializer_list<Case>{
             {true, remove}, {true, remove_all}, {true, destroy}, {false, remove}, {false, remove_all}}) {
        auto manager = std::make_unique<CDelivererMgr>();
        CDelivererMgr& producer = *manager;
        std::binary_semaphore entered(0), leave(0);
        bool inside = true;  // plain: the removal itself must order it against the call
        KivPtr<Consumer> busy;
        busy = KivPtr(new Consumer([&] {
            if (test.removes_itself) producer.RemoveVideoDeliverer(busy.Get());
            entered.release();
            leave.acquire();
            inside = false;
        }));
        producer.AppendVideoDeliverer(busy.Get());
        std::thread delivery([&] { producer.DoDeliverImage(static_cast<IKivVideoSample*>(nullptr)); });
        entered.acquire();
        std::thread first([&] {
            if (!test.removes_itself) producer.RemoveVideoDeliverer(busy.Get());
        });
        while (producer.HasVideoDeliverer()) std::this_thread::yield();

        std::thread helper([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            leave.release();
        });
        test.remove(manager, busy.Get());
        EXPECT_FALSE(inside);
        for (std::thread* thread : {&delivery, &first, &helper}) thread->join();
        EXPECT_EQ(busy->AddRef(), 2u) << "given back once";
        busy->Release();
    }
}

// The pass gives a consumer back that removed itself. A host that removes it once more at this very moment may
// use what its calls wrote.
TEST_F(DelivererMgr, LaterRemovalsSeeWhatTheCallsDid) {
    static std::atomic<bool> going;
    going = false;
    struct Going : Consumer {
        using Consumer::Consumer;
        ~Going() override {
            going.store(true, std::memory_order_relaxed);
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
        }
    };
    uint32_t written = 0;  // plain
    IKivVideoDeliverer* consumer = nullptr;
    {
        const KivPtr<Going> made(new Going([&] {
            m_manager.RemoveVideoDeliverer(consumer);
            written = 5;
        }));
        m_manager.AppendVideoDeliverer(consumer = made.Get());
    }
    std::thread producer([&] { Deliver(); });
    while (!going.load(std::memory_order_relaxed)) std::this_thread::yield();
    m_manager.RemoveVideoDeliverer(consumer);
    EXPECT_EQ(written, 5u);
    producer.join();
}

// Two threads that are both in a consumer's call don't wait for each other.
TEST_F(DelivererMgr, TwoCallsMayEndOneConsumer) {
    KivTesting::KeepLog(0);
    std::latch inside(2);
    KivPtr<Consumer> consumer;
    consumer = Append([&] {
        inside.arrive_and_wait();
        m_manager.RemoveVideoDeliverer(consumer.Get());
    });
    std::thread other([&] { Deliver(); });
    Deliver();
    other.join();
    EXPECT_EQ(KivTesting::TakeLog(), "");
}

TEST_F(DelivererMgr, RemovalGivesUpOnABlockedCall) {
    KivTesting::KeepLog(0);
    std::binary_semaphore entered(0), leave(0);
    const auto blocked = Append([&] {
        entered.release();
        leave.acquire();
    });
    std::thread producer([&] { Deliver(); });
    entered.acquire();
    std::atomic<bool> removed{false};
    AKoThread* host = nullptr;  // the time doesn't move before it has come to its wait
    ASSERT_EQ(CreateUserTaskThread("host", &host), ZEL_S_OK);
    KoPostInvoke(host, [&] {
        m_manager.RemoveVideoDeliverer(blocked.Get());
        removed = true;
    });
    KivTesting::AdvanceTime(1199 * kMillisecond);
    EXPECT_FALSE(removed);
    KivTesting::AdvanceTime(2 * kMillisecond);
    EXPECT_TRUE(removed);
    host->Stop();
    host->Join();
    host->Destory();
    EXPECT_NE(KivTesting::TakeLog().find("deliver callback blocked for more than 1.2 seconds."),
              std::string::npos);
    leave.release();
    producer.join();
}

// Consumers come and go on four threads while two producers' threads deliver. None is called after its removal.
TEST_F(DelivererMgr, NoCallAfterRemoval) {
    std::atomic<bool> stop{false};
    std::atomic<uint32_t> late{0}, calls{0};
    std::vector<std::thread> threads;
    for (uint32_t i = 0; i < 2; ++i) {
        threads.emplace_back([&] {
            while (!stop) Deliver();
        });
    }
    std::vector<std::thread> owners;
    for (uint32_t i = 0; i < 4; ++i) {
        owners.emplace_back([&, i] {
            for (uint32_t round = 0; round < 200; ++round) {
                bool registered = true;  // plain: the removal itself must order it against the calls
                {
                    const auto consumer = Append([&] {
                        ++calls;
                        if (!registered) ++late;
                    });
                    if (i % 2) m_manager.ConfigVideoDeliverInterval(consumer.Get(), 1);
                    std::this_thread::yield();
                    m_manager.RemoveVideoDeliverer(consumer.Get());
                    registered = false;
                }
            }
        });
    }
    for (std::thread& owner : owners) owner.join();
    stop = true;
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(late, 0u);
    EXPECT_GT(calls, 0u);
}
