#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <set>
#include <sstream>
#include <thread>

#include "CKivOCRWrapper.h"
#include "KivTesting.h"
#include "PrintedPage.h"

namespace kivtest {
namespace {

using namespace torva;

constexpr int kWidth = 520, kHeight = 110;
const std::vector<std::string> kText{"The quick brown fox jumps over the lazy dog near the river bank",
                                     "Meeting notes: please review the budget for next quarter",
                                     "before Friday and send your comments to the whole team"};
constexpr Color kInk{20, 20, 20}, kPaper{235, 235, 235};

std::multiset<std::string> WordsOf(const std::string& text) {
    std::istringstream words(text);
    return {std::istream_iterator<std::string>(words), {}};
}

class ReadingTest : public testing::Test {
protected:
    KivPtr<IKivVideoSample> MakePage(KivVideoFormatEx format, Color ink = kInk, Color paper = kPaper) {
        KivPtr<IKivVideoSample> sample;
        EXPECT_EQ(m_pool->GetSampleEx(&format, sample.Out(), true), ZEL_S_OK);
        m_page.DrawOn(PictureAccess(sample.Get()), ink, paper);
        return sample;
    }
    KivPtr<IKivVideoSample> MakePage() { return MakePage({.format = {zel::ZelI420, kWidth, kHeight}}); }

    KivTestScope m_scope;
    const PrintedPage m_page{kWidth, kHeight, kText};
    const KivPtr<IKivVideoSampleAllocator> m_pool = MakeAllocator();
};

TEST_F(ReadingTest, TextIsReadInEveryKindOfPicture) {
    const struct {
        const char* name;
        KivVideoFormatEx format;
        bool light_on_dark;
    } pages[]{
        {"I420", {.format = {zel::ZelI420, kWidth, kHeight}}, false},
        {"I420, light on dark", {.format = {zel::ZelI420, kWidth, kHeight}}, true},
        {"odd", {.format = {zel::ZelI420, kWidth + 1, kHeight + 1}}, false},
        {"padded", {.format = {zel::ZelI420, kWidth, kHeight}, .strides = {576, 320, 300}}, false},
        {"NV12, padded", {.format = {zel::ZelNV12, kWidth, kHeight}, .strides = {576, 600}}, false},
        {"NV12, odd, light on dark", {.format = {zel::ZelNV12, kWidth + 1, kHeight + 1}}, true},
        {"BGRA32", {.format = {zel::ZelBGRA32, kWidth, kHeight}}, false},
    };
    CKivOCRWrapper reader;
    ASSERT_EQ(reader.Init(), ZEL_S_OK);
    for (const auto& page : pages) {
        SCOPED_TRACE(page.name);
        const auto sample =
            MakePage(page.format, page.light_on_dark ? kPaper : kInk, page.light_on_dark ? kInk : kPaper);
        const auto items = reader.Process(sample.Get(), 0);
        ASSERT_EQ(items.size(), kText.size());
        size_t words = 0, read = 0;
        for (size_t i = 0; i < items.size(); ++i) {
            const PrintedPage::Line& line = m_page.lines[i];
            std::multiset<std::string> found = WordsOf(items[i].text);
            for (const std::string& word : WordsOf(line.text)) {
                ++words;
                if (const auto same = found.find(word); same != found.end()) found.erase(same), ++read;
            }
            const auto [left, top, width, height] = items[i].box;
            EXPECT_TRUE(left <= line.left + 1 && left > line.left - 6) << left;
            EXPECT_TRUE(top <= line.top + 1 && top > line.top - 6) << top;
            EXPECT_TRUE(left + width >= line.right - 1 && left + width < line.right + 6) << width;
            EXPECT_TRUE(top + height >= line.bottom - 1 && top + height < line.bottom + 6) << height;
        }
        EXPECT_GE(read * 10, words * 9);
    }
}

TEST_F(ReadingTest, NoOldTextComesBackAfterAFailure) {
    CKivOCRWrapper reader;
    ASSERT_EQ(reader.Init(), ZEL_S_OK);
    const auto page = MakePage();
    const auto unreadable = MakePage({.format = {zel::ZelI420, 1, kHeight}});
    EXPECT_EQ(reader.Process(page.Get(), 0).size(), 3u);
    KivTesting::FailNext("runTask", 1);
    EXPECT_TRUE(reader.Process(page.Get(), 0).empty());
    EXPECT_EQ(reader.Process(page.Get(), 0).size(), 3u);
    EXPECT_TRUE(reader.Process(unreadable.Get(), 0).empty());
    EXPECT_EQ(reader.Process(page.Get(), 0).size(), 3u);
    EXPECT_TRUE(reader.Process(nullptr, 0).empty());
}

TEST_F(ReadingTest, SeveralChannelsReadAtOnce) {
    const auto read = [&] {
        CKivOCRWrapper reader;
        EXPECT_EQ(reader.Init(), ZEL_S_OK);
        const auto page = MakePage();
        for (int i = 0; i < 2; ++i) EXPECT_EQ(reader.Process(page.Get(), 0).size(), 3u);
    };
    std::thread first(read), second(read);
    read();
    first.join();
    second.join();
}

TEST_F(ReadingTest, AnIncompleteLibraryReadsNothing) {
    const auto page = MakePage();
    const auto expect_nothing = [&](const KivWString& folder) {
        CKivOCRWrapper reader(folder);
        EXPECT_EQ(reader.Init(), ZEL_E_FAIL);
        EXPECT_TRUE(reader.Process(page.Get(), 0).empty());
    };

    const std::filesystem::path own = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "tamsi";
    const std::filesystem::path folder = testing::TempDir() + "Reading" + std::to_string(getpid());
    std::filesystem::create_directories(folder / "tamsi");
    const KivWString program_folder = KivStringToWString(folder.string() + "\\");
    const char* const files[]{"Tamsi-controller.dll", "vrk.dll", "layout_analyzer.dll", "ocr_rec.dll"};
    for (const char* file : files) {
        std::filesystem::create_symlink(own / file, folder / "tamsi" / file);
    }
    EXPECT_EQ(CKivOCRWrapper(program_folder).Init(), ZEL_S_OK);
    for (const char* file : files) {
        SCOPED_TRACE(file);
        std::filesystem::remove(folder / "tamsi" / file);
        KivTesting::KeepLog(0);
        expect_nothing(program_folder);
        const std::string log = KivTesting::TakeLog();
        for (const char* told : files) EXPECT_NE(log.find(told), std::string::npos) << told;
        std::filesystem::create_symlink(own / file, folder / "tamsi" / file);
    }
    std::filesystem::remove_all(folder);
    expect_nothing({});

    for (const char* entry : {"setVRKPath", "setPluginModelPath", "setLogPath", "initTask", "uninitTask",
                              "getTaskType", "getEngineType", "getDeviceType", "runTask"}) {
        SCOPED_TRACE(entry);
        KivTesting::FailNext((std::string("GetProcAddress ") + entry).c_str(), ERROR_PROC_NOT_FOUND);
        expect_nothing(KivGetModuleFolder(nullptr));
    }
}

}  // namespace
}  // namespace kivtest
