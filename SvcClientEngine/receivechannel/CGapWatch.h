#pragma once

#include "CEncodedFrame.h"

namespace torva {

// Notices that an H.264 stream went on for a while without the receiver. Its pictures are numbered from the
// last key frame on: if that one is among the missing, the next picture may have the very number that the
// decoder expects, and be taken for intact.
class CGapWatch {
public:
    // Before each frame. True: only a key frame helps.
    bool HasLost(const CEncodedFrame& frame) {
        const KivFrameInfo& info = frame.GetInfo();
        const bool long_gap = info.rtp_time_stamp - m_time_stamp > kLongGap &&
                              static_cast<uint16_t>(info.sequence_number - m_sequence_number) > m_most_packets;
        m_lost = !info.key_frame && (m_lost || (m_any && long_gap));
        m_any = true;
        m_time_stamp = info.rtp_time_stamp;
        m_sequence_number = info.sequence_number;
        m_most_packets = frame.GetLayers().size() + frame.GetBytes().size() / kLeastPacket + kFewPackets;
        return m_lost;
    }

private:
    static constexpr uint32_t kLongGap = 45000;  // half a second of 90 kHz
    static constexpr size_t kLeastPacket = 500;  // bytes; stacks may number packets in place of units
    static constexpr size_t kFewPackets = 8;     // of one picture that nobody needs, or without media

    bool m_any = false;
    bool m_lost = false;
    uint32_t m_time_stamp = 0;       // of the last frame
    uint16_t m_sequence_number = 0;  // of its first unit
    size_t m_most_packets = 0;       // from there to the next frame, if nothing is missing
};

}  // namespace torva
