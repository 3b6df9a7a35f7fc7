#include "CMyGrabMediaSample.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

#include "CMyGrabSampleAllocator.h"

namespace torva {

namespace {

constexpr DWORD kMediaTimeValid = 0x20;
constexpr DWORD kSettableFlags = AM_SAMPLE_SPLICEPOINT | AM_SAMPLE_PREROLL | AM_SAMPLE_DATADISCONTINUITY |
                                 AM_SAMPLE_TYPECHANGED | AM_SAMPLE_TIMEVALID | AM_SAMPLE_STOPVALID | 0xC0;

// How much of the record its sender knew.
class CKnownFields {
public:
    CKnownFields(DWORD size, const BYTE* record) : m_size(std::min<DWORD>(size, sizeof(m_record))) {
        std::memcpy(&m_record, record, m_size);
    }

    template <class Field>
    bool Has(Field AM_SAMPLE2_PROPERTIES::*field) const {
        const auto* end = reinterpret_cast<const BYTE*>(&(m_record.*field) + 1);
        return end - reinterpret_cast<const BYTE*>(&m_record) <= static_cast<ptrdiff_t>(m_size);
    }
    template <class Field>
    void CopyTo(Field& target, Field AM_SAMPLE2_PROPERTIES::*field) const {
        if (Has(field)) target = m_record.*field;
    }
    const AM_SAMPLE2_PROPERTIES& operator*() const { return m_record; }

private:
    AM_SAMPLE2_PROPERTIES m_record{};
    const DWORD m_size;
};

}  // namespace

void CMyGrabMediaSample::HandOut(KivPtr<IKivVideoSample> sample) {
    m_sample = std::move(sample);
    m_length = m_size;
    m_references = 1;
}

HRESULT CMyGrabMediaSample::QueryInterface(REFIID id, void** out) {
    if (!out) return E_POINTER;
    if (id == IID_IKivVideoSampleProxy) return GetInterface(static_cast<IKivVideoSampleProxy*>(this), out);
    if (id == IID_IMediaSample || id == IID_IMediaSample2 || id == IID_IUnknown)
        return GetInterface(static_cast<IMediaSample2*>(this), out);
    *out = nullptr;
    return E_NOINTERFACE;
}

ULONG CMyGrabMediaSample::Release() {
    const ULONG left = --m_references;
    if (left != 0) return left;
    m_type.reset();
    m_flags = m_type_specific_flags = m_stream_id = 0;
    m_allocator.ReleaseBuffer(this);
    return 0;
}

HRESULT CMyGrabMediaSample::GetPointer(BYTE** buffer) {
    if (!buffer) return E_POINTER;
    return m_sample->GetDataPointer(buffer) == ZEL_S_OK ? S_OK : E_FAIL;
}

HRESULT CMyGrabMediaSample::GetTime(REFERENCE_TIME* start, REFERENCE_TIME* end) {
    if (!start || !end) return E_POINTER;
    if (!(m_flags & (AM_SAMPLE_TIMEVALID | AM_SAMPLE_STOPVALID))) return VFW_E_SAMPLE_TIME_NOT_SET;
    const bool has_end = (m_flags & AM_SAMPLE_STOPVALID) != 0;
    *start = m_start;
    *end = has_end ? m_end : m_start + 1;
    return has_end ? S_OK : VFW_S_NO_STOP_TIME;
}

HRESULT CMyGrabMediaSample::SetTime(REFERENCE_TIME* start, REFERENCE_TIME* end) {
    Mark(AM_SAMPLE_TIMEVALID, start != nullptr);
    Mark(AM_SAMPLE_STOPVALID, start && end);
    if (start) m_start = *start;
    if (start && end) m_end = *end;
    return S_OK;
}

HRESULT CMyGrabMediaSample::SetActualDataLength(LONG length) {
    if (length > m_size) return VFW_E_BUFFER_OVERFLOW;
    m_length = length;
    return S_OK;
}

HRESULT CMyGrabMediaSample::GetMediaType(AM_MEDIA_TYPE** type) {
    if (!type) return E_POINTER;
    *type = m_type ? CreateMediaType(m_type.get()) : nullptr;
    if (!m_type) return S_FALSE;
    return *type ? S_OK : E_OUTOFMEMORY;
}

HRESULT CMyGrabMediaSample::SetMediaType(AM_MEDIA_TYPE* type) {
    m_type.reset(type ? CreateMediaType(type) : nullptr);
    Mark(AM_SAMPLE_TYPECHANGED, m_type != nullptr);
    return type && !m_type ? E_OUTOFMEMORY : S_OK;
}

HRESULT CMyGrabMediaSample::GetMediaTime(LONGLONG* start, LONGLONG* end) {
    if (!start || !end) return E_POINTER;
    if (!(m_flags & kMediaTimeValid)) return VFW_E_MEDIA_TIME_NOT_SET;
    *start = m_media_start;
    *end = m_media_end;
    return S_OK;
}

HRESULT CMyGrabMediaSample::SetMediaTime(LONGLONG* start, LONGLONG* end) {
    if (start && !end) return E_POINTER;
    Mark(kMediaTimeValid, start != nullptr);
    if (start) {
        m_media_start = *start;
        m_media_end = *end;
    }
    return S_OK;
}

HRESULT CMyGrabMediaSample::GetProperties(DWORD size, BYTE* properties) {
    if (size == 0) return S_OK;
    if (!properties) return E_POINTER;
    AM_SAMPLE2_PROPERTIES record{};
    if (FAILED(GetPointer(&record.pbBuffer))) return E_FAIL;
    record.cbData = std::min<DWORD>(size, sizeof(record));
    record.dwTypeSpecificFlags = m_type_specific_flags;
    record.dwSampleFlags = m_flags & ~kMediaTimeValid;
    record.lActual = m_length;
    record.tStart = m_start;
    record.tStop = m_end;
    record.dwStreamId = m_stream_id;
    record.pMediaType = m_type.get();
    record.cbBuffer = m_size;
    std::memcpy(properties, &record, record.cbData);
    return S_OK;
}

// Takes over all that the record holds, or nothing.
HRESULT CMyGrabMediaSample::SetProperties(DWORD size, const BYTE* properties) {
    using Record = AM_SAMPLE2_PROPERTIES;
    DWORD told_size = 0;
    if (size < sizeof(told_size)) return S_OK;
    if (!properties) return E_POINTER;
    BYTE* buffer = nullptr;
    if (FAILED(GetPointer(&buffer))) return E_FAIL;
    std::memcpy(&told_size, properties, sizeof(told_size));
    if (std::max(size, told_size) > sizeof(Record)) return E_INVALIDARG;
    const CKnownFields known(std::min(size, told_size), properties);
    const Record& record = *known;

    const DWORD flags = record.dwSampleFlags;
    const bool lacks_times =
        (flags & AM_SAMPLE_TIMEVALID) && !(m_flags & AM_SAMPLE_TIMEVALID) && !known.Has(&Record::tStop);
    if ((flags & ~kSettableFlags) != 0 || lacks_times) return E_INVALIDARG;
    if (record.pbBuffer && record.pbBuffer != buffer) return E_INVALIDARG;
    if (record.cbBuffer != 0 && (record.cbBuffer != m_size || record.cbBuffer < record.lActual))
        return E_INVALIDARG;
    if (known.Has(&Record::lActual) && record.lActual > m_size) return E_INVALIDARG;
    if (known.Has(&Record::pMediaType) && (flags & AM_SAMPLE_TYPECHANGED)) {
        if (!record.pMediaType) return E_POINTER;
        OwnedType type(CreateMediaType(record.pMediaType));
        if (!type) return E_OUTOFMEMORY;
        m_type = std::move(type);
    }

    known.CopyTo(m_stream_id, &Record::dwStreamId);
    if (known.Has(&Record::dwSampleFlags)) m_flags = flags | (m_flags & kMediaTimeValid);
    known.CopyTo(m_type_specific_flags, &Record::dwTypeSpecificFlags);
    known.CopyTo(m_length, &Record::lActual);
    known.CopyTo(m_end, &Record::tStop);
    known.CopyTo(m_start, &Record::tStart);
    return Mark(AM_SAMPLE_TYPECHANGED, m_type != nullptr);
}

HRESULT CMyGrabMediaSample::GetVideoSample(IKivVideoSample** sample) {
    if (!sample) return E_POINTER;
    *sample = KivPtr(m_sample).Detach();
    return S_OK;
}

HRESULT CMyGrabMediaSample::Mark(DWORD flag, bool on) {
    m_flags = on ? m_flags | flag : m_flags & ~flag;
    return S_OK;
}

}  // namespace torva
