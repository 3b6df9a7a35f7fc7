#include <gtest/gtest.h>

#include "IKivVideoTransport.h"
#include "LoopCall.h"

namespace kivtest {
namespace {

// Passes on what one channel decoded to another one, turned, and some units with a start code, as hosts may.
class Transport final : public CPnUnknown<IKivVideoTransport> {
public:
    explicit Transport(CKivVideoListenChannel& to) : m_to(to) {}
    KivResult OnEncodedUnit(const KivVideoFormat* format, const uint8_t* data, uint32_t length,
                            uint32_t flags) override {
        KivVideoFormat turned = *format;
        turned.rotation = 90;
        if (++units % 2 == 0) return m_to.DecodeRelayedNal(&turned, data, length, flags);
        Bytes unit{0, 0, 0, 1};
        unit.insert(unit.end(), data, data + length);
        return m_to.DecodeRelayedNal(&turned, unit.data(), length + 4, flags);
    }
    int units = 0;

private:
    CKivVideoListenChannel& m_to;
};

TEST(Relay, AnotherChannelShowsTheSamePictures) {
    const KivTestScope scope;
    KivTesting::SetTime(33000 * 1000);
    LoopCall call;
    const KivPtr<CKivVideoListenChannel> second = MakeListenChannel();
    const KivPtr<PictureRecorder> shown(new PictureRecorder);
    ASSERT_EQ(second->AppendVideoDeliverer(shown.Get()), ZEL_S_OK);
    const KivPtr<Transport> transport(new Transport(*second));
    ASSERT_EQ(call.receiver->SetVideoTransport(transport.Get(), true), ZEL_S_OK);
    call.Start(2000000);  // several units for each picture
    call.Steps(30);
    call.receiver->SetVideoTransport(transport.Get(), false);

    ASSERT_GT(call.shown->Count(), 20u);
    EXPECT_GT(transport->units, static_cast<int>(call.shown->Count()));
    ASSERT_EQ(shown->Count(), call.shown->Count());
    for (size_t i = 0; i < shown->Count(); ++i) {
        EXPECT_EQ(shown->pictures[i].picture, call.shown->pictures[i].picture) << i;
        EXPECT_EQ(shown->pictures[i].format.rotation, 90u);
    }
}

}  // namespace
}  // namespace kivtest
