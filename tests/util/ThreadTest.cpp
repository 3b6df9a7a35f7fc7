#include <gtest/gtest.h>
#include <unistd.h>

#include "KivTesting.h"
#include "KoSync.h"
#include "KoThread.h"
#include "KoThreadManager.h"
#include "KoTrace.h"

namespace {

class Threads : public testing::Test {
protected:
    static void End(AKoThread* thread) {
        thread->Stop();
        thread->Join();
        thread->Destory();
    }
    static AKoThread* Make(const char* name) {
        AKoThread* thread = nullptr;
        EXPECT_EQ(CreateUserTaskThread(name, &thread), ZEL_S_OK);
        return thread;
    }

    KivTestScope m_scope;
};

// An event that tells whether it was destroyed.
struct Tracked : IKoEvent {
    Tracked(std::function<KivResult()> run, bool& gone) : m_run(std::move(run)), m_gone(gone) {}
    ~Tracked() override { m_gone = true; }
    KivResult OnEventFire() override { return m_run(); }
    std::function<KivResult()> m_run;
    bool& m_gone;
};

TEST_F(Threads, SendEventGivesTheEventsOwnAnswer) {
    AKoThread* thread = Make("send");
    IKoEventQueue& queue = *thread->GetEventQueue();
    bool gone = false;
    EXPECT_EQ(queue.SendEvent(new Tracked([&] { return thread->IsEqualCurrentThread() ? 41u : 0u; }, gone)),
              41u);
    EXPECT_TRUE(gone);
    // Sent from the thread itself it runs in place.
    EXPECT_EQ(queue.SendEvent(
                  new CKoInvokeEvent([&] { return queue.SendEvent(new CKoInvokeEvent([] { return 42; })); })),
              42u);
    EXPECT_EQ(queue.SendEvent(new CKoInvokeEvent([]() -> KivResult { throw std::bad_alloc(); })),
              ZEL_E_OUTOFMEMORY);

    // Withdrawn when the time is over before it could begin.
    KivTesting::SetTime(1'000'000);
    const HANDLE go_on = CreateEventW(nullptr, FALSE, FALSE, nullptr);
    queue.PostEvent(new CKoInvokeEvent([&] { WaitForSingleObject(go_on, INFINITE); }));
    std::atomic<bool> returned{false};
    std::thread clock([&] {
        while (!returned) KivTesting::AdvanceTime(100'000);
    });
    gone = false;
    const CKoTimeValue timeout(0, 300'000);
    EXPECT_EQ(queue.SendEvent(new Tracked([] { return ZEL_S_OK; }, gone), &timeout), ZEL_E_FAIL);
    EXPECT_TRUE(gone);
    returned = true;
    clock.join();
    SetEvent(go_on);

    thread->Stop();
    thread->Join();
    CloseHandle(go_on);
    gone = false;
    EXPECT_EQ(queue.SendEvent(new Tracked([] { return ZEL_S_OK; }, gone)), ZEL_E_FAIL);
    EXPECT_TRUE(gone);
    gone = false;
    EXPECT_EQ(queue.PostEvent(new Tracked([] { return ZEL_S_OK; }, gone)), ZEL_E_FAIL);
    EXPECT_TRUE(gone);
    EXPECT_EQ(queue.PostEvent(nullptr), ZEL_E_INVALIDARG);
    EXPECT_EQ(queue.SendEvent(nullptr), ZEL_E_INVALIDARG);
    thread->Destory();
}

TEST_F(Threads, AreFoundUntilTheyEnd) {
    AKoThread* thread = Make("a name longer than what the system takes");
    EXPECT_STREQ(thread->GetName(), "a name longer than what the system takes");
    const uint32_t id = thread->GetThreadId();
    EXPECT_EQ(GetThreadById(id), thread);
    EXPECT_FALSE(CKoThreadManager::IsEqualCurrentThread(id));
    thread->Stop();
    EXPECT_EQ(thread->Join(), ZEL_S_OK);
    EXPECT_EQ(GetThreadById(id), nullptr);
    thread->Destory();
}

// As when the last reference to a thread's owner is dropped by an event.
TEST_F(Threads, MayBeEndedFromWithin) {
    AKoThread* thread = Make("within");
    const uint32_t id = thread->GetThreadId();
    KivResult joined = ZEL_S_OK;
    EXPECT_EQ(KoPostInvoke(thread,
                           [&, thread] {
                               thread->Stop();
                               joined = thread->Join();
                               thread->Destory();
                           }),
              ZEL_S_OK);
    while (GetThreadById(id)) std::this_thread::yield();
    EXPECT_EQ(joined, ZEL_E_FAIL);

    static std::atomic<int> left;
    left = 100;
    struct Errand : AKoThread {
        void OnThreadRun() override { Destory(); }
        ~Errand() override { --left; }
    };
    for (int i = 0; i < 100; ++i) EXPECT_EQ((new Errand)->Create("errand", 1, 1, false), ZEL_S_OK);
    while (left != 0) std::this_thread::yield();
}

TEST_F(Threads, OfTheSystemSignalTheirEnd) {
    CKoSemaphore go_on;
    const auto start = [](void* argument) {
        static_cast<CKoSemaphore*>(argument)->Lock();
        return 0u;
    };
    const auto thread = reinterpret_cast<HANDLE>(_beginthreadex(nullptr, 0, start, &go_on, 0, nullptr));
    EXPECT_EQ(WaitForSingleObject(thread, 0), WAIT_TIMEOUT);
    go_on.UnLock();
    EXPECT_EQ(WaitForSingleObject(thread, INFINITE), WAIT_OBJECT_0);
    EXPECT_TRUE(CloseHandle(thread));
    KivTesting::FailNext("_beginthreadex", 1);
    EXPECT_EQ(_beginthreadex(nullptr, 0, start, &go_on, 0, nullptr), 0u);
}

TEST_F(Threads, AreReleasedByASignalThatPasses) {
    for (const bool manual_reset : {true, false}) {
        const HANDLE event = CreateEventW(nullptr, manual_reset, FALSE, nullptr);
        const auto wait = [](void* event) { return WaitForSingleObject(event, INFINITE); };
        const auto thread = reinterpret_cast<HANDLE>(_beginthreadex(nullptr, 0, wait, event, 0, nullptr));
        KivTesting::AdvanceTime(0);  // the thread has come to its wait
        SetEvent(event);
        manual_reset ? ResetEvent(event) : SetEvent(event);
        KivTesting::AdvanceTime(0);
        EXPECT_EQ(WaitForSingleObject(thread, 0), WAIT_OBJECT_0);
        EXPECT_EQ(WaitForSingleObject(event, 0), manual_reset ? WAIT_TIMEOUT : WAIT_OBJECT_0)
            << "kept for the next";
        CloseHandle(thread);
        CloseHandle(event);
    }
}

TEST_F(Threads, ThatWaitDoNotHoldUpTheEndOfTheProcess) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto end_while_one_waits = [] {
        alarm(60);
        const auto wait = [](void* event) { return WaitForSingleObject(event, INFINITE); };
        const HANDLE never = CreateEventW(nullptr, FALSE, FALSE, nullptr);
        CloseHandle(reinterpret_cast<HANDLE>(_beginthreadex(nullptr, 0, wait, never, 0, nullptr)));
        KivTesting::AdvanceTime(0);  // the thread has come to its wait
        std::exit(0);
    };
    EXPECT_EXIT(end_while_one_waits(), testing::ExitedWithCode(0), "");
}

TEST_F(Threads, OfOneNameAreSharedAndCounted) {
    AKoThread* thread = AKoThreadSingletonFactory::GetSingletonThread("shared");
    const uint32_t id = thread->GetThreadId();
    EXPECT_EQ(AKoThreadSingletonFactory::GetSingletonThread("shared"), thread);
    AKoThread* other = AKoThreadSingletonFactory::GetSingletonThread("other");
    EXPECT_NE(other, thread);
    EXPECT_EQ(AKoThreadSingletonFactory::ResleseSingletonThread("other"), ZEL_S_OK);
    EXPECT_EQ(AKoThreadSingletonFactory::ResleseSingletonThread("shared"), ZEL_S_OK);
    EXPECT_EQ(GetThreadById(id), thread);
    EXPECT_EQ(AKoThreadSingletonFactory::ResleseSingletonThread("shared"), ZEL_S_OK);
    EXPECT_EQ(GetThreadById(id), nullptr);
    EXPECT_EQ(AKoThreadSingletonFactory::ResleseSingletonThread("shared"), ZEL_E_FAIL);
    EXPECT_EQ(AKoThreadSingletonFactory::GetSingletonThread(nullptr), nullptr);
}

TEST_F(Threads, ThatCannotStartAreNotLeftBehind) {
    KivTesting::FailNext("AKoThread::Create", ZEL_E_OUTOFMEMORY, 2);
    AKoThread* thread = reinterpret_cast<AKoThread*>(1);
    EXPECT_EQ(CreateUserTaskThread("none", &thread), ZEL_E_OUTOFMEMORY);
    EXPECT_EQ(thread, nullptr);
    EXPECT_EQ(AKoThreadSingletonFactory::GetSingletonThread("none"), nullptr);
    EXPECT_EQ(CreateUserTaskThread("none", nullptr), ZEL_E_INVALIDARG);
}

TEST_F(Threads, PostingToNoneIsReportedAsAFailedAssertion) {
    struct WithoutQueue : AKoThread {
        void OnThreadRun() override {}
    } without_queue;
    KivTesting::KeepLog(0);
    EXPECT_EQ(KoPostInvoke(nullptr, [] {}), ZEL_E_INVALIDARG);
    EXPECT_EQ(KoPostInvoke(&without_queue, [] {}), ZEL_E_INVALIDARG);
    const std::string tag = KivGetTraceModuleName(nullptr);
    EXPECT_EQ(KivTesting::TakeLog(), "0 " + tag + " KoThread:155 Assert failed: pThread != NULL\n0 " + tag +
                                         " KoThread:157 Assert failed: pEventQueue != NULL\n");
}

TEST_F(Threads, GuardsUnlockOnlyWhatTheyLocked) {
    struct Broken {
        KivResult Lock() { return ZEL_E_FAIL; }
        void UnLock() { ADD_FAILURE(); }
    } broken;
    CKoMutexGuardT guard(broken);
}

}  // namespace
