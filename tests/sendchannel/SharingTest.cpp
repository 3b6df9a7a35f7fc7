#include <gtest/gtest.h>

#include <deque>

#include "SendHost.h"

namespace kivtest {
namespace {

// A page of text that is turned over every second.
Picture Page(int width, int height, int page) {
    Picture picture(width, height);
    std::ranges::fill(picture.data, 128);
    std::minstd_rand random(page + 1);
    for (int line = 0; line < height / 20; ++line) {
        for (int letter = 0; letter < width / 10; ++letter) {
            const uint32_t shape = random() >> 4;
            for (int i = 0; i < 200; ++i) {
                const int x = letter * 10 + i % 10, y = line * 20 + i / 10;
                const bool ink = i % 10 < 8 && i / 10 < 14 && shape >> (i % 10 / 2 + i / 10 / 3 * 4) & 1;
                picture.data[y * width + x] = ink ? 20 : 235;
            }
        }
    }
    return picture;
}

// What a line does that carries `bandwidth`, and reports a full buffer from 0.6 s of backlog on.
class Line {
public:
    explicit Line(SendCall& call) : m_call(call) {
        call.rtp.on_unit = [this](const KivEncodedUnit& unit) {
            m_waiting.push_back({unit.time_stamp, unit.length + 60});
            m_bytes += unit.length + 60;
        };
    }
    void Run(uint64_t now_ms, uint32_t elapsed_ms, uint32_t bandwidth) {
        m_budget += bandwidth / 8.0 * elapsed_ms / 1000;
        while (!m_waiting.empty() && m_budget >= m_waiting.front().length) {
            m_budget -= m_waiting.front().length;
            m_bytes -= m_waiting.front().length;
            oldest = std::max(oldest, now_ms - m_waiting.front().time_stamp);
            m_waiting.pop_front();
            ++arrived;
        }
        if (m_waiting.empty()) m_budget = 0;
        const bool full = m_bytes * 8.0 / bandwidth >= 0.6;
        m_call.channel->UpdateSendingBufferStatus(static_cast<uint32_t>(m_bytes), full ? 2 : 0, 1000000, 0);
    }

    uint64_t oldest = 0;  // ms, of what reached the viewer
    uint32_t arrived = 0;

private:
    struct Waiting {
        uint32_t time_stamp;
        uint32_t length;
    };
    SendCall& m_call;
    std::deque<Waiting> m_waiting;
    double m_budget = 0;
    uint64_t m_bytes = 0;
};

TEST(Sharing, PagesStayFreshWhenTheLineFalls) {
    const KivTestScope scope;
    uint64_t now = 50000;
    KivTesting::SetTime(now * 1000);
    SendCall call(KIV_SOURCE_SHARE);
    SetUplink(*call.channel, 3000000);
    ASSERT_EQ(SetViewers(*call.channel, {{1, 1280, 720, 3000000, 15}, {2, 1280, 720, 3000000, 15}}), ZEL_S_OK);
    ASSERT_EQ(call.channel->StartSend(), ZEL_S_OK);
    Line line(call);
    uint32_t told = 3000000;
    std::deque<std::pair<uint64_t, uint32_t>> estimates;  // reach the engine two seconds late
    for (int i = 0; i < 45 * 10; ++i) {
        const uint32_t bandwidth = i < 100 || i > 300 ? 3000000 : 300000;
        estimates.emplace_back(now + 2000, bandwidth);
        if (estimates.front().first <= now) {
            if (std::exchange(told, estimates.front().second) != told) SetUplink(*call.channel, told);
            estimates.pop_front();
        }
        call.Deliver(Page(1280, 720, i / 10), now);
        for (int part = 0; part < 4; ++part) {
            now += 25;
            KivTesting::AdvanceTime(25000);
            line.Run(now, 25, bandwidth);
        }
    }
    EXPECT_LT(line.oldest, 3000u);
    EXPECT_GT(line.arrived, 200u);
    call.channel->StopSend();
    // Both viewers see the last page.
    for (const uint8_t vid : {1, 2}) {
        Judge judge;
        std::optional<Picture> last;
        for (const RtpStack::Received& picture : call.rtp.received[vid]) last = judge.Decode(picture.bytes);
        ASSERT_TRUE(last);
        EXPECT_EQ(last->width, 1280);
        const Picture sent = Page(1280, 720, 44);
        double error = 0;
        for (int i = 0; i < 1280 * 720; ++i) error += std::pow(sent.data[i] - last->data[i], 2);
        EXPECT_LT(error / (1280 * 720), 1500) << int{vid};  // another page: above 8000
    }
}

}  // namespace
}  // namespace kivtest
