/*
 * Exercises the window functions of windows.h: classes, messages within and across threads,
 * timers, monitors and replaced window procedures. Procedure writes what a window receives into
 * the Diary that was passed to Create, so a test can compare one string with the order it expects.
 * KivTesting sets the clock and the monitors, makes chosen calls fail and pumps messages. The
 * fixture registers the class before each test and unregisters it afterwards, which succeeds only
 * if no window of that class is left.
 */
#include <gtest/gtest.h>

#include <future>
#include <string>
#include <thread>

#include "KivScreen.h"
#include "KivTesting.h"
#include "KoThread.h"
#include "windows.h"

namespace {

constexpr UINT kNote = WM_APP + 1;
constexpr UINT kForward = WM_APP + 2;

// What a window was told.
struct Diary {
    std::string text;
    HWND other = nullptr;  // who gets what is forwarded
};

LRESULT Procedure(HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
    if (message == WM_CREATE) {
        // The last argument of CreateWindowExW arrives here and is kept with the window for later
        // messages, so the Diary must outlive the window. Returning -1 refuses the window, and
        // CreateWindowExW then returns null.
        void* const diary = reinterpret_cast<const CREATESTRUCTW*>(lparam)->lpCreateParams;
        if (!diary) return -1;
        SetWindowLongPtrW(window, GWLP_USERDATA, reinterpret_cast<LONG_PTR>(diary));
    }
    Diary* const diary = reinterpret_cast<Diary*>(GetWindowLongPtrW(window, GWLP_USERDATA));
    switch (message) {
        case WM_CREATE:
            diary->text += "create ";
            return 0;
        case WM_DESTROY:
            // A window that was refused has no diary.
            if (diary) diary->text += "destroy ";
            PostQuitMessage(7);
            return 0;
        case kNote:
            diary->text += std::to_string(wparam) + " ";
            return static_cast<LRESULT>(wparam) * 2;
        case kForward:
            // Bounces between two windows, one less each time, and every hop adds 1 to the answer:
            // 100 comes back as 100.
            return wparam == 0 ? 0 : 1 + SendMessageW(diary->other, kForward, wparam - 1, 0);
    }
    return DefWindowProcW(window, message, wparam, lparam);
}

ATOM Register(LPCWSTR name) {
    WNDCLASSW description{};
    description.lpfnWndProc = Procedure;
    description.lpszClassName = name;
    return RegisterClassW(&description);
}

HWND Create(Diary* diary, LPCWSTR class_name = u"diary") {
    return CreateWindowExW(0, class_name, nullptr, WS_OVERLAPPEDWINDOW, CW_USEDEFAULT, 0, CW_USEDEFAULT, 0,
                           nullptr, nullptr, nullptr, diary);
}

// Runs until WM_QUIT and returns its exit code. It blocks while the queue is empty, so something
// must post the quit: Procedure does so with 7 when a window is destroyed.
WPARAM RunLoop() {
    MSG message;
    while (GetMessageW(&message, nullptr, 0, 0)) {
        TranslateMessage(&message);
        DispatchMessageW(&message);
    }
    return message.wParam;
}

class Desktop : public testing::Test {
protected:
    Desktop() { EXPECT_TRUE(Register(u"diary")); }
    // Pumping comes first, so that nothing left in the queue reaches the next test. The members
    // still exist while this body runs, so the diary can still be written to.
    ~Desktop() override {
        KivTesting::PumpMessages();
        EXPECT_TRUE(UnregisterClassW(u"diary", nullptr));
    }

