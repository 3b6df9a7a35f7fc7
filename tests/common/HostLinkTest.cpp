#include "CKivHostLink.h"

#include <gtest/gtest.h>

#include <functional>
#include <semaphore>
#include <thread>

#include "AllocationCount.h"
#include "KivTesting.h"

using namespace torva;

namespace {

// An object of the host, which ends when the host thinks that nobody calls it any more.
class Sink {
public:
    explicit Sink(std::function<void(Sink*)> event = {}) : m_event(std::move(event)) {}
    ~Sink() { m_alive = false; }  // plain: a call that still runs is a race

    void OnEvent() {
        EXPECT_TRUE(m_alive);
        if (m_event) m_event(this);
    }

private:
    const std::function<void(Sink*)> m_event;
    bool m_alive = true;
};

class HostLink : public testing::Test {
protected:
    // The time stands still: nobody gives up waiting because the machine is busy.
    HostLink() { KivTesting::SetTime(5'000'000); }

    bool Call() {
        return m_link.Call([](Sink& sink) { sink.OnEvent(); });
    }
    // Calls on three threads until `end` is through.
    void CallDuring(const std::function<void()>& end) {
        std::atomic<bool> stop{false};
        std::vector<std::thread> callers;
        for (uint32_t i = 0; i < 3; ++i) {
            callers.emplace_back([&] {
                while (!stop) Call();
            });
        }
        end();
        stop = true;
        for (std::thread& caller : callers) caller.join();
    }

    KivTestScope m_scope;
    CKivHostLink<Sink> m_link;
};

}  // namespace

TEST_F(HostLink, HostReplacesWhatIsBeingCalled) {
    CallDuring([&] {
        std::atomic<uint32_t> calls{0};
        const auto make = [&] { return std::make_unique<Sink>([&](Sink*) { ++calls; }); };
        std::unique_ptr<Sink> sink;
        for (uint32_t round = 0; round < 400; ++round) {
            auto next = round % 5 ? make() : nullptr;
            m_link.Set(next.get());
            sink = std::move(next);
            if (sink && round % 16 == 1) {
                const uint32_t before = calls;
                while (calls == before) std::this_thread::yield();
            }
        }
        m_link.Set(nullptr);
    });
    EXPECT_FALSE(Call());
}

TEST_F(HostLink, CallsReachOneOfTwoThatTakeTurns) {
    Sink first, second;
    m_link.Set(&first);
    std::atomic<bool> stop{false};
    std::thread caller([&] {
        while (!stop) EXPECT_TRUE(Call());
    });
    for (uint32_t round = 0; round < 20'000; ++round) m_link.Set(round % 2 ? &first : &second);
    stop = true;
    caller.join();
}

TEST_F(HostLink, ObjectsReplaceThemselvesInTheirOwnCall) {
    constexpr uint32_t kSinks = 500;
    uint32_t made = 0;
    std::atomic<uint32_t> ended{0};
    const std::function<Sink*()> make = [&] {
        ++made;
        return new Sink([&, calls = std::make_shared<std::atomic<uint32_t>>(0)](Sink* sink) {
            if (++*calls != 3) return;
            m_link.Set(made < kSinks ? make() : nullptr);
            ++ended;
            delete sink;
        });
    };
    m_link.Set(make());
    CallDuring([&] {
        while (ended < kSinks) std::this_thread::yield();
    });
    EXPECT_FALSE(Call());
}

// The host ends an object after it has cleared the link, whoever else did so before.
TEST_F(HostLink, ClearingAgainWaitsForTheCall) {
    for (const bool clears_itself : {true, false}) {
        std::binary_semaphore entered(0), leave(0);
        auto sink = std::make_unique<Sink>([&](Sink* self) {
            if (clears_itself) m_link.Replace(self, nullptr);
            entered.release();
            leave.acquire();
        });
        m_link.Set(sink.get());
        std::thread caller([&] { Call(); });
        entered.acquire();
        std::thread first([&] {
            if (!clears_itself) m_link.Set(nullptr);
        });
        while (m_link.Call([](Sink&) {})) std::this_thread::yield();

        std::thread helper([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            leave.release();
        });
        m_link.Replace(sink.get(), nullptr);
        sink.reset();
        for (std::thread* thread : {&caller, &first, &helper}) thread->join();
    }
}

TEST_F(HostLink, ReplacesOnlyWhatIsExpected) {
    Sink first, second;
    const auto called = [&] {
        Sink* object = nullptr;
        m_link.Call([&](Sink& sink) { object = &sink; });
        return object;
    };
    m_link.Replace(nullptr, &first);
    m_link.Replace(nullptr, &second);
    EXPECT_EQ(called(), &first);
    m_link.Replace(&second, nullptr);
    EXPECT_EQ(called(), &first);
    m_link.Replace(&first, &second);
    EXPECT_EQ(called(), &second);
}

// As destructors do.
TEST_F(HostLink, TakesAwayWithoutMemory) {
    Sink first, second;
    m_link.Set(&first);
    uint64_t allocations = 0;
    Sink clearing([&](Sink* self) {
        const uint64_t before = GetAllocationCount();
        m_link.Replace(self, nullptr);  // which leaves it to be waited for
        m_link.Set(nullptr);
        allocations = GetAllocationCount() - before;
    });
    m_link.Set(&clearing);
    EXPECT_TRUE(Call());
    EXPECT_EQ(allocations, 0u);
    m_link.Set(&second);
    const uint64_t before = GetAllocationCount();
    m_link.Set(nullptr);
    EXPECT_EQ(GetAllocationCount(), before);
}

TEST_F(HostLink, GivesUpOnABlockedCall) {
    KivTesting::KeepLog(0);
    std::binary_semaphore entered(0), leave(0);
    bool inside = true;  // plain: the second wait must order it against the call
    Sink sink([&](Sink*) {
        entered.release();
        leave.acquire();
        inside = false;
    });
    m_link.Set(&sink);
    std::thread caller([&] { Call(); });
    entered.acquire();
    std::atomic<bool> cleared{false};
    std::thread host([&] {
        m_link.Set(nullptr);
        cleared = true;
    });
    while (!cleared) KivTesting::AdvanceTime(100'000);
    host.join();
    EXPECT_NE(KivTesting::TakeLog().find("takes more than 1.2 seconds"), std::string::npos);

    // What held it up may have gone meanwhile.
    std::thread helper([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        leave.release();
    });
    m_link.Set(nullptr);
    EXPECT_FALSE(inside);
    for (std::thread* thread : {&caller, &helper}) thread->join();
}

TEST_F(HostLink, MayEndInACall) {
    auto link = std::make_unique<CKivHostLink<Sink>>();
    Sink sink([&](Sink*) { link.reset(); });
    link->Set(&sink);
    EXPECT_TRUE(link->Call([](Sink& called) { called.OnEvent(); }));
    EXPECT_FALSE(link);
}
