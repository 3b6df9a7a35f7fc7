/*
 * Turns the set of subscriptions as taken into at most one stream for each resolution class.
 * ValidateSubscription works on a copy: MergeClasses has Classify pick a picture size for each
 * entry, records the class of its VIDs and folds entries of one class together. What is left is
 * written out from the smallest class up, with a downlink estimate where none was reported. Frame
 * rates are aligned last, since that needs the lowest rate of all the streams.
 */
#include <algorithm>

#include "ControlInputs.h"
#include "EncodeControlTrace.h"
#include "EncodeLimits.h"
#include "H264Levels.h"
#include "ResolutionClass.h"
#include "Subscriptions.h"

namespace torva {

namespace {

constexpr uint32_t kMaxFps = 30;
constexpr uint32_t kSmallestStreamBitrate = 100000;
constexpr uint32_t kHighFpsShareMaxBitrate = 4000000;

// Pictures are tried from the largest; the first that a subscription admits decides its class and its size.
struct Fit {
    uint32_t width, height;
    int32_t resolution_class;
    uint32_t encode_width, encode_height;
};
constexpr Fit kFits[] = {
    {1920, 1080, 5, 1920, 1080}, {1280, 720, 4, 1280, 720}, {1152, 648, 4, 1152, 648}, {1024, 576, 3, 960, 540},
    {960, 540, 3, 960, 540},     {896, 504, 3, 960, 540},   {768, 432, 3, 768, 432},   {640, 360, 2, 640, 360},
    {480, 270, 2, 480, 270},     {320, 180, 1, 320, 180},   {160, 90, 0, 160, 90},
};

struct Validation {
    const ControlInputs& inputs;
    bool m_bAV1ForAllStreams;

