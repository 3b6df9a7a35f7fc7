#pragma once

#include <algorithm>

#include "CEncodedFrame.h"

namespace torva {

// Notices that an H.264 stream went on for a while without the receiver. Its pictures are numbered from the
// last key frame on: if that one is among the missing, the next picture may have just the number that the
// decoder expects, and is taken for intact.
class CGapWatch {
public:
    // With each frame. True: a key frame is needed.
    bool HasLost(const CEncodedFrame& frame) {
        const KivFrameInfo& info = frame.GetInfo();
        const size_t packets = std::max(frame.GetLayers().size(), frame.GetBytes().size() / kLeastPacket);
        const auto distance = static_cast<uint16_t>(info.sequence_number - m_sequence_number);
        m_lost |= info.rtp_time_stamp - m_time_stamp > kLongGap && distance > m_packets + packets + kFewPackets;
        m_lost &= !info.key_frame;
        m_time_stamp = info.rtp_time_stamp;
        m_sequence_number = info.sequence_number;
        m_packets = packets;
        return m_lost;
    }

private:
    static constexpr uint32_t kLongGap = 45000;  // half a second of 90 kHz
    // Stacks may number packets instead of units, and give a unit the number of its first or its last one.
    static constexpr size_t kLeastPacket = 500;  // bytes: half the usual, so those that protect others fit in
    static constexpr size_t kFewPackets = 8;     // without media, or of a picture that no other refers to

    bool m_lost = false;
    // Of the last frame:
    uint32_t m_time_stamp = 0;
    uint16_t m_sequence_number = 0;
    size_t m_packets = UINT16_MAX;  // at most; no frame has come yet
};

}  // namespace torva
