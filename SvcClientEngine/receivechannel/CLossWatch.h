#pragma once

#include <algorithm>

#include "KivPacketNode.h"

namespace torva {

// Notices that a picture of an AV1 stream refers to one that never came. Decoders don't: they take an older one
// for it. Senders number their pictures from the key frame on, and refer to those of the base layer only.
class CLossWatch {
public:
    // Before each frame. False: there is nothing to decode it from until a key frame comes.
    bool CanDecode(const KivFrameInfo& frame) {
        const auto distance = static_cast<uint16_t>(frame.frame_num - m_last_base);
        const bool too_far = distance > 1 << std::min<int>(frame.max_temporal_id, 7);
        // Stacks that don't carry the numbers leave them 0.
        const bool numbered = frame.frame_num != 0 || m_last_base != 0;
        if (IsBase(frame)) {
            m_last_base = frame.frame_num;
            if (!frame.key_frame) m_trust = std::clamp(m_trust + (too_far ? -1 : 1), -kSure, kSure);
        }
        // Remembered also while nobody trusts the numbers: they may turn out to be right.
        m_lost = !frame.key_frame && numbered && (m_lost || too_far);
        return !IsKnownLost();
    }
    // Behind each frame. True: a key frame is needed.
    bool HasLost(const KivFrameInfo& frame, bool picture) {
        const bool without_picture = !picture && IsBase(frame);
        m_lost |= without_picture;
        return without_picture || IsKnownLost();
    }

private:
    static constexpr int kSure = 8;

    static bool IsBase(const KivFrameInfo& frame) {
        return frame.temporal_id == 0 || frame.temporal_id == kNoTemporalId;
    }

    bool IsKnownLost() const { return m_lost && m_trust > 0; }

    uint16_t m_last_base = 0;  // number of the last one that came
    bool m_lost = false;       // a picture that others refer to, since the last key frame
    // Whether the sender numbers its pictures at all: most of them follow each other closely then.
    int m_trust = kSure;
};

}  // namespace torva
