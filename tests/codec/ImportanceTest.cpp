#include "CKivFBMsg.h"
#include "CKivFecControl.h"
#include "CKivPriorityGenerator.h"
#include "CodecSession.h"

namespace kivtest {
namespace {

TEST(Importance, FollowsTheTemporalLayers) {
    struct Case {
        int32_t temporal_layers;
        float frame_rate;  // of a layer in a stream of 30
        uint32_t count;
        std::vector<uint32_t> priorities;  // by temporal id
    };
    const KivPtr<CKivPriorityGeneratorDS> generator(new CKivPriorityGeneratorDS);
    for (const Case& c : {Case{1, 30, 1, {0, 15, 15}},
                          {2, 30, 2, {0, 7, 15}},
                          {3, 30, 3, {0, 5, 10, 15}},
                          {4, 30, 4, {0, 3, 7, 11, 15}},
                          {3, 20, 3, {0, 5, 10, 15}},
                          {3, 15, 2, {0, 7, 15}},
                          {3, 7.5, 1, {0, 15}},
                          {4, 3.75, 1, {0, 15}}}) {
        CodecEncodeParam codec{};
        codec.spatial_layer_num = 1;
        codec.temporal_layer_num = c.temporal_layers;
        codec.frame_rate = 30;
        codec.layers[0].frame_rate = c.frame_rate;
        generator->Init(&codec);
        uint32_t count = 0;
        EXPECT_EQ(generator->GetTemporalLayerNum(0, &count), ZEL_S_OK);
        EXPECT_EQ(count, c.count);
        for (size_t id = 0; id < c.priorities.size(); ++id) {
            EXPECT_EQ(generator->GetPriority(0, static_cast<uint8_t>(id), 0), c.priorities[id])
                << c.temporal_layers << " " << id;
        }
        EXPECT_EQ(generator->GetTemporalLayerNum(1, &count), ZEL_E_INVALIDARG);
        EXPECT_EQ(count, 1u);
    }
}

TEST(Importance, OfSharedScreensFollowsWhatDependsOnAPicture) {
    CodecEncodeParam codec{};
    codec.spatial_layer_num = 1;
    codec.temporal_layer_num = 3;
    codec.frame_rate = codec.layers[0].frame_rate = 10;
    const KivPtr<CKivPriorityGeneratorDS> made(new CKivPriorityGeneratorDS);
    made->Init(&codec);
    // The same object under its other interface.
    KivPtr<IKivPriorityGeneratorDS> generator;
    ASSERT_EQ(made->QueryInterface(IKivPriorityGeneratorDS::kIid, reinterpret_cast<void**>(generator.Out())),
              ZEL_S_OK);
    for (const auto& [frame_idc, priority] : std::map<uint32_t, uint32_t>{
             {0, 0}, {4, 1}, {8, 2}, {16, 3}, {17, 5}, {18, 10}, {19, 15}, {20, 15}, {32, 15}, {255, 15}}) {
        EXPECT_EQ(generator->GetPriority(&frame_idc), priority) << frame_idc;
    }
}

TEST(Importance, DecidesHowWellUnitsAreProtected) {
    // For the temporal ids -1 to 3, without and with the quality flag.
    const std::map<int32_t, std::vector<int32_t>> levels = {
        {0, {-1, -1, -1, -1, -1, -1, -1, -1, -1, -1}}, {1, {-1, -1, 0, -1, -1, -1, -1, -1, -1, -1}},
        {2, {-1, -1, 0, -1, -1, -1, -1, -1, -1, -1}},  {3, {3, 3, 0, 3, 2, -1, -1, -1, -1, -1}},
        {4, {3, 3, 0, 3, 1, -1, 2, -1, -1, -1}},       {5, {-1, -1, -1, -1, -1, -1, -1, -1, -1, -1}}};
    for (const auto& [layers, expected] : levels) {
        std::vector<int32_t> told;
        for (int32_t i = 0; i < 10; ++i)
            told.push_back(CKivFecControl::GetFecProtectLevel(i / 2 - 1, i % 2, layers));
        EXPECT_EQ(told, expected) << layers;
    }
}

TEST(ReferenceMessages, TravelBigEndian) {
    const uint8_t* data = nullptr;
    uint32_t length = 0;
    CKivFBMsgLTRRequest request;
    request.nIDR_pic_id = 7;
    request.nLast_correct_frame_num = 0x01020304;
    request.nCurrent_frame_num = 103;
    request.Serialize(&data, &length);
    const Bytes sent(data, data + length);
    EXPECT_EQ(sent, (Bytes{0, 0, 0, 1, 0, 0, 0, 7, 1, 2, 3, 4, 0, 0, 0, 103}));
    CKivFBMsgLTRMark mark;
    mark.nLTR_frame_num = -1;
    mark.Serialize(&data, &length);
    EXPECT_EQ(Bytes(data, data + length), (Bytes{0, 0, 0, 4, 0, 0, 0, 0, 255, 255, 255, 255}));

    CKivFBMsgLTRRequest received;
    EXPECT_EQ(received.Parse(sent.data(), 15), ZEL_E_INVALIDARG);
    EXPECT_EQ(received.Parse(nullptr, 16), ZEL_E_POINTER);
    EXPECT_EQ(received.nIDR_pic_id, 0u);
    EXPECT_EQ(received.Parse(sent.data(), 16), ZEL_S_OK);
    EXPECT_EQ(received.nLast_correct_frame_num, 0x01020304u);
}

}  // namespace
}  // namespace kivtest
