#include <algorithm>
#include <cmath>
#include <utility>

#include "AV1Levels.h"
#include "ControlInputs.h"
#include "EncodeControlTrace.h"
#include "EncodeDecision.h"
#include "EncodeLimits.h"
#include "KivSubscribedStreams.h"
#include "ShareSize.h"
#include "ShareStreams.h"

namespace torva {

namespace {

constexpr uint32_t kMaxAV1FrameRate = 10;
constexpr uint32_t kUnlimited = UINT32_MAX;

struct Picture {
    uint32_t width;
    uint32_t height;
    uint64_t frame_size;  // macroblocks
};

Picture MakePicture(uint64_t width, uint64_t height) {
    return {static_cast<uint32_t>(width), static_cast<uint32_t>(height), FrameSizeInMacroblocks(width, height)};
}

uint64_t LimitFrameSize(const Picture& surface, const UplinkLimits& uplink, const ControlInputs& inputs,
                        const KivVideoEncCapability& subscription) {
    uint64_t frame_size = surface.frame_size;
    for (const uint32_t limit :
         {inputs.share.m_nSourceDownSampleMaxFS, subscription.uMaxMBPS, subscription.uMaxFS,
          MacroblocksOfDPB(subscription.uMaxDPB), uplink.frame_size}) {
        frame_size = Stricter<uint64_t>(frame_size, limit);
    }
    if (uplink.frame_rate != 0) {
        KivLog(2, kLogHead, "xGenerateEncodeParamForDS, uplinkbandwidth adjust, uMaxFSCap=", frame_size,
               ", uplinkFPSLimited=", uplink.frame_rate);
    }
    return frame_size;
}

// Keeps the surface's shape. Down to the smallest height the frame size decides; below it, readability does.
Picture ShrinkSurface(const Picture& surface, uint64_t max_frame_size, const ControlInputs& inputs) {
    const uint32_t lowest = xGetMinSourceHeightForDS(inputs);
    const uint32_t highest = xGetMaxSourceHeightForDS(inputs);
    const auto picture_of = [&](uint32_t wanted) {
        const uint32_t height = std::min(std::max(wanted, lowest), highest);
        return MakePicture(
            static_cast<uint64_t>(std::ceil(static_cast<float>(height) * surface.width / surface.height)),
            height);
    };
    const float ideal = std::sqrt(static_cast<float>(max_frame_size) * 256 * surface.height / surface.width);
    Picture picture = picture_of(static_cast<uint32_t>(std::min(ideal, static_cast<float>(highest))));
    for (int32_t i = 0; i < 16 && picture.frame_size > max_frame_size && picture.height > lowest; ++i) {
        picture = picture_of(picture.height - 1);
    }
    return picture;
}

Picture ChoosePicture(const UplinkLimits& uplink, const ControlInputs& inputs,
                      const KivVideoEncCapability& subscription) {
    const Picture surface = MakePicture(inputs.m_nSourceOriginWidth, inputs.m_nSourceOriginHeight);
    const uint64_t max_frame_size = LimitFrameSize(surface, uplink, inputs, subscription);
    const uint64_t highest = xGetMaxSourceHeightForDS(inputs);
    const uint64_t of_highest = FrameSizeInMacroblocks(highest * surface.width / surface.height, highest);
    if (inputs.share.m_bLegacyLandscape) {
        const AreaLimit area = LimitInMacroblocks(std::min(max_frame_size, of_highest));
        const ShareSize& size = FindLandscapeSize(area, kUnlimited, kUnlimited);
        return {size.width, size.height, size.frame_size};
    }
    const bool fits = surface.frame_size <= max_frame_size && max_frame_size <= of_highest;
    return fits ? surface : ShrinkSurface(surface, max_frame_size, inputs);
}

Picture CapSides(const Picture& picture, const ControlInputs& inputs,
                 const KivVideoEncCapability& subscription) {
    uint64_t max_width = subscription.uMaxWidth;
    uint64_t max_height = subscription.uMaxHeight;
    if (inputs.share.m_nConfigWidth != 0 && inputs.share.m_nConfigHeight != 0) {
        max_width = Stricter<uint64_t>(max_width, inputs.share.m_nConfigWidth);
        max_height = Stricter<uint64_t>(max_height, inputs.share.m_nConfigHeight);
    }
    const auto [width, height, frame_size] = picture;
    if (max_width == 0 || max_height == 0 || (width <= max_width && height <= max_height)) return picture;
    return width * max_height > max_width * height ? MakePicture(max_width, height * max_width / width)
                                                   : MakePicture(max_height * width / height, max_height);
}

// What source and receiver allow of a picture. A receiver that states nothing leaves the rate as it is.
void DecidePossibleFrameRate(const Picture& picture, const ControlInputs& inputs,
                             const KivVideoEncCapability& subscription, float& frame_rate) {
    const uint64_t max_mbps = std::min(subscription.uMaxMBPS, inputs.m_bEnable1080p ? 244800u : 122400u);
    const uint64_t cap = std::min<uint64_t>(subscription.uMaxFPS, max_mbps / picture.frame_size);
    if (cap != 0) frame_rate = std::min(inputs.m_fFrameRateMax, static_cast<float>(cap));
}

float LimitFrameRate(float frame_rate, uint32_t height, const UplinkLimits& uplink,
                     const ControlInputs& inputs) {
    const uint32_t by_rule = inputs.FrameRateRule(KIV_RULE_SHARE, height);
    return Stricter(Stricter(frame_rate, static_cast<float>(uplink.frame_rate)), static_cast<float>(by_rule));
}

// The surface's shape within what AV1 takes.
void CapForAV1(const ControlInputs& inputs, ShareDecision& share) {
    if (share.m_nSourceWidth <= kMaxAV1Side && share.m_nSourceHeight <= kMaxAV1Side) return;
    const uint32_t width = std::min(share.m_nSourceWidth, kMaxAV1Side);
    const uint32_t height = std::min(share.m_nSourceHeight, kMaxAV1Side);
    const float ratio =
        static_cast<float>(inputs.m_nSourceOriginWidth) / static_cast<float>(inputs.m_nSourceOriginHeight);
    if (height * ratio > width) {
        share.SetSourceSize(width, static_cast<uint32_t>(width / ratio));
    } else {
        share.SetSourceSize(static_cast<uint32_t>(height * ratio), height);
    }
}

// The capturer may already deliver a smaller picture.
std::pair<uint32_t, uint32_t> SizeToEncode(const ControlInputs& inputs, const ShareDecision& share) {
    const uint32_t width = inputs.share.m_nCaptureSourceWidth;
    const uint32_t height = inputs.share.m_nCaptureSourceHeight;
    if (inputs.share.m_bLegacyLandscape || width == 0 || width > share.m_nSourceWidth ||
        height > share.m_nSourceHeight) {
        return {share.m_nSourceWidth, share.m_nSourceHeight};
    }
    return {EvenSide(width), EvenSide(height)};
}

void GenerateEncodeParamAV1ForDS(const UplinkLimits& uplink, const ControlInputs& inputs,
                                 const KivVideoEncCapability& subscription, EncodeDecision& decision) {
    KivEncodeParam& param = decision.m_CKivEncodeParam;
    CapForAV1(inputs, decision.share);
    const auto [width, height] = SizeToEncode(inputs, decision.share);
    decision.SetSize(0, width, height);
    if (subscription.uMaxFPS != 0) {
        const auto possible = static_cast<float>(std::min(subscription.uMaxFPS, kMaxAV1FrameRate));
        param.encode_frame_rate[0] =
            LimitFrameRate(std::min(possible, inputs.m_fFrameRateMax), height, uplink, inputs);
    }
    TurnIntoAV1(std::min<uint32_t>(subscription.level, kAV1Level50), inputs, subscription, param);
    TraceLegacyAV1Share(decision);
}

}  // namespace

void xGenerateEncodeParamForDSLegacy(const ControlInputs& inputs, const KivVideoEncCapability& subscription,
                                     EncodeDecision& decision) {
    ShareDecision& share = decision.share;
    share.m_bEnableAV1RGB = inputs.m_bWillSendAV1 && inputs.m_nUplinkBandwidth >= kBitrateForRGB;
    const UplinkLimits uplink = GetUplinkLimitsForDS(inputs);
    const Picture picture = CapSides(ChoosePicture(uplink, inputs, subscription), inputs, subscription);
    share.SetSourceSize(picture.width, picture.height);
    const auto [width, height] = SizeToEncode(inputs, share);

    DecidePossibleFrameRate(picture, inputs, subscription, share.m_fPossibleFrameRate);
    share.m_fEncodeFrameRate = LimitFrameRate(share.m_fPossibleFrameRate, height, uplink, inputs);
    if (inputs.FrameRateRule(KIV_RULE_SHARE, height) != 0) {
        decision.m_nMaxOutputFps = static_cast<uint32_t>(share.m_fEncodeFrameRate);
    }
    DecideShareBitrate(width, height, inputs, subscription, decision);
    WriteShareStream(width, height, inputs, subscription, decision);
    if (inputs.m_bWillSendAV1 && subscription.maxPicSize != 0) {
        GenerateEncodeParamAV1ForDS(uplink, inputs, subscription, decision);
    }
}

}  // namespace torva