    KivTestScope m_scope;
    Diary m_diary;
};

TEST_F(Desktop, WindowsLiveFromTheirFirstMessageToTheirLast) {
    const HWND window = Create(&m_diary);
    EXPECT_EQ(m_diary.text, "create ");
    DWORD process = 0;
    EXPECT_TRUE(IsWindow(window));
    EXPECT_EQ(GetWindowThreadProcessId(window, &process), GetCurrentThreadId());
    EXPECT_EQ(process, GetCurrentProcessId());

    // What is sent runs at once, what is posted in its turn, and the end of the loop comes last.
    PostQuitMessage(3);
    PostMessageW(window, kNote, 1, 0);
    PostMessageW(window, kNote, 2, 0);
    EXPECT_EQ(SendMessageW(window, kNote, 21, 0), 42);
    MSG message;
    // PM_NOREMOVE leaves the message in the queue, so 1 still gets into the diary afterwards.
    EXPECT_TRUE(PeekMessageW(&message, window, kNote, kNote, PM_NOREMOVE) && message.wParam == 1);
    EXPECT_EQ(RunLoop(), 3u);
    EXPECT_EQ(m_diary.text, "create 21 1 2 ");

    PostMessageW(window, WM_CLOSE, 0, 0);
    // Never arrives, because handling WM_CLOSE before it destroys the window.
    PostMessageW(window, kNote, 3, 0);
    EXPECT_EQ(RunLoop(), 7u);
    EXPECT_EQ(m_diary.text, "create 21 1 2 destroy ");
    EXPECT_FALSE(IsWindow(window));
    EXPECT_EQ(Create(nullptr), nullptr) << "it refused to be made";
}

TEST_F(Desktop, ErrorsTellWhatIsWrong) {
    const HWND window = Create(&m_diary);
    const HWND none = reinterpret_cast<HWND>(uintptr_t{0xFFFFFF});
    // Has to run on the thread that made the call, as each thread has its own last error.
    const auto error = [](auto result) { return result ? 0 : GetLastError(); };
    EXPECT_EQ(error(Register(u"diary")), ERROR_CLASS_ALREADY_EXISTS);
    EXPECT_EQ(error(Register(nullptr)), ERROR_INVALID_PARAMETER);
    EXPECT_EQ(error(UnregisterClassW(u"unknown", nullptr)), ERROR_CLASS_DOES_NOT_EXIST);
    EXPECT_EQ(error(UnregisterClassW(u"diary", nullptr)), ERROR_CLASS_HAS_WINDOWS);
    EXPECT_EQ(error(Create(&m_diary, u"unknown")), ERROR_CANNOT_FIND_WND_CLASS);
    EXPECT_EQ(error(IsWindow(none)), ERROR_INVALID_WINDOW_HANDLE);
    EXPECT_EQ(error(PostMessageW(none, kNote, 0, 0)), ERROR_INVALID_WINDOW_HANDLE);
    EXPECT_EQ(error(SendMessageW(none, kNote, 1, 0)), ERROR_INVALID_WINDOW_HANDLE);
    EXPECT_EQ(error(DestroyWindow(none)), ERROR_INVALID_WINDOW_HANDLE);
    // The class asks for no extra window bytes, so no index from 0 upwards is valid.
    EXPECT_EQ(error(SetWindowLongPtrW(window, 5, 1)), ERROR_INVALID_INDEX);
    std::thread([&] { EXPECT_EQ(error(DestroyWindow(window)), ERROR_ACCESS_DENIED); }).join();
    MSG message;
    EXPECT_EQ(GetMessageW(&message, none, 0, 0), -1);

    // A queue takes 10,000 posted messages. The higher bound only keeps the loop from running
    // forever if that limit is missing.
    int posted = 0;
    while (posted < 20'000 && PostMessageW(window, WM_NULL, 0, 0)) ++posted;
    EXPECT_EQ(posted, 10'000);
    EXPECT_EQ(GetLastError(), ERROR_NOT_ENOUGH_QUOTA);

    for (const char* call : {"RegisterClassW", "CreateWindowExW", "PostMessageW"})
        KivTesting::FailNext(call, 8);
    EXPECT_EQ(error(Register(u"another")), 8u);
    EXPECT_EQ(error(Create(&m_diary)), 8u);
    // The queue is still full here, so 8 in place of the quota error shows that the injected
    // failure comes first.
    EXPECT_EQ(error(PostMessageW(window, kNote, 0, 0)), 8u);
    EXPECT_TRUE(DestroyWindow(window));
}

TEST_F(Desktop, OtherThreadsWindowsAreToldThere) {
    Diary diary;
    std::promise<HWND> made;
    std::thread thread([&] {
        // The promise hands over the handle only once the window exists. Its loop then runs on
        // this thread, which owns the window.
        made.set_value(Create(&diary));
        EXPECT_EQ(RunLoop(), 7u);
    });
    const HWND window = made.get_future().get();
    EXPECT_NE(GetWindowThreadProcessId(window, nullptr), GetCurrentThreadId());
    std::string expected = "create ";
    for (int i = 0; i < 1000; ++i) {
        PostMessageW(window, kNote, i, 0);
        expected += std::to_string(i) + " ";
    }

    // Who waits for an answer is there for others meanwhile.
    m_diary.other = window;
    diary.other = Create(&m_diary);
    // The window's thread sends back to a window of this thread, which is itself waiting inside
    // SendMessageW. Unless waiting threads handle what is sent to them, both would wait forever.
    // Posted notes may still be queued meanwhile; kForward writes nothing, so the expected text
    // holds.
    EXPECT_EQ(SendMessageW(window, kForward, 100, 0), 100);
    EXPECT_TRUE(DestroyWindow(diary.other));

    PostMessageW(window, WM_CLOSE, 0, 0);
    thread.join();
    // The other thread writes this diary, so it is compared only after the join.
    EXPECT_EQ(diary.text, expected + "destroy ");
}

TEST_F(Desktop, TheLibrarysThreadsNeedNoLoop) {
    AKoThread* thread = nullptr;
    ASSERT_EQ(CreateUserTaskThread("window", &thread), ZEL_S_OK);
    const auto run = [&](auto call) { thread->GetEventQueue()->SendEvent(new CKoInvokeEvent(call)); };
    HWND window = nullptr;
    run([&] { window = Create(&m_diary); });
    PostMessageW(window, kNote, 1, 0);
    PostMessageW(window, kNote, 2, 0);
    // An empty call serves as a barrier: once it has run, the notes posted before it must have
    // been handled.
    run([] {});
    EXPECT_EQ(m_diary.text, "create 1 2 ");
    EXPECT_EQ(SendMessageW(window, kNote, 3, 0), 6);
    thread->Stop();
    thread->Join();
    thread->Destory();
    EXPECT_FALSE(IsWindow(window)) << "it ended with its thread";
}

TEST_F(Desktop, WindowsHaveGoneWhenTheirThreadHasEnded) {
    for (int i = 0; i < 200; ++i) {
        // Static, because a thread function must be a plain function pointer, so the lambda cannot
        // capture anything.
        static HWND window;
        const auto make = [](void* diary) {
            window = Create(static_cast<Diary*>(diary));
            return 0u;
        };
        const auto thread = reinterpret_cast<HANDLE>(_beginthreadex(nullptr, 0, make, &m_diary, 0, nullptr));
        WaitForSingleObject(thread, INFINITE);
        // The window must be gone as soon as the wait returns, not a little later. Many rounds
        // make a race between the two likelier to show.
        ASSERT_FALSE(IsWindow(window));
        CloseHandle(thread);
    }
}

TEST_F(Desktop, NobodyWaitsForAThreadThatHasEnded) {
    for (int i = 0; i < 200; ++i) {
        std::promise<HWND> made;
        std::thread thread([&] {
            made.set_value(Create(&m_diary));
            // The thread ends without handling messages. Sleeping 0 to 199 microseconds lets it
            // end before, during or after the send. The answer must be 0; a handled note would
            // have given 2.
            std::this_thread::sleep_for(std::chrono::microseconds(i));
        });
        EXPECT_EQ(SendMessageW(made.get_future().get(), kNote, 1, 0), 0);
        thread.join();
    }
}

TEST_F(Desktop, TimersOfALoopAreMessages) {
    static std::string calls;
    calls.clear();
    // The clock counts microseconds, so this is a tick count of 1000, and a timer of 25 ms is
    // first due at 1025.
    KivTesting::SetTime(1'000'000);
    const UINT_PTR timer = SetTimer(nullptr, 0, 25, [](HWND, UINT message, UINT_PTR id, DWORD tick_count) {
        EXPECT_EQ(message, WM_TIMER);
        calls += std::to_string(tick_count) + " ";
        if (tick_count == 1100) KillTimer(nullptr, id);
    });
    EXPECT_NE(timer, 0u);
    KivTesting::AdvanceTime(25'000);
    KivTesting::PumpMessages();
    // The timer is due at 1050, 1075 and 1100, but nothing is called until messages are pumped,
    // and then only once. The callback ends the timer at 1100, so later time adds nothing.
    KivTesting::AdvanceTime(75'000);
    EXPECT_EQ(calls, "1025 ");
    KivTesting::PumpMessages();
    EXPECT_EQ(calls, "1025 1100 ") << "one message, however often the time was up";
    KivTesting::AdvanceTime(75'000);
    KivTesting::PumpMessages();
    EXPECT_EQ(calls, "1025 1100 ");
}

bool IsSame(const RECT& a, const RECT& b) {
    return a.left == b.left && a.top == b.top && a.right == b.right && a.bottom == b.bottom;
}

TEST_F(Desktop, WindowsLieOnMonitors) {
    // The second one stands to the left of the first, and higher.
    KivTesting::SetMonitors({{0, 0, 1000, 800, 0}, {-600, -100, 600, 400, 1}}, {"one", "other"});
    const auto monitor_of = [](RECT rect, DWORD flags) { return MonitorFromRect(&rect, flags); };
    const HMONITOR first = monitor_of({10, 10, 20, 20}, MONITOR_DEFAULTTONULL);
    // 50 of its 90 columns lie on the second monitor and 40 on the first.
    const HMONITOR second = monitor_of({-50, 0, 40, 20}, MONITOR_DEFAULTTONULL);
    ASSERT_TRUE(first && second);
    EXPECT_NE(first, second) << "most of it lies there";
    EXPECT_EQ(monitor_of({-900, 500, -890, 510}, MONITOR_DEFAULTTONULL), nullptr);
    EXPECT_EQ(monitor_of({-900, 500, -890, 510}, MONITOR_DEFAULTTOPRIMARY), first);
    // The second monitor is 290 columns and 200 rows away, the first 890 columns.
    EXPECT_EQ(monitor_of({-900, 500, -890, 510}, MONITOR_DEFAULTTONEAREST), second);
    EXPECT_EQ(monitor_of({5, 5, 5, 5}, MONITOR_DEFAULTTONEAREST), first) << "empty ones lie somewhere too";
    MONITORINFO info{};
    EXPECT_FALSE(GetMonitorInfoW(second, &info)) << "its size is missing";
    info.cbSize = sizeof(info);
    ASSERT_TRUE(GetMonitorInfoW(second, &info));
    EXPECT_TRUE(IsSame(info.rcMonitor, {-600, -100, 0, 300}));
    EXPECT_EQ(info.dwFlags, 0u);

    const HWND window = Create(&m_diary), other = Create(&m_diary);
    ASSERT_TRUE(MoveWindow(window, -300, 50, 200, 100, TRUE));
    ASSERT_TRUE(MoveWindow(other, 7, 8, 20, 10, TRUE));
    EXPECT_EQ(MonitorFromWindow(window, MONITOR_DEFAULTTONULL), second);
    RECT rect;
    ASSERT_TRUE(GetWindowRect(window, &rect));
    EXPECT_TRUE(IsSame(rect, {-300, 50, -100, 150}));
    ASSERT_TRUE(GetClientRect(window, &rect));
    EXPECT_TRUE(IsSame(rect, {0, 0, 200, 100}));
    POINT points[] = {{1, 2}, {3, 4}};
    MapWindowPoints(window, nullptr, points, 2);
    // Points are changed in place. The window lies at -300, 50, so 1 becomes -299 and 4 becomes
    // 54; taking off the other window's 7, 8 then gives -306 and 46.
    EXPECT_TRUE(points[0].x == -299 && points[1].y == 54);
    MapWindowPoints(nullptr, other, points, 2);
    EXPECT_TRUE(points[0].x == -306 && points[1].y == 46);
    int32_t width = 0, height = 0;
    // One element for each pixel: 200 * 100.
    EXPECT_EQ(KivTesting::TakeWindowPicture(window, &width, &height).size(), 20'000u);
    EXPECT_TRUE(width == 200 && height == 100);
    DestroyWindow(window);
    DestroyWindow(other);
    EXPECT_FALSE(GetClientRect(window, &rect));
    EXPECT_TRUE(KivTesting::TakeWindowPicture(window, &width, &height).empty());
}

// Global, because a window procedure is a plain function pointer and can keep nothing of its own.
WNDPROC g_before = nullptr;
std::string g_seen;

// A window tells whoever stands in front of its procedure of all that happens to it, to the last message.
TEST_F(Desktop, ProceduresMayStandInFrontOfEachOther) {
    EXPECT_EQ(RegisterWindowMessageW(u"one"), RegisterWindowMessageW(u"one"));
    EXPECT_NE(RegisterWindowMessageW(u"one"), RegisterWindowMessageW(u"other"));
    EXPECT_GE(RegisterWindowMessageW(u"one"), 0xC000u);
    EXPECT_EQ(RegisterWindowMessageW(u""), 0u);

    const HWND window = Create(&m_diary);
    const WNDPROC in_front = [](HWND told, UINT message, WPARAM wparam, LPARAM lparam) {
        if (message == WM_MOVE) g_seen += "move ";
        if (message == WM_SIZE)
            g_seen += std::to_string(lparam & 0xFFFF) + "x" + std::to_string(lparam >> 16) + " ";
        if (message == WM_DESTROY) g_seen += "destroy ";
        if (message == WM_NCDESTROY) g_seen += "last";
        // Passing everything on keeps the first procedure working, which the diary proves below.
        return CallWindowProcW(g_before, told, message, wparam, lparam);
    };
    g_seen.clear();
    g_before = reinterpret_cast<WNDPROC>(
        SetWindowLongPtrW(window, GWLP_WNDPROC, reinterpret_cast<LONG_PTR>(in_front)));
    EXPECT_EQ(GetWindowLongPtrW(window, GWLP_WNDPROC), reinterpret_cast<LONG_PTR>(in_front));
    EXPECT_EQ(SendMessageW(window, kNote, 4, 0), 8);
    // Each call changes one thing, and only that is reported: first the size, as the window is
    // already at 0, 0, then the position, then the size again.
    MoveWindow(window, 0, 0, 30, 20, TRUE);
    MoveWindow(window, 5, 0, 30, 20, TRUE);
    MoveWindow(window, 5, 0, 30, 25, TRUE);
    DestroyWindow(window);
    EXPECT_EQ(m_diary.text, "create 4 destroy ");
    EXPECT_EQ(g_seen, "30x20 move 30x25 destroy last");
}

}  // namespace
