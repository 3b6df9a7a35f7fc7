/*
 * Keeps the data that goes with a picture beside its pixels, such as rectangle lists, flags, a
 * shared region and a mask, and draws frames into the pixels. Rectangles and masks are copied in,
 * and rectangles are copied out again, while GetMask hands out the stored bytes themselves. Both
 * short lists share one tag, so a tag stored with one list is also what a reader of the other
 * gets. DrawRect splits a frame into four bands, and Paint clips each to the picture.
 */
#include <algorithm>
#include <cstring>

#include "CKivVideoSample.h"
#include "KivLog.h"
#include "KivPictureLayout.h"

namespace torva {

template <uint32_t kRoom>
KivResult CKivVideoSample::RectList<kRoom>::Set(const KivRect* source, int32_t source_count) {
    if (!source) return ZEL_E_INVALIDARG;
    // A count below 0 empties the list, and one above kRoom is cut without an error: with room for
    // 4, a count of 6 stores the first 4.
    count = std::clamp<int32_t>(source_count, 0, kRoom);
    std::copy_n(source, count, rects.begin());
    return ZEL_S_OK;
}

// `out_count` comes in as the room in `out` and goes out as the number copied. With 3 stored, an
// offer of 10 gives 3, and an offer of 2 gives the first 2, still with success.
template <uint32_t kRoom>
KivResult CKivVideoSample::RectList<kRoom>::Get(KivRect* out, uint32_t* out_count) const {
    if (!out || !out_count) return ZEL_E_INVALIDARG;
    *out_count = std::min(*out_count, count);
    std::copy_n(rects.begin(), *out_count, out);
    return ZEL_S_OK;
}

KivResult CKivVideoSample::GetShortList(const ShortList& list, KivRect* rects, uint32_t* count,
                                        uint32_t* tag) const {
    // Checked before the list is read, so that a missing tag leaves the caller's rectangles and
    // count untouched.
    if (!tag) return ZEL_E_INVALIDARG;
    const KivResult result = list.Get(rects, count);
    if (result == ZEL_S_OK) *tag = m_side.list_tag;
    return result;
}

KivResult CKivVideoSample::GetRectListA(KivRect* rects, uint32_t* count, uint32_t* tag) {
    return GetShortList(m_side.list_a, rects, count, tag);
}

KivResult CKivVideoSample::GetRectListB(KivRect* rects, uint32_t* count, uint32_t* tag) {
    return GetShortList(m_side.list_b, rects, count, tag);
}

KivResult CKivVideoSample::SetRectListA(const KivRect* rects, int32_t count, int32_t tag) {
    // A negative tag keeps the stored one, which may have come with list B.
    if (tag >= 0) m_side.list_tag = static_cast<uint32_t>(tag);
    return m_side.list_a.Set(rects, count);
}

KivResult CKivVideoSample::SetRectListB(const KivRect* rects, int32_t count, uint32_t tag) {
    m_side.list_tag = tag;
    return m_side.list_b.Set(rects, count);
}

KivResult CKivVideoSample::GetRectListTag(uint32_t* tag) {
    return Give(tag, m_side.list_tag);
}
KivResult CKivVideoSample::SetRecords(const KivRect* records, int32_t count) {
    return m_records.Set(records, count);
}
KivResult CKivVideoSample::GetRecords(KivRect* records, uint32_t* count) {
    return m_records.Get(records, count);
}
KivResult CKivVideoSample::GetExtInfo(KivSampleExtInfo* info) {
    return Give(info, m_side.ext_info);
}
KivResult CKivVideoSample::SetExtInfo(const KivSampleExtInfo* info) {
    return Take(m_side.ext_info, info);
}
KivResult CKivVideoSample::GetUserFlag(uint8_t* flag) {
    return Give(flag, m_side.user_flag);
}
KivResult CKivVideoSample::SetUserFlag(uint8_t flag) {
    return Take(m_side.user_flag, &flag);
}
KivResult CKivVideoSample::GetExtFlag(uint32_t* flag) {
    return Give(flag, m_side.ext_flag);
}
KivResult CKivVideoSample::SetExtFlag(uint32_t flag) {
    return Take(m_side.ext_flag, &flag);
}

KivResult CKivVideoSample::SetImsRectInfo(const KivSharedRegionRecord* record) {
    if (!record || record->x < 0 || record->y < 0 || record->width < 0 || record->height < 0) {
        return ZEL_E_INVALIDARG;
    }
    m_side.region = *record;
    KivLogThis(3, "CKivVideoSample::SetImsRectInfo ImsShare x:", record->x, " y:", record->y,
               " size:", record->width, " * ", record->height, " ismask ", record->ismask);
    return ZEL_S_OK;
}

KivResult CKivVideoSample::GetImsRectInfo(KivSharedRegionRecord* record) {
    const KivSharedRegionRecord& region = m_side.region;
    // At 0,0 a missing width or height is enough to count as no region, so storing such a record
    // withdraws the one before. A region at 5,0 without width is still returned.
    const bool empty = region.x == 0 && region.y == 0 && (region.width == 0 || region.height == 0);
    if (!record || empty) return ZEL_E_INVALIDARG;
    *record = region;
    KivLogThis(3, "CKivVideoSample::GetImsRectInfo ImsShare x:", region.x, " y:", region.y,
               " size:", region.width, " * ", region.height, " ismask = ", region.ismask);
    return ZEL_S_OK;
}

KivResult CKivVideoSample::SaveMask(const uint8_t* mask, int32_t width, int32_t height) {
    if (!mask || width < 1 || height < 1) {
        KivLog(0, "CKivVideoSample::SaveMask failed");
        return ZEL_E_INVALIDARG;
    }
    // From here on the old mask is gone: if the size is refused or memory runs out, GetMask
    // returns null. The bad arguments turned away above leave the old mask in place.
    m_side.mask_width = m_side.mask_height = 0;
    // In 64 bits, since 65536 * 65536 would wrap to 0 in 32 and pass the check.
    const uint64_t size = uint64_t(width) * height;
    // Filters may read a vector beyond the last byte.
    if (size > kKivMaxPictureSize || !m_mask.Reserve(size + 16)) return ZEL_E_OUTOFMEMORY;
    std::memcpy(m_mask.GetData(), mask, size);
    m_side.mask_width = width;
    m_side.mask_height = height;
    return ZEL_S_OK;
}

const uint8_t* CKivVideoSample::GetMask(uint32_t* width, uint32_t* height) {
    if (width) *width = m_side.mask_width;
    if (height) *height = m_side.mask_height;
    return m_side.mask_width ? m_mask.GetData() : nullptr;
}

KivResult CKivVideoSample::DrawRect(const KivRect* rect) {
    if (!rect) return ZEL_E_INVALIDARG;
    if (m_layout.format.video_type != zel::ZelI420) return ZEL_S_OK;
    // In 64 bits, so that an edge far out can't overflow when the width or the margin of 4 is
    // added.
    const int64_t left = rect->x, right = left + rect->width, top = rect->y, bottom = top + rect->height;
    // Each band reaches 4 pixels to both sides of its edge, 9 in total: x = 10 and width = 20
    // paint columns 6 to 14 and 26 to 34. The small squares outside the corners stay as they are.
    Paint(left - 4, left + 4, top, bottom);
    Paint(right - 4, right + 4, top, bottom);
    Paint(left, right, top - 4, top + 4);
    Paint(left, right, bottom - 4, bottom + 4);
    return ZEL_S_OK;
}

// Both edges belong to the area; what lies outside the picture is left out.
void CKivVideoSample::Paint(int64_t left, int64_t right, int64_t top, int64_t bottom) {
    const int64_t width = m_layout.format.width, height = m_layout.format.height;
    left = std::max<int64_t>(left, 0);
    right = std::min(right, width - 1);
    // Nothing of the area is inside; going on would turn a negative length into a huge one for
    // memset.
    if (left > right) return;
    // The last column of an odd width has no colour of its own.
    const int64_t colour_width = std::min(right / 2, width / 2 - 1) - left / 2 + 1;
    for (int64_t row = std::max<int64_t>(top, 0); row <= std::min(bottom, height - 1); ++row) {
        std::memset(m_layout.planes[0] + row * m_layout.strides[0] + left, 255, right - left + 1);
        // An odd last row has no colour row: with 5 rows, row 4 would need colour row 2, but there
        // are just 0 and 1.
        if (row / 2 >= height / 2 || colour_width <= 0) continue;
        for (uint32_t plane : {1, 2}) {
            std::memset(m_layout.planes[plane] + row / 2 * m_layout.strides[plane] + left / 2, 0, colour_width);
        }
    }
}

}  // namespace torva
