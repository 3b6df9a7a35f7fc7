#include "AdjustMethod.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

constexpr uint32_t kMost = 100;
constexpr double kNeutral = 50;
constexpr double kMiddleLuma = 126, kMiddleChroma = 128;

uint8_t ToByte(double value) {
    return static_cast<uint8_t>(std::lround(std::clamp(value, 0.0, 255.0)));
}

}  // namespace

int32_t AdjustMethod::Process(const VPPictureInfo* source, VPPictureInfo*) {
    I420Planes planes;
    if (const int32_t result = GetI420Planes(source, &planes); result != VP_RET_SUCCESS) return result;
    for (size_t i = 0; i < planes.size(); ++i) MapBytes(planes[i], planes[i], i == 0 ? m_luma : m_chroma);
    return VP_RET_SUCCESS;
}

int32_t AdjustMethod::SetOption(uint32_t option, const void* value) {
    uint32_t* const setting = option == VP_OPTION_ADJUST_BRIGHTNESS   ? &m_brightness
                              : option == VP_OPTION_ADJUST_CONTRAST   ? &m_contrast
                              : option == VP_OPTION_ADJUST_SATURATION ? &m_saturation
                                                                      : nullptr;
    if (!setting) return VP_RET_NOT_SUPPORTED;
    if (!value) return VP_RET_INVALID_PARAM;
    const uint32_t wanted = std::min(*static_cast<const uint32_t*>(value), kMost);
    if (std::exchange(*setting, wanted) != wanted) BuildTables();
    return VP_RET_SUCCESS;
}

void AdjustMethod::BuildTables() {
    const double light = m_brightness - kNeutral;
    const double contrast = std::exp2((m_contrast - kNeutral) / kNeutral);  // half to double
    const double saturation = m_saturation / kNeutral;                      // none to double
    for (int32_t i = 0; i < 256; ++i) {
        m_luma[i] = ToByte(kMiddleLuma + (i - kMiddleLuma) * contrast + light);
        m_chroma[i] = ToByte(kMiddleChroma + (i - kMiddleChroma) * saturation);
    }
}
