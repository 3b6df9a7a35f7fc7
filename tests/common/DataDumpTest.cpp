#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "CKivDumpStream.h"
#include "KivTesting.h"

using namespace torva;

namespace {

using Manager = CKivDataDumpManager;

class DataDump : public testing::Test {
protected:
    DataDump() {
        std::filesystem::create_directories(m_folder);
        Manager::SetDataDumpPath(m_folder);
    }
    ~DataDump() override {
        Manager::SetDataDumpFlag(0);
        std::filesystem::remove_all(m_folder);
    }

    std::string Read(const std::string& name) {
        std::ifstream file(m_folder + "/" + name, std::ios::binary);
        EXPECT_TRUE(file) << name;
        return {std::istreambuf_iterator<char>(file), {}};
    }

    KivTestScope m_scope;
    const std::string m_folder = testing::TempDir() + "DataDumpTest" + std::to_string(getpid());
};

const uint8_t* Bytes(const char* text) {
    return reinterpret_cast<const uint8_t*>(text);
}

}  // namespace

TEST_F(DataDump, FilesHoldWhatWasWritten) {
    KivTesting::SetTime(0x01020304ull * 1000);
    std::unique_ptr<CKivDataDumpFile> file;
    ASSERT_EQ(Manager::OpenDataDumpFile("stream", &file), ZEL_S_OK);
    EXPECT_EQ(Manager::WriteDataDumpRows(file.get(), Bytes("abcd....efgh....ijkl"), 3, 4, 8), ZEL_S_OK);
    const KivDumpBlob blobs[] = {{2, "xy"}, {1, "z"}};
    EXPECT_EQ(Manager::WriteDataDump(file.get(), Bytes("MN"), 2, blobs), ZEL_S_OK);
    EXPECT_EQ(Manager::WriteDataDumpInfo(file.get(), {}), ZEL_S_OK);
    EXPECT_EQ(Manager::WriteDataDumpInfo(file.get(), blobs), ZEL_S_OK);
    EXPECT_EQ(Manager::WriteDataDump(file.get(), Bytes(""), 0), ZEL_E_INVALIDARG);
    EXPECT_EQ(Manager::WriteDataDump(file.get(), nullptr, 2), ZEL_E_INVALIDARG);
    EXPECT_EQ(Read("stream_dump.data"), "abcdefghijklMN");
    const char records[] = "\1\0\0\0\4\3\2\1\2\0\0\0xyz\3\0\0\0\4\3\2\1xyz";
    EXPECT_EQ(Read("stream_dump.info"), std::string(records, sizeof(records) - 1));
    EXPECT_EQ(Manager::CloseDataDumpFile(&file), ZEL_S_OK);
    EXPECT_EQ(Manager::CloseDataDumpFile(&file), ZEL_E_INVALIDARG);
    EXPECT_EQ(Manager::WriteDataDump(file.get(), Bytes("MN"), 2), ZEL_E_POINTER);
}

TEST_F(DataDump, NamesTellTheKindOfStream) {
    EXPECT_EQ(Manager::SetDataDumpPath(""), ZEL_E_INVALIDARG);
    EXPECT_EQ(Manager::SetDataDumpPath(m_folder + "\\"), ZEL_S_OK);
    std::unique_ptr<CKivDataDumpFile> file;
    Manager::SetDataDumpFlag(KIV_DUMP_NAME_SHARE | KIV_DUMP_NAME_SVS | KIV_DUMP_ENCODED_TO_RTP);
    EXPECT_EQ(Manager::IsDataDumpFlagSet(0xFF), 2u);
    EXPECT_EQ(Manager::OpenDataDumpFile("Encode2RTP_layer0", &file), ZEL_S_OK);
    Manager::ClearDataDumpFlag(KIV_DUMP_NAME_SHARE);
    EXPECT_EQ(Manager::OpenDataDumpFile("Encode2RTP_layer0", &file), ZEL_S_OK);
    for (const char* kind : {"share_", "svs_"}) {
        EXPECT_EQ(Read(std::string(kind) + "Encode2RTP_layer0_dump.data"), "");
        EXPECT_EQ(Read(std::string(kind) + "Encode2RTP_layer0_dump.info"), "");
    }
}

TEST_F(DataDump, StreamsOfOneNameLeaveEachOtherAlone) {
    std::unique_ptr<CKivDataDumpFile> first, second;
    ASSERT_EQ(Manager::OpenDataDumpFile("stream", &first), ZEL_S_OK);
    ASSERT_EQ(Manager::OpenDataDumpFile("stream", &second), ZEL_S_OK);
    Manager::WriteDataDump(first.get(), Bytes("ab"), 2);
    Manager::WriteDataDump(second.get(), Bytes("c"), 1);
    EXPECT_EQ(Read("stream_dump.data"), "ab");
}

// Players want pictures of one size, which the name tells.
TEST_F(DataDump, AStreamHasAFileForEachName) {
    Manager::SetDataDumpFlag(KIV_DUMP_DECODED);
    CKivDumpStream stream(KIV_DUMP_DECODED, {}), other(KIV_DUMP_DECODED, {});
    const auto write = [](CKivDumpStream& to, const char* name, const char* picture) {
        ASSERT_TRUE(to.IsWanted());
        const KivDumpBlob blob{1, picture};
        EXPECT_EQ(Manager::WriteDataDump(to.Open(name), Bytes(picture), 1, {&blob, 1}), ZEL_S_OK);
        to.EndPicture();
    };
    write(stream, "64x36", "a");
    write(stream, "64x36", "b");
    write(stream, "32x18", "c");
    write(other, "64x36", "x");
    write(stream, "64x36", "d");
    EXPECT_EQ(Read("64x36_dump.data"), "abd");
    EXPECT_EQ(Read("32x18_dump.data"), "c");
    const std::string info = Read("64x36_dump.info");
    ASSERT_EQ(info.size(), 39u);
    EXPECT_EQ(info[26], 2);  // the third picture's number

    stream.Close();
    write(stream, "64x36", "e");
    EXPECT_EQ(Read("64x36_dump.data"), "e");
}

TEST_F(DataDump, AMissingFolderIsLoggedNowAndThen) {
    Manager::SetDataDumpPath(m_folder + "/missing");
    KivTesting::KeepLog(0);
    std::unique_ptr<CKivDataDumpFile> file;
    for (uint32_t i = 0; i < 200; ++i) ASSERT_EQ(Manager::OpenDataDumpFile("a", &file), ZEL_E_POINTER);
    const std::string log = KivTesting::TakeLog();
    EXPECT_EQ(std::ranges::count(log, '\n'), 2);
    EXPECT_NE(log.find("/missing/a_dump.data error=2"), std::string::npos);
}
