#include <thread>

#include "HardwareVendor.h"
#include "SendHost.h"

namespace kivtest {
namespace {

class HardwareCall : public testing::TestWithParam<HardwareVendor> {
protected:
    static constexpr uint32_t kPeriod = 33;

    HardwareCall() {
        const uint32_t on = 1;
        m_call.channel->SetParams(KIV_HARDWARE_ACCELERATOR, &on, nullptr, 0);
        EXPECT_EQ(m_call.channel->StartSend(), ZEL_S_OK);
    }
    void SetTwoViewers() {
        ASSERT_EQ(SetViewers(*m_call.channel, {{7, 640, 360, 900000}, {8, 320, 180, 300000}}), ZEL_S_OK);
    }
    void Deliver(int number) {
        DrawNumber(m_picture, number);
        m_call.Deliver(m_picture, m_now);
        m_now += kPeriod;
        KivTesting::AdvanceTime(kPeriod * 1000);
    }
    uint32_t IsHardware() {
        uint32_t answer = 9;
        m_call.channel->GetParams(KIV_HARDWARE_ACCELERATOR, &answer, nullptr, 0);
        return answer;
    }

    const KivTestScope m_scope;
    const HardwareMachine m_machine{GetParam()};
    uint64_t m_now = [] {
        KivTesting::SetTime(50'000'000);
        return 50000;
    }();
    SendCall m_call;
    Picture m_picture = MakePicture(640, 360, 0);
};

// The largest stream comes from the graphics adapter until that fails, also when nobody looked at first. Its
// receivers miss a second at most, or the time that a driver may hang, and go on with a key picture; the others
// notice nothing but the hanging.
TEST_P(HardwareCall, GoesOnInSoftwareWhenTheAdapterIsLost) {
    const bool hangs = GetParam().device_lost == KivTesting::kRuntimeHangs;
    const int hanging = hangs ? 6000 / kPeriod : 0;
    const int count = 80 + hanging;
    for (int i = 0; i < 90; ++i) Deliver(0);
    SetTwoViewers();
    for (int i = 0; i < count; ++i) {
        if (i == 25) {
            EXPECT_EQ(IsHardware(), 1u);
            KivTesting::FailNext(GetParam().device_call, GetParam().device_lost);
        }
        Deliver(i);
    }
    EXPECT_EQ(IsHardware(), 0u);
    m_call.channel->StopSend();
    for (const uint8_t vid : {7, 8}) {
        SCOPED_TRACE(int{vid});
        Judge judge;
        int last = -1;
        int largest_gap = 0;
        for (const RtpStack::Received& received : m_call.rtp.received[vid]) {
            const std::optional<Picture> shown = judge.Decode(received.bytes);
            ASSERT_TRUE(shown);
            EXPECT_EQ(shown->width, vid == 7 ? 640 : 320);
            const int number = static_cast<int>(ReadNumber(*shown));
            const int gap = number - std::exchange(last, number);
            EXPECT_TRUE(gap <= 5 || received.key_picture || (hangs && vid == 8)) << number;
            largest_gap = std::max(largest_gap, gap);
        }
        EXPECT_GT(last, count - 5);
        EXPECT_LT(largest_gap, hanging + (vid == 7 ? 35 : 5));
    }
}

// Two sizes are sent in H.264 unless AV1 simulcast is on, also to viewers who all take AV1.
TEST_P(HardwareCall, CodesWhatDoesNotGoOutInAV1) {
    KivTesting::SetFeatureToggle(zelStore::EnableAV1MainVideo, true);
    const uint32_t on = 1;
    m_call.channel->SetParams(KIV_VIDEO_ENABLE_AV1, &on, nullptr, 0);
    const Viewer large{7, 640, 360, 900000, 30, true};
    const Viewer small{8, 320, 180, 300000, 30, true};
    for (const std::vector<Viewer>& viewers : {std::vector{large}, {large, small}, {large}, {large, small}}) {
        ASSERT_EQ(SetViewers(*m_call.channel, viewers), ZEL_S_OK);
        m_call.rtp.received[7].clear();
        for (int i = 0; i < 10; ++i) Deliver(i);
        const bool av1 = viewers.size() == 1;
        ASSERT_FALSE(m_call.rtp.received[7].empty());
        EXPECT_TRUE(m_call.rtp.received[7].front().key_picture);
        EXPECT_EQ(m_call.rtp.received[7].back().codec, av1 ? KIV_RTP_AV1 : KIV_RTP_H264);
        EXPECT_EQ(IsHardware(), !av1);
    }
}

// Whoever ends the channel then waits as long as anybody does for the driver.
using HardwareCallEnd = HardwareCall;
TEST_P(HardwareCallEnd, WaitsForADriverThatHangs) {
    SetTwoViewers();
    for (int i = 0; i < 25; ++i) Deliver(i);
    EXPECT_EQ(IsHardware(), 1u);
    KivTesting::FailNext(GetParam().submit, KivTesting::kRuntimeHangs);
    Deliver(25);
    std::atomic<bool> ended{false};
    std::thread end([&] {
        m_call.channel->StopSend();
        ended = true;
        m_call.channel.Reset();
    });
    KivTesting::AdvanceTime(5'900'000);
    EXPECT_FALSE(ended);
    KivTesting::AdvanceTime(100'000);
    end.join();
}

HardwareVendor WithHangs(HardwareVendor vendor, const char* name) {
    vendor.name = name;
    vendor.device_lost = KivTesting::kRuntimeHangs;
    return vendor;
}

INSTANTIATE_TEST_SUITE_P(, HardwareCall,
                         testing::Values(kIntelGraphics, kAmdGraphics, WithHangs(kIntelGraphics, "IntelHangs"),
                                         WithHangs(kAmdGraphics, "AMDHangs")),
                         GetVendorName);
INSTANTIATE_TEST_SUITE_P(, HardwareCallEnd, testing::Values(kIntelGraphics, kAmdGraphics), GetVendorName);

}  // namespace
}  // namespace kivtest
