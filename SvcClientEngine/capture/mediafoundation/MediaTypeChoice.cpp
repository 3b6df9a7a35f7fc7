#include "MediaTypeChoice.h"

#include <algorithm>
#include <limits>
#include <tuple>

#include "KivFrameRate.h"
#include "KivMFPlatform.h"

namespace torva {

namespace {

constexpr float kUsualRate = 30;  // for those who ask for none

std::optional<float> ReadRate(IMFMediaType& type, const GUID& key) {
    UINT64 ratio = 0;
    if (FAILED(type.GetUINT64(key, &ratio)) || static_cast<uint32_t>(ratio) == 0) return std::nullopt;
    return static_cast<float>(ratio >> 32) / static_cast<float>(static_cast<uint32_t>(ratio));
}

struct Range {
    float min, max;
};
Range GetRange(const KivMFMediaType& type) {
    if (type.min_rate && type.max_rate) return {*type.min_rate, *type.max_rate};
    return {0, type.nominal_rate.value_or(std::numeric_limits<float>::max())};
}

}  // namespace

KivMFMediaType KivReadMediaType(IMFMediaType& type) {
    KivMFMediaType read;
    UINT64 size = 0;
    UINT32 stride = 0;
    type.GetGUID(MF_MT_SUBTYPE, &read.subtype);
    type.GetUINT64(MF_MT_FRAME_SIZE, &size);
    read.video_type = KivMFSubtypeToVideoType(read.subtype);
    read.width = static_cast<uint32_t>(size >> 32);
    read.height = static_cast<uint32_t>(size);
    read.bottom_up = read.height > INT32_MAX;  // drivers tell it by a negative height, or by the stride
    if (read.bottom_up) read.height = 0 - read.height;
    if (SUCCEEDED(type.GetUINT32(MF_MT_DEFAULT_STRIDE, &stride)))
        read.bottom_up = static_cast<int32_t>(stride) < 0;
    read.min_rate = ReadRate(type, MF_MT_FRAME_RATE_RANGE_MIN);
    read.max_rate = ReadRate(type, MF_MT_FRAME_RATE_RANGE_MAX);
    read.nominal_rate = ReadRate(type, MF_MT_FRAME_RATE);
    return read;
}

KivCameraCapability KivGetCapability(const KivMFMediaType& type) {
    const float max_rate = type.max_rate.value_or(0);
    return {type.video_type, type.width, type.height, type.min_rate.value_or(0),
            max_rate < 1 ? type.nominal_rate.value_or(max_rate) : max_rate};
}

KivMFChoice KivChooseMediaType(const std::vector<KivMFMediaType>& types, const KivVideoFormat& wanted) {
    std::optional<KivMFChoice> best;
    std::tuple<float, bool, float, size_t> least_flaws;  // the first that differs decides
    std::optional<size_t> first;
    const float rate = wanted.frame_rate > 0 ? wanted.frame_rate : kUsualRate;
    for (size_t i = 0; i < types.size(); ++i) {
        const KivMFMediaType& type = types[i];
        if (type.video_type == zel::ZelVideoTypeNone) continue;
        if (!first) first = i;
        if (type.width != wanted.width || type.height != wanted.height) continue;
        const auto [min, max] = GetRange(type);
        const float nearest = std::max(min, std::min(rate, max));
        const float distance = KivGetRateDistance(nearest, rate);
        const bool exact = distance == 0 && type.video_type == wanted.video_type;
        // The first of several alike, but the last of those that have the rate in another video type.
        const size_t order = distance == 0 && !exact ? types.size() - i : i;
        const float own_distance = KivGetRateDistance(type.nominal_rate.value_or(0), nearest);
        const std::tuple flaws(distance, !exact, own_distance, order);
        if (best && least_flaws < flaws) continue;
        best = {i, nearest, exact};
        least_flaws = flaws;
    }
    return best.value_or(KivMFChoice{first.value_or(0)});
}

void KivSetFrameRate(IMFMediaType& type, float frame_rate) {
    constexpr uint32_t kDenominator = 1000;
    const auto numerator = static_cast<uint32_t>(std::min(frame_rate, 1e6f) * kDenominator);
    type.SetUINT64(MF_MT_FRAME_RATE, UINT64{numerator} << 32 | kDenominator);
}

}  // namespace torva
