/*
 * Lays an NV12 picture out with padded rows, luma first and chroma right behind it. GetPlane and
 * GetPicture describe the same bytes, one to the runtime's callers, the other to the encoder.
 */
#include "CAmfSurface.h"

namespace {

constexpr int32_t kPitchUnit = 256;
constexpr int32_t kRowUnit = 16;
constexpr uint8_t kPaint = 0xB5;

constexpr int32_t RoundUp(int32_t value, int32_t unit) {
    // 1920 x 1080 gets a pitch of 2048 and 1088 rows, so chroma begins at byte 2048 * 1088 =
    // 2228224.
    return (value + unit - 1) / unit * unit;
}

}  // namespace

CAmfSurface::CAmfSurface(int32_t width, int32_t height, bool has_device)
    : m_width(width),
      m_height(height),
      m_pitch(RoundUp(width, kPitchUnit)),
      m_rows(RoundUp(height, kRowUnit)),
      m_hasDevice(has_device),
      m_bytes(size_t{1} * m_pitch * m_rows * 3 / 2, kPaint),
      m_luma(*this, 0, m_rows),
      m_chroma(*this, size_t{1} * m_pitch * m_rows, m_rows / 2) {}

amf::AMF_RESULT CAmfSurface::Convert(amf::AMF_MEMORY_TYPE type) {
    const CDriverWork work;
    if (const auto fault = AmfFault("AMFData::Convert")) return *fault;
    if (type == amf::AMF_MEMORY_DX11 && !m_hasDevice) return amf::AMF_FAIL;
    // Only the type is noted; the bytes stay where they are.
    m_type = type;
    return amf::AMF_OK;
}

amf::AMFPlane* CAmfSurface::GetPlane(amf::AMF_PLANE_TYPE type) {
    if (type == amf::AMF_PLANE_Y) return &m_luma;
    return type == amf::AMF_PLANE_UV ? &m_chroma : nullptr;
}

Nv12Picture CAmfSurface::GetPicture() const {
    return {m_bytes.data(), m_bytes.data() + size_t{1} * m_pitch * m_rows, m_pitch, m_width, m_height};
}
