#include "CKivFBMsg.h"
#include "CodecSession.h"

namespace kivtest {
namespace {

using H264Feedback = CallTest;

// A receiver that says what it holds is spared the key frame.
TEST_F(H264Feedback, RecoversFromAPictureThatTheReceiverHolds) {
    constexpr int kLost = 4;  // the second picture of the base layer
    constexpr int kRequest = 7;
    const auto encoder = MakeEncoder(MakeRecord({{320, 180, 400000}}), m_owner);
    DecoderOwner shown;
    const auto decoder = MakeDecoder(shown);
    std::string told;  // 'K' a key frame came, '.' another intact picture, 'd' a damaged one
    for (int i = 0; i < 24; ++i) {
        if (i == kRequest) {
            CKivFBMsgLTRRequest request;
            request.nLast_correct_frame_num = ~0u;  // the last one that was confirmed
            const uint8_t* message = nullptr;
            uint32_t length = 0;
            request.Serialize(&message, &length);
            EXPECT_EQ(encoder->OnLTRRecoveryRequest(message), ZEL_S_OK);
        }
        Run(*encoder, 1);
        const AccessUnit unit = std::exchange(m_owner.streams[0], {}).front();
        if (i == kLost) continue;
        const bool intact = Decode(*decoder, unit) == ZEL_S_OK;
        told += !intact ? 'd' : unit.frame_type == KIV_FRAME_IDR ? 'K' : '.';
        for (const Bytes& mark : std::exchange(shown.marks, {})) encoder->OnLTRMarkFeedback(mark.data());
    }
    EXPECT_EQ(told, "K...dd.................");
    EXPECT_EQ(encoder->OnLTRRecoveryRequest(nullptr), ZEL_E_INVALIDARG);
    EXPECT_EQ(encoder->OnLTRMarkFeedback(nullptr), ZEL_E_INVALIDARG);
}

TEST_F(H264Feedback, ReturnsOnlyItsOwnPartOfTheStatistics) {
    const auto encoder = MakeEncoder(MakeRecord({{320, 180, 400000}}), m_owner);
    KivEncoderStatistics statistics;
    std::fill_n(reinterpret_cast<uint8_t*>(&statistics), sizeof(statistics), 7);
    EXPECT_EQ(encoder->SetStatistics(&statistics), ZEL_S_OK);
    statistics = {};
    EXPECT_EQ(encoder->GetStatistics(&statistics), ZEL_S_OK);
    EXPECT_EQ(statistics.owner[95], 0);
    EXPECT_EQ(statistics.layers[0].measurements[0], 7);
    EXPECT_EQ(statistics.layers[5].measurements[39], 7);
    EXPECT_EQ(encoder->GetStatistics(nullptr), ZEL_E_POINTER);
}

}  // namespace
}  // namespace kivtest
