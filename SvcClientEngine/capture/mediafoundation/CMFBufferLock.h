#pragma once

#include <cstdint>

#include "KivPtr.h"
#include "mfobjects.h"

namespace torva {

// Holds the bytes of one media buffer for a scope.
class CMFBufferLock {
public:
    explicit CMFBufferLock(KivPtr<IMFMediaBuffer> buffer);
    ~CMFBufferLock();
    CMFBufferLock(const CMFBufferLock&) = delete;
    CMFBufferLock& operator=(const CMFBufferLock&) = delete;

    const BYTE* GetData() const { return m_data; }  // null: it can't be locked
    uint32_t GetLength() const { return m_length; }
    // Of the rows, as far as the buffer tells. A negative one: the image's last row comes first.
    int32_t GetPitch() const { return m_pitch; }

private:
    bool Lock2D();

    const KivPtr<IMFMediaBuffer> m_buffer;
    KivPtr<IMF2DBuffer> m_rows;  // while that one is locked
    BYTE* m_data = nullptr;
    DWORD m_length = 0;
    LONG m_pitch = 0;
};

}  // namespace torva
