#include <gtest/gtest.h>

#include "ColorPicture.h"
#include "KivImageDecoders.h"
#include "KivMFPlatform.h"
#include "KivTesting.h"
#include "MediaFiles.h"

using namespace torva;

namespace kivtest {
namespace {

constexpr uint32_t kFailed = 0x80004005, kInvalidArgument = 0x80070057;

// Films through Media Foundation.
class SystemFilmTest : public testing::Test {
protected:
    SystemFilmTest() {
        KivTesting::SetTime(1'000'000);
        EXPECT_EQ(KivMFInit(), ZEL_S_OK);
        EXPECT_EQ(CreateImageDecoder(decoder.Out(), zel::ZelFilmFile, false), ZEL_S_OK);
    }
    ~SystemFilmTest() override {
        decoder.Reset();
        KivMFUninit();
    }

    KivResult Open(const std::string& path, uint32_t strategy = kKivDecoderByFile) {
        return decoder->SetData(path.data(), path.size(), strategy);
    }
    // How the film is decoded, or "closed".
    std::string OpenAndTell(const std::string& path, uint32_t strategy) {
        KivTesting::KeepLog(2);
        const KivResult result = Open(path, strategy);
        const std::string log = KivTesting::TakeLog();
        if (result != ZEL_S_OK) return "closed";
        return log.find(" hardware=1") != std::string::npos ? "hardware" : "software";
    }
    KivPtr<IKivVideoSample> Get() { return KivAdopt(decoder->GetSample(pool.Get())); }

