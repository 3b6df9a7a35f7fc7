#include <gtest/gtest.h>

#include "AllocationCount.h"
#include "HostEncoder.h"
#include "SendHost.h"

namespace kivtest {
namespace {

// Codes nothing: what is left is the channel's own work.
class IdleEncoder final : public HostEncoder {
public:
    KivResult EncodeFrame(IKivVideoSample*) override {
        // The worker's allocations since its last picture.
        const uint64_t count = GetAllocationCount();
        last = count - std::exchange(m_count, count);
        ++pictures;
        return ZEL_S_OK;
    }

    std::atomic<uint64_t> last{0};
    std::atomic<int> pictures{0};

private:
    uint64_t m_count = 0;
};

TEST(Allocations, NoneForACameraPicture) {
    constexpr struct {
        const char* name;
        uint32_t stream_width;  // of pictures that are 640 wide
        bool with_people;       // who move, cut out of their background
        uint32_t time_step;     // ms; 0: the time stamps have to be corrected
    } kCases[] = {
        {"equal size", 640, false, 33},        {"scaled", 320, false, 33}, {"with people", 640, true, 33},
        {"scaled with people", 320, true, 33}, {"copied", 640, true, 0},
    };
    for (const auto& test : kCases) {
        SCOPED_TRACE(test.name);
        const KivTestScope scope;
        KivTesting::SetTime(50000000);
        SendCall call;
        const KivPtr<IdleEncoder> encoder(new IdleEncoder);
        ASSERT_EQ(SetViewers(*call.channel, {{1, test.stream_width, test.stream_width * 9 / 16, 300000}}),
                  ZEL_S_OK);
        const uint32_t immersive = test.with_people;
        ASSERT_EQ(call.channel->SetParams(KIV_SET_IMMERSIVE_ENABLE_SEI, &immersive, nullptr, 0), ZEL_S_OK);
        ASSERT_EQ(call.channel->StartSend(), ZEL_S_OK);
        call.channel->AttachInterface(KIV_INTERFACE_ENCODER, encoder.Get());
        const KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
        const Picture picture = MakePicture(640, 360, 0);
        Bytes mask(160 * 90);
        for (int i = 0; i < 60; ++i) {
            const KivPtr<IKivVideoSample> sample = MakeSample(*pool, picture, 50000 + i * test.time_step);
            if (test.with_people) {
                const KivRect person{100 + i * 5, 80, 120, 160};
                sample->SetRectListA(&person, 1, 1);
                std::fill_n(mask.begin() + i * 160, 160, uint8_t{255});
                sample->SaveMask(mask.data(), 160, 90);
            }
            const uint64_t before = GetAllocationCount();
            call.channel->DeliverImage(sample.Get());
            const uint64_t producer = GetAllocationCount() - before;
            KivTesting::AdvanceTime(33000);
            if (i < 10) continue;
            EXPECT_EQ(encoder->last, 0u) << i;
            EXPECT_EQ(producer, 0u) << i;
        }
        EXPECT_EQ(encoder->pictures, 60);
    }
}

}  // namespace
}  // namespace kivtest
