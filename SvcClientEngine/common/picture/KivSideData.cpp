#include "KivSideData.h"

#include <algorithm>
#include <array>

#include "CKivHeapMem.h"

namespace torva {
namespace {

// No side ends further away than the picture is large.
int32_t Scale(int32_t value, int32_t from, int32_t to) {
    const int64_t scaled = int64_t{value} * to / std::max(from, 1);
    return static_cast<int32_t>(std::clamp<int64_t>(scaled, -to, to));
}

KivRect GetEvenPart(IKivVideoSample* sample) {
    KivVideoFormat format;
    sample->GetVideoFormat(&format);
    return {0, 0, static_cast<int32_t>(format.width & ~1u), static_cast<int32_t>(format.height & ~1u)};
}

// The mask of a picture that covers that place of the whole, and no more. Beyond it nobody is.
bool PlaceMask(const uint8_t* mask, uint32_t width, uint32_t height, const KivRect& whole, const KivRect& place,
               CKivHeapMem& placed) {
    if (!placed.Reserve(uint64_t{width} * height)) return false;
    const double left = 1.0 * place.x * width / place.width, top = 1.0 * place.y * height / place.height;
    const double across = 1.0 * whole.width / place.width, down = 1.0 * whole.height / place.height;
    uint8_t* pixel = placed.GetData();
    for (uint32_t y = 0; y < height; ++y) {
        const double row = (y + 0.5) * down - top;
        for (uint32_t x = 0; x < width; ++x) {
            const double column = (x + 0.5) * across - left;
            const bool covered = row >= 0 && row < height && column >= 0 && column < width;
            *pixel++ = covered ? mask[static_cast<size_t>(row) * width + static_cast<size_t>(column)] : 0;
        }
    }
    return true;
}

void CopyMask(IKivVideoSample* source, IKivVideoSample* destination, const KivRect* place) {
    uint32_t width = 0, height = 0;
    const uint8_t* mask = source->GetMask(&width, &height);
    if (!mask) return;
    CKivHeapMem placed;
    if (place) {
        if (!PlaceMask(mask, width, height, GetEvenPart(destination), *place, placed)) return;
        mask = placed.GetData();
    }
    destination->SaveMask(mask, static_cast<int32_t>(width), static_cast<int32_t>(height));
}

}  // namespace

void KivCopyRectList(IKivVideoSample* source, IKivVideoSample* destination) {
    KivRect rects[kKivMaxSampleRects];
    uint32_t count = kKivMaxSampleRects;
    uint32_t tag = 0;
    if (source->GetRectListA(rects, &count, &tag) != ZEL_S_OK) return;
    destination->SetRectListA(rects, static_cast<int32_t>(count), static_cast<int32_t>(tag));
}

void KivCopyRegions(IKivVideoSample* source, IKivVideoSample* destination, const KivRect* place) {
    const KivRect from = GetEvenPart(source);
    const KivRect to = place ? *place : GetEvenPart(destination);
    std::array<KivRect, kKivMaxSampleRecords> rects;
    const auto fit = [&](uint32_t count) {
        for (uint32_t i = 0; from != to && i < count; ++i) {
            const auto [x, y, width, height] = rects[i];
            rects[i] = {to.x + Scale(x, from.width, to.width), to.y + Scale(y, from.height, to.height),
                        Scale(width, from.width, to.width), Scale(height, from.height, to.height)};
        }
        return static_cast<int32_t>(count);
    };

    uint32_t tag = 0;
    uint32_t count = kKivMaxSampleRects;
    if (source->GetRectListA(rects.data(), &count, &tag) == ZEL_S_OK) {
        destination->SetRectListA(rects.data(), fit(count), static_cast<int32_t>(tag));
    }
    count = kKivMaxSampleRects;
    if (source->GetRectListB(rects.data(), &count, &tag) == ZEL_S_OK) {
        destination->SetRectListB(rects.data(), fit(count), tag);
    }
    count = kKivMaxSampleRecords;
    if (source->GetRecords(rects.data(), &count) == ZEL_S_OK) {
        destination->SetRecords(rects.data(), fit(count));
    }
    KivSampleExtInfo info;
    if (source->GetExtInfo(&info) == ZEL_S_OK) destination->SetExtInfo(&info);
}

void KivCopySideData(IKivVideoSample* source, IKivVideoSample* destination, const KivRect* place) {
    KivCopyRegions(source, destination, place);
    uint8_t user_flag = 0;
    if (source->GetUserFlag(&user_flag) == ZEL_S_OK) destination->SetUserFlag(user_flag);
    KivSharedRegionRecord region;
    if (source->GetImsRectInfo(&region) == ZEL_S_OK) destination->SetImsRectInfo(&region);
    uint32_t ext_flag = 0;
    if (source->GetExtFlag(&ext_flag) == ZEL_S_OK) destination->SetExtFlag(ext_flag);
    CopyMask(source, destination, place);
}

}  // namespace torva
