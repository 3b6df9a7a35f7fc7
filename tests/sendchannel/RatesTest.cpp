#include <gtest/gtest.h>

#include <cstdio>

#include "SendHost.h"

namespace kivtest {
namespace {

struct Rate {
    uint32_t last_second;
    uint32_t average;
};

std::vector<Rate> RatesIn(const std::vector<std::string>& notes) {
    std::vector<Rate> rates;
    for (const std::string& note : notes) {
        Rate rate{};
        if (std::sscanf(note.c_str(), "rate %u %u", &rate.last_second, &rate.average) == 2)
            rates.push_back(rate);
    }
    return rates;
}

// Two minutes of two cameras: what their hosts hear is what their stacks got.
TEST(Rates, AreThoseOfTheUnits) {
    const KivTestScope scope;
    uint64_t now = 50000;
    KivTesting::SetTime(now * 1000);
    struct Camera {
        Camera(uint32_t id, int w, int h, int fps_)
            : call(KIV_SOURCE_VIDEO, id), width(w), height(h), fps(fps_) {}
        SendCall call;
        int width, height, fps;
        uint64_t sent_bytes = 0;
        std::vector<uint64_t> bytes_by_second;
    };
    Camera cameras[] = {{1, 320, 180, 30}, {2, 160, 90, 15}};
    for (Camera& camera : cameras) {
        ASSERT_EQ(SetViewers(*camera.call.channel,
                             {{5, static_cast<uint32_t>(camera.width), static_cast<uint32_t>(camera.height),
                               300000, static_cast<uint32_t>(camera.fps)}}),
                  ZEL_S_OK);
        ASSERT_EQ(camera.call.channel->StartSend(), ZEL_S_OK);
    }
    const int seconds = PictureCount(122);
    for (int tick = 0; tick < seconds * 30; ++tick) {
        for (Camera& camera : cameras) {
            if (tick % (30 / camera.fps) == 0)
                camera.call.Deliver(MakePicture(camera.width, camera.height, tick), now);
        }
        const uint64_t next = 50000 + (tick + 1) * 1000 / 30;
        KivTesting::AdvanceTime((next - now) * 1000);
        now = next;
    }
    for (Camera& camera : cameras) {
        const std::vector<std::string> notes = camera.call.notices.Take();
        const std::vector<Rate> rates = RatesIn(notes);
        ASSERT_GT(rates.size(), seconds * 0.95);
        // Units count with their start codes.
        const double sent =
            static_cast<double>(camera.call.rtp.bytes.load() + 4 * camera.call.rtp.units.load()) * 8 / seconds;
        EXPECT_NEAR(rates.back().average / sent, 1, 0.01) << camera.width;
        const auto count = [&](const std::string& prefix) {
            return std::ranges::count_if(notes,
                                         [&](const std::string& note) { return note.starts_with(prefix); });
        };
        EXPECT_EQ(count("minute"), seconds / 60);
        EXPECT_EQ(count("source 1 "), 1);
        EXPECT_EQ(count("source 0 0"), 1);
        EXPECT_EQ(std::ranges::count(notes, "source 1 " + std::to_string(camera.height << 16 | camera.width)),
                  1);
        uint32_t coded = 0;  // as told second by second, cut to whole pictures
        for (const std::string& note : notes) {
            uint32_t pictures = 0;
            if (std::sscanf(note.c_str(), "source 2 %u", &pictures) == 1) coded += pictures;
        }
        EXPECT_NEAR(coded, camera.call.rtp.received[5].size(), seconds * 1.1);
        EXPECT_NEAR(count("keys "), count("source 2 "), 1);
        EXPECT_EQ(count("failure"), 0);
    }

    const auto report = [&] {
        char text[4000];
        EXPECT_EQ(cameras[0].call.channel->QueryMetrics(0, text, sizeof(text)), ZEL_S_OK);
        return std::string(text);
    };
    const std::string first = report();
    EXPECT_NE(first.find("\"Unknown\":1"), std::string::npos) << first;  // the encoder's own start
    EXPECT_NE(first.find("\"nKeyFramesTx\":1}"), std::string::npos) << first;
    EXPECT_NE(report().find("\"nKeyFramesTx\":0}"), std::string::npos);
}

}  // namespace
}  // namespace kivtest
