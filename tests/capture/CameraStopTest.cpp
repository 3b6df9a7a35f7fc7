#include <future>
#include <thread>

#include "CameraHost.h"

namespace kivtest {
namespace {

using namespace std::chrono_literals;

// By the real clock: these hosts and consumers hold up the camera's own threads.
class CameraStopTest : public testing::Test {
protected:
    CameraStopTest() {
        KivTesting::KeepLog(0);
        KivTesting::SetFeatureToggle(zelStore::DeliverOwnCameraSamples, true);
        KivTesting::SetCameras({{.formats = {{.subtype = Letters("I420"), .width = 320, .height = 240}}}});
        m_camera = ListCameras(kDirectShow).at(0);
    }

    static std::chrono::milliseconds Since(std::chrono::steady_clock::time_point begin) {
        return std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - begin);
    }
    static bool Await(const std::function<bool()>& condition) {
        for (int i = 0; i < 1000 && !condition(); ++i) std::this_thread::sleep_for(10ms);
        return condition();
    }

private:
    KivTestScope m_scope;

protected:
    Device m_camera;
};

// A host that takes one lock for its calls and for those that it gets.
TEST_F(CameraStopTest, HostHoldsItsLock) {
    std::recursive_mutex host;
    std::atomic<int> pictures = 0, after_stop = 0;
    for (int round = 0; round < 20; ++round) {
        std::atomic<bool> stopped = false;
        const Engine engine = MakeEngine(kDirectShow, m_camera);
        EngineSink sink;
        // A call that waits for the lock when the host stops may still end after that; none begins.
        sink.OnNote([&](const std::string&) {
            after_stop += stopped;
            const std::lock_guard lock(host);
        });
        const KivPtr<Consumer> consumer(new Consumer);
        consumer->on_picture = [&] {
            after_stop += stopped;
            const std::lock_guard lock(host);
            ++pictures;
        };
        {
            const std::lock_guard lock(host);
            engine->SetSink(&sink);
            engine->AppendVideoDeliverer(consumer.Get());
            engine->Start(false);
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(round * 5));
        EXPECT_TRUE(round < 19 || Await([&] { return pictures > 0; }));
        const auto end = [&] {
            engine->Stop();
            engine->RemoveVideoDeliverer(consumer.Get());
            engine->SetSink(nullptr);
        };
        {
            const std::lock_guard lock(host);
            const auto begin = std::chrono::steady_clock::now();
            end();
            EXPECT_LT(Since(begin), 10s);  // three waits of 1.2 s at most, on any machine
            stopped = true;
        }
        end();  // now that call has gone too
    }
    EXPECT_EQ(after_stop, 0);
}

TEST_F(CameraStopTest, HostEndsAllInsideACall) {
    for (const bool in_sink : {false, true}) {
        Engine engine = MakeEngine(kDirectShow, m_camera);
        EngineSink sink;
        const KivPtr<Consumer> consumer(new Consumer);
        std::atomic<int> calls = 0;
        const auto end = [&] {
            if (++calls > 1) return;
            engine->Stop();
            engine.Reset();
        };
        if (in_sink) {
            sink.OnNote([&](const std::string&) { end(); });
        } else {
            consumer->on_picture = end;
        }
        engine->SetSink(&sink);
        engine->AppendVideoDeliverer(consumer.Get());
        engine->Start(false);
        ASSERT_TRUE(Await([&] { return calls > 0; }));
        std::this_thread::sleep_for(200ms);
        EXPECT_EQ(calls, 1);
    }
}

// Stop doesn't wait for ever, and the next start waits until the camera is free.
TEST_F(CameraStopTest, ConsumerIsSlow) {
    std::atomic<int> entered = 0;
    std::promise<void> leave;
    const KivPtr<Consumer> slow(new Consumer);
    slow->on_picture = [&, left = leave.get_future().share()] {
        ++entered;
        left.wait();
    };
    Engine engine = MakeEngine(kDirectShow, m_camera);
    engine->AppendVideoDeliverer(slow.Get());
    engine->Start(false);
    ASSERT_TRUE(Await([&] { return entered > 0; }));
    const auto begin = std::chrono::steady_clock::now();
    engine->Stop();
    EXPECT_GE(Since(begin), 1100ms);

    EngineSink sink;
    const Engine next = MakeEngine(kDirectShow, m_camera);
    next->SetSink(&sink);
    next->Start(false);
    std::this_thread::sleep_for(200ms);
    EXPECT_EQ(sink.Count(""), 0);
    leave.set_value();
    ASSERT_TRUE(Await([&] { return sink.Count("") == 3; }));
    const std::vector<std::string> heard = sink.Take();
    EXPECT_NE(heard.back().find("start 0"), std::string::npos) << heard.back();
    next->Stop();
    EXPECT_EQ(entered, 1);
}

// Another program's camera, here another engine's.
TEST_F(CameraStopTest, CameraIsTaken) {
    const Engine first = MakeEngine(kDirectShow, m_camera), second = MakeEngine(kDirectShow, m_camera);
    EngineSink sink;
    second->SetSink(&sink);
    EXPECT_EQ(first->Start(true), ZEL_S_OK);
    EXPECT_EQ(second->Start(true), ZEL_E_VIDEO_CAMERA_BUSY);
    EXPECT_EQ(second->Start(false), ZEL_E_PLATFORM);
    ASSERT_TRUE(Await([&] { return sink.Count("") == 1; }));
    EXPECT_NE(sink.Take().at(0).find("start 46024104"), std::string::npos);
    second->Stop();
    first->Stop();
    // A start of this kind is the engine's only one. Only the log tells that another fails.
    KivTesting::KeepLog(1);
    EXPECT_EQ(second->Start(false), ZEL_E_PLATFORM);
    EXPECT_NE(KivTesting::TakeLog().find("started before"), std::string::npos);
    std::this_thread::sleep_for(700ms);
    EXPECT_TRUE(sink.Take().empty());
    for (int again = 0; again < 2; ++again) EXPECT_EQ(first->Start(true), ZEL_S_OK);
    first->Stop();
}

}  // namespace
}  // namespace kivtest