    KivTestScope scope;
    KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
    KivPtr<IKivImageDecoder> decoder;
};

TEST_F(SystemFilmTest, DemandingFilmsAreDecodedInHardware) {
    const std::string high = WriteFilm({.encoder = "libx264", .options = "profile=high:level=3.1"});
    const std::string main = WriteFilm({.encoder = "libx264", .options = "profile=main:level=3.1"});
    const std::string low = WriteFilm({.encoder = "libx264", .options = "profile=high:level=2.1"});
    const std::string large = WriteFilm(
        {.encoder = "libx264",
         .options = "profile=main:b=5000000:minrate=5000000:maxrate=5000000:bufsize=500000:nal-hrd=cbr"});
    const std::string other = WriteFilm({});
    const struct {
        const std::string& path;
        uint32_t strategy;
        const char* fault;  // null: nothing fails
        uint32_t code, count;
        const char* expected;
    } cases[] = {
        {high, kKivDecoderByFile, nullptr, 0, 0, "hardware"},
        {main, kKivDecoderByFile, nullptr, 0, 0, "software"},
        {low, kKivDecoderByFile, nullptr, 0, 0, "software"},
        {large, kKivDecoderByFile, nullptr, 0, 0, "hardware"},
        {other, kKivDecoderByFile, nullptr, 0, 0, "software"},
        {high, kKivDecoderSoftwareFirst, nullptr, 0, 0, "software"},
        {other, kKivDecoderHardwareFirst, nullptr, 0, 0, "hardware"},
        {other, 3, nullptr, 0, 0, "closed"},
        // A runtime that doesn't know the newest level.
        {high, kKivDecoderByFile, "D3D11CreateDevice", kInvalidArgument, 1, "hardware"},
        {high, kKivDecoderByFile, "D3D11CreateDevice", kInvalidArgument, 2, "software"},
        {high, kKivDecoderHardwareFirst, "D3D11CreateDevice", kFailed, 1, "software"},
        {high, kKivDecoderByFile, "MFCreateDXGIDeviceManager", kFailed, 1, "software"},
        {high, kKivDecoderByFile, "IMFDXGIDeviceManager::ResetDevice", kFailed, 1, "software"},
        {high, kKivDecoderSoftwareFirst, "MFCreateAttributes", kFailed, 1, "hardware"},
        {high, kKivDecoderSoftwareFirst, "MFCreateAttributes", kFailed, 2, "closed"},
        {high, kKivDecoderByFile, "MFCreateSourceReaderFromURL", kFailed, 1, "closed"},
        {high, kKivDecoderByFile, "IMFSourceReader::SetCurrentMediaType", kFailed, 2, "closed"},
    };
    for (const auto& one : cases) {
        if (one.fault) KivTesting::FailNext(one.fault, one.code, one.count);
        EXPECT_EQ(OpenAndTell(one.path, one.strategy), one.expected)
            << &one - cases << " " << (one.fault ? one.fault : "");
        EXPECT_EQ(ReadNumber(Get().Get()), one.expected == std::string("closed") ? -1 : 0);
    }
    KivTesting::SetSystemValue("VmrGetOSVersion", "12");
    EXPECT_EQ(OpenAndTell(high, kKivDecoderHardwareFirst), "software");
    EXPECT_EQ(Open(high, 3), ZEL_E_PLATFORM);
}

// A decoder of H.264 fills the last blocks; the chroma lies behind them.
TEST_F(SystemFilmTest, AddedRowsAndColumnsAreLeftOut) {
    const std::string path = WriteFilm({.encoder = "libx264", .width = 120, .height = 72, .first = 0x35});
    for (const uint32_t video_type : {zel::ZelNV12, zel::ZelI420}) {
        if (video_type == zel::ZelI420) KivTesting::FailNext("IMFSourceReader::SetCurrentMediaType", kFailed);
        ASSERT_EQ(Open(path), ZEL_S_OK);
        const auto sample = Get();
        EXPECT_EQ(ReadNumber(sample.Get()), 0x35);
        const PictureAccess picture(sample.Get());
        EXPECT_EQ(picture.type, video_type);
        EXPECT_EQ(picture.width, 120u);
        EXPECT_EQ(picture.height, 72u);
        for (uint32_t y = 0; y < 72; y++) {
            const Color color = picture.Get(4, y);
            ASSERT_TRUE(color.IsNear({color.green, color.green, color.green})) << y;
        }
    }
}

TEST_F(SystemFilmTest, TurnsPicturesUpright) {
    ASSERT_EQ(Open(WriteFilm({.first = 0x35, .counterclockwise = 90})), ZEL_S_OK);
    const auto sample = Get();
    const PictureAccess picture(sample.Get());
    ASSERT_EQ(picture.width, 64u);
    ASSERT_EQ(picture.height, 128u);
    // What ran from left to right runs downwards now.
    int number = 0;
    for (uint32_t bit = 0; bit < 8; bit++) number |= (picture.Get(32, 16 * bit + 8).green > 127) << bit;
    EXPECT_EQ(number, 0x35);
}

TEST_F(SystemFilmTest, FastFilmsKeepTheirSpeedWithFewerPictures) {
    ASSERT_EQ(Open(WriteFilm({.count = 50, .rate = 60})), ZEL_S_OK);
    IKivVideoSample* last = nullptr;
    int pictures = 0;
    for (uint64_t time = 0; time < 20'000; time += 10, KivTesting::AdvanceTime(10'000)) {
        const auto sample = Get();
        pictures += std::exchange(last, sample.Get()) != sample.Get();
        // A picture stands for two or three of the film's.
        const int ahead = (ReadNumber(sample.Get()) - static_cast<int>(time * 60 / 1000) % 50 + 50) % 50;
        ASSERT_TRUE(ahead <= 2 || ahead >= 48) << time << " ms: " << ahead;
    }
    EXPECT_NEAR(pictures, 24 * 20, 2);
}

TEST_F(SystemFilmTest, KeepsThePictureWhenAReadFails) {
    ASSERT_EQ(Open(WriteFilm({})), ZEL_S_OK);
    const auto first = Get();
    for (const char* call : {"IMFSourceReader::ReadSample", "IMFSourceReader::GetCurrentMediaType"}) {
        KivTesting::AdvanceTime(40'000);
        KivTesting::FailNext(call, kFailed);
        EXPECT_EQ(Get(), first) << call;
    }
    KivTesting::AdvanceTime(40'000);
    EXPECT_EQ(ReadNumber(Get().Get()), 2);
}

TEST_F(SystemFilmTest, WithoutMediaFoundationNothingOpens) {
    const std::string path = WriteFilm({});
    ASSERT_EQ(Open(path), ZEL_S_OK);
    // An open film goes on after the end of Media Foundation.
    KivMFUninit();
    EXPECT_EQ(ReadNumber(Get().Get()), 0);
    EXPECT_EQ(Open(path), ZEL_E_FAIL);
}

}  // namespace
}  // namespace kivtest
