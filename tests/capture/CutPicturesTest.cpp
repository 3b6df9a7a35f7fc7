/*
 * Runs pictures from a pretend camera through a DirectShow or Media Foundation engine and looks at
 * what reached a consumer. One test cuts every second picture and expects none of the bytes that
 * other users of the shared pool left behind. The other feeds JPEGs whose own size differs from
 * the camera's format. In both, time and cameras are set before the engine is made, time is moved
 * by hand between Start and Stop, and the pictures are taken after Stop.
 */
#include <algorithm>
#include <set>

#include "JpegPicture.h"
#include "MediaFoundationHost.h"

namespace kivtest {
namespace {

constexpr uint8_t kStranger = 0xEB, kCamera = 0x10;
constexpr uint32_t kWidth = 64, kHeight = 48;

// What others left in the pool, a receive channel for example.
void Leave(torva::IKivVideoSampleAllocator& pool, uint32_t size) {
    // All twelve are held at once, so each has memory of its own. They go back to the pool
    // together when the vector ends.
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
                    // RGB has no letters here and is told as 0. The other names are read as the
                    // four characters that make up the subtype.
                    const uint32_t letters = *subtype == 'R' ? 0 : *reinterpret_cast<const uint32_t*>(subtype);
                    const auto paint = [](const KivTesting::CameraPicture& picture, std::span<uint8_t> room) {
                        std::ranges::fill(room, kCamera);
                        // The even pictures arm the failure and the one after each is cut: 0 arms
                        // it for 1, 2 for 3.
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
                    // A 64 by 48 picture takes 9216, 6144 or, below, 4608 bytes at 3, 2 and 1.5
                    // bytes a pixel. Whichever format runs, the pool has used memory of that size
                    // before the engine starts.
                    for (const uint32_t size : {3, 2}) Leave(*pool, kWidth * kHeight * size);
                    Leave(*pool, kWidth * kHeight * 3 / 2);
                    const KivPtr<Consumer> consumer(new Consumer);
                    engine->AppendVideoDeliverer(consumer.Get());
                    engine->Start(false);
                    KivTesting::AdvanceTime(1'000'000);
                    engine->Stop();
                    const auto pictures = consumer->Take();
                    // One second at 30 a second makes about 30 pictures. Half of them are cut and
                    // not delivered, which leaves 15, give or take those at either end.
                    EXPECT_NEAR(pictures.size(), 15, 2);
                    // Any byte but the camera's own fails, so a gap filled with zeroes would be
                    // found as well as one with 0xEB.
                    for (const PlainPicture& picture : pictures)
                        ASSERT_EQ(std::ranges::count(picture.bytes, kCamera), std::ssize(picture.bytes));
                }
            }
        }
    }
}

// The upper left corner of a JPEG, without its colours.
std::vector<uint8_t> GetLuma(const std::vector<uint8_t>& jpeg, uint32_t jpeg_width, uint32_t width,
                             uint32_t height) {
    const std::vector<uint8_t> pixels = DecodeJpeg(jpeg);
    std::vector<uint8_t> luma;
    // Decoded rows are jpeg_width pixels apart, not width, at 3 bytes a pixel. For the JPEG that
    // is 80 wide, row 1 begins at byte 240.
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; ++x) luma.push_back(pixels[(y * jpeg_width + x) * 3]);
    return luma;
}

// Each JPEG tells its own size. What it has beyond the camera's format isn't shown.
TEST(CutPicturesTest, JpegsMayBeSmallerOrLargerThanTheCameraTells) {
    // The first three fit into 64 by 48 and are expected at their own size, even with odd sides.
    // Of the last one only the upper left 64 by 48 is expected.
    constexpr struct { uint32_t width, height; } kSizes[] = {{64, 46}, {63, 47}, {16, 16}, {80, 64}};
    std::vector<std::vector<uint8_t>> jpegs, expected;
    for (const auto& [width, height] : kSizes) {
        jpegs.push_back(MakeJpeg(width, height, {2, 2}));
        expected.push_back(GetLuma(jpegs.back(), width, std::min(width, kWidth), std::min(height, kHeight)));
    }
    for (const Framework& framework : {kDirectShow, kMediaFoundation}) {
        SCOPED_TRACE(framework.started);
        const MediaFoundationScope scope;
        KivTesting::SetTime(1'000'000'000);
        KivTesting::SetCameras(
            {{.formats = {{.subtype = Letters("MJPG"), .width = kWidth, .height = kHeight}},
              .paint = [&](const KivTesting::CameraPicture& picture, std::span<uint8_t> room) {
                  std::ranges::copy(jpegs[picture.index % jpegs.size()], room.begin());
              }}});
        const KivVideoFormat wanted{.width = kWidth, .height = kHeight, .frame_rate = 30};
        const Engine engine = MakeEngine(framework, ListCameras(framework).at(0), &wanted);
        const KivPtr<Consumer> consumer(new Consumer);
        engine->AppendVideoDeliverer(consumer.Get());
        engine->Start(false);
        // Half a second brings about 15 pictures, so each of the four JPEGs comes round about
        // three times or more.
        KivTesting::AdvanceTime(500'000);
        engine->Stop();
        std::set<size_t> shown;
        for (const PlainPicture& picture : consumer->Take()) {
            // The brightness lies in the first width times height bytes with no gaps between rows,
            // so 63 by 47 gives 2961 bytes.
            const auto luma = std::span(picture.bytes).first(picture.format.width * picture.format.height);
            const auto found =
                std::ranges::find_if(expected, [&](const auto& one) { return std::ranges::equal(one, luma); });
            ASSERT_NE(found, expected.end()) << picture.format.width << "x" << picture.format.height;
            shown.insert(found - expected.begin());
        }
        // Without this, a JPEG that is dropped because of its size would go unnoticed, as the loop
        // only looks at pictures that arrived.
        EXPECT_EQ(shown.size(), std::size(kSizes));
    }
}

}  // namespace
}  // namespace kivtest
