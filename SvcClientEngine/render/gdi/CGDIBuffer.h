#pragma once

#include "HostBitmap.h"

namespace torva {

// A device context in memory with a 32-bit section in it. Both stay as long as the size does.
class CGDIBuffer {
public:
    CGDIBuffer() = default;
    CGDIBuffer(const CGDIBuffer&) = delete;
    CGDIBuffer& operator=(const CGDIBuffer&) = delete;
    ~CGDIBuffer() { Release(); }

    // False: the system has no room for it now. The next call tries again.
    bool Prepare(HDC reference, LONG width, LONG height);
    void Release();
    HDC GetDC() const { return m_dc; }
    void SetStretchMode(int mode);

private:
    void ReleaseSection();

    HDC m_dc = nullptr;
    HGDIOBJ m_first_bitmap = nullptr;  // was in the context when it was made, and goes back before it ends
    KivBitmap m_section;
    LONG m_width = 0, m_height = 0;
    int m_stretch_mode = 0;  // 0: as contexts come
};

}  // namespace torva
