#include <atomic>
#include <thread>

#include "TranscoderHost.h"

namespace kivtest {
namespace {

// The host has one lock for all it does: it holds it while it calls, and takes it in its sink.
class BusyTranscoder : public testing::Test {
protected:
    KivTestScope scope;
    std::recursive_mutex lock;
    UnitRecorder sink;
};

TEST_F(BusyTranscoder, TakesSettingsAndStreamsWhileItWorks) {
    sink.on_unit = [&] { const std::lock_guard guard(lock); };
    const std::vector<Unit> units = EncodeFlat(320, 180, 100, 40);
    const KivPtr<IKivTranscoder> transcoder = MakeTranscoder(MakeParam({{320, 180}}), &sink);
    transcoder->AddInputStream(1, zel::ZelRelayedUnit);
    transcoder->AddInputStream(2, zel::ZelI420);
    std::atomic<int> running{3};
    std::thread committing([&] {
        const uint32_t streams[]{1, 2, 3};
        for (int i = 0; i < 60; ++i) transcoder->Process(TimeOf(i), streams, 3);
        --running;
    });
    std::thread decoding([&] {
        for (int i = 0; i < 40; ++i) GiveUnits(*transcoder, 1, units, TimeOf(i));
        --running;
    });
    std::thread delivering([&] {
        for (int i = 0; i < 60; ++i) GivePicture(*transcoder, 2, Flat(160, 90, 200), TimeOf(i));
        --running;
    });
    for (uint16_t i = 0; running != 0; ++i) {
        const std::lock_guard guard(lock);
        const uint16_t threads = i % 2 + 1;
        transcoder->SetOption(TRASCODER_OPTION_MULTI_THREAD, &threads);
        transcoder->AddInputStream(3, i % 2 ? zel::ZelI420 : zel::ZelRelayedUnit);
        transcoder->RemoveInputStream(3);
    }
    committing.join();
    decoding.join();
    delivering.join();
    EXPECT_FALSE(sink.Take().empty());
}

TEST_F(BusyTranscoder, EndsInsideItsSink) {
    const std::vector<Unit> units = EncodeFlat(320, 180, 100, 3);
    for (int round = 0; round < 6; ++round) {
        const bool passes = round % 2, restarts = round % 3 == 2;
        const KivTranscoderParam param = MakeParam({{320, 180}}, passes);
        KivPtr<IKivTranscoder> transcoder = MakeTranscoder(param, &sink);
        bool ended = false;
        sink.on_unit = [&] {
            const std::lock_guard guard(lock);
            if (std::exchange(ended, true)) return;
            if (restarts) {
                transcoder->Init(&param, &sink);
            } else {
                transcoder.Reset();
            }
        };
        transcoder->AddInputStream(1, zel::ZelRelayedUnit);
        // The host's reference may go inside the call.
        IKivTranscoder* const called = transcoder.Get();
        for (const Unit& unit : units) {
            if (ended) break;
            called->FrameDataIndication(1, &unit.format, unit.data.data(),
                                        static_cast<uint32_t>(unit.data.size()), unit.flags);
            const uint32_t stream = 1;
            if (!passes && !ended) called->Process(unit.format.timestamp, &stream, 1);
        }
        EXPECT_TRUE(ended);
        EXPECT_EQ(sink.Take().size(), 1u) << "the sink is called after the end";
        if (!restarts) continue;
        transcoder->AddInputStream(1, zel::ZelI420);
        GivePicture(*transcoder, 1, Flat(320, 180, 9), 5000);
        const uint32_t stream = 1;
        transcoder->Process(5000, &stream, 1);
        EXPECT_FALSE(sink.Take().empty());
    }
}

// Another thread's call still runs in the sink, which waits for the host's lock.
TEST_F(BusyTranscoder, EndsUnderTheLockThatItsSinkWaitsFor) {
    KivPtr<IKivTranscoder> transcoder = MakeTranscoder(MakeParam({{320, 180}}, true), &sink);
    transcoder->AddInputStream(1, zel::ZelI420);
    std::atomic<bool> inside{false};
    sink.on_unit = [&] {
        inside = true;
        const std::lock_guard guard(lock);
    };
    std::unique_lock guard(lock);
    std::thread delivering([&, mine = transcoder] { GivePicture(*mine, 1, Flat(320, 180, 9), 1); });
    while (!inside) std::this_thread::yield();
    transcoder->Uninit();
    transcoder.Reset();
    guard.unlock();
    delivering.join();
}

}  // namespace
}  // namespace kivtest
