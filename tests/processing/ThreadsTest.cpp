#include <atomic>
#include <memory>
#include <random>
#include <thread>

#include "Filters.h"

namespace kivtest {
namespace {

// A host that holds a lock of its own while it calls, and takes it when it is called. Its producers and filters
// find the pipeline by `pipeline`, and it may end there at any moment.
struct BusyHost {
    KivPtr<IKivVideoProcessing> Get() {
        const std::lock_guard guard(leaf);
        return pipeline;
    }
    void End() {
        KivPtr<IKivVideoProcessing> last;
        const std::lock_guard guard(leaf);
        std::swap(last, pipeline);
    }

    std::recursive_mutex lock;  // calls are also answered on the thread that makes them
    std::mutex leaf;            // guards the next
    KivPtr<IKivVideoProcessing> pipeline;
    ProcessingSink sink;
    std::atomic<int> pictures{0};
};

class ProcessingThreadsTest : public ProcessingTest {
protected:
    void Change(IKivVideoProcessing& pipeline, uint32_t random, const TestPortraitFilter& portrait,
                const TestBackground& background) {
        const uint8_t on = random >> 4 & 1;
        const uint32_t value = random >> 5 & 3;
        switch (random % 16) {
            case 0:
                return Set(pipeline, KIV_PROCESSING_OPTION_RETOUCH, on);
            case 1:
                return Set(pipeline, KIV_PROCESSING_OPTION_BRIGHTEN, on);
            case 2:
                return Set(pipeline, KIV_PROCESSING_OPTION_VIDEO_ROTATION, value * 90);
            case 3:
                return Set(pipeline, KIV_PROCESSING_OPTION_DETACH, on);
            case 4:
                return Set(pipeline, KIV_PROCESSING_OPTION_DISABLE_DENOISE, on);
            case 5:
                return Set(pipeline, KIV_PROCESSING_OPTION_VIDEOBOOSTING_MODE, value);
            case 6:
                return Set(pipeline, KIV_PROCESSING_OPTION_EXTERNAL_VP, on);
            case 7:
                return Set(pipeline, KIV_PROCESSING_OPTION_AV1RGBENCODING, on);
            case 8:
                return Set(pipeline, KIV_PROCESSING_OPTION_FIT_VERTICAL_FRAME, on);
            case 9:
                return SetOutput(pipeline, on ? 1 : 3, 160, value ? 90 : 120,
                                 value == 1   ? 6
                                 : value == 2 ? 3
                                              : 1);
            case 10:
                return SetParam(pipeline, KIV_VIDEO_PROCESSING_SCENE_CHANGE_DETECTION, on);
            case 11:
                Get<KivProcessingStatistics>(pipeline, KIV_PROCESSING_OPTION_STATISTICS);
                return;
            case 12:
                Set(pipeline, KIV_PROCESSING_OPTION_FPS_FILTER, 1000.0f);
                return;
            case 13: {
                const IKivBgSub* const object = &background;
                pipeline.SetOption(KIV_PROCESSING_OPTION_BACKGROUND_REPLACE, object, 8);
                return;
            }
            default: {
                const IKivPortraitFilter* const filter = on ? &portrait : nullptr;
                pipeline.SetOption(KIV_PROCESSING_OPTION_PORTRAIT_FILTER, filter, 8);
                return;
            }
        }
    }

    // Where the last reference that the host holds is given back.
    enum Ending { kUnderTheLock, kInsideAConsumer, kInsideANotice, kEndings };

    void Run(uint32_t seed, Ending ending) {
        BusyHost& host = *m_hosts.emplace_back(std::make_unique<BusyHost>());
        const KivPtr<ProcessedPictures> consumer(new ProcessedPictures);
        const int last = static_cast<int>(10 + seed % 40);
        consumer->on_picture = [&host, last, ending](IKivVideoSample*) {
            const std::lock_guard guard(host.lock);
            if (++host.pictures >= last && ending == kInsideAConsumer) host.End();
        };
        host.sink.OnNote([&host, last, ending](const std::string&) {
            const std::lock_guard guard(host.lock);
            if (host.pictures >= last && ending == kInsideANotice) host.End();
        });
        host.pipeline = MakePipeline(consumer.Get());
        host.pipeline->SetNotifySink(&host.sink);
        SetOutput(*host.pipeline, zel::ZelI420, 160, 90, KIV_RESIZE_CROP);

        const KivPtr<TestPortraitFilter> portrait(new TestPortraitFilter);
        const KivPtr<TestBackground> background(new TestBackground);
        std::atomic<bool> done{false};
        std::thread producer([&] {
            const KivPtr<IKivVideoSample> pictures[] = {GetSample(zel::ZelNV12, 64, 48),
                                                        GetSample(zel::ZelBGRA32, 48, 64)};
            for (int i = 0; const auto pipeline = host.Get(); ++i)
                pipeline->DeliverImage(pictures[i % 2].Get());
        });
        std::thread filter([&] {
            while (!done) {
                background->Deliver(GetSample(zel::ZelI420, 64, 48).Get());
                std::this_thread::yield();
            }
        });
        std::minstd_rand random(seed);
        while (const auto pipeline = host.Get()) {
            const std::lock_guard guard(host.lock);
            Change(*pipeline, random() >> 8, *portrait, *background);
            if (ending == kUnderTheLock && host.pictures >= last) host.End();
        }
        producer.join();
        done = true;
        filter.join();
    }

    std::vector<std::unique_ptr<BusyHost>> m_hosts;  // the call that a pipeline ended in may still run
};

TEST_F(ProcessingThreadsTest, PipelinesEndAtAnyMoment) {
    for (uint32_t i = 0; i < 42; ++i) {
        SCOPED_TRACE(i);
        Run(i, static_cast<Ending>(i % kEndings));
    }
    ExpectAllSamplesBack();
}

}  // namespace
}  // namespace kivtest
