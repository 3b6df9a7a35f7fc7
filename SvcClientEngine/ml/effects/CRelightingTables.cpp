#include "CRelightingTables.h"

#include <algorithm>

#include "KivLog.h"

namespace torva {
namespace {

constexpr uint32_t kPoints = KivFenwaModelOutput::kCurvePoints;
constexpr uint32_t kCurveExtents[] = {3, kPoints}, kCurveStrides[] = {kPoints, 1};
constexpr uint32_t kLutExtents[] = {3, kPoints, kPoints, kPoints};
constexpr uint32_t kLutStrides[] = {kPoints * kPoints * kPoints, kPoints* kPoints, kPoints, 1};

void Blend(const float* news, std::vector<float>& values) {
    constexpr float kNews = 0.2f;
    for (float& value : values) value = kNews * *news++ + (1 - kNews) * value;
}

}  // namespace

CRelightingTables::CRelightingTables()
    : m_curves(3 * kPoints),
      m_lut(KivFenwaModelOutput::kLutSize),
      m_curves_tensor{m_curves.data(), 3 * kPoints, 2, kCurveExtents, kCurveStrides},
      m_lut_tensor{m_lut.data(), KivFenwaModelOutput::kLutSize, 4, kLutExtents, kLutStrides} {
    m_pace.Reset(1.0f);
}

void CRelightingTables::StartAnew() {
    m_first = true;
    m_blends = 0;
}

void CRelightingTables::Add(const KivFenwaModelOutput& output) {
    constexpr uint32_t kRamp = 60;
    const bool due = m_pace.CheckFrame(output.timestamp);
    if (m_first) {
        std::ranges::copy(output.toneCurves, m_curves.begin());
        std::ranges::copy(output.colorLut, m_lut.begin());
    } else if (due || m_blends < kRamp) {
        Blend(output.toneCurves, m_curves);
        Blend(output.colorLut, m_lut);
        if (m_blends < kRamp) ++m_blends;
    }
}

void CLightDetector::StartAnew() {
    m_fRelightingDetectorScoreEMA = 0.4f;
    m_pace.Reset(0.5f);
}

bool CLightDetector::Decide(bool active, uint32_t time_ms) {
    constexpr float kOn = 0.45f, kOff = 0.4f;
    if (!m_pace.CheckFrame(time_ms)) return active;
    KivLogThis(2,
               "CKivFenwaPostNode::_ProcessPAR, m_fRelightingDetectorScoreEMA=", m_fRelightingDetectorScoreEMA);
    return m_fRelightingDetectorScoreEMA >= kOn || (active && m_fRelightingDetectorScoreEMA > kOff);
}

}  // namespace torva
