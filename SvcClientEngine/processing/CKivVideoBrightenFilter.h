#pragma once

#include <array>
#include <atomic>
#include <span>

#include "CKivVideoEnhanceFilter.h"

namespace torva {

// Lightens dark pictures: by a fixed curve, or by one that suits the light, which it measures once a second.
class CKivVideoBrightenFilter final : public CKivVideoEnhanceFilter {
public:
    explicit CKivVideoBrightenFilter(KivPtr<IKivVideoSampleAllocator> pool);

    void SetBrightenAutomatic(bool automatic);  // the default
    void SetBrightenlevel(uint8_t level);       // 0 (off) to 9, when not automatic

    // Pictures seen, pictures brightened, changes of the light level, pictures seen at each of its nine values.
    void GetStatistics(std::span<uint32_t, 12> counts) const;

private:
    static constexpr uint32_t kLightLevels = 9;  // the darkest is 0

    const ToneCurve* ChooseCurve(const KivPictureView& picture, uint32_t timestamp) override;
    void LightDetect(const KivPictureView& picture, uint32_t timestamp);

    std::atomic<bool> m_automatic{true};
    std::atomic<uint8_t> m_level{0};
    std::atomic<uint32_t> m_level_changes{0};
    std::array<std::atomic<uint32_t>, kLightLevels> m_seen_at{};

    uint32_t m_light_level = kLightLevels - 1;
    uint32_t m_doubts = 0;  // so many measurements in a row gave another level
    uint32_t m_measured_at = 0;
    float m_effect = 0;
    ToneCurve m_light_curve{};
    ToneCurve m_level_curve{};
    uint8_t m_curve_level = 0;  // that m_level_curve was made for
};

}  // namespace torva
