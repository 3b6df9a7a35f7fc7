#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <future>
#include <set>
#include <thread>
#include <vector>

#include "BufferSession.h"
#include "KivTesting.h"

using namespace torva;

namespace {

constexpr uint32_t kBuffers = 25;
using BufferPtr = std::shared_ptr<KivVideoReceivingBuffer>;

class BufferThreads : public testing::Test {
protected:
    KivTestScope m_scope;
};

TEST_F(BufferThreads, AreSharedByAllChannels) {
    constexpr uint32_t kFrames = 60;
    struct Channel {
        BufferPtr buffer;
        std::set<std::thread::id> threads;
        std::vector<uint32_t> received;
    };
    std::vector<Channel> channels(kBuffers);
    std::atomic<uint32_t> left{kBuffers * kFrames};
    for (Channel& channel : channels) {
        channel.buffer = MakeBuffer([&](KivVideoReceivingBuffer& buffer, CEncodedFrame& frame) {
            channel.threads.insert(std::this_thread::get_id());
            channel.received.push_back(frame.GetInfo().rtp_time_stamp);
            buffer.SetKeepDelivering(true);
            --left;
            return true;
        });
    }
    std::vector<std::thread> feeders;
    for (Channel& channel : channels) {
        feeders.emplace_back([&] {
            for (uint32_t i = 0; i < kFrames; ++i) {
                while (channel.buffer->GetFrameCount() > 10) std::this_thread::yield();
                for (int unit = 0; unit < 4; ++unit) channel.buffer->ProcPacket(MakeUnit(i, kSlice, unit == 3));
            }
        });
    }
    for (std::thread& feeder : feeders) feeder.join();
    while (left != 0) std::this_thread::yield();

    std::set<std::thread::id> threads;
    for (Channel& channel : channels) {
        channel.buffer->Close();
        EXPECT_EQ(channel.received.size(), kFrames);
        EXPECT_TRUE(std::is_sorted(channel.received.begin(), channel.received.end()));
        EXPECT_EQ(channel.threads.size(), 1u);
        threads.merge(channel.threads);
    }
    uint32_t cores = 0;
    get_cpu_core(&cores, nullptr);
    EXPECT_EQ(threads.size(), std::min(cores, kBuffers));
}

// A buffer goes while its sink is in a call: every other one is given back by the sink itself.
TEST_F(BufferThreads, OutliveBuffersThatEndInACall) {
    struct Channel {
        BufferPtr buffer;
        std::atomic<bool> entered{false}, given_back{false}, ended{false};
    };
    const auto wait_for = [](const std::atomic<bool>& flag) {
        while (!flag) std::this_thread::yield();
    };
    for (uint32_t round = 0; round < 12; ++round) {
        std::vector<std::shared_ptr<Channel>> channels;
        for (uint32_t i = 0; i < kBuffers; ++i) {
            const bool by_sink = i % 2 == 0;
            const auto channel = channels.emplace_back(std::make_shared<Channel>());
            channel->buffer = MakeBuffer([=](KivVideoReceivingBuffer& buffer, CEncodedFrame& frame) {
                channel->entered = true;
                if (by_sink) {
                    buffer.Close();
                    channel->buffer.reset();
                } else {
                    wait_for(channel->given_back);
                }
                EXPECT_EQ(buffer.GetFrameCount(), 1u);
                EXPECT_EQ(frame.GetPayload(frame.GetLayers()[0]).size(), strlen(kSlice));
                channel->ended = true;
                return i % 4 < 2;
            });
            const BufferPtr buffer = channel->buffer;
            buffer->ProcPacket(MakeUnit(1));
        }
        for (uint32_t i = 1; i < kBuffers; i += 2) {
            wait_for(channels[i]->entered);
            channels[i]->buffer.reset();
            channels[i]->given_back = true;
        }
        for (const auto& channel : channels) wait_for(channel->ended);
    }
}

TEST_F(BufferThreads, ClosingWaitsForTheRunningCall) {
    for (const bool synchronous : {false, true}) {
        std::promise<void> entered;
        std::atomic<bool> ended{false};
        const BufferPtr buffer = MakeBuffer(
            [&](auto&, auto&) {
                entered.set_value();
                std::this_thread::sleep_for(std::chrono::milliseconds(20));
                ended = true;
                return true;
            },
            synchronous);
        std::thread feeder([&] { buffer->ProcPacket(MakeUnit(1)); });
        entered.get_future().wait();
        buffer->Close();
        EXPECT_TRUE(ended);
        feeder.join();
        buffer->ProcPacket(MakeUnit(2));  // would set the promise again
    }
}

}  // namespace
