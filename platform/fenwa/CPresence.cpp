/*
 * Decides from a tensor of a picture's features whether somebody is there. Each Process call
 * compares what is seen now with the state reported so far, and flips that state once the
 * difference has lasted long enough. A single picture that agrees with the old state starts the
 * wait anew.
 */
#include "CPresence.h"

#include "KivFaults.h"
#include "windows.h"

int32_t CPresence::Initialize(uint32_t kind, const FenwaBRBConfiguration* configuration) {
    if (const uint32_t fault = KivTakeFault("FenwaBRBFeature::Initialize")) return static_cast<int32_t>(fault);
    if (kind != 1 || !configuration) return -1;
    m_configuration = *configuration;
    // Presence is assumed at first, so an empty place is reported only after OnHysteresisMaxMS.
    m_present = true;
    m_changing = false;
    return 0;
}

int32_t CPresence::Process(uint32_t kind, const FenwaFeatureTensor* features, uint32_t* present, void*) {
    if (const uint32_t fault = KivTakeFault("FenwaBRBFeature::Process")) return static_cast<int32_t>(fault);
    if (kind != 1 || !features || !features->values || !present) return -1;
    if (IsSomebodySeen(*features) == m_present) {
        m_changing = false;
    } else {
        const uint32_t now = GetTickCount();
        if (!m_changing) m_change = now;
        m_changing = true;
        const uint32_t lasting =
            m_present ? m_configuration.OnHysteresisMaxMS : m_configuration.OffHysteresisMaxMS;
        // Unsigned subtraction stays right when the tick count wraps: from 0xFFFFFF00 to 0x100 is
        // 512 ms.
        if (now - m_change >= lasting) {
            m_present = !m_present;
            m_changing = false;
        }
    }
    *present = m_present;
    return 0;
}

bool CPresence::IsSomebodySeen(const FenwaFeatureTensor& features) const {
    constexpr float kLeast = 3;  // cells: a face far away
    const uint32_t cells = features.extents[1] * features.extents[2];
    float covered = 0, touched = 0;
    for (uint32_t i = 0; i < cells; ++i) {
        // Only the first of a cell's extents[3] values counts.
        const float share = features.values[size_t{i} * features.extents[3]];
        covered += share;
        touched += share > 0.02f;
    }
    // With a threshold of 0.3, a sum of 6 spread over 10 touched cells passes, but over 30 it
    // would have to reach 9.
    return covered >= kLeast && covered >= touched * m_configuration.fCompactnessThreshold;
}
