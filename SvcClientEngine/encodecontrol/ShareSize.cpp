/*
 * Finds the encode size of a shared screen under a limit on area and on each side. Depending on a
 * setting, it either picks from a fixed list of landscape sizes or shrinks the surface while
 * roughly keeping its shape. Shrinking handles the side limits first and the area second, because
 * H.264 counts whole macroblocks and a size that fits by pixels may still be refused. Separate
 * helpers give the source height range and the limits for a weak uplink.
 */
#include "ShareSize.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "ControlInputs.h"
#include "EncodeControlTrace.h"
#include "EncodeLimits.h"

namespace torva {

namespace {

// Must stay sorted from large to small, since the first size that fits is taken. The last column
// counts whole macroblocks: 1920x1080 is 120 * 68 = 8160.
constexpr ShareSize kLandscapeSizes[] = {
    {1920, 1200, 9000}, {1920, 1080, 8160}, {1280, 720, 3600}, {1024, 576, 2304}, {832, 468, 1560},
    {768, 432, 1296},   {640, 360, 920},    {480, 270, 510},   {320, 180, 240},   {160, 90, 60},
};

// Keeps the surface's shape while it takes off what the limits forbid.
ShareSize ShrinkSurface(const AreaLimit& area, uint32_t max_width, uint32_t max_height,
                        const ControlInputs& inputs) {
    uint32_t width = inputs.m_nSourceOriginWidth;
    uint32_t height = inputs.m_nSourceOriginHeight;
    const float ratio = static_cast<float>(width) / static_cast<float>(height);
    if (width > max_width || height > max_height) {
        // The side that is further over its limit decides. A 2560x1280 surface within 1920x1080
        // has ratio 2 against 1.78, so width binds and the result is 1920x960.
        if (double{ratio} > double(max_width) / max_height) {
            width = max_width;
            height = static_cast<uint32_t>(static_cast<float>(max_width) / ratio);
        } else {
            width = static_cast<uint32_t>(static_cast<float>(max_height) * ratio);
            height = max_height;
        }
    }
    width = EvenSide(width);
    height = EvenSide(height);
    if (!area.Admits(width, height)) {
        const float ideal = std::floor(std::sqrt(static_cast<float>(area.pixels) * ratio));
        // The height at which a picture one block wide uses up the area; it caps very narrow
        // surfaces.
        const auto highest = static_cast<float>(area.pixels / area.block);
        width = EvenSide(static_cast<uint32_t>(ideal));
        height = EvenSide(static_cast<uint32_t>(std::min(std::ceil(ideal / ratio), highest)));
    }
    // Rounding up to blocks can still exceed the area. For 900 macroblocks and ratio 2 the
    // estimate is 678x338, counted as 43 * 22 = 946; the loop stops at 672x336, counted as 42 * 21
    // = 882.
    while (!area.Admits(width, height) && height > 2) {
        --height;
        width = EvenSide(static_cast<uint32_t>(std::ceil(static_cast<float>(height) * ratio)));
    }
    // A surface of a few lines keeps two, which must not make it wider than allowed.
    const uint64_t widest = area.pixels / area.RoundUp(height) / area.block * area.block;
    width = EvenSide(static_cast<uint32_t>(std::min<uint64_t>({width, max_width, widest})));
    height = EvenSide(height);
    // Divides the plain area by 256 and rounds up, so 1920x1080 gives 8100 here but 8160 in the
    // table.
    const float macroblocks = static_cast<float>(height) * static_cast<float>(width) * 0.00390625f;
    return {width, height, static_cast<uint32_t>(std::ceil(macroblocks))};
}

}  // namespace

uint32_t xGetMinSourceHeightForDS(const ControlInputs& inputs) {
    return std::min(inputs.m_nSourceOriginHeight, inputs.share.m_nSourceDownSampleMinHeight);
}

uint32_t xGetMaxSourceHeightForDS(const ControlInputs& inputs) {
    // A configured maximum of 0 sets no limit here, whereas a configured minimum of 0 stays 0.
    return Stricter(inputs.m_nSourceOriginHeight, inputs.share.m_nSourceDownSampleMaxHeight);
}

const ShareSize& FindLandscapeSize(const AreaLimit& area, uint32_t max_width, uint32_t max_height) {
    const auto fits = [&](const ShareSize& size) {
        return area.Admits(size.width, size.height) && size.width <= max_width && size.height <= max_height;
    };
    const auto found = std::ranges::find_if(kLandscapeSizes, fits);
    // The smallest size is returned even when it does not fit, so callers always get a picture.
    return found != std::end(kLandscapeSizes) ? *found : *std::rbegin(kLandscapeSizes);
}

ShareSize GetEncodeWidthHeightForDS(AreaLimit area, uint32_t max_width, uint32_t max_height,
                                    const ControlInputs& inputs) {
    // One macroblock at least, so that a 2x2 picture is admitted even when whole blocks are
    // counted.
    area.pixels = std::max<uint64_t>(area.pixels, 256);
    const ShareSize size = inputs.share.m_bLegacyLandscape ? FindLandscapeSize(area, max_width, max_height)
                                                           : ShrinkSurface(area, max_width, max_height, inputs);
    TraceShareSize(size, area, max_width, max_height, inputs);
    return size;
}

UplinkLimits GetUplinkLimitsForDS(const ControlInputs& inputs) {
    const uint32_t uplink = inputs.m_nUplinkBandwidth;
    if (!inputs.share.m_bEnableChangeSharingResolutionForUplink || uplink >= 1000000) return {};
    // An uplink of 500000 falls in the middle band: 8160 macroblocks at 5 frames a second.
    return {.frame_size = uplink >= 870000 ? 34560u : uplink >= 435000 ? 8160u : 3600u, .frame_rate = 5};
}

}  // namespace torva
