#include "CGDIBuffer.h"

namespace torva {

void CGDIBuffer::Prepare(HDC reference, LONG width, LONG height) {
    if (!m_dc) {
        m_dc = CreateCompatibleDC(reference);
        if (!m_dc) return;
        if (m_stretch_mode != 0) SetStretchBltMode(m_dc, m_stretch_mode);
    }
    if (m_section && m_width == width && m_height == height) return;
    if (m_section) SelectObject(m_dc, m_first_bitmap);
    BITMAPINFO info{};
    info.bmiHeader.biSize = sizeof(info.bmiHeader);
    info.bmiHeader.biWidth = width;
    info.bmiHeader.biHeight = height;
    info.bmiHeader.biPlanes = 1;
    info.bmiHeader.biBitCount = 32;
    void* rows = nullptr;
    m_section.reset(CreateDIBSection(m_dc, &info, DIB_RGB_COLORS, &rows, nullptr, 0));
    if (m_section) m_first_bitmap = SelectObject(m_dc, m_section.get());
    m_width = width;
    m_height = height;
}

void CGDIBuffer::Release() {
    if (!m_dc) return;
    if (m_section) SelectObject(m_dc, m_first_bitmap);
    m_section.reset();
    DeleteDC(m_dc);
    m_dc = nullptr;
}

void CGDIBuffer::SetStretchMode(int mode) {
    m_stretch_mode = mode;
    if (m_dc) SetStretchBltMode(m_dc, mode);
}

}  // namespace torva
