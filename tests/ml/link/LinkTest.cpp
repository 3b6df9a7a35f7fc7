#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cstring>
#include <random>
#include <thread>
#include <vector>

#include "Channels.h"
#include "ChildProgram.h"
#include "KivTesting.h"
#include "NumberedPackets.h"

namespace kivtest {
namespace {

using Clock = std::chrono::steady_clock;

constexpr int64_t kBusy = 5000;  // ms, what a busy machine may add to any time

int64_t MillisecondsSince(Clock::time_point begin) {
    return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - begin).count();
}

class Link : public testing::Test {
protected:
    static void ExpectAllSlotsFree(NumberedChannel& channel) {
        const auto write = [&] { return channel.write([](Numbered&) {}, 0); };
        for (uint32_t i = 0; i < kSlots; ++i) EXPECT_TRUE(write()) << i;
        EXPECT_FALSE(write());
    }

    KivTestScope m_scope;
    const std::string m_name = "link" + std::to_string(GetCurrentProcessId()) +
                               testing::UnitTest::GetInstance()->current_test_info()->name();
};

constexpr uint32_t kPackets = 60'000;
// The pauses of writer and reader: the ring is mostly empty, then mostly full.
constexpr uint32_t kPauses[][2] = {{1500, 0}, {0, 1500}};

TEST_F(Link, BringsEachPacketOnceAndInOrderToAnotherProcess) {
    for (const auto& [writing, reading] : kPauses) {
        NumberedChannel numbers(ipc::role::writer);
        NumberedChannel answers(ipc::role::reader);
        ASSERT_TRUE(numbers.open(m_name) && answers.open(m_name + "answer"));
        const ChildProgram peer(
            "LinkPeer", "read " + m_name + " " + std::to_string(kPackets) + " " + std::to_string(reading));
        EXPECT_EQ(WriteNumbers(numbers, kPackets, Pauses(writing)), kPackets);
        uint32_t right = 0;
        EXPECT_TRUE(answers.read([&](const Numbered& packet) { right = packet.number; }, kLongest));
        EXPECT_EQ(right, kPackets);
        ExpectAllSlotsFree(numbers);
    }
}

// The thread sanitizer sees only this one.
TEST_F(Link, BringsEachPacketOnceAndInOrderToAnotherThread) {
    for (const auto& [writing, reading] : kPauses) {
        NumberedChannel writer(ipc::role::writer);
        NumberedChannel reader(ipc::role::reader);
        ASSERT_TRUE(writer.open(m_name) && reader.open(m_name));
        uint32_t right = 0;
        std::thread other([&, reading = reading] { right = ReadNumbers(reader, kPackets, Pauses(reading)); });
        EXPECT_EQ(WriteNumbers(writer, kPackets, Pauses(writing)), kPackets);
        other.join();
        EXPECT_EQ(right, kPackets);
        ExpectAllSlotsFree(writer);
    }
}

TEST_F(Link, WaitsNoLongerThanItMay) {
    NumberedChannel writer(ipc::role::writer);
    NumberedChannel reader(ipc::role::reader);
    ASSERT_TRUE(writer.open(m_name) && reader.open(m_name));
    const auto write = [&](uint32_t number, uint32_t wait) {
        return writer.write([&](Numbered& packet) { packet.number = number; }, wait);
    };
    const auto read = [&](uint32_t wait) {
        int64_t number = -1;
        reader.read([&](const Numbered& packet) { number = packet.number; }, wait);
        return number;
    };
    EXPECT_FALSE(reader.write([](Numbered&) {}, 0)) << "each has one role";
    EXPECT_FALSE(writer.read([](Numbered&) {}, 0));

    // Signals without a packet don't lengthen a wait.
    const HANDLE filled = CreateEventA(nullptr, FALSE, FALSE, (m_name + "_evt_fld").c_str());
    std::atomic<bool> stop{false};
    std::thread signals([&] {
        for (; !stop; std::this_thread::sleep_for(std::chrono::milliseconds(5))) SetEvent(filled);
    });
    const auto begin = Clock::now();
    EXPECT_EQ(read(60), -1);
    EXPECT_GE(MillisecondsSince(begin), 59);
    EXPECT_LT(MillisecondsSince(begin), 60 + kBusy);
    stop = true;
    signals.join();
    CloseHandle(filled);

    for (uint32_t i = 0; i < kSlots; ++i) EXPECT_TRUE(write(i, 0));
    EXPECT_FALSE(write(99, 20)) << "full";
    NumberedChannel interrupted(ipc::role::writer);
    ASSERT_TRUE(interrupted.open(m_name));
    std::thread waiting([&] { EXPECT_FALSE(interrupted.write([](Numbered&) {}, INFINITE)); });
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    interrupted.interrupt();
    waiting.join();
    std::thread other([&] { EXPECT_EQ(read(0), 0); });
    EXPECT_TRUE(write(kSlots, kLongest));
    other.join();
    NumberedChannel late(ipc::role::reader);
    ASSERT_TRUE(late.open(m_name));
    late.read([](const Numbered& packet) { EXPECT_EQ(packet.number, 1u) << "what is there stays"; }, 0);

    // What has come can still be read after an interruption, but nobody waits any more.
    std::thread waiter([&] {
        for (uint32_t i = 2; i <= kSlots; ++i) EXPECT_EQ(read(INFINITE), i);
        EXPECT_EQ(read(INFINITE), -1);
    });
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    reader.interrupt();
    waiter.join();
    writer.interrupt();
    EXPECT_FALSE(write(0, INFINITE));

    writer.reset();
    NumberedChannel fresh(ipc::role::writer);
    ASSERT_TRUE(fresh.open(m_name));
    ExpectAllSlotsFree(fresh);
}

// As hosts do that died in there, or that mean something else by the lists' flags.
TEST_F(Link, WaitsOnlyOnceForAListThatIsNeverFree) {
    NumberedChannel writer(ipc::role::writer);
    ASSERT_TRUE(writer.open(m_name));
    const HANDLE mapping = OpenFileMappingA(FILE_MAP_ALL_ACCESS, FALSE, (m_name + "_shm").c_str());
    auto* const free_list = static_cast<uint8_t*>(MapViewOfFile(mapping, FILE_MAP_ALL_ACCESS, 0, 0, 24));
    std::vector<int64_t> times;
    for (uint32_t i = 0; i < 8; ++i) {
        std::atomic_ref(free_list[8]).store(1);
        const auto begin = Clock::now();
        EXPECT_TRUE(writer.write([](Numbered&) {}, 0));
        times.push_back(MillisecondsSince(begin));
    }
    EXPECT_GE(times[0], 49);
    EXPECT_LT(*std::min_element(times.begin(), times.end()), 25);
    UnmapViewOfFile(free_list);
    CloseHandle(mapping);
}

TEST_F(Link, OutlivesWhoReadsAndDestroysIt) {
    auto reader = std::make_shared<NumberedChannel>(ipc::role::reader);
    NumberedChannel writer(ipc::role::writer);
    ASSERT_TRUE(writer.open(m_name) && reader->open(m_name));
    EXPECT_TRUE(WriteNumbers(writer, 2, Pauses(0)));
    EXPECT_TRUE(reader->read([&](const Numbered&) { reader.reset(); }, 0));

    // On a thread of its own.
    reader = std::make_shared<NumberedChannel>(ipc::role::reader);
    ASSERT_TRUE(reader->open(m_name));
    std::atomic<uint32_t> last{0};
    ipc::channel_reader<NumberedChannel> thread;
    thread.start(
        reader, [&](const Numbered& packet) { last = packet.number; }, INFINITE);
    EXPECT_EQ(WriteNumbers(writer, 1000, Pauses(0)), 1000u);
    while (last != 999) std::this_thread::yield();
    thread.stop();
    EXPECT_EQ(reader.use_count(), 1);
}

TEST_F(Link, FailsWithoutItsObjects) {
    for (const char* call : {"CreateEventA", "CreateFileMappingA", "MapViewOfFile"}) {
        KivTesting::FailNext(call, 8, 2);
        NumberedChannel channel(ipc::role::writer);
        EXPECT_FALSE(channel.open(m_name)) << call;
        EXPECT_FALSE(channel.write([](Numbered&) {}, INFINITE));
        KivTesting::FailNext(call, 0, 0);
    }
    EXPECT_EQ(OpenFileMappingA(FILE_MAP_ALL_ACCESS, FALSE, (m_name + "_shm").c_str()), nullptr);
}

// As an answer's reader takes it.
struct GuardedText {
    std::array<uint8_t, 64> before{};
    std::array<uint8_t, ipc::FaceAnswer::kCapacity> text{};
    std::array<uint8_t, 64> behind{};

