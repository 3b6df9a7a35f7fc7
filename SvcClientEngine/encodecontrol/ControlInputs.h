#pragma once

#include <cstdint>
#include <vector>

#include "KivEncodeParam.h"
#include "KivEncodeRule.h"
#include "KivSourceInfo.h"

namespace torva {

// Read anew for each regeneration.
struct FeatureToggles {
    bool av1_main_video = false;
    bool av1_video_simulcast = false;
    bool capture_4k_30fps = false;
    bool stream_540p = false;
};

// What a shared screen is limited by, besides its subscription.
struct ShareSettings {
    bool m_bEnableNewEncodeControlForNormalSharing = false;
    bool m_bEnableChangeSharingResolutionForUplink = false;
    bool m_bLegacyLandscape = false;
    uint32_t m_nSourceDownSampleMinHeight = 360;
    uint32_t m_nSourceDownSampleMaxHeight = 0;  // 0 sets no limit, here and below
    uint32_t m_nSourceDownSampleMaxFS = 0;
    uint32_t m_nCaptureSourceWidth = 0;  // 0: pictures come in the surface's size
    uint32_t m_nCaptureSourceHeight = 0;
    uint32_t m_nConfigWidth = 0;
    uint32_t m_nConfigHeight = 0;
    uint32_t m_nModelRefBitrate = 2097152;  // what 1920 x 1080 at 6 frames per second takes
};

// Everything that steers the decisions besides the subscriptions. Log lines print these names.
struct ControlInputs {
    int32_t m_eSourceType = KIV_SOURCE_VIDEO;
    uint32_t m_nSourceOriginWidth = 1920;
    uint32_t m_nSourceOriginHeight = 1080;
    float m_fFrameRateMax = 30;

    uint32_t m_nUplinkBandwidth = 2147483647;  // bit/s
    bool m_bUplinkFell = false;                // at the last change

    // Caps in the numbering of resolution classes, in which 6 and 7 are the camera's 1440p and 2160p.
    int32_t m_nMeetingVideoQuality = 5;  // the host may set any value
    int32_t m_nPerformanceDynamic = 5;
    int32_t m_eCaptureVideoType = 5;
    int32_t m_iDPCMaxResIdx = 9;  // rung of the resolution ladder

    bool m_bDisable90P = false;
    bool m_bEnable1080p = false;
    bool m_bEnable4Kp = false;
    bool m_bEnable3DCapture = false;
    bool m_bHigherBRforVideo = false;
    bool m_bEnableHighFidelityHfps = false;
    bool m_bWillSendAV1 = false;
    bool m_bAV1InsufficientBandwidth = false;

    ShareSettings share;
    std::vector<KivEncodeRule> m_vecEncodeRules;
    FeatureToggles toggles;

    // For each stream and rung, the lowest bitrate at which the encoder still does the rung justice.
    uint32_t m_aModelLowLimitBitrate[kMaxEncodeStreams][10] = {};

    // The first rule of a kind for an encoded height, or null.
    const KivEncodeRule* FindRule(KivEncodeRuleKind kind, uint32_t height) const;
    // Its frame rate; 0: no limit.
    uint32_t FrameRateRule(KivEncodeRuleKind kind, uint32_t height) const;
    bool Captures4K() const {
        return toggles.capture_4k_30fps && m_eSourceType == KIV_SOURCE_VIDEO && m_eCaptureVideoType == 7;
    }
};

}  // namespace torva
