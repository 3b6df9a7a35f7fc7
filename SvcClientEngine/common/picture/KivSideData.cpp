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

// Which points of a mask lie behind those of the new one, along a side.
class MaskSide {
public:
    MaskSide(int64_t points, int64_t picture, int64_t begin, int64_t length)
        : m_step((picture << kFraction) / std::max<int64_t>(length, 1)),
          m_first(m_step / 2 - (begin * points << kFraction) / std::max<int64_t>(length, 1)),
          m_points(points) {}

    // False: the old picture doesn't reach there.
    bool Find(int64_t point, int64_t* found) const {
        *found = (m_first + point * m_step) >> kFraction;
        return *found >= 0 && *found < m_points;
    }

private:
    static constexpr int kFraction = 16;
    const int64_t m_step, m_first, m_points;
};

// The mask has as many points as before. Nobody is where the old picture wasn't.
void PlaceMask(const uint8_t* mask, int64_t width, int64_t height, const KivRect& picture, const KivRect& place,
               uint8_t* placed) {
    const MaskSide across(width, picture.width, place.x, place.width);
    const MaskSide down(height, picture.height, place.y, place.height);
    for (int64_t y = 0, row = 0, column = 0; y < height; ++y) {
        const bool has_row = down.Find(y, &row);
        for (int64_t x = 0; x < width; ++x) {
            *placed++ = has_row && across.Find(x, &column) ? mask[row * width + column] : 0;
        }
    }
}

void CopyMask(IKivVideoSample* source, IKivVideoSample* destination, const KivRect* place) {
    uint32_t width = 0, height = 0;
    const uint8_t* mask = source->GetMask(&width, &height);
    if (!mask) return;
    thread_local CKivHeapMem placed;  // kept, as each picture brings a mask
    if (place) {
        if (!placed.Reserve(uint64_t{width} * height)) return;
        PlaceMask(mask, width, height, GetEvenPart(destination), *place, placed.GetData());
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
