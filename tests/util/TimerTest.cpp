#include <gtest/gtest.h>

#include <functional>
#include <future>
#include <optional>
#include <random>
#include <semaphore>

#include "KivTesting.h"
#include "KoAsyncTimer.h"
#include "KoMutex.h"
#include "KoSync.h"
#include "KoTimedWait.h"

namespace {

struct Sink : CKoTimerWrapperIDSink {
    explicit Sink(std::function<void()> call) : on_timer(std::move(call)) {}
    void OnTimer(CKoTimerWrapperID*) override { on_timer(); }
    std::function<void()> on_timer;
};

class Timers : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(CreateUserTaskThread("timers", &m_thread), ZEL_S_OK); }
    void TearDown() override {
        if (m_thread) EndThread();
    }
    void EndThread() {
        m_thread->Stop();
        m_thread->Join();
        std::exchange(m_thread, nullptr)->Destory();
    }

    KivTestScope m_scope;
    AKoThread* m_thread = nullptr;
};

std::string Now() {
    return std::to_string(timer_fact<tick_policy>::now() / 1000) + " ";
}

TEST_F(Timers, RunAtTheirMomentsWhileTimeIsAdvanced) {
    KivTesting::SetTime(1'000'000);
    std::string calls;
    Sink fast([&] { calls += "a" + Now(); });
    Sink slow([&] { calls += "b" + Now(); });
    CKoTimerWrapperID repeating, twice;
    ASSERT_EQ(repeating.ScheduleInThread(m_thread, &fast, CKoTimeValue(0, 30'000), 0), ZEL_S_OK);
    ASSERT_EQ(twice.ScheduleInThread(m_thread, &slow, CKoTimeValue(0, 40'000), 2), ZEL_S_OK);
    KivTesting::AdvanceTime(29'999);
    EXPECT_EQ(calls, "");
    KivTesting::AdvanceTime(100'001);
    EXPECT_EQ(calls, "a1030 b1040 a1060 b1080 a1090 a1120 ");

    // A sudden jump makes up for one call only.
    calls.clear();
    KivTesting::SetTime(9'000'000);
    KivTesting::AdvanceTime(0);
    EXPECT_EQ(calls, "a9000 ");
}

TEST_F(Timers, KeepWhatIsLeftWhenTheMockTimeIsSwitched) {
    CKoSemaphore called;
    Sink sink([&] { called.UnLock(); });
    CKoTimerWrapperID timer;
    ASSERT_EQ(timer.ScheduleInThread(0, &sink, CKoTimeValue(3600, 0), 0), ZEL_S_OK);
    const HANDLE never = CreateEventW(nullptr, FALSE, FALSE, nullptr);
    const auto wait = [](void* event) -> unsigned {
        EXPECT_EQ(WaitForSingleObject(event, 3'600'000), WAIT_TIMEOUT);
        return 0;
    };
    const auto waiting = reinterpret_cast<HANDLE>(_beginthreadex(nullptr, 0, wait, never, 0, nullptr));
    KivTesting::AdvanceTime(0);  // until it waits
    KivTesting::SetTime(UINT64_MAX);
    KivTesting::SetTime(5'000'000);
    SleepMs(10);
    KivTesting::AdvanceTime(3'600'000'000);
    called.Lock();
    WaitForSingleObject(waiting, INFINITE);
    CloseHandle(waiting);
    CloseHandle(never);
}

TEST_F(Timers, GoOnWhenACallSwitchesTheMockTime) {
    int calls = 0;
    Sink first([] { KivTesting::SetTime(1'000'000); });
    Sink second([&] { ++calls; });
    CKoTimerWrapperID once, repeating;
    IKoEventQueue& events = *m_thread->GetEventQueue();
    events.SendEvent(new CKoInvokeEvent([&] {
        once.ScheduleInThread(m_thread, &first, CKoTimeValue(0, 1'000), 1);
        repeating.ScheduleInThread(m_thread, &second, CKoTimeValue(0, 1'000), 0);
        SleepMs(3);  // both are due
    }));
    while (events.SendEvent(new CKoInvokeEvent([&] { return calls; })) == 0) {
    }
    KivTesting::AdvanceTime(2'000);
    EXPECT_EQ(calls, 3);
}

TEST_F(Timers, RunByTheRealClockOtherwise) {
    CKoSemaphore called;
    Sink sink([&] { called.UnLock(); });
    CKoTimerWrapperID timer;
    const timer_fact<tick_policy> clock;
    ASSERT_EQ(timer.ScheduleInThread(m_thread, &sink, CKoTimeValue(0, 5'000), 0), ZEL_S_OK);
    for (int i = 0; i < 4; ++i) called.Lock();
    EXPECT_GE(clock.elapsed(), 20'000);
}

TEST_F(Timers, CancelWaitsForTheRunningCallOfAnotherThread) {
    const CKoTimeValue kMinute(60, 0);
    CKoSemaphore entered, go_on;
    auto done = std::make_unique<bool>(false);
    CKoTimerWrapperID timer;
    Sink sink([&] {
        entered.UnLock();
        go_on.Lock();
        timer.ScheduleInThread(m_thread, &sink, kMinute, 1);  // which is cancelled too
        *done = true;
    });
    ASSERT_EQ(timer.ScheduleInThread(m_thread, &sink, CKoTimeValue(0, 1'000), 1), ZEL_S_OK);
    entered.Lock();
    std::thread helper([&] { go_on.UnLock(); });
    EXPECT_EQ(timer.Cancel(true), ZEL_S_OK);
    EXPECT_TRUE(*done);
    done.reset();
    helper.join();
    go_on.UnLock();
    KivTesting::AdvanceTime(kMinute.GetMicroseconds());  // another call would find nothing left
}

// A host may hold a lock that the running call waits for.
TEST_F(Timers, AreScheduledAgainWithoutWaiting) {
    CKoSemaphore entered, go_on;
    Sink sink([&] {
        entered.UnLock();
        go_on.Lock();
    });
    std::atomic<bool> called{false};
    Sink other([&] { called = true; });
    CKoTimerWrapperID timer;
    ASSERT_EQ(timer.ScheduleInThread(m_thread, &sink, CKoTimeValue(0, 1'000), 1), ZEL_S_OK);
    entered.Lock();
    auto scheduled = std::async(
        std::launch::async, [&] { return timer.ScheduleInThread(m_thread, &sink, CKoTimeValue(60, 0), 1); });
    EXPECT_EQ(scheduled.wait_for(std::chrono::seconds(10)), std::future_status::ready);

    // Another sink takes the timer over when the first one is free.
    bool inside = true;  // plain: the call has ended when the other sink is set
    std::thread helper([&] {
        SleepMs(20);
        inside = false;
        go_on.UnLock();
    });
    EXPECT_EQ(timer.ScheduleInThread(m_thread, &other, CKoTimeValue(0, 1), 1), ZEL_S_OK);
    EXPECT_FALSE(inside);
    helper.join();
    while (!called) std::this_thread::yield();
}

// One timer ends in its own call, and while that goes on the next one gets its place in memory.
TEST_F(Timers, DoNotWaitForTheCallOfAnEarlierOne) {
    CKoSemaphore entered, go_on;
    std::optional<CKoTimerWrapperID> timer;
    Sink sink([&] {
        timer.reset();
        entered.UnLock();
        go_on.Lock();
    });
    ASSERT_EQ(timer.emplace().ScheduleInThread(m_thread, &sink, CKoTimeValue(0, 1'000), 1), ZEL_S_OK);
    entered.Lock();
    auto ended = std::async(std::launch::async, [&] {
        timer.emplace().ScheduleInThread(m_thread, &sink, CKoTimeValue(60, 0), 1);
        timer.reset();
    });
    EXPECT_EQ(ended.wait_for(std::chrono::seconds(10)), std::future_status::ready);
    go_on.UnLock();
    m_thread->GetEventQueue()->SendEvent(new CKoInvokeEvent([] {}));  // the call has returned
}

TEST_F(Timers, OfOneHandlerAreOneWhoeverSchedulesThem) {
    struct : IKoTimerHandler {
        void OnTimeOut() override { ++calls; }
        std::atomic<int> calls{0};
    } handler;
    KivTesting::SetTime(1'000'000);
    CKoTimerQueueBase& timers = *m_thread->GetTimerQueue();
    const auto schedule = [&] {
        for (int i = 0; i < 10'000; ++i) timers.ScheduleTimer(&handler, CKoTimeValue(1, 0), 1);
    };
    std::thread other(schedule);
    schedule();
    other.join();
    timers.CancelTimer(&handler);
    m_thread->GetEventQueue()->SendEvent(new CKoInvokeEvent([] {}));  // the thread looks at its timers
    KivTesting::AdvanceTime(1'000'000);
    EXPECT_EQ(handler.calls, 0);
}

// What the sink uses goes right after the timer, from whichever side that comes.
TEST_F(Timers, MayBeDestroyedFromEverySide) {
    struct Owner : CKoTimerWrapperIDSink {
        std::unique_ptr<CKoTimerWrapperID> timer = std::make_unique<CKoTimerWrapperID>();
        const CKoTimerWrapperID* const made = timer.get();
        std::unique_ptr<int> used = std::make_unique<int>(0);
        int destroy_in_call = 0;
        std::atomic<bool> destroyed{false};

        void OnTimer(CKoTimerWrapperID* caller) override {
            EXPECT_EQ(caller, made);
            if (++*used == destroy_in_call) Destroy();
        }
        void Destroy() {
            timer.reset();
            used.reset();
            destroyed = true;
        }
    };
    std::mt19937 random(1);
    for (int round = 0; round < 200; ++round) {
        Owner in_call, from_here, from_its_thread;
        in_call.destroy_in_call = 1 + random() % 3;
        for (Owner* owner : {&in_call, &from_here, &from_its_thread}) {
            ASSERT_EQ(owner->timer->ScheduleInThread(m_thread, owner, CKoTimeValue(0, 20 + random() % 100), 0),
                      ZEL_S_OK);
        }
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 300));
        from_here.Destroy();
        m_thread->GetEventQueue()->SendEvent(new CKoInvokeEvent([&] { from_its_thread.Destroy(); }));
        while (!in_call.destroyed) std::this_thread::yield();
        m_thread->GetEventQueue()->SendEvent(new CKoInvokeEvent([] {}));  // the call has returned
    }

    Owner after_the_thread;
    ASSERT_EQ(after_the_thread.timer->ScheduleInThread(m_thread, &after_the_thread, CKoTimeValue(0, 50), 0),
              ZEL_S_OK);
    EndThread();
    after_the_thread.Destroy();
}

TEST_F(Timers, RefuseWrongArguments) {
    Sink sink([] {});
    CKoTimerWrapperID timer;
    const CKoTimeValue interval(1, 0);
    EXPECT_EQ(timer.ScheduleInThread(nullptr, &sink, interval, 0), ZEL_E_INVALIDARG);
    EXPECT_EQ(timer.ScheduleInThread(7, &sink, interval, 0), ZEL_E_INVALIDARG);
    EXPECT_EQ(timer.ScheduleInThread(m_thread, nullptr, interval, 0), ZEL_E_INVALIDARG);
    EXPECT_EQ(timer.ScheduleInThread(m_thread, &sink, CKoTimeValue(), 0), ZEL_E_INVALIDARG);
    EXPECT_EQ(timer.Cancel(true), ZEL_S_OK);
    m_thread->Stop();
    m_thread->Join();
    EXPECT_EQ(timer.ScheduleInThread(m_thread, &sink, interval, 0), ZEL_E_THREAD_GONE);
}

struct AsyncSink : CKoAsyncTimerSink {
    std::atomic<int> calls{0};
    void OnAsyncTimer() override { ++calls; }
};

TEST_F(Timers, AsynchronousOnesAreCancelledOnTheirThread) {
    KivTesting::SetTime(1'000'000);
    AsyncSink sink;
    IKoEventQueue& events = *m_thread->GetEventQueue();
    const auto schedule = [&](CKoAsyncTimer& timer) {
        return events.SendEvent(new CKoInvokeEvent([&] {
            return timer.Schedule(m_thread, &sink, {0, 10'000}, true);
        }));
    };
    auto never = std::make_shared<CKoAsyncTimer>();
    EXPECT_EQ(never->Cancel(), ZEL_S_OK);
    EXPECT_EQ(never->Schedule(m_thread, &sink, {0, 10'000}, true), ZEL_E_INVALIDARG);  // not on the thread

    auto from_here = std::make_shared<CKoAsyncTimer>();
    auto from_its_thread = std::make_shared<CKoAsyncTimer>();
    auto late = std::make_shared<CKoAsyncTimer>();
    EXPECT_EQ(schedule(*from_here), ZEL_S_OK);
    EXPECT_EQ(schedule(*from_its_thread), ZEL_S_OK);
    EXPECT_EQ(schedule(*late), ZEL_S_OK);
    KivTesting::AdvanceTime(10'000);
    EXPECT_EQ(sink.calls, 3);
    EXPECT_EQ(from_here->Cancel(), ZEL_S_OK);
    from_here.reset();
    EXPECT_EQ(events.SendEvent(new CKoInvokeEvent([&] { return from_its_thread->Cancel(); })), ZEL_S_OK);
    KivTesting::AdvanceTime(10'000);
    EXPECT_EQ(sink.calls, 4);

    // The sink may drop the last reference in its call.
    struct Dropping : AsyncSink {
        std::shared_ptr<CKoAsyncTimer> timer = std::make_shared<CKoAsyncTimer>();
        void OnAsyncTimer() override { timer.reset(); }
    } dropping;
    events.SendEvent(new CKoInvokeEvent([&] {
        return dropping.timer->Schedule(m_thread, &dropping, {0, 10'000}, true);
    }));
    KivTesting::AdvanceTime(10'000);
    EXPECT_EQ(dropping.timer, nullptr);

    EndThread();
    EXPECT_EQ(late->Cancel(), ZEL_E_THREAD_GONE);
}

TEST_F(Timers, AsynchronousOnesAreCancelledWithoutWaiting) {
    struct Busy : CKoAsyncTimerSink {
        std::promise<void> entered, leave;
        void OnAsyncTimer() override {
            entered.set_value();
            leave.get_future().wait();
        }
    } busy;
    KivTesting::SetTime(1'000'000);
    const auto timer = std::make_shared<CKoAsyncTimer>();
    IKoEventQueue& events = *m_thread->GetEventQueue();
    events.SendEvent(new CKoInvokeEvent([&] { return timer->Schedule(m_thread, &busy, {1, 0}, true); }));
    KivTesting::SetTime(2'000'000);
    busy.entered.get_future().wait();
    auto cancelled = std::async(std::launch::async, [&] { return timer->Cancel(); });
    EXPECT_EQ(cancelled.wait_for(std::chrono::seconds(10)), std::future_status::ready);
    busy.leave.set_value();
    EXPECT_EQ(cancelled.get(), ZEL_S_OK);

    // What is scheduled after that stays.
    AsyncSink sink;
    events.SendEvent(new CKoInvokeEvent([&] {
        timer->Schedule(m_thread, &busy, {1, 0}, true);
        std::thread([&] { timer->Cancel(); }).join();
        return timer->Schedule(m_thread, &sink, {1, 0}, true);
    }));
    KivTesting::AdvanceTime(1'000'000);
    EXPECT_EQ(sink.calls, 1);
    timer->Cancel();
}

TEST_F(Timers, OfTheSystemCallTheThreadThatSetThem) {
    static std::string calls;
    static AKoThread* thread;
    calls.clear();
    thread = m_thread;
    KivTesting::SetTime(1'000'000);
    const auto procedure = [](HWND, UINT message, UINT_PTR id, DWORD tick_count) {
        EXPECT_TRUE(thread->IsEqualCurrentThread());
        EXPECT_EQ(message, WM_TIMER);
        calls += std::to_string(tick_count) + " ";
        if (tick_count == 1050) KillTimer(nullptr, id);
    };
    IKoEventQueue& events = *m_thread->GetEventQueue();
    const auto set = [&](UINT milliseconds) {
        return events.SendEvent(
            new CKoInvokeEvent([&] { return SetTimer(nullptr, 0, milliseconds, procedure); }));
    };
    const UINT_PTR ends_itself = set(25);
    const UINT_PTR ended = set(0);
    KivTesting::AdvanceTime(10'000);
    EXPECT_TRUE(KillTimer(nullptr, ended));
    KivTesting::AdvanceTime(100'000);
    EXPECT_EQ(calls, "1010 1025 1050 ");
    EXPECT_FALSE(KillTimer(nullptr, ends_itself));
}

TEST_F(Timers, OfTheSystemMayBeSetAndEndedWhileOneIsAwaited) {
    static std::binary_semaphore entered(0);
    const auto procedure = [](HWND, UINT, UINT_PTR, DWORD) {
        entered.release();
        SleepMs(20);
        EXPECT_FALSE(KillTimer(nullptr, 0));
    };
    const UINT_PTR timer = m_thread->GetEventQueue()->SendEvent(
        new CKoInvokeEvent([&] { return SetTimer(nullptr, 0, 10, procedure); }));
    entered.acquire();
    EXPECT_TRUE(KillTimer(nullptr, timer));
}

TEST_F(Timers, TimedWaitsFollowTheMockTime) {
    KivTesting::SetTime(1'000'000);
    std::mutex lock;
    std::condition_variable changed;
    bool ready = false;
    CKoSemaphore begun;
    std::atomic<int> ended{0};
    const auto wait = [&](uint64_t milliseconds) {
        std::unique_lock guard(lock);
        const bool result = KoTimedWait(changed, guard, milliseconds * 1000, [&, first = true]() mutable {
            if (std::exchange(first, false)) begun.UnLock();
            return ready;
        });
        ++ended;
        return result;
    };
    auto short_wait = std::async(std::launch::async, wait, 5000);
    auto long_wait = std::async(std::launch::async, wait, 60'000);
    begun.Lock();
    begun.Lock();
    { std::lock_guard guard(lock); }  // both are asleep
    KivTesting::AdvanceTime(4'999'000);
    EXPECT_EQ(ended, 0);
    KivTesting::AdvanceTime(1'000);
    EXPECT_FALSE(short_wait.get());
    {
        std::lock_guard guard(lock);
        ready = true;
        changed.notify_all();
    }
    EXPECT_TRUE(long_wait.get());
    EXPECT_EQ(timer_fact<tick_policy>::now(), 6'000'000u);
}

// A thread of the system works at the moment that it was woken for, however long that takes.
TEST_F(Timers, ThreadsOfTheSystemHoldTheMockTime) {
    KivTesting::SetTime(1'000'000);
    struct Worker {
        const HANDLE wake = CreateEventW(nullptr, FALSE, FALSE, nullptr);
        const HANDLE stop = CreateEventW(nullptr, TRUE, FALSE, nullptr);
        std::string moments;

        static unsigned Run(void* self) { return static_cast<Worker*>(self)->Work(); }
        unsigned Work() {
            const HANDLE both[] = {stop, wake};
            for (DWORD answer; (answer = WaitForMultipleObjects(2, both, FALSE, 20)) != WAIT_OBJECT_0;) {
                SleepMs(2);
                moments += (answer == WAIT_TIMEOUT ? "t" : "w") + Now();
            }
            return 0;
        }
    } worker;
    Sink waking([&] { SetEvent(worker.wake); });
    CKoTimerWrapperID timer;
    ASSERT_EQ(timer.ScheduleInThread(m_thread, &waking, CKoTimeValue(0, 50'000), 0), ZEL_S_OK);
    const auto thread = reinterpret_cast<HANDLE>(_beginthreadex(nullptr, 0, Worker::Run, &worker, 0, nullptr));
    KivTesting::AdvanceTime(110'000);
    EXPECT_EQ(worker.moments, "t1020 t1040 w1050 t1070 t1090 w1100 ");
    SetEvent(worker.stop);
    EXPECT_EQ(WaitForSingleObject(thread, INFINITE), WAIT_OBJECT_0);
    for (const HANDLE handle : {thread, worker.wake, worker.stop}) CloseHandle(handle);
}

// Two timers, what one of them posts to the other's thread, and two threads of the system, all due together.
TEST_F(Timers, TakeTurnsInTheSameOrderEachTime) {
    struct Waiter {
        const char* name;
        HANDLE stop;
        std::string* calls;

        static unsigned Run(void* self) { return static_cast<Waiter*>(self)->Wait(); }
        unsigned Wait() {
            while (WaitForSingleObject(stop, 20) != WAIT_OBJECT_0) *calls += name + Now();
            return 0;
        }
    };
    for (int round = 0; round < 20; ++round) {
        KivTesting::SetTime(1'000'000);
        std::string calls;
        Sink posting([&] {
            calls += "a" + Now();
            KoPostInvoke(m_thread, [&] {
                SleepMs(1);
                calls += "p" + Now();
            });
        });
        Sink second([&] { calls += "b" + Now(); });
        const HANDLE stop = CreateEventW(nullptr, TRUE, FALSE, nullptr);
        Waiter waiters[] = {{"v", stop, &calls}, {"w", stop, &calls}};
        HANDLE threads[2];
        for (int i = 0; i < 2; ++i) {
            threads[i] =
                reinterpret_cast<HANDLE>(_beginthreadex(nullptr, 0, Waiter::Run, &waiters[i], 0, nullptr));
        }
        CKoTimerWrapperID first_timer, second_timer;
        first_timer.ScheduleInThread(0, &posting, CKoTimeValue(0, 10'000), 0);
        second_timer.ScheduleInThread(m_thread, &second, CKoTimeValue(0, 20'000), 0);
        KivTesting::AdvanceTime(40'000);
        EXPECT_EQ(calls,
                  "a1010 p1010 a1020 p1020 b1020 v1020 w1020 a1030 p1030 a1040 p1040 b1040 v1040 w1040 ");
        SetEvent(stop);
        WaitForMultipleObjects(2, threads, TRUE, INFINITE);
        for (const HANDLE handle : {threads[0], threads[1], stop}) CloseHandle(handle);
    }
}

// A callback that waits itself gets its time too, and does not hold up what comes later than the wait.
TEST_F(Timers, CallbacksMayWait) {
    KivTesting::SetTime(1'000'000);
    std::mutex lock;
    std::condition_variable changed;
    std::string calls;
    Sink waiting([&] {
        std::unique_lock guard(lock);
        KoTimedWait(changed, guard, 70'000, [] { return false; });
        calls += "w" + Now();
    });
    CKoTimerWrapperID timer;
    ASSERT_EQ(timer.ScheduleInThread(m_thread, &waiting, CKoTimeValue(0, 100'000), 0), ZEL_S_OK);
    KivTesting::AdvanceTime(169'000);
    {
        std::lock_guard guard(lock);
        EXPECT_EQ(calls, "");
    }
    KivTesting::AdvanceTime(101'000);
    std::lock_guard guard(lock);
    EXPECT_EQ(calls, "w1170 w1270 ");
}

}  // namespace
