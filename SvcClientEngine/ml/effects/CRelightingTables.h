#pragma once

#include <cstdint>
#include <vector>

#include "CFrameRateFilter.h"
#include "KivFenwaModelOutput.h"
#include "fenwa.h"

namespace torva {

// The light that is added to pictures: the model's tables, smoothed over time so that it never flickers.
class CRelightingTables {
public:
    CRelightingTables();
    void StartAnew();  // the next tables count as they are
    void Add(const KivFenwaModelOutput& output);
    void OnPictureDone() { m_first = false; }

    const FenwaTensorDesc& GetToneCurves() const { return m_curves_tensor; }
    const FenwaTensorDesc& GetColourTable() const { return m_lut_tensor; }

private:
    std::vector<float> m_curves;
    std::vector<float> m_lut;
    FenwaTensorDesc m_curves_tensor;
    FenwaTensorDesc m_lut_tensor;
    bool m_first = true;
    uint32_t m_blends = 0;
    CFrameRateFilter m_pace;  // once they have settled
};

// Whether a scene needs more light. It changes its mind every two seconds at most.
class CLightDetector {
public:
    CLightDetector() { StartAnew(); }
    void StartAnew();
    void Add(float score) {
        m_fRelightingDetectorScoreEMA = 0.3f * m_fRelightingDetectorScoreEMA + 0.7f * score;
    }
    bool Decide(bool active, uint32_t time_ms);  // `active`: as it was

private:
    float m_fRelightingDetectorScoreEMA;
    CFrameRateFilter m_pace;
};

}  // namespace torva
