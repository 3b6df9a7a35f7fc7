#include "CKivWeakLink.h"

#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "CPnUnknown.h"

using namespace torva;

namespace {

std::atomic<int32_t> g_channels{0};

class Channel : public CPnUnknown<IPnUnknown> {
public:
    using Link = CKivWeakLink<Channel>;

    Channel() { ++g_channels; }
    ~Channel() override {
        m_work = 0;  // plain: a call that still runs is a race
        --g_channels;
    }

    uint32_t Work() const { return m_work; }
    const std::shared_ptr<Link>& GetLink() const { return m_link; }

private:
    void OnLastRelease() override {
        m_link->Cut();
        delete this;
    }

    const std::shared_ptr<Link> m_link = std::make_shared<Link>(this);
    uint32_t m_work = 1;
};

// Channels by number, as an engine keeps them: without a reference.
class Table {
public:
    std::shared_ptr<Channel::Link> Find(uint32_t number) {
        std::lock_guard lock(m_mutex);
        return m_links[number];
    }
    KivPtr<Channel> FindOrMake(uint32_t number) {
        KivPtr made(new Channel);
        KivPtr<Channel> found;
        std::lock_guard lock(m_mutex);
        auto& link = m_links[number];
        if (link) found = link->Lock();
        if (found) return found;
        link = made->GetLink();
        return made;
    }

private:
    std::mutex m_mutex;
    std::array<std::shared_ptr<Channel::Link>, 3> m_links;
};

}  // namespace

TEST(WeakLink, FindsAndCallsOnlyWhatLives) {
    KivPtr channel(new Channel);
    const auto link = channel->GetLink();
    EXPECT_EQ(link->Lock()->AddRef(), 3u);
    EXPECT_EQ(channel->Release(), 1u);
    EXPECT_TRUE(link->Call([&](Channel& called) { EXPECT_EQ(&called, channel.Get()); }));

    // The last reference goes while the channel is being called, on the same thread.
    EXPECT_TRUE(link->Call([&](Channel&) {
        channel.Reset();
        EXPECT_EQ(g_channels, 0);
        EXPECT_FALSE(link->Lock());
    }));
    EXPECT_FALSE(link->Call([](Channel&) { ADD_FAILURE(); }));
}

// Four threads make, look up, call and release the channels of three numbers, also inside their own calls.
TEST(WeakLink, ChannelsComeAndGoOnManyThreads) {
    Table table;
    std::atomic<uint32_t> calls{0}, work{0};
    std::vector<std::thread> threads;
    for (uint32_t thread = 0; thread < 4; ++thread) {
        threads.emplace_back([&, thread] {
            for (uint32_t round = 0; round < 3000; ++round) {
                const uint32_t number = (round * 7 + thread) % 3;
                KivPtr<Channel> channel;
                if (round % 4 == thread) channel = table.FindOrMake(number);
                const auto link = table.Find(number);
                if (!link) continue;
                link->Call([&](Channel& called) {
                    work += called.Work();
                    ++calls;
                    if (round % 3 == 0) channel.Reset();
                });
                if (const auto found = link->Lock()) {
                    work += found->Work();
                    ++calls;
                }
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_GT(calls, 0u);
    EXPECT_EQ(work, calls);
    EXPECT_EQ(g_channels, 0);
}
