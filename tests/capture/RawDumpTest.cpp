#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "CKivDataDumpManager.h"
#include "MediaFoundationHost.h"

namespace kivtest {
namespace {

class RawDumpTest : public testing::Test {
protected:
    RawDumpTest() {
        KivTesting::KeepLog(-1);
        KivTesting::SetTime(1'000'000'000);
        std::filesystem::create_directories(folder);
        torva::CKivDataDumpManager::SetDataDumpPath(folder.string());
    }
    ~RawDumpTest() override {
        torva::CKivDataDumpManager::SetDataDumpFlag(0);
        std::filesystem::remove_all(folder);
    }
    std::string Read(std::string_view end) const {
        for (const auto& entry : std::filesystem::directory_iterator(folder)) {
            const std::string name = entry.path().filename().string();
            if (!name.starts_with("rawCapture") || !name.ends_with(end)) continue;
            std::ifstream file(entry.path(), std::ios::binary);
            return {std::istreambuf_iterator<char>(file), {}};
        }
        return {};
    }

    MediaFoundationScope scope;
    const std::filesystem::path folder = testing::TempDir() + "RawDumpTest" + std::to_string(getpid());
};

// A few pictures as the camera gave them, each with its type, time, width and height. Then the dump ends.
TEST_F(RawDumpTest, KeepsTheFirstPictures) {
    using Manager = torva::CKivDataDumpManager;
    const struct {
        const Framework& framework;
        const char* subtype;
        uint32_t type, count;
        KivTesting::CameraBuffers buffers = KivTesting::CameraBuffers::kPlain;
    } cases[] = {{kMediaFoundation, "YUY2", zel::ZelYUY2, 2},
                 {kMediaFoundation, "MJPG", zel::ZelMJPG, 30},
                 {kMediaFoundation, "\0\0\0", zel::ZelBGR24Flip, 2, KivTesting::CameraBuffers::kBottomUp},
                 {kDirectShow, "YUY2", zel::ZelYUY2, 2},
                 {kDirectShow, "MJPG", zel::ZelMJPG, 30}};
    for (const auto& one : cases) {
        SCOPED_TRACE(testing::Message() << (&one - cases));
        const uint32_t subtype = *reinterpret_cast<const uint32_t*>(one.subtype);
        KivTesting::SetCameras(
            {{.formats = {{.subtype = subtype, .width = 160, .height = 120}}, .buffers = one.buffers}});
        const KivVideoFormat wanted{.video_type = one.type, .width = 160, .height = 120, .frame_rate = 30};
        const Engine engine = MakeEngine(one.framework, ListCameras(one.framework).at(0), &wanted);
        Manager::SetDataDumpFlag(torva::KIV_DUMP_RAW_CAPTURE | torva::KIV_DUMP_LIMITED);
        ASSERT_EQ(engine->Start(true), ZEL_S_OK);
        KivTesting::AdvanceTime(2'000'000);
        EXPECT_EQ(Manager::IsDataDumpFlagSet(torva::KIV_DUMP_RAW_CAPTURE), 0u);
        engine->Stop();

        const std::string data = Read("_dump.data"), info = Read("_dump.info");
        struct Record {
            uint32_t index, ms, size, type, timestamp, width, height;
        };
        ASSERT_EQ(info.size(), one.count * sizeof(Record));
        size_t sum = 0;
        for (uint32_t i = 0; i < one.count; ++i) {
            Record record;
            std::memcpy(&record, info.data() + i * sizeof(record), sizeof(record));
            EXPECT_EQ(record.type, one.type);
            EXPECT_EQ(record.width, 160u);
            EXPECT_EQ(record.height, 120u);
            EXPECT_NEAR(record.timestamp, record.ms, 1);
            EXPECT_EQ(data.substr(sum, 2) == "\xFF\xD8", one.type == zel::ZelMJPG);
            sum += record.size;
        }
        EXPECT_EQ(data.size(), sum);
        std::filesystem::remove_all(folder);
        std::filesystem::create_directories(folder);
    }
}

}  // namespace
}  // namespace kivtest