    void Take(ipc::FaceAnswer& answer) {
        const uint32_t length = ipc::ReadOnce(answer.length);
        if (length <= text.size()) std::memcpy(text.data(), answer.data, length);
    }
};

TEST_F(Link, StaysWholeWhileTheOtherSideWritesNonsense) {
    constexpr uint32_t kSize = 5528, kBound = 5;
    ipc::FaceChannel writer(ipc::role::writer);
    ipc::FaceChannel reader(ipc::role::reader);
    ASSERT_TRUE(writer.open(m_name) && reader.open(m_name));
    GuardedText text;
    uint32_t calls = 0;
    int64_t longest = 0;
    const auto time = [&](auto call) {
        const auto begin = Clock::now();
        call();
        longest = std::max(longest, MillisecondsSince(begin));
        ++calls;
    };
    {
        const ChildProgram peer("LinkPeer", "scribble " + m_name + " " + std::to_string(kSize) + " 600");
        for (const auto begin = Clock::now(); MillisecondsSince(begin) < 700;) {
            time([&] { writer.write([](ipc::FaceAnswer& answer) { answer.length = 200; }, kBound); });
            time([&] { reader.read([&](ipc::FaceAnswer& answer) { text.Take(answer); }, kBound); });
            if (calls % 1000 == 0) writer.reset();
        }
    }
    EXPECT_GT(calls, 100u);
    EXPECT_LT(longest, kBound + kBusy);
    EXPECT_EQ(text.before, decltype(text.before)());
    EXPECT_EQ(text.behind, decltype(text.behind)());
    writer.reset();
    for (uint32_t i = 0; i < 100; ++i) {
        ASSERT_TRUE(writer.write([&](ipc::FaceAnswer& answer) { answer.number = i; }, kBound));
        ASSERT_TRUE(reader.read([&](ipc::FaceAnswer& answer) { EXPECT_EQ(answer.number, i); }, kBound));
    }
}

}  // namespace
}  // namespace kivtest
