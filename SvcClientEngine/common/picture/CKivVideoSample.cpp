#include "CKivVideoSample.h"

#include <algorithm>

#include "CKivVideoSampleAllocator.h"
#include "KivPictureLayout.h"

namespace torva {

namespace {

uint64_t RoundUp(uint64_t size, uint64_t alignment) {
    return alignment > 1 ? (size + alignment - 1) / alignment * alignment : size;
}

// What a picture needs behind its first byte.
uint64_t GetNeed(const KivPictureLayout& layout, const KivVideoFormat& format) {
    return std::max(layout.extent, layout.pitch * format.height);
}

}  // namespace

CKivVideoSample::CKivVideoSample(uint32_t alignment, CKivVideoSampleAllocator* pool)
    : m_prefix(RoundUp(64, alignment)), m_memory(alignment), m_pool(pool) {}

bool CKivVideoSample::Prepare(const KivVideoFormatEx& format, uint32_t size) {
    ForgetSideData();
    if (!m_memory.Reserve(uint64_t{m_prefix} + size)) return false;
    m_layout.data = m_memory.GetData() + m_prefix;
    LayOut(format, size);
    m_original = m_layout;
    return true;
}

void CKivVideoSample::ForgetSideData() {
    m_side = {};
    m_records.count = 0;
}

// The pool keeps a reference while the sample is free, and hands it to the next user.
void CKivVideoSample::OnLastRelease() {
    BeginAnew();
    m_pool->Recycle(this);
}

KivResult CKivVideoSample::GetBufferSize(uint32_t* size) {
    return Give(size, static_cast<uint32_t>(m_memory.GetSize()));
}
KivResult CKivVideoSample::GetBufferPointer(uint8_t** buffer) {
    return Give(buffer, m_memory.GetData());
}
KivResult CKivVideoSample::GetVideoFormat(KivVideoFormat* format) {
    return Give(format, m_layout.format);
}
KivResult CKivVideoSample::GetDataPointer(uint8_t** data) {
    return Give(data, m_layout.data);
}
KivResult CKivVideoSample::GetPitch(uint32_t* pitch) {
    return Give(pitch, m_layout.pitch);
}
KivResult CKivVideoSample::GetDataLength(uint32_t* length) {
    return Give(length, m_layout.length);
}
KivResult CKivVideoSample::IsPlanar(uint8_t* planar) {
    return Give(planar, m_layout.planar);
}
KivResult CKivVideoSample::GetPlaneCount(uint32_t* count) {
    return Give(count, m_layout.plane_count);
}

KivResult CKivVideoSample::GetPlanePointer(uint8_t** plane, uint32_t index) {
    return index < kKivMaxPlanes ? Give(plane, m_layout.planes[index]) : ZEL_E_INVALIDARG;
}

KivResult CKivVideoSample::GetPlaneStride(uint32_t* stride, uint32_t index) {
    return index < kKivMaxPlanes ? Give(stride, m_layout.strides[index]) : ZEL_E_INVALIDARG;
}

KivResult CKivVideoSample::GetReservedBytes(uint32_t* size) {
    return Give(size, m_prefix);
}

KivResult CKivVideoSample::GetVideoFormatEx(KivVideoFormatEx* format) {
    if (!format) return ZEL_E_INVALIDARG;
    const uint32_t extra = format->format.extra;
    format->format = m_layout.format;
    format->format.extra = extra;
    format->pitch = m_layout.pitch;
    format->planar = m_layout.planar;
    format->plane_count = static_cast<int32_t>(m_layout.plane_count);
    std::copy_n(m_layout.strides.begin(), std::min(m_layout.plane_count, kKivMaxPlanes), format->strides);
    return ZEL_S_OK;
}

KivResult CKivVideoSample::SetVideoFormat(const KivVideoFormat* format) {
    if (!format) return ZEL_E_INVALIDARG;
    const KivVideoFormat& now = m_layout.format;
    if (now.video_type != zel::ZelVideoTypeNone) {
        const bool shrinks =
            format->video_type == now.video_type && format->width <= now.width && format->height <= now.height;
        if (!shrinks) return ZEL_E_INVALIDARG;
        m_layout.format = *format;
        return ZEL_S_OK;
    }
    KivVideoFormatEx wanted{.format = *format, .pitch = m_layout.pitch};
    std::ranges::copy(m_layout.strides, wanted.strides);
    if (KivLayOutPicture(wanted).extent > GetRoom()) return ZEL_E_INVALIDARG;
    LayOut(wanted, m_layout.length);
    m_original = m_layout;
    return ZEL_S_OK;
}

KivResult CKivVideoSample::SetVideoFormatEx(const KivVideoFormatEx* format) {
    if (!format) return ZEL_E_INVALIDARG;
    const uint32_t type = m_layout.format.video_type;
    uint64_t room = GetRoom();
    if (type != zel::ZelVideoTypeNone) {
        if (format->format.video_type != type) return ZEL_E_INVALIDARG;
        room = std::min<uint64_t>(room, m_layout.length);
    }
    const KivPictureLayout layout = KivLayOutPicture(*format);
    if (layout.extent > room) return ZEL_E_INVALIDARG;
    // With odd sizes the rounded pitch can count some bytes that no row has.
    LayOut(*format, static_cast<uint32_t>(std::min(GetNeed(layout, format->format), room)));
    return ZEL_S_OK;
}

KivResult CKivVideoSample::ResetVideoFormatEx(const KivVideoFormatEx* format) {
    if (!format) return ZEL_E_INVALIDARG;
    LayOut(*format, static_cast<uint32_t>(GetNeed(KivLayOutPicture(*format), format->format)));
    return ZEL_S_OK;
}

KivResult CKivVideoSample::SetDataPointer(uint8_t* data) {
    return IsInBuffer(data) ? SetDataPointerRaw(data) : ZEL_E_INVALIDARG;
}

KivResult CKivVideoSample::SetDataLength(uint32_t length) {
    return uint64_t{m_prefix} + length <= m_memory.GetSize() ? SetDataLengthRaw(length) : ZEL_E_INVALIDARG;
}

KivResult CKivVideoSample::SetPlanePointer(uint8_t* plane, uint32_t index) {
    return index < kKivMaxPlanes && IsInBuffer(plane) ? SetPlanePointerRaw(plane, index) : ZEL_E_INVALIDARG;
}

KivResult CKivVideoSample::SetDataPointerRaw(uint8_t* data) {
    m_layout.data = data;
    return ZEL_S_OK;
}

KivResult CKivVideoSample::SetDataLengthRaw(uint32_t length) {
    m_layout.length = length;
    return ZEL_S_OK;
}

KivResult CKivVideoSample::SetPitch(uint32_t pitch) {
    m_layout.pitch = pitch;
    return ZEL_S_OK;
}

KivResult CKivVideoSample::SetPlaneStride(uint32_t stride, uint32_t index) {
    m_layout.strides[index] = stride;
    return ZEL_S_OK;
}

KivResult CKivVideoSample::SetPlanePointerRaw(uint8_t* plane, uint32_t index) {
    m_layout.planes[index] = plane;
    return ZEL_S_OK;
}

KivResult CKivVideoSample::RestoreOriginalLayout() {
    KivVideoFormat format = m_layout.format;  // its time, for one, stays
    format.video_type = m_original.format.video_type;
    format.width = m_original.format.width;
    format.height = m_original.format.height;
    m_layout = m_original;
    m_layout.format = format;
    return ZEL_S_OK;
}

bool CKivVideoSample::IsInBuffer(const uint8_t* position) const {
    const uint8_t* begin = m_memory.GetData();
    return position && position >= begin + m_prefix && position < begin + m_memory.GetSize();
}

// Behind the data pointer. Of a caller's own memory only the length is known.
uint64_t CKivVideoSample::GetRoom() const {
    if (!IsInBuffer(m_layout.data)) return m_layout.length;
    return m_memory.GetData() + m_memory.GetSize() - m_layout.data;
}

void CKivVideoSample::LayOut(const KivVideoFormatEx& format, uint32_t length) {
    m_layout.pitch = format.pitch;
    m_layout.length = length;
    m_layout.format = format.format;
    m_layout.planar = format.planar;
    m_layout.plane_count = static_cast<uint32_t>(format.plane_count);
    m_layout.planes = {};
    std::ranges::copy(format.strides, m_layout.strides.begin());

    const KivPictureLayout layout = KivLayOutPicture(format);
    if (layout.known) {
        m_layout.planar = layout.plane_count != 0;
        m_layout.plane_count = layout.plane_count;
        m_layout.pitch = static_cast<uint32_t>(layout.pitch);
        for (uint32_t i = 0; i < layout.plane_count; ++i) {
            m_layout.planes[i] = m_layout.data + layout.offsets[i];
            m_layout.strides[i] = layout.strides[i];
        }
        if (m_layout.planar) m_layout.pitch = format.format.height ? length / format.format.height : 0;
    }
}

}  // namespace torva
