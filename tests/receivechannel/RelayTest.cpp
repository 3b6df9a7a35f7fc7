#include <gtest/gtest.h>

#include "IKivVideoTransport.h"
#include "LoopCall.h"

namespace kivtest {
namespace {

// Passes on what one channel decoded to another one.
class Transport final : public CPnUnknown<IKivVideoTransport> {
public:
    explicit Transport(CKivVideoListenChannel& to) : m_to(to) {}
    KivResult OnEncodedUnit(const KivVideoFormat* format, const uint8_t* data, uint32_t length,
                            uint32_t flags) override {
        ++units;
        return m_to.DecodeRelayedNal(format, data, length, flags);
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
    }
}

}  // namespace
}  // namespace kivtest
