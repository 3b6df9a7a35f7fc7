#include "CMFBufferLock.h"

#include "KivSystemObject.h"

namespace torva {

CMFBufferLock::CMFBufferLock(KivPtr<IMFMediaBuffer> buffer) : m_buffer(std::move(buffer)) {
    if (!m_buffer || Lock2D()) return;
    DWORD max_length = 0;
    if (FAILED(m_buffer->Lock(&m_data, &max_length, &m_length))) m_data = nullptr;
}

CMFBufferLock::~CMFBufferLock() {
    if (m_rows) {
        m_rows->Unlock2D();
    } else if (m_data) {
        m_buffer->Unlock();
    }
}

// Only if the rows lie in order and without gaps. All others are copied so by the plain lock.
bool CMFBufferLock::Lock2D() {
    KivPtr<IMF2DBuffer> rows = KivQueryObject<IMF2DBuffer>(m_buffer.Get(), IID_IMF2DBuffer);
    if (!rows) return false;
    const auto sized = KivQueryObject<IMF2DBuffer2>(m_buffer.Get(), IID_IMF2DBuffer2);
    BYTE* start = nullptr;
    const bool has_length =
        sized && SUCCEEDED(sized->Lock2DSize(MF2DBuffer_LockFlags_Read, &m_data, &m_pitch, &start, &m_length));
    if (!has_length && FAILED(rows->Lock2D(&m_data, &m_pitch))) {
        m_data = nullptr;
        return false;
    }
    BOOL contiguous = FALSE;
    if (m_pitch >= 1 && SUCCEEDED(rows->IsContiguousFormat(&contiguous)) && contiguous &&
        (has_length || SUCCEEDED(rows->GetContiguousLength(&m_length)))) {
        m_rows = std::move(rows);
        return true;
    }
    rows->Unlock2D();
    m_data = nullptr;
    return false;
}

}  // namespace torva
