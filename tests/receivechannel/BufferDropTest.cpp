#include <gtest/gtest.h>

#include <optional>
#include <vector>

#include "BufferSession.h"
#include "KivTesting.h"

using namespace torva;

namespace {

// On the mock clock, with a sink that can hold frames back.
class BufferDrop : public testing::Test {
protected:
    BufferDrop() { KivTesting::SetTime(1'000'000); }

    std::shared_ptr<KivVideoReceivingBuffer> Make(bool synchronous = false) {
        return MakeBuffer(
            [this](KivVideoReceivingBuffer& buffer, CEncodedFrame& frame) {
                ++m_calls;
                if (m_on_call) m_on_call(buffer, frame);
                if (!m_open) return false;
                m_received += std::to_string(frame.GetInfo().rtp_time_stamp) + " ";
                return true;
            },
            synchronous);
    }
    std::string TakeReceived() { return std::exchange(m_received, {}); }

    KivTestScope m_scope;
    bool m_open = true;
    uint32_t m_calls = 0;
    std::string m_received;
    std::function<void(KivVideoReceivingBuffer&, CEncodedFrame&)> m_on_call;
};

TEST_F(BufferDrop, LeavesWhatOthersNeed) {
    struct Case {
        uint32_t frames;
        const char* left;  // null: all
        uint32_t dropped;
    };
    const Case cases[] = {
        {44, nullptr, 0},
        {45, "0 8 16 24 32 40 44 ", 38},
        {66, "0 8 16 24 32 40 48 56 64 65 ", 56},
        {67, "40 48 56 64 66 ", 62},
        {95, "40 48 56 64 72 80 88 89 ", 82},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.frames);
        m_open = false;
        const auto buffer = Make();
        std::string all;
        for (uint32_t i = 0; i < test.frames; ++i) {
            KivPacketNode node = MakeUnit(i);
            node.frame.temporal_id = i % 8 == 0 ? 0 : 1;
            node.frame.key_frame = i == 40;
            buffer->ProcPacket(node);
            all += std::to_string(i) + " ";
        }
        EXPECT_EQ(buffer->GetFrameCount(), std::min(test.frames, 90u));
        KivTesting::AdvanceTime(1'100'000);
        m_open = true;
        KivTesting::AdvanceTime(900'000);
        EXPECT_EQ(TakeReceived(), test.left ? test.left : all);
        EXPECT_EQ(buffer->GetDroppedTotal(), test.dropped);
    }
}

TEST_F(BufferDrop, HurriesWhenTheSinkStalls) {
    const auto buffer = Make();
    const auto feed = [&](uint32_t first, uint32_t sent_before = 0) {
        for (uint32_t i = first; i < first + 8; ++i) {
            KivPacketNode node = MakeUnit(i - sent_before);
            node.frame.temporal_id = i % 2;
            node.frame.key_frame = i % 8 == 4;
            buffer->ProcPacket(node);
        }
    };
    std::optional<uint32_t> stall;
    m_on_call = [&](KivVideoReceivingBuffer& from, CEncodedFrame&) {
        if (stall) from.SetStallCount(*std::exchange(stall, std::nullopt));
    };

    feed(0);
    stall = 1;
    KivTesting::AdvanceTime(150'000);
    EXPECT_EQ(TakeReceived(), "0 1 2 3 4 5 6 7 ");
    feed(8);
    stall = 2;
    KivTesting::AdvanceTime(150'000);
    EXPECT_EQ(TakeReceived(), "8 10 12 14 15 ");
    EXPECT_FLOAT_EQ(buffer->GetDropRatio(), 3.0f / 12);
    feed(16, 17);  // the time stamps wrap
    stall = 15;
    std::vector<bool> dropped;
    m_on_call = [&, set_stall = m_on_call](KivVideoReceivingBuffer& from, CEncodedFrame& frame) {
        set_stall(from, frame);
        if (frame.GetInfo().rtp_time_stamp != 3) return;
        EXPECT_FALSE(from.HasDroppedFrameBetween(UINT32_MAX, UINT32_MAX));
        for (int i = 0; i < 2; ++i) dropped.push_back(from.HasDroppedFrameBetween(3, UINT32_MAX));
    };
    KivTesting::AdvanceTime(150'000);
    EXPECT_EQ(TakeReceived(), "4294967295 3 5 6 ");
    EXPECT_EQ(dropped, (std::vector<bool>{true, false}));
    KivTesting::AdvanceTime(2'200'000);
    EXPECT_EQ(buffer->GetDropRatio(), 0);
}

TEST_F(BufferDrop, LeavesTheThreadToOthers) {
    uint32_t cores = 0;
    get_cpu_core(&cores, nullptr);
    std::vector<std::shared_ptr<KivVideoReceivingBuffer>> buffers;  // the first and the last share a thread
    for (uint32_t i = 0; i <= cores; ++i) buffers.push_back(Make());

    // A decoder that takes 5 ms for a frame.
    m_on_call = [](KivVideoReceivingBuffer& from, CEncodedFrame&) {
        from.SetKeepDelivering(true);
        KivTesting::SetTime(KivNowMs() * 1000 + 5'000);
    };
    for (uint32_t i = 0; i < 6; ++i) buffers.front()->ProcPacket(MakeUnit(i));
    buffers.back()->ProcPacket(MakeUnit(100));
    KivTesting::AdvanceTime(15'000);
    EXPECT_EQ(TakeReceived(), "0 1 2 100 3 4 5 ");

    m_open = false;
    m_calls = 0;
    buffers.front()->ProcPacket(MakeUnit(7));
    m_on_call = nullptr;
    KivTesting::AdvanceTime(150'000);
    EXPECT_EQ(m_calls, 10u);
}

// On a busy machine, too, as many frames leave as there were ticks.
TEST_F(BufferDrop, CatchesUpWhenTheThreadComesLate) {
    const auto buffer = Make();
    for (uint32_t i = 0; i < 10; ++i) buffer->ProcPacket(MakeUnit(i));
    m_on_call = [this](KivVideoReceivingBuffer&, CEncodedFrame&) {
        KivTesting::SetTime(KivNowMs() * 1000 + 60'000);
        m_on_call = nullptr;
    };
    KivTesting::AdvanceTime(15'000);
    EXPECT_EQ(TakeReceived(), "0 1 2 3 4 ");
    KivTesting::AdvanceTime(15'000);
    EXPECT_EQ(TakeReceived(), "5 ");

    // Consumers aren't to blame for that, so nothing is left out.
    m_on_call = [](KivVideoReceivingBuffer& from, CEncodedFrame&) {
        EXPECT_FALSE(from.IsOvertaken());
        from.OnConsumed(1000);
    };
    KivTesting::AdvanceTime(15'000);
    KivTesting::SetTime(KivNowMs() * 1000 + 200'000);
    KivTesting::AdvanceTime(15'000);
    EXPECT_EQ(TakeReceived(), "6 7 8 9 ");
}

// Where decoding alone takes longer than the stream, leaving out pictures doesn't help: some have to be shown.
TEST_F(BufferDrop, LeavesOutPicturesOnlyForASlowConsumer) {
    for (const uint64_t consumer_ms : {0, 60}) {
        SCOPED_TRACE(consumer_ms);
        KivTesting::SetTime(1'000'000);
        uint64_t last = 1000, longest_gap = 0;
        uint32_t fed = 0, shown = 0, overtaken = 0;
        std::shared_ptr<KivVideoReceivingBuffer> buffer;
        const auto feed = [&] {
            for (; fed < 300 && 1000 + fed * 33 <= KivNowMs(); ++fed) {
                KivPacketNode node = MakeUnit(fed);
                node.frame.key_frame = true;
                buffer->ProcPacket(node);
            }
        };
        const auto take = [&](uint64_t ms) {
            KivTesting::SetTime((KivNowMs() + ms) * 1000);
            feed();
        };
        buffer = Make();
        m_on_call = [&](KivVideoReceivingBuffer& from, CEncodedFrame&) {
            const bool leaves_out = from.IsOvertaken();
            take(40);
            overtaken += leaves_out;
            if (leaves_out) return;
            ++shown;
            longest_gap = std::max(longest_gap, KivNowMs() - std::exchange(last, KivNowMs()));
            take(consumer_ms);
            from.OnConsumed(consumer_ms * 1000);
        };
        while (fed < 300) {
            feed();
            KivTesting::AdvanceTime(5000);
        }
        EXPECT_LE(longest_gap, 400u);
        EXPECT_EQ(overtaken != 0, consumer_ms != 0);
        EXPECT_GT(shown, 30u);
    }
}

TEST_F(BufferDrop, GivesBackMemoryAfterABurst) {
    KivTesting::KeepLog(2);
    const auto buffer = Make();
    std::string expected, peaks;
    for (uint32_t i = 0; i < 1000; ++i) {
        buffer->ProcPacket(MakeUnit(i));
        expected += std::to_string(i) + " ";
        if (i >= 40) KivTesting::AdvanceTime(33'000);
    }
    KivTesting::AdvanceTime(100'000);
    EXPECT_EQ(TakeReceived(), expected);
    const std::string log = KivTesting::TakeLog(), line = "Now peak frame list len is ";
    for (size_t at = log.find(line); at != log.npos; at = log.find(line, at + 1)) {
        peaks += log.substr(at + line.size(), log.find('\n', at) - at - line.size()) + " ";
    }
    EXPECT_EQ(peaks, "20 10 5 ");
}

TEST_F(BufferDrop, WaitsForUnitsAndForTheLeastTime) {
    const auto buffer = Make();
    m_on_call = [](auto&, CEncodedFrame& frame) { EXPECT_EQ(frame.GetLayers().size(), 1u); };
    buffer->SetMinBufferTime(60);
    buffer->ProcPacket(MakeUnit(1, kSlice, false));
    KivTesting::AdvanceTime(300'000);
    EXPECT_EQ(TakeReceived(), "");
    buffer->ProcPacket(MakeUnit(2));  // so the other one gets no more
    buffer->ProcPacket(MakeUnit(2));  // behind its last unit
    KivTesting::AdvanceTime(45'000);
    EXPECT_EQ(TakeReceived(), "1 ");
    KivTesting::AdvanceTime(30'000);
    EXPECT_EQ(TakeReceived(), "2 ");
}

TEST_F(BufferDrop, HandsOutFramesOnTheCallersThread) {
    const auto buffer = Make(true);
    buffer->ProcPacket(MakeUnit(1, kSlice, false));
    EXPECT_EQ(TakeReceived(), "");
    buffer->ProcPacket(MakeUnit(1));
    EXPECT_EQ(TakeReceived(), "1 ");

    m_open = false;
    for (uint32_t i = 0; i < 95; ++i) buffer->ProcPacket(MakeUnit(10 + i));
    m_open = true;
    buffer->ProcPacket(MakeUnit(200));  // finds no place, but makes it: all that waited is taken now
    buffer->ProcPacket(MakeUnit(201));
    std::string expected;
    for (uint32_t i = 0; i < 90; ++i) expected += std::to_string(10 + i) + " ";
    EXPECT_EQ(TakeReceived(), expected + "201 ");
}

TEST_F(BufferDrop, SaysWhenThereIsNoThread) {
    const auto buffer = std::make_shared<KivVideoReceivingBuffer>(true, nullptr);
    KivTesting::FailNext("AKoThread::Create", ZEL_E_OUTOFMEMORY);
    EXPECT_EQ(buffer->Init(false), ZEL_E_OUTOFMEMORY);
}

}  // namespace
