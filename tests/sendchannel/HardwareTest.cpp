#include "HardwareVendor.h"
#include "SendHost.h"

namespace kivtest {
namespace {

class HardwareCall : public testing::TestWithParam<HardwareVendor> {
protected:
    const KivTestScope m_scope;
    const HardwareMachine m_machine{GetParam()};
};

// The largest stream comes from the graphics adapter until that fails, also when nobody looked at first. Its
// receivers miss a second at most and go on with a key picture; the others notice nothing.
TEST_P(HardwareCall, GoesOnInSoftwareWhenTheAdapterIsLost) {
    constexpr uint32_t kPeriod = 33;
    uint64_t now = 50000;
    KivTesting::SetTime(now * 1000);
    SendCall call;
    const uint32_t on = 1;
    call.channel->SetParams(KIV_HARDWARE_ACCELERATOR, &on, nullptr, 0);
    ASSERT_EQ(call.channel->StartSend(), ZEL_S_OK);
    const auto is_hardware = [&] {
        uint32_t answer = 9;
        call.channel->GetParams(KIV_HARDWARE_ACCELERATOR, &answer, nullptr, 0);
        return answer;
    };
    Picture picture = MakePicture(640, 360, 0);
    const auto deliver = [&](int number) {
        DrawNumber(picture, number);
        call.Deliver(picture, now);
        now += kPeriod;
        KivTesting::AdvanceTime(kPeriod * 1000);
    };
    for (int i = 0; i < 90; ++i) deliver(0);
    ASSERT_EQ(SetViewers(*call.channel, {{7, 640, 360, 900000}, {8, 320, 180, 300000}}), ZEL_S_OK);
    for (int i = 0; i < 80; ++i) {
        if (i == 25) {
            EXPECT_EQ(is_hardware(), 1u);
            KivTesting::FailNext(GetParam().device_call, GetParam().device_lost);
        }
        deliver(i);
    }
    EXPECT_EQ(is_hardware(), 0u);
    call.channel->StopSend();
    for (const uint8_t vid : {7, 8}) {
        SCOPED_TRACE(int{vid});
        Judge judge;
        int last = -1;
        int largest_gap = 0;
        for (const RtpStack::Received& received : call.rtp.received[vid]) {
            const std::optional<Picture> shown = judge.Decode(received.bytes);
            ASSERT_TRUE(shown);
            EXPECT_EQ(shown->width, vid == 7 ? 640 : 320);
            const int number = static_cast<int>(ReadNumber(*shown));
            const int gap = number - std::exchange(last, number);
            EXPECT_TRUE(gap <= 5 || received.key_picture) << number;
            largest_gap = std::max(largest_gap, gap);
        }
        EXPECT_GT(last, 75);
        EXPECT_LT(largest_gap, vid == 7 ? 35 : 5);
    }
}

INSTANTIATE_TEST_SUITE_P(, HardwareCall, testing::Values(kIntelGraphics, kAmdGraphics), GetVendorName);

}  // namespace
}  // namespace kivtest
