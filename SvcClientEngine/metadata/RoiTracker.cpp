#include "RoiTracker.h"

#include <span>

namespace torva {

namespace {

constexpr float kMinWidth = 0.001f;

std::optional<ReferenceRegion> ValidEntry(const RegionList& list, uint32_t index) {
    if (index >= list.count) return std::nullopt;
    const ReferenceRegion& entry = list.entries[index];
    if (entry.place.width < kMinWidth || entry.place.height <= 0) return std::nullopt;
    return entry;
}

template <class Map>
void Clear(Map& map) {
    for (auto& entry : map) entry.reset();
}

}  // namespace

RoiTracker::RoiTracker() {
    m_snapshot.reserve(TrackedRegions::kMaxEntries);
}

void RoiTracker::Update(const RegionList& list) {
    if (list.count > 0) {
        m_filter.SetReference(list.entries[0]);
        m_reference = ValidEntry(list, 0);
        m_main = ValidEntry(list, 1);
    }
    m_flag_a = list.flag_a;
    m_flag_b = list.flag_b;
}

void RoiTracker::Update(const TrackedRegions& regions) {
    const std::span entries(regions.entries.data(), regions.count);
    if (regions.refresh) Clear(m_names);
    for (const TrackedRegion& entry : entries) {
        if (!entry.text_fixed) m_names[entry.index] = {entry.text_length, entry.text, entry.identifier};
    }
    if (regions.refresh || entries.empty()) Clear(m_tracked);
    for (const TrackedRegion& entry : entries) {
        TrackedRegion region = entry;
        if (const auto& name = m_names[region.index]; !region.HasIdentifier() && name) {
            region.text_length = name->text_length;
            region.text = name->text;
            region.identifier = name->identifier;
        }
        if (region.HasIdentifier()) ForgetOthers(region);
        m_tracked[region.index] = region;
    }
}

void RoiTracker::Update(const RegionRemoval& removal) {
    m_tracked[removal.index].reset();
}

// One person has one region.
void RoiTracker::ForgetOthers(const TrackedRegion& region) {
    for (auto& other : m_tracked) {
        if (other && other->identifier == region.identifier) other.reset();
    }
}

void RoiTracker::TakeSnapshot() {
    m_snapshot.clear();
    for (const auto& region : m_tracked) {
        if (region && m_snapshot.size() < TrackedRegions::kMaxEntries) m_snapshot.push_back(*region);
    }
    m_filter.SetRegions(m_snapshot);
}

std::optional<RegionPlace> RoiTracker::MainRegion() const {
    if (!m_reference || !m_main) return std::nullopt;
    return RelateToReference(*m_reference, m_main->place);
}

}  // namespace torva
