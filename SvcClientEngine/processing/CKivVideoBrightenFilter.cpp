/*
 * Picks the tone curve that brightens a picture, or none, for the base class's Process to apply.
 * ChooseCurve either uses the curve of the fixed level or lets LightDetect measure the light and
 * adapt one. Settings and counts are atomic, so other threads may reach them, while the curves and
 * the measuring state belong to the processing thread.
 */
#include "CKivVideoBrightenFilter.h"

#include <algorithm>
#include <utility>

#include "KivLog.h"

namespace torva {
namespace {

constexpr float kStrengths[] = {1.5f, 1.8f, 2.1f, 2.6f, 3.3f, 4.2f, 5.3f, 7.3f, 10.0f, 14.0f};
constexpr uint32_t kMeasureMs = 1000;
constexpr uint32_t kMostDoubts = 5;
constexpr uint32_t kBrightEnough = 6;

// In steps of 10 from a mean of 40.
uint32_t GetLightLevel(uint32_t mean) {
    // A mean of 40 gives level 1, 90 gives 6, and from 110 it stays 8. The first test also keeps
    // the unsigned subtraction from wrapping for means below 30.
    return mean < 40 ? 0 : std::min(mean / 10 - 3, 8u);
}

float GetEffect(uint32_t mean) {
    return mean < 45 ? 1.0f : mean < 90 ? 0.5f : 0.0f;
}

bool HasLuma(uint32_t video_type) {
    constexpr uint32_t kTypes[] = {zel::ZelI420, zel::ZelNV12, zel::ZelYUY2, zel::ZelUYVY,
                                   zel::ZelSeparateChroma};
    return std::ranges::find(kTypes, video_type) != std::end(kTypes);
}

}  // namespace

CKivVideoBrightenFilter::CKivVideoBrightenFilter(KivPtr<IKivVideoSampleAllocator> pool)
    : CKivVideoEnhanceFilter(std::move(pool), {318, 415}) {}

void CKivVideoBrightenFilter::SetBrightenAutomatic(bool automatic) {
    m_automatic = automatic;
    KivLogThis(2, "CKivVideoBrightenFilter::SetBrightenAutomatic, automatic = ", automatic);
}

void CKivVideoBrightenFilter::SetBrightenlevel(uint8_t level) {
    m_level = std::min<uint8_t>(level, std::size(kStrengths) - 1);
    KivLogThis(2, "CKivVideoBrightenFilter::SetBrightenlevel, level = ", level);
}

void CKivVideoBrightenFilter::GetStatistics(std::span<uint32_t, 12> counts) const {
    counts[0] = GetSeen();
    counts[1] = GetMade();
    counts[2] = m_level_changes;
    std::ranges::copy(m_seen_at, counts.begin() + 3);
}

const ToneCurve* CKivVideoBrightenFilter::ChooseCurve(const KivPictureView& picture, uint32_t timestamp) {
    if (!HasLuma(picture.video_type)) return nullptr;
    if (m_automatic) {
        LightDetect(picture, timestamp);
        ++m_seen_at[m_light_level];
        return m_light_level < kBrightEnough ? &m_light_curve : nullptr;
    }
    const uint8_t level = m_level;
    if (level == 0) return nullptr;
    // m_curve_level starts at 0, which never gets here, so the first level in use always builds
    // its curve.
    if (std::exchange(m_curve_level, level) != level) m_level_curve = MakeToneCurve(kStrengths[level]);
    return &m_level_curve;
}

void CKivVideoBrightenFilter::LightDetect(const KivPictureView& picture, uint32_t timestamp) {
    // Unsigned subtraction keeps working when the timestamp wraps around.
    if (timestamp - m_measured_at <= kMeasureMs) return;
    m_measured_at = timestamp;
    const PictureLight light = MeasureLight(picture);
    const uint32_t level = GetLightLevel(light.mean);
    // Five deviating measurements in a row are needed, but they need not agree with each other:
    // the level of the fifth is taken.
    if (level == m_light_level) {
        m_doubts = 0;
    } else if (++m_doubts == kMostDoubts) {
        m_doubts = 0;
        m_light_level = level;
        m_effect = GetEffect(light.mean);
        ++m_level_changes;
        KivLog(2, "CKivVideoBrightenFilter::LightDetect, brightness level changed, level = ", level,
               ", Y_mean = ", light.mean, ", saturation = ", m_effect);
    }
    // Remade at each measurement, so the curve follows the light within a level, with the effect
    // set at the last change.
    m_light_curve = MakeToneCurve(light, m_effect);
}

}  // namespace torva
