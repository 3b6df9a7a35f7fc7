#include "AmdSettings.h"

#include <algorithm>

#include "KivString.h"

namespace torva {
namespace {

constexpr int32_t kRateControl = 1;
constexpr int32_t kRateControlOfShares = 4;
constexpr uint32_t kLargestSingleSlice = 196;  // rows

}  // namespace

AmdSettings GetAmdSettings(const KivHWSettings& settings, const AmdSettings& current) {
    AmdSettings result = current;
    result.size = settings.size;
    result.frame_rate = std::max(static_cast<int32_t>(settings.frame_rate), 1);
    result.bitrate = settings.bitrate;
    result.slices = settings.size.height <= kLargestSingleSlice ? 1 : 4;
    result.temporal_layers = static_cast<int32_t>(settings.temporal_layers);
    result.rate_control = settings.source_type == KIV_SOURCE_SHARE ? kRateControlOfShares : kRateControl;
    const auto set_quantisers = [&](int32_t min, int32_t max) {
        result.min_qp = min;
        result.max_qp = max;
    };
    switch (settings.source_type) {
        case KIV_SOURCE_VIDEO:
            set_quantisers(22, 35);
            break;
        case KIV_SOURCE_SVS:
            set_quantisers(26, 36);
            break;
        case KIV_SOURCE_SHARE:
            set_quantisers(22, 31);
            break;
        case KIV_SOURCE_SHARE_HIGH_FPS:
            set_quantisers(22, 38);
            break;
    }
    return result;
}

std::span<const WCHAR* const> GetAmdBitrateNames(int32_t temporal_layers) {
    static constexpr const WCHAR* kWhole[] = {KIV_W("TargetBitrate")};
    static constexpr const WCHAR* kLayers[] = {
        KIV_W("TL4.QL0.TargetBitrate"), KIV_W("TL3.QL0.TargetBitrate"), KIV_W("TL2.QL0.TargetBitrate"),
        KIV_W("TL1.QL0.TargetBitrate"), KIV_W("TL0.QL0.TargetBitrate"),
    };
    if (temporal_layers == 1) return kWhole;
    if (temporal_layers < 1 || temporal_layers > 5) return {};
    return std::span(kLayers).last(temporal_layers);
}

}  // namespace torva
