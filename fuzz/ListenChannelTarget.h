#pragma once

// What the libFuzzer target of a receive channel's media input runs, and the plain tests with its corpus.

#include <algorithm>
#include <span>

#include "CKivVideoListenChannel.h"
#include "HostPools.h"
#include "KivEncodedUnit.h"

namespace KivFuzz {

// Units as an RTP stack hands them over. Each has a byte of bits (1 last of its frame, 2 begins another time
// stamp, 4 AV1, 8 with a rotation, 16 relayed instead, 32 of another source, 64 with a temporal layer, 128 no
// data pointer), its length in two bytes, and its data.
inline void Receive(std::span<const uint8_t> data) {
    const KivPtr<torva::CKivVideoListenChannel> channel(
        new torva::CKivVideoListenChannel(1, KivPtr(new kivtest::LimitedPool(64))));
    constexpr uint32_t kDecodeOnThisThread = 0;
    if (channel->Initialize(zel::ZelI420, torva::KIV_CODEC_H264, kDecodeOnThisThread) != ZEL_S_OK) return;
    if (channel->Start() != ZEL_S_OK) return;
    uint16_t number = 0;
    uint32_t time = 90 * 100;
    while (data.size() > 3) {
        const uint8_t bits = data[0];
        const size_t length = std::min<size_t>(data[1] << 8 | data[2], data.size() - 3);
        data = data.subspan(3);
        if (bits & 2) time += 90 * 33;
        const uint32_t csi = bits & 32 ? 7 : 1;
        torva::KivEncodedUnit unit{};
        unit.rtp_time_stamp = time;
        unit.codec = bits & 4 ? torva::KIV_RTP_AV1 : torva::KIV_RTP_H264;
        unit.data = bits & 128 ? nullptr : data.data();
        unit.length = static_cast<uint32_t>(length);
        unit.end_of_frame = bits & 1;
        unit.csi = &csi;
        unit.has_rotation = (bits & 8) != 0;
        unit.rotation = bits >> 4;
        unit.temporal_id_valid = (bits & 64) != 0;
        unit.temporal_id = bits >> 2;
        if (bits & 16) {
            const torva::KivVideoFormat format{.video_type = torva::kKivRelayedUnit, .timestamp = time / 90};
            channel->DecodeRelayedNal(&format, unit.data, unit.length, bits & 1 ? 4 : 0);
        } else {
            ++number;
            channel->OnRecvMediaData(&unit, &number);
        }
        data = data.subspan(length);
    }
    channel->Stop();
}

}  // namespace KivFuzz
