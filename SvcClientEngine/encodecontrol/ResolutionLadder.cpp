/*
 * Chooses the picture of an H.264 stream from a ladder of ten sizes. Bitrate, receiver capability,
 * class constraint and machine each name the highest rung they permit, and the lowest of these
 * wins. The four are stored in the decision before they are combined, so the statistics can show
 * which one held the stream back. The winning rung then becomes a share or a camera format, whose
 * frame rate follows from the bitrate and not from the rung.
 */
#include "ResolutionLadder.h"

#include <algorithm>

#include "ControlInputs.h"
#include "EncodeControlTrace.h"
#include "EncodeDecision.h"
#include "KivSubscribedStreams.h"

namespace torva {

namespace {

constexpr int32_t kTopRung = kResolutionLadder.size() - 1;

int32_t RungByBitrate(uint32_t bitrate) {
    // Finds the first boundary strictly above the bitrate, so 200000 already reaches rung 2. From
    // 12000000 on there is none, and the result is held at the top rung.
    const auto above = std::ranges::upper_bound(kResolutionLadder, bitrate, {}, &ResolutionRung::boundary);
    return std::min(static_cast<int32_t>(above - kResolutionLadder.begin()), kTopRung);
}

int32_t RungByCapability(const KivVideoEncCapability& demand) {
    for (int32_t rung = kTopRung; rung > 0; --rung) {
        const uint32_t pixels = kResolutionLadder[rung].width * kResolutionLadder[rung].height;
        // Both picture size and pixel rate must fit, and 64 bits keep the products from
        // overflowing. With 3600 macroblocks and 108000 a second, 1280x720 at 30 just fits. Rung 0
        // is the answer even if nothing fits.
        if (pixels <= uint64_t{demand.uMaxFS} * 256 &&
            uint64_t{pixels} * demand.uMaxFPS <= uint64_t{demand.uMaxMBPS} * 256) {
            return rung;
        }
    }
    return 0;
}

// When the uplink has fallen, the encoder may know that the content of the first stream does with less than the
// ladder says.
int32_t RungByModel(int32_t rung, int32_t stream, uint32_t bitrate, const ControlInputs& inputs) {
    if (!inputs.m_bUplinkFell || stream != 0 || inputs.m_eSourceType != KIV_SOURCE_VIDEO) return rung;
    // Tries one rung higher first, then the rung itself, so the model never lowers the choice. It
    // does not lift rung 8 to 9. A limit of 0 is skipped as no prediction.
    for (int32_t predicted = rung < 8 ? rung + 1 : rung; predicted >= rung; --predicted) {
        const uint32_t lowest = inputs.m_aModelLowLimitBitrate[stream][predicted];
        if (lowest == 0 || lowest > bitrate) continue;
        TraceModelStep(bitrate, rung, predicted, lowest);
        return predicted;
    }
    return rung;
}

// Below 640x360 the frame rate grows with the bitrate in a few steps for each rung.
uint32_t FrameRateByBitrate(uint32_t bitrate) {
    struct Rate {
        int32_t rung;
        uint32_t lowest;
        uint32_t step;
        uint32_t steps;
    };
    constexpr Rate kRates[] = {{1, 15, 3, 4}, {2, 15, 4, 4}, {3, 24, 6, 2}};
    if (bitrate < kResolutionLadder[0].boundary) return 15;
    for (const Rate& rate : kRates) {
        const uint32_t from = kResolutionLadder[rate.rung - 1].boundary;
        const uint32_t to = kResolutionLadder[rate.rung].boundary;
        // Multiplies before the integer division, which yields the whole step. At 150000 on rung 1
        // this is 4 * 50000 / 100000 = 2, so 15 + 3 * 2 = 21 frames.
        if (bitrate < to) return rate.lowest + rate.step * (rate.steps * (bitrate - from) / (to - from));
    }
    return 30;
}

PictureFormat ShareFormat(int32_t rung, const KivVideoEncCapability& demand) {
    // A share does not go below rung 3, 640x360, whatever the limits said.
    const ResolutionRung& size = kResolutionLadder[std::max(rung, 3)];
    const uint32_t frame_rate = demand.uMaxBitRate <= 64000 ? 15 : 30;
    return {size.width, size.height, static_cast<float>(std::min(frame_rate, demand.uMaxFPS))};
}

PictureFormat CameraFormat(int32_t rung, const KivVideoEncCapability& demand, const ControlInputs& inputs) {
    auto [width, height, boundary] = kResolutionLadder[rung];
    if (inputs.m_bEnable3DCapture) width *= 2;
    // Rungs 5 and 6 both become 960x540, so bitrates moving between them do not change the size.
    if (height == 504 || height == 576) {
        KivLog(2, "CKivEncodeControllerSimul::xCalculateResFps(), will CombineTo540p, old nWidth = ", width,
               ", nHeight = ", height);
        width = 960;
        height = 540;
    }
    return {width, height,
            static_cast<float>(std::min(FrameRateByBitrate(demand.uMaxBitRate), demand.uMaxFPS))};
}

}  // namespace

PictureFormat xCalculateResFps(int32_t stream, const KivVideoEncCapability& demand, int32_t constraint,
                               const ControlInputs& inputs, EncodeDecision& decision) {
    const StreamRungs rungs = {
        .by_bitrate = RungByModel(RungByBitrate(demand.uMaxBitRate), stream, demand.uMaxBitRate, inputs),
        .by_capability = RungByCapability(demand),
        .by_constraint = kTopRungOfClass[constraint],
        .by_machine = inputs.m_iDPCMaxResIdx,
    };
    decision.m_aStreamRungs[stream] = rungs;
    const int32_t allowed =
        std::min({rungs.by_bitrate, rungs.by_capability, rungs.by_constraint, rungs.by_machine});
    // Applied after the minimum, so rung 1 is used even where a limit allowed only rung 0.
    const int32_t rung = std::max(allowed, inputs.m_bDisable90P ? 1 : 0);
    return inputs.m_eSourceType == KIV_SOURCE_SHARE_HIGH_FPS ? ShareFormat(rung, demand)
                                                             : CameraFormat(rung, demand, inputs);
}

}  // namespace torva
