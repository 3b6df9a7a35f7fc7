#pragma once

#include <array>
#include <cstdint>

#include "KivEncodeParam.h"

namespace torva {

// The rungs between which a stream's size was chosen, as the statistics show them.
struct StreamRungs {
    int32_t by_bitrate;
    int32_t by_capability;
    int32_t by_constraint;
    int32_t by_machine;
};

// Whether the largest stream stays behind what was subscribed; sizes in macroblocks.
struct ResolutionLimit {
    uint32_t max_subscribed;
    uint32_t encoded;
    uint32_t reason;
};

// What a shared screen was decided to be; the next decision may build on it.
struct ShareDecision {
    uint32_t m_nSourceWidth = 1920;
    uint32_t m_nSourceHeight = 1080;
    float m_fEncodeFrameRate = 30;
    float m_fPossibleFrameRate = 30;  // the older control's, before the limits of uplink and host
    uint32_t m_nShareMaxBitrate = 3145728;
    bool m_bEnableAV1RGB = false;

    void SetSourceSize(uint32_t width, uint32_t height);
};

// The record and what belongs to it. What a generator does not decide keeps its value.
struct EncodeDecision {
    EncodeDecision() {
        m_CKivEncodeParam.rc_mode = 2;
        m_CKivEncodeParam.denoise_mode = -1;
    }

    KivEncodeParam m_CKivEncodeParam{};

    // Bitrates before SetBitrateScaleFactor.
    std::array<int32_t, kMaxEncodeStreams> m_iAnchorBitrate{};
    std::array<int32_t, kMaxEncodeStreams> m_iAnchorSendingRate{};

    std::array<StreamRungs, kMaxEncodeStreams> m_aStreamRungs{};
    ResolutionLimit limit{};
    uint32_t m_nMaxOutputFps = 0;
    ShareDecision share;

    void SetSize(int32_t stream, uint32_t width, uint32_t height);
    void SetBitrate(int32_t stream, uint32_t bitrate);
    // For a sending buffer that has filled up by `factor` (0 to 7): less goes in, and it is sent faster.
    // Answers the part of the bitrate that is left.
    float ScaleBitrate(int32_t stream, uint32_t factor);
};

}  // namespace torva
