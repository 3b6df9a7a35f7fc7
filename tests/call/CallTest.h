/*
 * Sets up a call between two participants over two one-way lines and measures it on a mock clock.
 * Begin has to come before Pass and PassMs, as it makes the participants. PassMs moves them and
 * the clock in small steps, and Pass turns the growth of running totals into figures for a second.
 * The destructor expects an empty log, so a test that provokes messages has to take them itself.
 */
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <optional>

#include "Camera.h"
#include "KivScreen.h"
#include "KivTesting.h"
#include "Participant.h"
#include "ZelConfigHelper.h"

// Ann and Ben on the mock clock.
class CallTest : public ::testing::Test {
public:
    explicit CallTest(RtpLink* line_to_ben = new RtpLink(1, 100, {})) : to_ben(line_to_ben) {
        KivTesting::KeepLog(0);
        KivTesting::SetTime(1'000'000'000);
        KivTesting::SwitchDrawing(false);  // most tests look at no window
        KivTesting::SetFeatureToggle(zelStore::EnableAV1MainVideo, true);
    }
    void Begin(PictureSource& anns, bool av1 = false) {
        // The line given first is the one to send on, the second the one to receive from, so Ben
        // gets them the other way round.
        ann.emplace(anns, bens_camera.GetType(), to_ben, to_ann);
        ben.emplace(bens_camera, anns.GetType(), to_ann, to_ben);
        if (av1) {
            ann->SendAV1();
            ben->SendAV1();
        }
        ann->SendFor(1280, 720);
        ben->SendFor(640, 360);
    }
    ~CallTest() override {
        // Both end before the log is read, so that what they log in ending counts too.
        ann.reset();
        ben.reset();
        EXPECT_EQ(KivTesting::TakeLog(), "");
    }

    struct Second {
        uint32_t new_pictures;
        uint64_t bit_rate;
        uint32_t width;
        uint32_t height;
        double delay_ms;
    };
    void PassMs(uint32_t milliseconds) {
        // Goes in whole steps: 7 ms would become 10.
        for (const uint64_t end = now + milliseconds; now < end;) {
            now += kStep;
            ann->Run(now);
            ben->Run(now);
            // The mock time is in microseconds, now in milliseconds.
            KivTesting::AdvanceTime(kStep * 1000);
        }
    }
    // Lets time pass and tells what they saw in it, by the second: first Ann, then Ben.
    std::array<Second, 2> Pass(uint32_t seconds) {
        const std::array before{ann->GetSeen(), ben->GetSeen()};
        const std::array sent{to_ann->GetTraffic(), to_ben->GetTraffic()};
        PassMs(seconds * 1000);
        const std::array after{ann->GetSeen(), ben->GetSeen()};
        const std::array traffic{to_ann->GetTraffic(), to_ben->GetTraffic()};
        std::array<Second, 2> result{};
        for (int i = 0; i < 2; ++i) {
            const uint32_t pictures = after[i].new_pictures - before[i].new_pictures;
            // Whole numbers: 59 pictures in 2 seconds count as 29. The delay is the mean over the
            // new pictures, and 0 if none came. The size is the one at the end.
            result[i] = {pictures / seconds, (traffic[i].bytes - sent[i].bytes) * 8 / seconds,
                         after[i].format.width, after[i].format.height,
                         pictures ? double(after[i].delays_ms - before[i].delays_ms) / pictures : 0};
        }
        return result;
    }

    static constexpr uint64_t kStep = 5;  // ms

    const KivTestScope scope;
    const KivPtr<RtpLink> to_ben, to_ann{new RtpLink(1, 200, {})};
    Camera anns_camera{170}, bens_camera{90};
    // Declared after the lines and cameras they use, so they would go first in any case.
    std::optional<Participant> ann, ben;
    uint64_t now = 0;
};
