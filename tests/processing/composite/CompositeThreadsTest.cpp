#include <atomic>
#include <thread>

#include "CompositeHost.h"

namespace kivtest {
namespace {

// The host has one lock for all it does: it holds it while it calls, and takes it when it gets a picture.
class BusyComposite : public CompositeHost {
protected:
    static constexpr uint32_t kStreams = 4;

    // Four threads deliver until the host is through; the first and the last one share a stream.
    template <class Function>
    void WhileStreamsRun(Function host) {
        std::atomic<bool> runs{true};
        std::vector<std::thread> threads;
        for (uint32_t i = 0; i < kStreams; ++i) {
            const KivPtr<IKivVideoSample> picture =
                Flat(kGreen, 320, 180, i % 2 ? zel::ZelI420 : zel::ZelNV12, i * 90);
            threads.emplace_back([this, i, picture, &runs] {
                while (runs) {
                    KivPtr<IKivVideoDeliverer> stream;
                    {
                        const std::lock_guard guard(lock);
                        IKivVideoDeliverer* deliverer = nullptr;
                        if (!composite || composite->AddVideoStream(i % 3, &deliverer) != ZEL_S_OK) return;
                        stream = KivPtr(deliverer);
                    }
                    for (int k = 0; k < 5; ++k) stream->DeliverImage(picture.Get());
                }
            });
        }
        host();
        runs = false;
        for (std::thread& thread : threads) thread.join();
    }

    std::recursive_mutex lock;
};

TEST_F(BusyComposite, ComposesWhileEverythingChanges) {
    screen->on_picture = [&](IKivVideoSample*) { const std::lock_guard guard(lock); };
    WhileStreamsRun([&] {
        for (int i = 0; i < 120; ++i) {
            std::unique_lock guard(lock, std::defer_lock);
            if (i % 2) guard.lock();
            Commit({0, 1, 2, 3}, i);
            if (!guard) guard.lock();
            if (i % 5 == 0) composite->RemoveDeliverer(i / 5 % kStreams);
            param = i % 3 == 0 ? Passing(i % 2 ? 320 : 160, 180) : Streams(640, 360, 270, i % 2 ? 90 : 40);
            composite->SetProcessParam(&param);
        }
    });
    EXPECT_GE(screen->Count(), 60);
}

TEST_F(BusyComposite, EndsInsideItsOwnDelivery) {
    for (int round = 0; round < 40; ++round) {
        if (!composite) SetUp();
        std::atomic<int> left{round % 4 + 1};
        screen->on_picture = [&](IKivVideoSample*) {
            if (--left != 0) return;
            const std::lock_guard guard(lock);
            composite.Reset();
        };
        param = round % 2 ? Passing(320, 180) : Streams(320, 180, 90, 45);
        composite->SetProcessParam(&param);
        WhileStreamsRun([&] {
            for (bool alive = true; alive;) {
                std::unique_lock guard(lock);
                // As counted objects are called: with a reference, or under the lock that guards the last one.
                const KivPtr<IKivMultiVideoProcessing> mine = round % 4 < 2 ? composite : nullptr;
                IKivMultiVideoProcessing* const called = composite.Get();
                alive = called != nullptr;
                const uint32_t streams[]{0, 1, 2};
                if (alive) called->Commit(round, streams, 3);
            }
        });
        screen->on_picture = nullptr;
        screen->Take();
    }
}

}  // namespace
}  // namespace kivtest
