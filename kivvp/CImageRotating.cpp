/*
 * Turns a picture by 90, 180 or 270 degrees with the kernels chosen at construction. SetParam must
 * come first: it stores the angle unchecked, and Process refuses the initial 0 like other
 * unsupported values. Process then sends planar and packed formats through TurnPacked and paired
 * ones through TurnNV12, which derive strides from the source's size and the angle.
 */
#include "IStrategy.h"
#include "PictureFormat.h"
#include "TurnKernels.h"

namespace kivvp {

// Turns packed planes into packed planes; strides are not looked at.
class CImageRotating final : public IStrategy {
public:
    explicit CImageRotating(uint32_t features) : m_kernels(TurnKernelsFor(features)) {}

    int32_t SetParam(uint8_t, void* param) override;
    int32_t Process(uint8_t, const VpPicture* source, VpPicture* destination) override;

private:
    void TurnPacked(int32_t size, const uint8_t* from, uint8_t* to, int32_t width, int32_t height) const;
    void TurnNV12(const uint8_t* from, uint8_t* to, int32_t width, int32_t height) const;

    const TurnKernels& m_kernels;
    uint32_t m_angle = 0;
};

int32_t CImageRotating::SetParam(uint8_t, void* param) {
    if (!param) {
        return kVpInvalidArgument;
    }
    m_angle = *static_cast<uint32_t*>(param);
    return kVpOk;
}

int32_t CImageRotating::Process(uint8_t, const VpPicture* source, VpPicture* destination) {
    const uint32_t format = source->format;
    const int32_t size = IsPacked24(format) ? 3 : IsPacked32(format) ? 4 : 1;
    // Size 1 is also what an unknown format gets, so it is accepted for the 4:2:0 formats alone.
    if ((size == 1 && !IsPlanar420(format) && !IsPaired420(format)) ||
        (m_angle != 90 && m_angle != 180 && m_angle != 270)) {
        return kVpNotSupported;
    }
    // Paired formats count as one plane because TurnNV12 finds the chroma behind the luma.
    const int32_t planes = IsPlanar420(format) ? 3 : 1;
    if (!HavePlanes(*source, *destination, planes)) {
        return kVpInvalidArgument;
    }
    if (IsPaired420(format)) {
        TurnNV12(source->plane[0], destination->plane[0], source->width, source->height);
        return kVpOk;
    }
    for (int32_t i = 0; i < planes; ++i) {
        TurnPacked(size, source->plane[i], destination->plane[i], source->width >> (i > 0),
                   source->height >> (i > 0));
    }
    return kVpOk;
}

void CImageRotating::TurnPacked(int32_t size, const uint8_t* from, uint8_t* to, int32_t width,
                                int32_t height) const {
    // A quarter turn makes rows as long as the source is high: 640x480 in RGB24 goes from 1920 to
    // 1440 bytes per row.
    const int32_t rowPixels = m_angle == 180 ? width : height;
    TurnPlane(m_kernels, m_angle, size, from, width * size, to, rowPixels * size, width, height);
}

// The chroma plane, rows of two-byte pairs, follows the luma plane at once.
void CImageRotating::TurnNV12(const uint8_t* from, uint8_t* to, int32_t width, int32_t height) const {
    TurnPacked(1, from, to, width, height);
    const ptrdiff_t lumaSize = static_cast<ptrdiff_t>(width) * height;
    // Two-byte units keep U beside V. For 640x480, 320x240 pairs start at byte 307200, and a
    // quarter turn yields rows of 240 pairs, 480 bytes.
    TurnPlane(m_kernels, m_angle, 2, from + lumaSize, width, to + lumaSize, m_angle == 180 ? width : height,
              width / 2, height / 2);
}

std::unique_ptr<IStrategy> CreateRotatingProcessor(uint32_t features) {
    return std::make_unique<CImageRotating>(features);
}

}  // namespace kivvp
