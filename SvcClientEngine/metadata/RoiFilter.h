#pragma once

#include <span>
#include <vector>

#include "MetaInfoCodec.h"

namespace torva {

// A place within the reference frame, across which both axes run from 0 to 1. Its sides must be above 0.
RegionPlace RelateToReference(const ReferenceRegion& reference, const RegionPlace& place);

// Leaves out the tracked regions that should not be shown.
class RoiFilter {
public:
    RoiFilter();
    ~RoiFilter();

    void SetReference(const ReferenceRegion& reference);
    void SetRegions(std::span<const TrackedRegion> regions);
    // Relative to the reference frame.
    const std::vector<RegionPlace>& Output() const { return m_output; }

private:
    bool IsShown(const TrackedRegion& region) const;
    void Rebuild();

    ReferenceRegion m_reference;
    std::vector<TrackedRegion> m_regions;
    std::vector<RegionPlace> m_output;
};

}  // namespace torva
