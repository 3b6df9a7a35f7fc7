#include <algorithm>
#include <random>
#include <thread>

#include "CameraHost.h"
#include "JpegPicture.h"
#include "MjpgDecode.h"

namespace kivtest {
namespace {

class MjpgTest : public testing::Test {
protected:
    MjpgTest() {
        KivTesting::KeepLog(0);
        torva::KivUnloadMjpgDecoder();  // cameras of other tests leave it loaded
    }

    KivPtr<torva::IKivVideoSample> Read(const std::vector<uint8_t>& jpeg) {
        // Of its exact size, so that a reader beyond it is noticed.
        const auto bytes = std::make_unique<uint8_t[]>(jpeg.size());
        std::copy(jpeg.begin(), jpeg.end(), bytes.get());
        return torva::MjpgDecode(*allocator, bytes.get(), static_cast<uint32_t>(jpeg.size()), "Test");
    }

    KivTestScope scope;
    KivPtr<torva::IKivVideoSampleAllocator> allocator = MakeAllocator();
};

TEST_F(MjpgTest, PicturesAreWhatTheJpegLibraryDecodes) {
    const struct {
        int width, height;
        Subsampling chroma;
        int components = 3;
    } pictures[] = {{1366, 768, {2, 2}}, {1920, 1080, {2, 1}}, {90, 66, {1, 1}},    {90, 66, {1, 2}},
                    {90, 66, {2, 1}},    {90, 66, {2, 2}},     {90, 66, {1, 1}, 1}, {96, 64, {4, 1}}};
    for (const auto& one : pictures) {
        SCOPED_TRACE(testing::Message() << one.width << " " << one.chroma.across << one.chroma.down);
        const auto jpeg = MakeJpeg(one.width, one.height, one.chroma, one.components);
        const auto expected = DecodeJpeg(jpeg);
        const auto sample = Read(jpeg);
        ASSERT_TRUE(sample);
        KivVideoFormat format;
        sample->GetVideoFormat(&format);
        ASSERT_EQ(format.video_type, zel::ZelI420);
        ASSERT_EQ(format.width, static_cast<uint32_t>(one.width));
        ASSERT_EQ(format.height, static_cast<uint32_t>(one.height));
        for (uint32_t plane = 0; plane < 3; ++plane) {
            uint8_t* rows = nullptr;
            uint32_t stride = 0;
            sample->GetPlanePointer(&rows, plane);
            sample->GetPlaneStride(&stride, plane);
            const int step = plane == 0 ? 1 : 2;
            int worst = 0;
            for (int y = 0; y < one.height; y += step) {
                for (int x = 0; x < one.width; x += step) {
                    int sum = 0;
                    for (int i = 0; i < step * step; ++i)
                        sum += expected[((y + i / step) * one.width + x + i % step) * 3 + plane];
                    const int mean = (sum + step * step / 2) / (step * step);
                    worst = std::max(worst, std::abs(mean - rows[y / step * stride + x / step]));
                }
            }
            EXPECT_EQ(worst, 0) << "plane " << plane;
        }
    }
}

TEST_F(MjpgTest, BrokenFramesAreDropped) {
    const auto jpeg = MakeJpeg(90, 66, {2, 2});
    const uint8_t frame_header[] = {0xFF, 0xC0};
    const auto found = std::search(jpeg.begin(), jpeg.end(), std::begin(frame_header), std::end(frame_header));
    const auto size_at = static_cast<size_t>(found - jpeg.begin());
    ASSERT_LT(size_at, jpeg.size());
    // Height and width as the header tells them.
    for (const auto& [height, width] : {std::pair(0, 0), {65535, 65535}, {66, 0}, {60000, 40000}, {1, 65535}}) {
        auto changed = jpeg;
        changed[size_at + 5] = static_cast<uint8_t>(height >> 8);
        changed[size_at + 6] = static_cast<uint8_t>(height);
        changed[size_at + 7] = static_cast<uint8_t>(width >> 8);
        changed[size_at + 8] = static_cast<uint8_t>(width);
        EXPECT_FALSE(Read(changed)) << height << "x" << width;
    }
    EXPECT_FALSE(Read({jpeg.begin(), jpeg.begin() + jpeg.size() / 2}));
    EXPECT_FALSE(Read({}));
    std::mt19937 random(1);
    for (int i = 0; i < 300; ++i) {
        auto changed = jpeg;
        for (int j = 0; j < 3; ++j) changed[random() % changed.size()] = static_cast<uint8_t>(random());
        Read(changed);
    }
    auto padded = jpeg;
    padded.resize(padded.size() + 1000);
    EXPECT_TRUE(Read(padded));
}

// For each camera, which has a thread of its own.
TEST_F(MjpgTest, TimesAreToldEveryThreeHundredFrames) {
    KivTesting::KeepLog(2);
    KivTesting::SetTime(1'000'000);
    const auto jpeg = MakeJpeg(16, 16, {2, 2});
    std::thread([&] {
        for (int i = 0; i < 599; ++i) Read(jpeg);
    }).join();
    const std::string log = KivTesting::TakeLog(), told = "MjpgDecode() min=";
    EXPECT_NE(log.find("2 KIV Test::MjpgDecode() min=0 max=0 avg=0, m_decodeCnt=300\n"), std::string::npos);
    EXPECT_EQ(log.find(told), log.rfind(told));
}

TEST_F(MjpgTest, TheLibraryMayBeMissingForAWhile) {
    const auto jpeg = MakeJpeg(90, 66, {2, 2});
    const char* const failures[] = {"QmjDecoder.dll", "GetProcAddress get_frame_properties",
                                    "GetProcAddress decode_frame"};
    for (const char* failure : failures) {
        KivTesting::FailNext(failure, 1);
        EXPECT_FALSE(Read(jpeg)) << failure;
        EXPECT_TRUE(Read(jpeg)) << failure;
        torva::KivUnloadMjpgDecoder();
    }
    EXPECT_NE(KivTesting::TakeLog().find("0 KIV zel_load_library_s QmjDecoder.dll failed!\n"),
              std::string::npos);
}

}  // namespace
}  // namespace kivtest
