#include "CGDIBuffer.h"

#include <utility>

namespace torva {

bool CGDIBuffer::Prepare(HDC reference, LONG width, LONG height) {
    if (m_section && m_width == width && m_height == height) return true;
    if (!m_dc) {
        m_dc = CreateCompatibleDC(reference);
        if (!m_dc) return false;
        if (m_stretch_mode != 0) SetStretchBltMode(m_dc, m_stretch_mode);
    }
    ReleaseSection();
    BITMAPINFO info{};
    info.bmiHeader.biSize = sizeof(info.bmiHeader);
    info.bmiHeader.biWidth = width;
    info.bmiHeader.biHeight = height;
    info.bmiHeader.biPlanes = 1;
    info.bmiHeader.biBitCount = 32;
    void* rows = nullptr;
    KivBitmap section(CreateDIBSection(m_dc, &info, DIB_RGB_COLORS, &rows, nullptr, 0));
    const HGDIOBJ before = section ? SelectObject(m_dc, section.get()) : nullptr;
    if (!before) return false;
    m_first_bitmap = before;
    m_section = std::move(section);
    m_width = width;
    m_height = height;
    return true;
}

void CGDIBuffer::Release() {
    ReleaseSection();
    if (m_dc) DeleteDC(m_dc);
    m_dc = nullptr;
}

void CGDIBuffer::ReleaseSection() {
    if (m_section) SelectObject(m_dc, m_first_bitmap);
    m_section.reset();
}

void CGDIBuffer::SetStretchMode(int mode) {
    m_stretch_mode = mode;
    if (m_dc) SetStretchBltMode(m_dc, mode);
}

}  // namespace torva
