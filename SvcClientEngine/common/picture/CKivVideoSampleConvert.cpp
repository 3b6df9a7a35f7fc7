#include <cstring>

#include "CKivVideoColorspaceConverter.h"
#include "CKivVideoSample.h"
#include "ScalePicture.h"

namespace torva {

namespace {

// Consumers on several threads may read one sample: each thread has a converter of its own.
struct ThreadConverter {
    bool Start() { return framework || converter.Init(&framework); }

    CKivVideoColorspaceConverter converter;
    kivvp::IKivVP* framework = nullptr;  // the converter's
};
thread_local ThreadConverter t_converter;

}  // namespace

KivResult CKivVideoSample::ConvertToRGB32(int32_t type, uint8_t* buffer, uint32_t* size) {
    if (!buffer || !size || *size == 0) return ZEL_E_INVALIDARG;
    if (!t_converter.Start()) return ZEL_E_FAIL;
    if (type != zel::ZelRGBA32) return ZEL_E_NOTIMPL;
    const KivPictureView picture = KivViewSample(this);
    const uint64_t needed = uint64_t{picture.width} * 4 * picture.height;
    const bool fits = needed <= *size;
    *size = static_cast<uint32_t>(needed);
    if (!fits) return ZEL_E_INVALIDARG;
    uint8_t* const planes[3] = {buffer};
    const uint32_t strides[3] = {picture.width * 4};
    return t_converter.converter.DoConvert(picture.video_type, picture.width, picture.height, picture.planes,
                                           picture.strides, zel::ZelRGBA32, planes, strides);
}

KivResult CKivVideoSample::GetScaledMask(uint8_t* buffer, int32_t width, int32_t height) {
    if (!buffer || width <= 0 || height <= 0 || m_side.mask_width == 0) return ZEL_E_INVALIDARG;
    if (static_cast<uint32_t>(width) == m_side.mask_width &&
        static_cast<uint32_t>(height) == m_side.mask_height) {
        std::memcpy(buffer, m_mask.GetData(), size_t{m_side.mask_width} * m_side.mask_height);
        return ZEL_S_OK;  // scaling would move it by half a pixel
    }
    if (!t_converter.Start()) return ZEL_E_FAIL;
    const auto describe = [](uint8_t* data, int32_t mask_width, int32_t mask_height) {
        VpPicture picture;
        picture.plane[0] = data;
        picture.stride[0] = mask_width;
        picture.width = mask_width;
        picture.height = mask_height;
        picture.format = kVpPlane8;
        return picture;
    };
    const VpPicture mask = describe(m_mask.GetData(), static_cast<int32_t>(m_side.mask_width),
                                    static_cast<int32_t>(m_side.mask_height));
    VpPicture scaled = describe(buffer, width, height);
    return kivvp::ScalePicture(*t_converter.framework, mask, scaled) == kVpOk ? ZEL_S_OK : ZEL_E_FAIL;
}

}  // namespace torva
