#include "KoMessageBlock.h"

#include <gtest/gtest.h>

#include "KivTesting.h"

namespace {

class MessageBlock : public testing::Test {
protected:
    // What an operation reports, without the library's name in front.
    static std::string TakeReport() {
        const std::string log = KivTesting::TakeLog();
        const size_t text = log.find("KoMessageBlock:");
        return text == std::string::npos ? log : log.substr(text);
    }

    KivTestScope m_scope;
};

TEST_F(MessageBlock, TheWindowStaysWithinTheData) {
    KivTesting::KeepLog(0);
    CKoMessageBlock block(10);
    EXPECT_EQ(block.AdvanceTopLevelWritePtr(10), ZEL_S_OK);
    EXPECT_EQ(block.GetTopLevelSpace(), 0u);
    EXPECT_EQ(block.AdvanceTopLevelReadPtr(4), ZEL_S_OK);
    EXPECT_EQ(block.GetTopLevelLength(), 6u);
    EXPECT_EQ(TakeReport(), "");

    EXPECT_EQ(block.AdvanceTopLevelWritePtr(1), 0x46004134u);
    EXPECT_EQ(TakeReport(), "KoMessageBlock:311 Assert failed: (DWORD)(m_pEndPtr - m_pWritePtr) >= aStep\n");
    EXPECT_EQ(block.RetreatTopLevelWritePtr(7), 0x46004134u);
    EXPECT_EQ(TakeReport(), "KoMessageBlock:319 Assert failed: (DWORD)(m_pWritePtr - m_pReadPtr) >= aStep\n");
    EXPECT_EQ(block.AdvanceTopLevelReadPtr(7), 0x46004134u);
    EXPECT_EQ(TakeReport(), "KoMessageBlock:328 Assert failed: m_pWritePtr >= m_pReadPtr + aStep\n");
    EXPECT_EQ(block.GetTopLevelLength(), 6u);
    EXPECT_EQ(block.RetreatTopLevelWritePtr(6), ZEL_S_OK);
    EXPECT_EQ(block.GetTopLevelReadPtr(), block.GetTopLevelWritePtr());
}

TEST_F(MessageBlock, EachSideIsLockedForItself) {
    KivTesting::KeepLog(0);
    CKoMessageBlock block(10);
    block.AdvanceTopLevelWritePtr(5);
    block.LockWriting();
    EXPECT_EQ(block.GetTopLevelWritePtr(), nullptr);
    EXPECT_EQ(TakeReport(), "KoMessageBlock:304 Assert failed: KO_BIT_DISABLED(m_Flag, WRITE_LOCKED)\n");
    EXPECT_EQ(block.AdvanceTopLevelWritePtr(100), 0x46004001u);
    EXPECT_EQ(block.RetreatTopLevelWritePtr(0), 0x46004001u);
    EXPECT_NE(block.GetTopLevelReadPtr(), nullptr);
    EXPECT_EQ(block.AdvanceTopLevelReadPtr(5), ZEL_S_OK);
    TakeReport();
    block.LockReading();
    EXPECT_EQ(block.GetTopLevelReadPtr(), nullptr);
    EXPECT_EQ(TakeReport(), "KoMessageBlock:298 Assert failed: KO_BIT_DISABLED(m_Flag, READ_LOCKED)\n");
    EXPECT_EQ(block.AdvanceTopLevelReadPtr(0), 0x46004001u);
}

TEST_F(MessageBlock, DataGoWithTheirLastBlock) {
    bool gone = false;
    struct Data : CKoDataBlock {
        explicit Data(bool& flag) : CKoDataBlock(8), gone(flag) {}
        ~Data() override { gone = true; }
        bool& gone;
    };
    auto* data = new Data(gone);
    data->AddReference();
    {
        CKoMessageBlock block;
        EXPECT_EQ(block.GetTopLevelLength(), 0u);
        block.Reset_i(data);
        block.AdvanceTopLevelWritePtr(3);
        const CKoMessageBlock copy(block);
        EXPECT_EQ(copy.GetTopLevelLength(), 3u);
        block.Reset_i(data);
        EXPECT_EQ(block.GetTopLevelLength(), 0u);
        EXPECT_EQ(data->GetReference(), 2u);
        block.Reset_i(nullptr);
        EXPECT_FALSE(gone);
        EXPECT_EQ(block.GetTopLevelWritePtr(), nullptr);
    }
    EXPECT_TRUE(gone);
}

}  // namespace
