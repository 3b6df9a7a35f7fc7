/*
 * Writes sizes and bitrates into the encode record so that values derived from one another change
 * together.
 */
#include "EncodeDecision.h"

#include "EncodeLimits.h"

namespace torva {

void ShareDecision::SetSourceSize(uint32_t width, uint32_t height) {
    m_nSourceWidth = EvenSide(width);
    m_nSourceHeight = EvenSide(height);
}

// The packed index is derived from both sides, so writing a side elsewhere would leave it stale.
void EncodeDecision::SetSize(int32_t stream, uint32_t width, uint32_t height) {
    m_CKivEncodeParam.encode_width[stream] = width;
    m_CKivEncodeParam.encode_height[stream] = height;
    m_CKivEncodeParam.resolution_idx[stream] = KivPackResolution(width, height);
}

void EncodeDecision::SetBitrate(int32_t stream, uint32_t bitrate) {
    const auto value = static_cast<int32_t>(std::min(bitrate, kMaxBitrate));
    m_CKivEncodeParam.max_bitrate[stream] = m_CKivEncodeParam.max_target_bitrate[stream] = value;
    m_iAnchorBitrate[stream] = value;
}

// Works from the anchors, not the last result, so repeated calls do not compound. Factor 4 gives
// filled 0.125: the target drops to 0.7875 of its anchor and sending rises to 1.125. Factor 0
// still takes off a tenth.
float EncodeDecision::ScaleBitrate(int32_t stream, uint32_t factor) {
    const float filled = static_cast<float>(factor) * 0.03125f;
    const float scale = (1 - filled) * 0.9f;
    m_CKivEncodeParam.max_target_bitrate[stream] =
        static_cast<int32_t>(static_cast<float>(m_iAnchorBitrate[stream]) * scale);
    m_CKivEncodeParam.bandwidth_to_smoothsend[stream] =
        static_cast<uint32_t>((1 + filled) * static_cast<float>(m_iAnchorSendingRate[stream]));
    return scale;
}

}  // namespace torva
