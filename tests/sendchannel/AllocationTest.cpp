#include <gtest/gtest.h>

#include "AllocationCount.h"
#include "SendHost.h"

namespace kivtest {
namespace {

// Codes nothing: what is left is the channel's own work.
class IdleEncoder final : public CPnUnknown<IKivEncoder> {
public:
    KivResult Init(const KivEncodeParam*, IKivEncoderSink*) override { return ZEL_S_OK; }
    KivResult Uninit() override { return ZEL_S_OK; }
    KivResult GetCodecType(uint32_t*) override { return ZEL_S_OK; }
    KivResult SetDataSink(IKivDataSink*) override { return ZEL_S_OK; }
    KivResult SetEncodeParam(const KivEncodeParam*) override { return ZEL_S_OK; }
    KivResult Reserved9() override { return ZEL_S_OK; }
    KivResult SetStatistics(const KivEncoderStatistics*) override { return ZEL_S_OK; }
    KivResult GetStatistics(KivEncoderStatistics*) override { return ZEL_E_NOTIMPL; }
    KivResult EncodeFrame(IKivVideoSample*) override {
        // The worker's allocations since its last picture.
        const uint64_t count = GetAllocationCount();
        last = count - std::exchange(m_count, count);
        ++pictures;
        return ZEL_S_OK;
    }
    KivResult GetPauseFrame(const KivVideoFormat*, const uint8_t*, int32_t, const uint8_t**,
                            uint32_t*) override {
        return ZEL_E_NOTIMPL;
    }
    KivResult EncodeKeyFrame(uint32_t, int32_t) override { return ZEL_S_OK; }
    KivResult OnLTRRecoveryRequest(const uint8_t*) override { return ZEL_S_OK; }
    KivResult OnLTRMarkFeedback(const uint8_t*) override { return ZEL_S_OK; }
    KivResult SetOption(uint32_t, const void*) override { return ZEL_S_OK; }
    KivResult GetOption(uint32_t, void*) override { return ZEL_S_OK; }
    KivResult NotifyDataDropped(uint32_t, uint32_t, uint32_t, uint32_t) override { return ZEL_S_OK; }

    std::atomic<uint64_t> last{0};
    std::atomic<int> pictures{0};

private:
    uint64_t m_count = 0;
};

TEST(Allocations, NoneForACameraPicture) {
    const KivTestScope scope;
    uint64_t now = 50000;
    KivTesting::SetTime(now * 1000);
    SendCall call;
    const KivPtr<IdleEncoder> encoder(new IdleEncoder);
    ASSERT_EQ(SetViewers(*call.channel, {{1, 320, 180, 300000}}), ZEL_S_OK);
    ASSERT_EQ(call.channel->StartSend(), ZEL_S_OK);
    call.channel->AttachInterface(KIV_INTERFACE_ENCODER, encoder.Get());
    const KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
    const Picture picture = MakePicture(640, 360, 0);  // has to be scaled
    uint64_t producer = 0;
    for (int i = 0; i < 60; ++i) {
        const KivPtr<IKivVideoSample> sample = MakeSample(*pool, picture, static_cast<uint32_t>(now));
        const uint64_t before = GetAllocationCount();
        call.channel->DeliverImage(sample.Get());
        producer = GetAllocationCount() - before;
        now += 33;
        KivTesting::AdvanceTime(33000);
        if (i < 10) continue;
        EXPECT_EQ(encoder->last, 0u) << i;
        EXPECT_EQ(producer, 0u) << i;
    }
    EXPECT_EQ(encoder->pictures, 60);
}

}  // namespace
}  // namespace kivtest
