/*
 * Encodes a few synthetic pictures once and hands them straight to a listen channel, without
 * sender or network; the caller picks the time and number of each unit and feeds metadata before
 * the picture it belongs to.
 */
#pragma once

#include "ReceiveHost.h"
#include "SeiUnit.h"

namespace kivtest {

// The units of a short stream that begins with a key frame.
class FedStream {
public:
    explicit FedStream(int width = 320, int height = 180, int count = 30) {
        EncoderOwner owner;
        const KivPtr<IKivEncoder> encoder = MakeEncoder(MakeRecord({{width, height, 300000}}), owner);
        const KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
        for (int i = 0; i < count; ++i) {
            encoder->EncodeFrame(MakeSample(*pool, MakePicture(width, height, i), 100 + i * 33).Get());
        }
        pictures = std::move(owner.streams[0]);
    }
    // As whole access units, which some stacks hand over.
    KivResult Feed(CKivVideoListenChannel& channel, size_t index, uint32_t time_ms, uint16_t number) const {
        // The index wraps round, so after the last picture the stream begins again with its key
        // frame: of 30 pictures, index 31 gives picture 1.
        const AccessUnit& picture = pictures[index % pictures.size()];
        KivEncodedUnit unit{};
        // From milliseconds to the 90 kHz clock of RTP: 133 ms become 11970.
        unit.rtp_time_stamp = time_ms * 90;
        unit.codec = KIV_RTP_H264;
        // Skips the four bytes of the start code, which units from RTP don't have.
        unit.data = picture.bytes.data() + 4;
        unit.length = static_cast<uint32_t>(picture.bytes.size() - 4);
        unit.end_of_frame = 1;
        return channel.OnRecvMediaData(&unit, &number);
    }

    // Ahead of the picture of that time.
    static void FeedMetadata(CKivVideoListenChannel& channel, MetadataKind kind,
                             std::span<const uint8_t> payload, uint32_t time_ms, uint16_t number) {
        Bytes sei;
        ASSERT_EQ(metadata2Nal(sei, kind, payload), 0);
        KivEncodedUnit unit{};
        unit.rtp_time_stamp = time_ms * 90;
        unit.codec = KIV_RTP_H264;
        unit.data = sei.data() + kSeiStartCodeLength;
        unit.length = static_cast<uint32_t>(sei.size() - kSeiStartCodeLength);
        EXPECT_EQ(channel.OnRecvMediaData(&unit, &number), ZEL_S_OK);
    }

    std::vector<AccessUnit> pictures;
};

}  // namespace kivtest
