#include <algorithm>

#include "MediaFoundationHost.h"

namespace kivtest {
namespace {

constexpr uint8_t kStranger = 0xEB, kCamera = 0x10;
constexpr uint32_t kWidth = 64, kHeight = 48;

// What others left in the pool, a receive channel for example.
void Leave(torva::IKivVideoSampleAllocator& pool, uint32_t size) {
    std::vector<KivPtr<torva::IKivVideoSample>> samples(12);
    for (auto& sample : samples) {
        uint8_t* data = nullptr;
        ASSERT_EQ(pool.GetSampleBySize(size, sample.Out()), ZEL_S_OK);
        sample->GetDataPointer(&data);
        std::fill_n(data, size, kStranger);
    }
}

// Every second picture loses its end on the way. In its place nobody else's may be seen.
TEST(CutPicturesTest, ShowNobodyElse) {
    for (const Framework& framework : {kDirectShow, kMediaFoundation}) {
        for (const char* subtype : {"RGB ", "I420", "NV12", "YUY2"}) {
            for (const bool own_buffers : {false, true}) {
                for (const bool own_samples : {false, true}) {
                    SCOPED_TRACE(testing::Message()
                                 << subtype << ", DirectShow " << (framework.started != ZEL_S_OK)
                                 << ", own buffers " << own_buffers << ", own samples " << own_samples);
                    const MediaFoundationScope scope;
                    KivTesting::SetTime(1'000'000'000);
                    KivTesting::SetFeatureToggle(zelStore::DeliverOwnCameraSamples, own_samples);
                    const uint32_t letters = *subtype == 'R' ? 0 : *reinterpret_cast<const uint32_t*>(subtype);
                    const auto paint = [](const KivTesting::CameraPicture& picture, std::span<uint8_t> room) {
                        std::ranges::fill(room, kCamera);
                        if (picture.index % 2 == 0) KivTesting::FailNext("CameraPicture", 1);  // the next one
                    };
                    KivTesting::SetCameras(
                        {{.formats = {{.subtype = letters, .width = kWidth, .height = kHeight}},
                          .paint = paint,
                          .own_buffers = own_buffers}});
                    const auto pool = MakeAllocator();
                    const KivVideoFormat wanted{.width = kWidth, .height = kHeight, .frame_rate = 30};
                    Engine engine;
                    framework.make_engine(ListCameras(framework).at(0).Get(), &wanted, pool.Get(),
                                          engine.Out());
                    for (const uint32_t size : {3, 2}) Leave(*pool, kWidth * kHeight * size);
                    Leave(*pool, kWidth * kHeight * 3 / 2);
                    const KivPtr<Consumer> consumer(new Consumer);
                    engine->AppendVideoDeliverer(consumer.Get());
                    engine->Start(false);
                    KivTesting::AdvanceTime(1'000'000);
                    engine->Stop();
                    const auto pictures = consumer->Take();
                    EXPECT_NEAR(pictures.size(), 15, 2);
                    for (const PlainPicture& picture : pictures)
                        ASSERT_EQ(std::ranges::count(picture.bytes, kCamera), std::ssize(picture.bytes));
                }
            }
        }
    }
}

}  // namespace
}  // namespace kivtest
