#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>
#include <vector>

#include "CKivVideoProcessing.h"
#include "CallNotes.h"
#include "IKivVideoSample.h"
#include "IKivVideoSampleAllocator.h"
#include "KivTesting.h"
#include "MakeAllocator.h"

namespace kivtest {

using namespace torva;

// Keeps the last picture, and calls the host in each delivery.
class ProcessedPictures final : public CPnUnknown<IKivVideoDeliverer> {
public:
    KivResult DeliverRawImage(const VideoRawDataPack*) override { return ZEL_E_NOTIMPL; }
    KivResult DeliverImage(IKivVideoSample* sample) override {
        if (on_picture) on_picture(sample);
        const std::lock_guard guard(m_lock);
        m_last = KivPtr(sample);
        ++m_count;
        return ZEL_S_OK;
    }

    KivPtr<IKivVideoSample> Take() {
        const std::lock_guard guard(m_lock);
        return std::exchange(m_last, nullptr);
    }
    int Count() {
        const std::lock_guard guard(m_lock);
        return m_count;
    }

    std::function<void(IKivVideoSample*)> on_picture;  // to be set before pictures come

private:
    std::mutex m_lock;
    KivPtr<IKivVideoSample> m_last;
    int m_count = 0;
};

class ProcessingSink final : public IKivVideoProcessingNotifySink, public CallNotes {
public:
    KivResult OnOutputGeometry(const KivOutputGeometry* geometry) override {
        Note("geometry");
        const std::lock_guard guard(lock);
        last = *geometry;
        return answer;
    }
    void OnRetouchState(bool enabled) override { Note(enabled ? "retouch" : "no retouch"); }
    void OnSceneChangeState(int32_t state) override { Note("scene " + std::to_string(state)); }

    std::optional<KivOutputGeometry> last;
    KivResult answer = ZEL_S_OK;
};

class ProcessingTest : public testing::Test {
protected:
    KivPtr<IKivVideoProcessing> MakePipeline(IKivVideoDeliverer* consumer) {
        KivPtr<IKivVideoProcessing> pipeline;
        EXPECT_EQ(CreateVideoProcessing(zel::ZelI420, m_pool.Get(), pipeline.Out()), ZEL_S_OK);
        KivQuery<IKivVideoProvider>(pipeline.Get())->AppendVideoDeliverer(consumer);
        return pipeline;
    }

    KivPtr<IKivVideoSample> GetSample(uint32_t type, uint32_t width, uint32_t height, uint32_t time = 0) {
        const KivVideoFormat format{.video_type = type, .width = width, .height = height, .timestamp = time};
        KivPtr<IKivVideoSample> sample;
        EXPECT_EQ(m_pool->GetSample(&format, sample.Out(), true), ZEL_S_OK);
        return sample;
    }

    static void SetOutput(IKivVideoProcessing& pipeline, uint32_t type, uint32_t width, uint32_t height,
                          uint32_t resize_method) {
        const KivVideoProcessParams params{
            .output = {.video_type = type, .width = width, .height = height, .frame_rate = 30},
            .resize_method = resize_method};
        EXPECT_EQ(pipeline.SetProcessParams(&params), ZEL_S_OK);
    }
    template <class T>
    static void Set(IKivVideoProcessing& pipeline, int32_t option, T value) {
        EXPECT_EQ(pipeline.SetOption(option, &value, sizeof(value)), ZEL_S_OK) << option;
    }
    template <class T>
    static T Get(IKivVideoProcessing& pipeline, uint32_t option) {
        T value{};
        EXPECT_EQ(pipeline.GetOption(option, &value, sizeof(value)), ZEL_S_OK) << option;
        return value;
    }
    static void SetParam(IKivVideoProcessing& pipeline, uint32_t id, uint32_t value) {
        Set(pipeline, KIV_PROCESSING_OPTION_VIDEO_PROCESSING_PARAM, KivProcessingParam{id, value});
    }

    // Each sample that is out keeps its pool. A pipeline's thread may still have one, and give it to the
    // consumer.
    void ExpectAllSamplesBack(ProcessedPictures* consumer = nullptr) {
        uint32_t users = 0;
        for (int i = 0; i < 5000 && users != 1; ++i) {
            if (i > 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
            if (consumer) consumer->Take();
            m_pool->AddRef();
            users = m_pool->Release();
        }
        EXPECT_EQ(users, 1u);
    }

    KivTestScope m_scope;
    KivPtr<IKivVideoSampleAllocator> m_pool = MakeAllocator();
};

}  // namespace kivtest
