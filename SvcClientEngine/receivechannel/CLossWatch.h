#pragma once

#include <algorithm>
#include <utility>

#include "KivPacketNode.h"

namespace torva {

// Notices that a picture of an AV1 stream refers to one that never came. Decoders don't: they take an older one
// for it.
class CLossWatch {
public:
    // To be called for each frame. True: nothing can be decoded until a key frame comes.
    bool FollowsLoss(const KivFrameInfo& frame) {
        if (std::exchange(m_ssrc, frame.ssrc) != frame.ssrc) m_vain_keys = 0;
        ++m_since_key;
        const bool is_base = frame.temporal_id == 0 || frame.temporal_id == kNoTemporalId;
        if (frame.key_frame) {
            m_lost = false;
            m_since_key = 0;
        } else if (!m_lost && frame.frame_num != 0) {
            const auto distance = static_cast<uint16_t>(frame.frame_num - m_base);
            if (distance > 1 << std::min<int>(frame.max_temporal_id, 7)) {
                if (m_vain_keys < 2) OnLoss();
            } else if (is_base) {
                m_vain_keys = 0;  // it numbers as it should
            }
        }
        if (is_base) m_base = frame.frame_num;
        return m_lost;
    }

private:
    // Where it is found at the same place after each key frame, the sender numbers its pictures otherwise.
    void OnLoss() {
        m_vain_keys = std::exchange(m_place, m_since_key) == m_since_key ? m_vain_keys + 1 : 0;
        m_lost = m_vain_keys < 2;
    }

    uint32_t m_ssrc = 0;
    uint16_t m_base = 0;  // number of the last picture that others refer to
    bool m_lost = false;
    uint32_t m_since_key = 0;  // pictures
    uint32_t m_place = 0;      // of the last loss behind its key frame
    uint32_t m_vain_keys = 0;  // in a row
};

}  // namespace torva