    // Whether this is the smallest picture that may be sent: whoever admits no larger one gets it nevertheless.
    bool IsFloor(const Fit& fit) const {
        if (inputs.m_eSourceType == KIV_SOURCE_SHARE_HIGH_FPS) return fit.height == 360;
        return fit.height == (inputs.m_bDisable90P ? 180 : 90);
    }
};

// Whether a stream admits a picture. With `adjust` its limits are raised so that it does.
bool xFitSubscription(const Validation& validation, KivVideoEncCapability& stream, uint32_t width,
                      uint32_t height, bool adjust) {
    // Without a level no limit is looked at, so such a stream gets the first entry of kFits,
    // 1920x1080.
    if (LevelIdc(stream.uProfileLevelID) == 0) return true;
    // A limit of 0 means none for width, height, frame size and macroblock rate. Width and height
    // needn't be raised for the floor, as Classify overwrites both.
    if (stream.uMaxWidth != 0 && width > stream.uMaxWidth) return adjust;
    if (stream.uMaxHeight != 0 && height > stream.uMaxHeight) return adjust;

    const auto frame_size = static_cast<uint32_t>(FrameSizeInMacroblocks(width, height));
    const bool too_large = stream.uMaxFS != 0 && frame_size > stream.uMaxFS;
    // The frame rate is held and the picture gives way: at 30 fps, 1280x720 needs 3600 * 30 =
    // 108000 macroblocks a second. A uMaxMBPS of 40500 refuses that and leads down to 768x432,
    // with 1296 * 30 = 38880.
    const bool too_fast = stream.uMaxMBPS != 0 && uint64_t{frame_size} * stream.uMaxFPS > stream.uMaxMBPS;
    if (too_large || too_fast) {
        if (!adjust) return false;
        stream.uMaxFS = frame_size;
        stream.uMaxMBPS = frame_size * stream.uMaxFPS;
        return true;
    }
    // The decoder must hold two pictures.
    if (uint64_t{frame_size} * 6 > uint64_t{stream.uMaxDPB} * 8) return adjust;
    if (stream.uMaxBitRate < kSmallestStreamBitrate) return adjust;
    if (!validation.m_bAV1ForAllStreams || stream.level == 0) return true;

    const uint32_t pixels = width * height;
    if (pixels > stream.maxPicSize || uint64_t{pixels} * stream.uMaxFPS > stream.MaxDecodeRate) {
        if (!adjust) return false;
        stream.maxPicSize = pixels;
        stream.MaxDecodeRate = uint64_t{pixels} * stream.uMaxFPS;
    }
    return true;
}

const Fit& FindFit(const Validation& validation, KivVideoEncCapability& stream) {
    // The result is dereferenced without a check for the end: one entry is the floor, and with
    // `adjust` xFitSubscription returns true on every path. A new floor height in IsFloor
    // therefore needs an entry in kFits.
    return *std::ranges::find_if(kFits, [&](const Fit& fit) {
        return xFitSubscription(validation, stream, fit.width, fit.height, validation.IsFloor(fit));
    });
}

// Gives the stream the size of its class, which it returns.
int32_t Classify(const Validation& validation, KivVideoEncCapability& stream, uint32_t& max_subscribed_size) {
    const ControlInputs& inputs = validation.inputs;
    stream.uMaxFPS = Stricter(stream.uMaxFPS, kMaxFps);  // a set may have come while a screen was shared
    // Must come before the fitting, where a bitrate of 0 would fall below kSmallestStreamBitrate
    // and leave only the floor.
    if (stream.uMaxBitRate == 0) stream.uMaxBitRate = kMaxBitrate;
    // 4K has no class of its own. Whoever admits 3840x2160 admits 1920x1080 too, so the stream is
    // class 5 and only its size differs.
    const bool takes_4k = inputs.toggles.capture_4k_30fps && inputs.m_eSourceType == KIV_SOURCE_VIDEO &&
                          xFitSubscription(validation, stream, 3840, 2160, false);
    const Fit& fit = FindFit(validation, stream);
    stream.uMaxWidth = takes_4k ? 3840 : fit.encode_width;
    stream.uMaxHeight = takes_4k ? 2160 : fit.encode_height;
    if (inputs.m_bEnable3DCapture) stream.uMaxWidth *= 2;
    // Counts the picture that was tested, not the one encoded: a fit of 1024x576 counts 64 * 36 =
    // 2304 macroblocks, and 4K counts as 1920x1080.
    const auto frame_size = static_cast<uint32_t>(FrameSizeInMacroblocks(fit.width, fit.height));
    max_subscribed_size = std::max(max_subscribed_size, frame_size);
    // Without the toggle class 3 joins class 4 but keeps its 960x540, so a merge with a 1280x720
    // entry brings that class down to 960x540.
    return fit.resolution_class == 3 && !inputs.toggles.stream_540p ? 4 : fit.resolution_class;
}

// Streams whose frame rates divide each other can be cut from the same pictures.
void xNormalizeSubscribedFps(std::span<KivVideoEncCapability> streams) {
    if (streams.size() < 2) return;
    const uint32_t lowest = std::ranges::min_element(streams, {}, &KivVideoEncCapability::uMaxFPS)->uMaxFPS;
    for (KivVideoEncCapability& stream : streams) {
        // With a lowest rate of 20, all streams run at 20. With 15, a 30 stays and a 24 becomes
        // 15. With 10, a 30 becomes 24 and the 10 becomes 6; anything under 6 becomes 3.
        if (lowest > 15) {
            stream.uMaxFPS = lowest;
        } else if (lowest == 15) {
            stream.uMaxFPS -= stream.uMaxFPS % 15;
        } else {
            constexpr uint32_t kSteps[] = {48, 24, 12, 6};
            const auto step = std::ranges::find_if(kSteps, [&](uint32_t fps) { return fps <= stream.uMaxFPS; });
            stream.uMaxFPS = step != std::end(kSteps) ? *step : 3;
        }
    }
}

// What a receiver of a class gets as long as nobody reports its downlink.
ClassBitrates GetMaxBitRateForSubscr(const Validation& validation) {
    const ControlInputs& inputs = validation.inputs;
    if (validation.m_bAV1ForAllStreams) return kBoundaryForSubscrAV1;
    ClassBitrates bitrates = GetBoundaryForSubscr(inputs.m_bHigherBRforVideo);
    if (inputs.m_eSourceType == KIV_SOURCE_SHARE_HIGH_FPS && !inputs.m_bEnableHighFidelityHfps) {
        bitrates[kTopClass] = kHighFpsShareMaxBitrate;
    }
    return bitrates;
}

// The subscriptions that are left of a set, by class; null where none is.
using ClassStreams = std::array<KivVideoEncCapability*, kTopClass + 1>;

ClassStreams MergeClasses(const Validation& validation, std::span<KivVideoEncCapability> streams,
                          Subscriptions& subscriptions) {
    // The pointers lead into `streams`, which must outlive the result. The first entry of a class
    // absorbs the later ones.
    ClassStreams merged{};
    for (KivVideoEncCapability& stream : streams) {
        const int32_t resolution_class = Classify(validation, stream, subscriptions.m_nMaxSubscribedFS);
        for (const uint8_t vid : std::span(stream.aVids, stream.uNumVids)) {
            subscriptions.m_mapVidToClass.Set(vid, resolution_class);
        }
        if (KivVideoEncCapability* first = merged[resolution_class]) {
            MergeLimits(*first, stream);
            KivLog(1, kLogHead, "ValidateSubscription()                                ",
                   "Subscription is duplicated, and merge them!");
        } else {
            merged[resolution_class] = &stream;
        }
    }
    return merged;
}

}  // namespace

void ValidateSubscription(const ControlInputs& inputs, Subscriptions& subscriptions) {
    KivSubscribedStreams taken = subscriptions.taken;
    const std::span streams(taken.stStream, taken.uNumStreams);
    const Validation validation{inputs, AllTakeAV1(streams) && inputs.toggles.av1_main_video &&
                                            inputs.toggles.av1_video_simulcast &&
                                            inputs.m_eSourceType == KIV_SOURCE_VIDEO};

    // Cleared before MergeClasses, which only adds to the map and the maximum. Starting again from
    // the reported downlinks drops the estimates of an earlier validation.
    subscriptions.m_mapVidToClass = {};
    subscriptions.m_nMaxSubscribedFS = 0;
    subscriptions.m_nNumberOfAV1Streams = 0;
    subscriptions.m_nDownlinkBandwidth = subscriptions.m_nReportedDownlink;
    KivSubscribedStreams& result = subscriptions.m_sSubscribedStreams;
    result = {};

    const ClassStreams of_class = MergeClasses(validation, streams, subscriptions);
    const ClassBitrates bitrates = GetMaxBitRateForSubscr(validation);
    for (int32_t c = 0; c <= kTopClass; ++c) {
        if (!of_class[c]) continue;
        const auto index = static_cast<int32_t>(result.uNumStreams++);
        result.stStream[index] = *of_class[c];
        // Indexes are dense while classes may have gaps: with classes 1 and 4 only, stream 0
        // carries class 1 and stream 1 class 4.
        subscriptions.m_aSubscrClass[index] = {.requested = c, .actual = c, .stream = index};
        uint32_t& downlink = subscriptions.m_nDownlinkBandwidth[c];
        if (downlink == 0) downlink = std::min(bitrates[c], of_class[c]->uMaxBitRate);
        if (c > 0 && of_class[c]->maxPicSize != 0) ++subscriptions.m_nNumberOfAV1Streams;
    }
    xNormalizeSubscribedFps({result.stStream, result.uNumStreams});
    TraceValidatedSubscriptions(subscriptions);
}

}  // namespace torva
