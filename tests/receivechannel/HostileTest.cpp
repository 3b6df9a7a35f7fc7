#include <gtest/gtest.h>

#include "AllocationCount.h"
#include "ListenChannelTarget.h"
#include "MetadataPayload.h"
#include "ReceiveHost.h"
#include "ReplayCorpus.h"
#include "SeiUnit.h"

namespace kivtest {
namespace {

TEST(Hostile, FuzzersCorpus) {
    const KivTestScope scope;
    EXPECT_GE(KivFuzz::ReplayCorpus("ListenChannelFuzz", [](auto input, auto&&) { KivFuzz::Receive(input); }),
              3u);
}

// A metadata unit with a mask of the given size, whose data are not one.
Bytes MaskUnit(uint32_t width, uint32_t height) {
    immersive::ImmersiveVideoEncDec codec;
    const uint8_t data[]{1, 2, 3, 0xFF, 0xAC};
    const CodecImmersivePosition position{0, 0, 0, 10, 10, 100, 100};
    CodecImmersiveMask mask{};
    mask.data = data;
    mask.length = sizeof(data);
    mask.width = width;
    mask.height = height;
    std::vector<uint8_t> payload;
    PackImmersiveMetadataPayload(codec, {immersive::IMMERSIVE_POSITION_AND_MASK, &position, &mask}, payload);
    EXPECT_FALSE(payload.empty());
    std::vector<uint8_t> unit;
    WriteSeiUnit(unit, payload);
    return Bytes(unit.begin() + 4, unit.end());
}

// It waits for its picture, of which there may never be one.
TEST(Hostile, MetadataHoldsLittleMemory) {
    const KivTestScope scope;
    const KivListenSettings settings(1);
    CStreamMetadata metadata(settings);
    Bytes unit{0, 0, 0, 1};
    const Bytes mask = MaskUnit(160, 90);
    unit.insert(unit.end(), mask.begin(), mask.end());
    unit.resize(1 << 20, 0x55);
    metadata.TakeUnit(unit, KIV_CODEC_H264, 0);
    const uint64_t before = GetLargeAllocationCount();
    for (uint32_t i = 1; i < 30; ++i) metadata.TakeUnit(unit, KIV_CODEC_H264, i * 4);
    EXPECT_EQ(GetLargeAllocationCount(), before);
}

// Whatever came before, the next intact key frame shows a picture.
TEST(Hostile, UnitsLeaveTheStreamAlive) {
    const KivTestScope scope;
    EncoderOwner owner;
    const KivPtr<IKivEncoder> encoder = MakeEncoder(MakeRecord({{320, 180, 300000}}), owner);
    const KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
    encoder->EncodeFrame(MakeSample(*pool, MakePicture(320, 180, 1), 100).Get());
    const Bytes& key_frame = owner.streams[0].at(0).bytes;

    const Bytes large(64 << 10, 0x41);
    const Bytes none, one{0x65}, layered{0x74};
    const Bytes mask = MaskUnit(65535, 65535);
    const struct {
        const char* what;
        const Bytes* data;
        uint32_t codec = KIV_RTP_H264;
        int count = 1;
        KivResult result = ZEL_S_OK;
    } cases[]{
        {"no bytes", &none, KIV_RTP_H264, 1, ZEL_E_INVALIDARG},
        {"no bytes of AV1", &none, KIV_RTP_AV1, 1, ZEL_E_INVALIDARG},
        {"one byte", &one},
        {"one byte of a layered stream", &layered, KIV_RTP_H264_SCALABLE},
        {"a codec without a decoder", &key_frame, KIV_RTP_AV1},
        {"an unknown codec", &large, 7},
        {"a mask of 4 GB", &mask},
        {"a picture above 64 MB", &large, KIV_RTP_H264, 1050},
    };
    for (const uint32_t thread_mode : {0u, 1u}) {
        for (const auto& test : cases) {
            SCOPED_TRACE(test.what);
            const KivPtr<CKivVideoListenChannel> channel = MakeListenChannel(thread_mode);
            const KivPtr<PictureRecorder> shown(new PictureRecorder);
            channel->AppendVideoDeliverer(shown.Get());
            channel->Start();
            uint16_t number = 0;
            KivEncodedUnit unit{};
            unit.rtp_time_stamp = 9000;
            unit.codec = test.codec;
            unit.data = test.data->data();
            unit.length = static_cast<uint32_t>(test.data->size());
            for (int i = 0; i < test.count; ++i, ++number) {
                unit.end_of_frame = i + 1 == test.count;
                EXPECT_EQ(channel->OnRecvMediaData(&unit, &number), test.result);
            }
            unit.data = nullptr;
            unit.length = 100;
            EXPECT_EQ(channel->OnRecvMediaData(&unit, &number), ZEL_E_INVALIDARG);
            unit.rtp_time_stamp += 3000;
            unit.codec = KIV_RTP_H264;
            unit.data = key_frame.data() + 4;
            unit.length = static_cast<uint32_t>(key_frame.size() - 4);
            unit.end_of_frame = 1;
            EXPECT_EQ(channel->OnRecvMediaData(&unit, &++number), ZEL_S_OK);
            EXPECT_TRUE(shown->WaitFor(1));
        }
    }
}

}  // namespace
}  // namespace kivtest
