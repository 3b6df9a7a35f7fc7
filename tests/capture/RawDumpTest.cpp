#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "CKivDataDumpManager.h"
#include "JpegPicture.h"
#include "MediaFoundationHost.h"

namespace kivtest {
namespace {

class RawDumpTest : public testing::Test {
protected:
    RawDumpTest() {
        KivTesting::KeepLog(-1);
        KivTesting::SetTime(1'000'000'000);
        torva::CKivDataDumpManager::SetDataDumpPath(folder.string());
    }
    ~RawDumpTest() override {
        torva::CKivDataDumpManager::SetDataDumpFlag(0);
        std::filesystem::remove_all(folder);
    }
    std::string Read(const std::string& name) const {
        std::ifstream file(folder / name, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    MediaFoundationScope scope;
    const std::filesystem::path folder = testing::TempDir() + "RawDumpTest" + std::to_string(getpid());
};

// A few pictures as the camera gave them, before anything is decoded, each with its type, time, width and
// height. Then the dump ends.
TEST_F(RawDumpTest, KeepsTheFirstPictures) {
    using Manager = torva::CKivDataDumpManager;
    using KivTesting::CameraBuffers;
    const auto jpeg = MakeJpeg(64, 48, {2, 2});
    const std::vector<uint8_t> yuy2(64 * 48 * 2, 0x5A), rgb(64 * 48 * 3, 0x5A);
    const struct {
        const Framework& framework;
        uint32_t subtype, type, count;
        const std::vector<uint8_t>& picture;
        CameraBuffers buffers = CameraBuffers::kPlain;
    } cases[] = {{kMediaFoundation, Letters("YUY2"), zel::ZelYUY2, 2, yuy2},
                 {kMediaFoundation, Letters("MJPG"), zel::ZelMJPG, 30, jpeg},
                 {kMediaFoundation, 0, zel::ZelBGR24Flip, 2, rgb, CameraBuffers::kBottomUp},
                 {kDirectShow, Letters("YUY2"), zel::ZelYUY2, 2, yuy2},
                 {kDirectShow, Letters("MJPG"), zel::ZelMJPG, 30, jpeg},
                 {kDirectShow, 0, zel::ZelBGR24Flip, 2, rgb}};
    for (const auto& one : cases) {
        SCOPED_TRACE(testing::Message() << (&one - cases));
        KivTesting::SetCameras(
            {{.formats = {{.subtype = one.subtype, .width = 64, .height = 48}},
              .paint = [&](const auto&,
                           std::span<uint8_t> room) { std::ranges::copy(one.picture, room.begin()); },
              .buffers = one.buffers}});
        std::filesystem::create_directories(folder);
        const KivVideoFormat wanted{.video_type = one.type, .width = 64, .height = 48, .frame_rate = 30};
        const Engine engine = MakeEngine(one.framework, ListCameras(one.framework).at(0), &wanted);
        Manager::SetDataDumpFlag(torva::KIV_DUMP_RAW_CAPTURE | torva::KIV_DUMP_LIMITED);
        const uint64_t begin = KivNowMs();
        ASSERT_EQ(engine->Start(true), ZEL_S_OK);
        KivTesting::AdvanceTime(2'000'000);
        EXPECT_EQ(Manager::IsDataDumpFlagSet(torva::KIV_DUMP_RAW_CAPTURE), 0u);
        engine->Stop();

        const std::string stream = &one.framework == &kDirectShow ? "rawCapture" : "rawCaptureMF";
        const std::string data = Read(stream + "_dump.data"), info = Read(stream + "_dump.info");
        std::filesystem::remove_all(folder);
        const std::string picture(one.picture.begin(), one.picture.end());
        struct Record {
            uint32_t index, ms, size, type, timestamp, width, height;
        };
        ASSERT_EQ(info.size(), one.count * sizeof(Record));
        ASSERT_EQ(data.size(), one.count * picture.size());
        for (uint32_t i = 0; i < one.count; ++i) {
            EXPECT_EQ(data.substr(i * picture.size(), picture.size()), picture);
            Record record;
            std::memcpy(&record, info.data() + i * sizeof(record), sizeof(record));
            EXPECT_EQ(record.size, picture.size());
            EXPECT_EQ(record.type, one.type);
            EXPECT_NEAR(record.timestamp, begin + (i + 1) * 1000 / 30, 1);
            EXPECT_NEAR(record.timestamp, record.ms, 1);
            EXPECT_EQ(record.width, 64u);
            EXPECT_EQ(record.height, 48u);
        }
    }
}

}  // namespace
}  // namespace kivtest
