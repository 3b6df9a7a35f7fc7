#include "CPictureBuffer.h"

#include "mferror.h"

namespace {

constexpr uint32_t kGap = 64;

HRESULT Show(std::vector<uint8_t>& bytes, BYTE** data, DWORD* max_length, DWORD* current_length) {
    *data = bytes.data();
    if (max_length) *max_length = static_cast<DWORD>(bytes.size());
    if (current_length) *current_length = static_cast<DWORD>(bytes.size());
    return S_OK;
}

std::vector<uint8_t> AddGaps(const std::vector<uint8_t>& bytes, const CPictureRows::Shape& shape,
                             uint32_t pitch) {
    std::vector<uint8_t> padded;
    for (size_t at = 0, row = 0; at < bytes.size(); ++row) {
        const bool halved = shape.halved && row >= shape.rows;
        const size_t length = halved ? (shape.pitch + 1) / 2 : shape.pitch;
        padded.insert(padded.end(), bytes.begin() + at, bytes.begin() + at + length);
        padded.resize(padded.size() + (halved ? pitch / 2 : pitch) - length);
        at += length;
    }
    return padded;
}

}  // namespace

HRESULT CPictureBuffer::Lock(BYTE** data, DWORD* max_length, DWORD* current_length) {
    return Show(m_bytes, data, max_length, current_length);
}

void* CPictureBuffer::Find(REFIID id) {
    return id == IID_IUnknown || id == IID_IMFMediaBuffer ? static_cast<IMFMediaBuffer*>(this) : nullptr;
}

CPictureRows::CPictureRows(std::vector<uint8_t> bytes, const Shape& shape)
    : m_shape(shape), m_bytes(std::move(bytes)), m_pitch(shape.pitch) {
    if (!shape.padded) return;
    m_pitch = (shape.pitch + kGap) / kGap * kGap;
    m_padded = AddGaps(m_bytes, shape, m_pitch);
}

HRESULT CPictureRows::Lock(BYTE** data, DWORD* max_length, DWORD* current_length) {
    if (m_shows_rows) return MF_E_INVALIDREQUEST;
    return Show(m_bytes, data, max_length, current_length);
}

HRESULT CPictureRows::Lock2D(BYTE** first_row, LONG* pitch) {
    BYTE* start = nullptr;
    DWORD length = 0;
    return Lock2DSize(MF2DBuffer_LockFlags_Read, first_row, pitch, &start, &length);
}

HRESULT CPictureRows::Lock2DSize(MF2DBuffer_LockFlags, BYTE** first_row, LONG* pitch, BYTE** start,
                                 DWORD* length) {
    std::vector<uint8_t>& rows = m_padded.empty() ? m_bytes : m_padded;
    *start = *first_row = rows.data();
    *length = static_cast<DWORD>(rows.size());
    *pitch = static_cast<LONG>(m_pitch);
    if (m_shape.bottom_up) {
        *first_row += size_t{m_pitch} * (m_shape.rows - 1);
        *pitch = -*pitch;
    }
    m_shows_rows = true;
    return S_OK;
}

HRESULT CPictureRows::Unlock2D() {
    m_shows_rows = false;
    return S_OK;
}

HRESULT CPictureRows::IsContiguousFormat(BOOL* is_contiguous) {
    *is_contiguous = m_padded.empty();
    return S_OK;
}

HRESULT CPictureRows::GetContiguousLength(DWORD* length) {
    *length = static_cast<DWORD>(m_bytes.size());
    return S_OK;
}

void* CPictureRows::Find(REFIID id) {
    if (id == IID_IMF2DBuffer || id == IID_IMF2DBuffer2) return static_cast<IMF2DBuffer2*>(this);
    return id == IID_IUnknown || id == IID_IMFMediaBuffer ? static_cast<IMFMediaBuffer*>(this) : nullptr;
}
