/*
 * Drives the dump of content detection, directly and through an engine, and reads its files back
 * as raw records to check layout, numbering and limits. Each dump has a .data file with the bare
 * bytes and an .info file with one entry per piece. The folder and the flags are static state of
 * the manager, so the fixture sets the folder before each test and clears the flags after it. A
 * dump can clear its flag by itself, which is how the tests see that it ended.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <fstream>

#include "CKivAIBasedContentDetectionWrapper.h"
#include "CKivContentDetectDump.h"
#include "CKivDataDumpManager.h"
#include "KivTesting.h"
#include "ScriptedModels.h"

namespace kivtest {
namespace {

using namespace torva;
using Manager = CKivDataDumpManager;

// Mirrors an entry in the .info file byte for byte. All fields are 32 bits wide, so there is no
// padding; a changed order or width would shift whatever is read after it.
struct FrameEntry {
    uint32_t number, ms, bytes;  // any dump's
    // The size covers the fields from version on, itself included: nine of 4 bytes make the 36
    // that the test expects.
    uint32_t version, size, seconds, microseconds, width, height, frame_index, feeds, refusals;
};
// Here seven fields follow the common three, so size is 28, while row_size is the 24 bytes of one
// ContentBox.
struct BoxesEntry {
    uint32_t number, ms, bytes;
    uint32_t version, row_size, size, seconds, microseconds, frame_index, count;
};

class ContentDump : public testing::Test {
protected:
    // The folder has to exist before the first picture, because a dump into a missing one ends at
    // once, as EndsAtItsLimit shows.
    ContentDump() {
        std::filesystem::create_directories(m_folder);
        Manager::SetDataDumpPath(m_folder);
    }
    // The flag goes first, so that no dump is wanted any more when the folder disappears.
    ~ContentDump() override {
        Manager::SetDataDumpFlag(0);
        std::filesystem::remove_all(m_folder);
    }
    // Reads a whole file as records of one type. A file cut off within a record fails the check,
    // and a file that can't be opened gives an empty list.
    template <class Record>
    std::vector<Record> Read(const std::string& name) {
        std::ifstream file(m_folder + "/" + name, std::ios::binary);
        const std::string bytes{std::istreambuf_iterator<char>(file), {}};
        EXPECT_EQ(bytes.size() % sizeof(Record), 0u);
        std::vector<Record> records(bytes.size() / sizeof(Record));
        // Copied instead of cast, since the bytes of a string needn't be aligned for Record.
        if (!records.empty()) std::memcpy(records.data(), bytes.data(), bytes.size());
        return records;
    }

    KivTestScope m_scope;
    // The process id keeps test processes that run at the same time out of each other's files.
    const std::string m_folder = testing::TempDir() + "ContentDumpTest" + std::to_string(getpid());
    ModelPicture m_picture{{4, 3}, {8, 6}, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}};
};

TEST_F(ContentDump, HoldsPicturesAndBoxes) {
    Manager::SetDataDumpFlag(KIV_DUMP_CONTENT_DETECTION);
    const ContentBox boxes[]{{1, 2, 3, 4, 0.5f, 2}, {5, 6, 7, 8, 0.25f, 0}};
    {
        // The block ends the dump before its files are read.
        CKivContentDetectDump dump;
        dump.DumpFrame(m_picture, 0, 0);
        dump.DumpContentBoxList(boxes);
        // An empty list leaves no trace: three lists are dumped, but two entries are found, and
        // the frame index doesn't move on again.
        dump.DumpContentBoxList({});
        // Makes the second picture differ from the first, so that byte 12 of the file tells which
        // of them was written there.
        m_picture.bytes[0] = 99;
        dump.DumpFrame(m_picture, 0, 0);
        dump.DumpFrame(m_picture, 1, 7);  // the one before wasn't answered
        dump.DumpContentBoxList({boxes, 1});
    }
    const auto luma = Read<uint8_t>("KivContentDetectFrames_dump.data");
    ASSERT_EQ(luma.size(), 36u);
    EXPECT_EQ(luma[0], 1);
    EXPECT_EQ(luma[12], 99);
    EXPECT_EQ(luma[35], 12);
    const auto frames = Read<FrameEntry>("KivContentDetectFrames_dump.info");
    ASSERT_EQ(frames.size(), 3u);
    for (uint32_t i = 0; i < 3; ++i) {
        const FrameEntry& it = frames[i];
        EXPECT_EQ(std::tuple(it.number, it.bytes, it.version, it.size), std::tuple(i, 12u, 1u, 36u));
        // The index moves on once a picture has got its boxes. The first picture has 1, the second
        // 2, and the third keeps 2 because no list came between them.
        EXPECT_EQ(std::tuple(it.width, it.height, it.frame_index), std::tuple(4u, 3u, i == 0 ? 1u : 2u));
        EXPECT_EQ(std::tuple(it.feeds, it.refusals), i == 2 ? std::tuple(1u, 7u) : std::tuple(0u, 0u));
    }
    const auto rows = Read<ContentBox>("KivContentDetectBoxes_dump.data");
    ASSERT_EQ(rows.size(), 3u);
    EXPECT_EQ(rows[1].x2, 7);
    EXPECT_EQ(rows[2].category, 2);
    const auto lists = Read<BoxesEntry>("KivContentDetectBoxes_dump.info");
    ASSERT_EQ(lists.size(), 2u);
    EXPECT_EQ(std::tuple(lists[0].bytes, lists[0].version, lists[0].row_size, lists[0].size),
              std::tuple(48u, 1u, 24u, 28u));
    EXPECT_EQ(std::tuple(lists[0].frame_index, lists[0].count), std::tuple(1u, 2u));
    EXPECT_EQ(std::tuple(lists[1].frame_index, lists[1].count), std::tuple(2u, 1u));
}

// The flag is set while the engine is already running. Of two pictures just the second is found,
// scaled from 640x360 to 512x288, with its single box.
TEST_F(ContentDump, BeginsWhenTheHostWantsIt) {
    KivTesting::SetTime(100'000'000);
    const auto models = std::make_shared<ScriptedModels>();
    models->content = [](const ModelPicture&) { return AnswerWithAll(2); };
    {
        const KivPtr engine(new CKivAIBasedContentDetectionWrapper({}, 0, models));
        ASSERT_EQ(engine->Init(), ZEL_S_OK);
        engine->ContentAIDetection(MakeShared(640, 360).Get());
        // Lets the first picture get through the models while the flag is still off.
        KivTesting::AdvanceTime(0);
        Manager::SetDataDumpFlag(KIV_DUMP_CONTENT_DETECTION);
        engine->ContentAIDetection(MakeShared(640, 360).Get());
        KivTesting::AdvanceTime(0);
    }
    EXPECT_EQ(Read<uint8_t>("KivContentDetectFrames_dump.data").size(), 512u * 288u);
    EXPECT_EQ(Read<ContentBox>("KivContentDetectBoxes_dump.data").size(), 1u);
}

TEST_F(ContentDump, EndsAtItsLimit) {
    // 300 pictures with the limited flag, 1000 without it. The second round finds 1000 entries and
    // not 1300, so a new dump starts its files afresh.
    for (const uint32_t limit : {300u, 1000u}) {
        Manager::SetDataDumpFlag(KIV_DUMP_CONTENT_DETECTION | (limit == 300 ? uint32_t{KIV_DUMP_LIMITED} : 0));
        CKivContentDetectDump dump;
        uint32_t pictures = 0;
        // The dump itself clears the flag at its limit; the bound of 2000 keeps the loop from
        // running forever if it doesn't.
        while (Manager::IsDataDumpFlagSet(KIV_DUMP_CONTENT_DETECTION) && pictures < 2000) {
            dump.DumpFrame(m_picture, 0, 0);
            ++pictures;
        }
        EXPECT_EQ(pictures, limit);
        EXPECT_EQ(Read<FrameEntry>("KivContentDetectFrames_dump.info").size(), limit);
    }
    Manager::SetDataDumpPath(m_folder + "/missing");
    Manager::SetDataDumpFlag(KIV_DUMP_CONTENT_DETECTION);
    CKivContentDetectDump dump;
    dump.DumpFrame(m_picture, 0, 0);
    EXPECT_EQ(Manager::IsDataDumpFlagSet(KIV_DUMP_CONTENT_DETECTION), 0u);
}

}  // namespace
}  // namespace kivtest
