#pragma once

#include "fenwa.h"

// Somebody is there while a compact shape of person covers some of the picture. Both ways the change counts
// once it has lasted.
class CPresence final : public FenwaBRBFeature {
public:
    int32_t Initialize(uint32_t kind, const FenwaBRBConfiguration* configuration) override;
    int32_t Process(uint32_t kind, const FenwaFeatureTensor* features, uint32_t* present, void*) override;

private:
    bool IsSomebodySeen(const FenwaFeatureTensor& features) const;

    FenwaBRBConfiguration m_configuration{};
    bool m_present = true;
    bool m_changing = false;
    uint32_t m_change = 0;  // ms: its first picture
};
