#include <gtest/gtest.h>

#include <random>
#include <thread>
#include <vector>

#include "AllocationCount.h"
#include "BufferSession.h"
#include "KivTesting.h"

using namespace torva;

namespace {

class BufferFrames : public testing::Test {
protected:
    KivTestScope m_scope;
};

struct Picture {
    uint32_t csi;
    uint32_t rtp_time_stamp;
    std::vector<std::string> units;
    bool complete;

    bool operator==(const Picture&) const = default;
};

Picture ReadPicture(const CEncodedFrame& frame) {
    Picture picture{frame.GetInfo().csi, frame.GetInfo().rtp_time_stamp, {}, frame.IsComplete()};
    size_t length = 0;
    for (const CEncodedLayer& layer : frame.GetLayers()) {
        const auto unit = frame.GetPayload(layer);
        picture.units.emplace_back(unit.begin(), unit.end());
        const auto bytes = frame.GetBytes(layer);
        EXPECT_EQ(std::string(bytes.begin(), bytes.begin() + 4), std::string("\0\0\0\1", 4));
        EXPECT_EQ(bytes.data(), frame.GetBytes().data() + length);
        length += bytes.size();
    }
    EXPECT_EQ(length, frame.GetBytes().size());
    return picture;
}

// Frames with up to 1300 units of up to 200 KB, some without their last unit; each time stamp comes twice, from
// different sources.
std::vector<Picture> MakePictures(uint32_t count) {
    std::mt19937 random(1);
    const std::string bytes = [&] {
        std::string text(400'000, 0);
        for (char& value : text) value = static_cast<char>(random());
        return text;
    }();
    std::vector<Picture> pictures;
    for (uint32_t i = 0; i < count; ++i) {
        Picture picture{i % 2, i / 2 * 3000, {}, random() % 8 != 0 || i + 1 == count};
        const bool many = i % 50 == 7;
        const uint32_t units = many ? 1270 + random() % 30 : 1 + random() % 6;
        for (uint32_t unit = 0; unit < units; ++unit) {
            const size_t length = 1 + random() % (many ? 100 : random() % 10 == 0 ? 200'000 : 3'000);
            picture.units.push_back(bytes.substr(random() % 200'000, length));
        }
        pictures.push_back(std::move(picture));
    }
    return pictures;
}

TEST_F(BufferFrames, LeaveAsTheyCame) {
    const std::vector<Picture> sent = MakePictures(400);
    std::vector<Picture> received;
    auto buffer = MakeBuffer([&](KivVideoReceivingBuffer& from, CEncodedFrame& frame) {
        received.push_back(ReadPicture(frame));
        EXPECT_FALSE(std::exchange(frame.wait.play_time, 1));
        from.SetKeepDelivering(true);
        return true;
    });
    buffer->SetMaxFrameCount(1000);
    for (const Picture& picture : sent) {
        while (buffer->GetFrameCount() > 20) std::this_thread::yield();
        for (size_t i = 0; i < picture.units.size(); ++i) {
            const bool last = picture.complete && i + 1 == picture.units.size();
            KivPacketNode node = MakeUnit(picture.rtp_time_stamp, picture.units[i], last);
            node.frame.csi = picture.csi;
            ASSERT_EQ(buffer->ProcPacket(node), ZEL_S_OK);
        }
    }
    while (buffer->GetFrameCount() != 0) std::this_thread::yield();
    buffer->Close();

    std::vector<Picture> expected = sent;
    const auto given_up =
        std::erase_if(expected, [](const Picture& picture) { return picture.units.size() > 1280; });
    ASSERT_GT(given_up, 0u);
    EXPECT_TRUE(received == expected);
    EXPECT_EQ(buffer->GetDroppedTotal(), given_up);
}

TEST_F(BufferFrames, TakeNoMemoryOnceTheStreamRuns) {
    const std::string unit(1200, 1);
    const auto feed = [&](KivVideoReceivingBuffer& buffer, uint32_t frame) {
        for (uint32_t i = 0; i < 10; ++i) buffer.ProcPacket(MakeUnit(frame * 3000, unit, i == 9));
    };
    uint32_t received = 0;
    const auto direct = MakeBuffer([&](auto&, auto&) { return ++received != 0; }, true);
    for (uint32_t frame = 0; frame < 10; ++frame) feed(*direct, frame);
    const uint64_t before = GetAllocationCount();
    for (uint32_t frame = 10; frame < 1000; ++frame) feed(*direct, frame);
    EXPECT_EQ(GetAllocationCount(), before);
    EXPECT_EQ(received, 1000u);

    // But that of a huge one goes back at once.
    const std::string huge(2 << 20, 1);
    for (uint32_t i = 0; i < 2; ++i) {
        const uint64_t start = GetAllocationCount();
        direct->ProcPacket(MakeUnit(i, huge));
        EXPECT_GT(GetAllocationCount(), start) << i;
    }

    // On the decode thread each tick counts too.
    KivTesting::SetTime(1'000'000);
    std::vector<uint64_t> counts;
    counts.reserve(1000);
    const auto threaded = MakeBuffer([&](auto&, auto&) {
        counts.push_back(GetAllocationCount());
        return true;
    });
    uint64_t fed = 0;
    for (uint32_t frame = 0; frame < 200; ++frame) {
        const uint64_t start = GetAllocationCount();
        feed(*threaded, frame);
        if (frame >= 100) fed += GetAllocationCount() - start;
        KivTesting::AdvanceTime(15'000);
    }
    ASSERT_EQ(counts.size(), 200u);
    EXPECT_EQ(counts[199] - counts[100], 0u);
    EXPECT_EQ(fed, 0u);
}

TEST_F(BufferFrames, TellWhatTheirUnitsSay) {
    struct Case {
        const char* what;
        std::vector<std::string> units;
        uint32_t codec, temporal_id;
        bool key_frame, reference;
        uint32_t found_temporal_id;
    };
    constexpr uint32_t kNone = kNoTemporalId;
    const Case cases[] = {
        {"parameter sets alone", {"\x67sps", "\x68pps"}, KIV_RTP_H264, kNone, false, true, kNone},
        {"an IDR slice", {"\x67sps", "\x65idr"}, KIV_RTP_H264, kNone, true, true, kNone},
        {"a slice that nobody refers to", {"\x61p", "\x01p"}, KIV_RTP_H264, kNone, false, false, kNone},
        {"a layer's prefix", {"\x6E\x80\x80\x40", "\x61p"}, KIV_RTP_H264, kNone, false, false, 2},
        {"an IDR slice of a layer", {"\x74\xC0\x80\x07", "\x61p"}, KIV_RTP_H264, kNone, true, true, 0},
        {"a layer's header that is cut off", {"\x74\xC0"}, KIV_RTP_H264, kNone, false, true, kNone},
        {"a layer that the packets tell", {"\x6E\x80\x80\x40"}, KIV_RTP_H264, 0, false, true, 0},
        {"AV1 that looks like an IDR slice", {"\x34\xC0\x80\x07"}, KIV_RTP_AV1, kNone, false, true, kNone},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.what);
        CEncodedFrame frame;
        KivPacketNode node;
        node.frame.codec = test.codec;
        node.frame.temporal_id = test.temporal_id;
        frame.Begin(node.frame);
        for (const std::string& unit : test.units) {
            node.data = reinterpret_cast<const uint8_t*>(unit.data());
            node.length = static_cast<uint32_t>(unit.size());
            frame.PushLayer(node, 1000);
        }
        EXPECT_EQ(frame.GetInfo().key_frame, test.key_frame);
        EXPECT_EQ(frame.IsReference(), test.reference);
        EXPECT_EQ(frame.GetInfo().temporal_id, test.found_temporal_id);
    }
}

TEST_F(BufferFrames, AreTurnedByAnyOfTheirUnits) {
    std::vector<KivFrameInfo> received;
    const auto buffer = MakeBuffer(
        [&](auto&, CEncodedFrame& frame) {
            received.push_back(frame.GetInfo());
            return true;
        },
        true);
    for (uint32_t turned = 0; turned < 3; ++turned) {
        for (uint32_t unit = 0; unit < 3; ++unit) {
            KivPacketNode node = MakeUnit(900 * (turned + 1), kSlice, unit == 2);
            node.frame.time_stamp = 8 * (turned + 1) + (unit == turned ? 1 : 0);
            node.frame.key_frame = unit == turned;
            node.frame.sequence_number = static_cast<uint16_t>(turned * 3 + unit);
            buffer->ProcPacket(node);
        }
    }
    ASSERT_EQ(received.size(), 3u);
    for (uint32_t i = 0; i < 3; ++i) {
        EXPECT_EQ(received[i].time_stamp, 8 * (i + 1) + 1);
        EXPECT_TRUE(received[i].key_frame);
        EXPECT_EQ(received[i].sequence_number, i * 3);
    }
}

// Whatever comes: at most 64 MB wait, and the next intact frame gets through.
TEST_F(BufferFrames, OutliveHostileUnits) {
    KivTesting::SetTime(1'000'000);
    bool open = false;
    std::vector<uint32_t> received;
    uint64_t bytes = 0;
    const auto buffer = MakeBuffer([&](KivVideoReceivingBuffer& from, CEncodedFrame& frame) {
        if (!open) return false;
        from.SetKeepDelivering(true);
        received.push_back(frame.GetInfo().rtp_time_stamp);
        bytes += frame.GetBytes().size();
        return true;
    });

    KivPacketNode node = MakeUnit(1, "");
    EXPECT_EQ(buffer->ProcPacket(node), ZEL_E_INVALIDARG);
    node = MakeUnit(1);
    node.data = nullptr;
    EXPECT_EQ(buffer->ProcPacket(node), ZEL_E_INVALIDARG);
    EXPECT_EQ(buffer->GetFrameCount(), 0u);
    node = MakeUnit(1);
    node.length = UINT32_MAX;
    EXPECT_EQ(buffer->ProcPacket(node), ZEL_S_OK);

    const std::string large(60'000, 1);
    for (int i = 0; i < 1150; ++i) buffer->ProcPacket(MakeUnit(2, large, i == 1149));
    const std::string huge(8'000'000, 1);
    for (uint32_t frame = 10; frame < 20; ++frame) buffer->ProcPacket(MakeUnit(frame, huge));
    KivTesting::AdvanceTime(15'000);
    open = true;
    KivTesting::AdvanceTime(15'000);
    EXPECT_EQ(received, (std::vector<uint32_t>{10, 11, 12, 13, 14, 15, 16, 17}));
    EXPECT_LE(bytes, 64u << 20);

    buffer->ProcPacket(MakeUnit(20));
    KivTesting::AdvanceTime(15'000);
    EXPECT_EQ(received.back(), 20u);
    EXPECT_EQ(buffer->GetFrameCount(), 0u);
    EXPECT_EQ(buffer->GetDroppedTotal(), 4u);

    // What has left makes room.
    for (uint32_t frame = 21; frame < 30; ++frame) {
        buffer->ProcPacket(MakeUnit(frame, huge));
        KivTesting::AdvanceTime(15'000);
        EXPECT_EQ(received.back(), frame);
    }
}

}  // namespace
