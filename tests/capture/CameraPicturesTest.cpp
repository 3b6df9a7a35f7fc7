#include <cmath>
#include <set>

#include "JpegPicture.h"
#include "PaintedCamera.h"

namespace kivtest {
namespace {

using KivTesting::CameraFormat;

void ExpectPictures(const std::string& subtype, int32_t width, bool own_buffers, bool own_samples) {
    const KivTestScope scope;
    KivTesting::SetTime(1'000'000'000);
    KivTesting::SetFeatureToggle(zelStore::DeliverOwnCameraSamples, own_samples);
    const uint32_t letters = subtype == "RGB" ? 0 : *reinterpret_cast<const uint32_t*>(subtype.data());
    Painter painter;
    KivTesting::SetCameras({{.formats = {{.subtype = letters, .width = width, .height = kHeight}},
                             .paint = painter,
                             .own_buffers = own_buffers}});
    const auto cameras = ListCameras(kDirectShow);
    ASSERT_EQ(cameras.size(), 1u);
    KivVideoFormat wanted{.width = static_cast<uint32_t>(width), .height = kHeight, .frame_rate = 30};
    const Engine engine = MakeEngine(kDirectShow, cameras[0], &wanted);
    ASSERT_TRUE(engine);
    const KivPtr<Consumer> consumer(new Consumer);
    engine->AppendVideoDeliverer(consumer.Get());
    ASSERT_EQ(engine->Start(false), ZEL_E_PLATFORM);
    KivTesting::FailNext("CameraPicture", 1);  // arrives cut short, and is left out
    KivTesting::AdvanceTime(500'000);
    KivVideoFormat told;
    EXPECT_EQ(engine->GetOutputVideoFormat(&told), ZEL_S_OK);
    engine->Stop();

    const auto pictures = consumer->Take();
    EXPECT_GE(pictures.size(), 12u);
    EXPECT_EQ(own_samples ? consumer->packs : consumer->samples, 0u);
    size_t next = 0;
    for (const PlainPicture& picture : pictures) {
        EXPECT_EQ(picture.format.video_type, Painter::GetType(letters));
        EXPECT_EQ(picture.format.width, wanted.width);
        EXPECT_EQ(picture.format.height, wanted.height);
        EXPECT_EQ(picture.format.timestamp % 4, 0u);
        // Pictures may be left out, but not exchanged.
        while (next < painter.painted->size() && (*painter.painted)[next] != picture.bytes) ++next;
        ASSERT_LT(next++, painter.painted->size());
    }
    EXPECT_EQ(told.video_type, Painter::GetType(letters));
    EXPECT_EQ(told.width, wanted.width);
    EXPECT_EQ(told.height, wanted.height);
    EXPECT_NEAR(told.frame_rate, 30, 0.001);
}

// Byte by byte, whatever lies between the rows of the camera's memory.
TEST(CameraPicturesTest, ReachConsumersAsTheyWere) {
    for (const char* subtype : {"RGB", "I420", "YV12", "NV12", "YUY2", "UYVY"}) {
        for (const int32_t width : {1366, 90}) {
            for (const bool own_buffers : {false, true}) {
                for (const bool own_samples : {false, true}) {
                    SCOPED_TRACE(testing::Message() << subtype << ", " << width << " wide, own buffers "
                                                    << own_buffers << ", own samples " << own_samples);
                    ExpectPictures(subtype, width, own_buffers, own_samples);
                }
            }
        }
    }
}

// Also with a type that no camera can be asked for: the rest of the format is given up then.
TEST(CameraRateTest, IsTheCamerasOwnIfNoneIsAskedFor) {
    const KivVideoFormat unknown{.video_type = zel::ZelNV21, .width = 64, .height = 48, .frame_rate = 7};
    for (const auto& [wanted, count] : {std::pair<const KivVideoFormat*, int>(nullptr, 90), {&unknown, 21}}) {
        const KivTestScope scope;
        KivTesting::SetTime(1'000'000'000);
        KivTesting::SetCameras({{.formats = {{.width = 64, .height = 48}}}});
        const Engine engine = MakeEngine(kDirectShow, ListCameras(kDirectShow).at(0), wanted);
        const KivPtr<Consumer> consumer(new Consumer);
        const auto provider = torva::KivQuery<torva::IKivVideoProvider>(engine.Get());
        ASSERT_TRUE(provider);
        provider->AppendVideoDeliverer(consumer.Get());
        engine->Start(false);
        KivTesting::AdvanceTime(3'000'000);
        engine->Stop();
        EXPECT_NEAR(consumer->Take().size(), count, 2);
    }
}

// Reads what is told of a picture beside its pixels.
class PackReader final : public torva::CPnUnknown<torva::IKivVideoDeliverer> {
public:
    KivResult DeliverRawImage(const VideoRawDataPack* pack) override {
        length = pack->data_length;
        planes = std::set(pack->planes, std::end(pack->planes)).size();
        strides = {std::begin(pack->strides), std::end(pack->strides)};
        return ZEL_S_OK;
    }
    KivResult DeliverImage(torva::IKivVideoSample*) override { return ZEL_E_NOTIMPL; }

    uint32_t length = 0;
    size_t planes = 0;
    std::vector<uint32_t> strides;
};

// Entries for planes that a type doesn't have repeat the last one.
TEST(CameraPackTest, TellsOfTheWholePicture) {
    const auto jpeg = MakeJpeg(64, 48, {2, 2});
    const struct {
        uint32_t subtype;
        size_t planes;
        std::vector<uint32_t> strides;
        uint32_t length;
    } cases[] = {{Letters("MJPG"), 3, {64, 32, 32}, 64 * 48 * 3 / 2},
                 {Letters("NV12"), 2, {64, 64, 64}, 64 * 48 * 3 / 2},
                 {Letters("YUY2"), 1, {128, 128, 128}, 64 * 48 * 2}};
    for (const auto& one : cases) {
        const KivTestScope scope;
        KivTesting::SetTime(1'000'000'000);
        KivTesting::SetCameras({{.formats = {{.subtype = one.subtype, .width = 64, .height = 48}},
                                 .paint = [&](const CameraPicture&, std::span<uint8_t> room) {
                                     std::copy_n(jpeg.begin(), std::min(jpeg.size(), room.size()),
                                                 room.begin());
                                 }}});
        const Engine engine = MakeEngine(kDirectShow, ListCameras(kDirectShow).at(0));
        const KivPtr<PackReader> reader(new PackReader);
        engine->AppendVideoDeliverer(reader.Get());
        engine->Start(false);
        KivTesting::AdvanceTime(200'000);
        engine->Stop();
        EXPECT_EQ(reader->length, one.length) << one.subtype;
        EXPECT_EQ(reader->planes, one.planes) << one.subtype;
        EXPECT_EQ(reader->strides, one.strides) << one.subtype;
    }
}

// Seven a second out of thirty: the times that are left are uneven, unless the host wants them even.
TEST(CameraRateTest, TimesKeepToItIfTheHostWants) {
    const KivTestScope scope;
    KivTesting::SetTime(1'000'000'000);
    const KivVideoFormat wanted{.width = 640, .height = 480, .frame_rate = 7};
    const Engine engine = MakeEngine(kDirectShow, ListCameras(kDirectShow).at(0), &wanted);
    const KivPtr<Consumer> consumer(new Consumer);
    engine->AppendVideoDeliverer(consumer.Get());
    const uint8_t on = 1;
    uint8_t told = 0;
    EXPECT_EQ(engine->SetOption(torva::KIV_CAPTURE_OPTION_ADJUST_TIMESTAMP, &on, 4), ZEL_E_INVALIDARG);
    EXPECT_EQ(engine->SetOption(torva::KIV_CAPTURE_OPTION_ADJUST_TIMESTAMP, &on, 1), ZEL_S_OK);
    EXPECT_EQ(engine->GetOption(torva::KIV_CAPTURE_OPTION_ADJUST_TIMESTAMP, &told, 1), ZEL_S_OK);
    EXPECT_EQ(told, 1);
    engine->Start(false);
    KivTesting::AdvanceTime(3'000'000);
    std::array<int32_t, 4> intervals{};
    EXPECT_EQ(engine->GetOption(torva::KIV_CAPTURE_OPTION_INTERVAL_STATS, &intervals, sizeof(intervals)),
              ZEL_S_OK);
    for (const int32_t interval : intervals) EXPECT_NEAR(interval, 33, 1);  // also of those left out
    engine->Stop();
    const auto pictures = consumer->Take();
    EXPECT_NEAR(pictures.size(), 21, 1);
    for (const PlainPicture& picture : pictures) {
        const double index = std::round(picture.format.timestamp * 7 / 1000.0);
        EXPECT_EQ(picture.format.timestamp, static_cast<uint32_t>(index * 1000 / 7) / 4 * 4);
    }
}

}  // namespace
}  // namespace kivtest
