#pragma once

#include <array>
#include <optional>

#include "MetaInfoCodec.h"
#include "RoiFilter.h"

namespace torva {

// Turns the stream of region records into a stable set of regions. Nothing expires: a region stays until it is
// replaced or removed.
class RoiTracker {
public:
    RoiTracker();

    void Update(const RegionList& list);
    void Update(const TrackedRegions& regions);
    void Update(const RegionRemoval& removal);
    // Hands the tracked regions to the filter.
    void TakeSnapshot();

    // Relative to the reference frame; none while one of the two is missing.
    std::optional<RegionPlace> MainRegion() const;
    const std::vector<RegionPlace>& Regions() const { return m_filter.Output(); }
    bool IsReady() const { return m_flag_b && !m_flag_a; }

private:
    static constexpr size_t kIndexes = 256;

    struct Name {
        uint8_t text_length;
        std::array<char, 80> text;
        std::array<char, 36> identifier;
    };

    void ForgetOthers(const TrackedRegion& region);

    std::optional<ReferenceRegion> m_reference;
    std::optional<ReferenceRegion> m_main;
    bool m_flag_a = true;
    bool m_flag_b = true;
    // By index.
    std::array<std::optional<Name>, kIndexes> m_names;
    std::array<std::optional<TrackedRegion>, kIndexes> m_tracked;
    std::vector<TrackedRegion> m_snapshot;
    RoiFilter m_filter;
};

}  // namespace torva
