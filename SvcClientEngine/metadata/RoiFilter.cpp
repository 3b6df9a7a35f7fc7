#include "RoiFilter.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "KivLog.h"

namespace torva {

namespace {
constexpr std::ptrdiff_t kMaxWithoutKeep = 4;
}

RegionPlace RelateToReference(const ReferenceRegion& reference, const RegionPlace& place) {
    const float angle = -reference.angle * std::numbers::pi_v<float> / 180.0f;
    const float dx = place.center_x - reference.place.center_x;
    const float dy = place.center_y - reference.place.center_y;
    const float x = std::cos(angle) * dx - std::sin(angle) * dy;
    const float y = std::cos(angle) * dy + std::sin(angle) * dx;
    return {x / reference.place.width + 0.5f, y / reference.place.height + 0.5f,
            place.width / reference.place.width, place.height / reference.place.height};
}

RoiFilter::RoiFilter() {
    m_regions.reserve(TrackedRegions::kMaxEntries);
    m_output.reserve(TrackedRegions::kMaxEntries);
    KivLogThis(3, "FocusTrace ::RoiFilter");
}

RoiFilter::~RoiFilter() {
    KivLogThis(3, "FocusTrace ::~RoiFilter");
}

void RoiFilter::SetReference(const ReferenceRegion& reference) {
    m_reference = reference;
    Rebuild();
}

void RoiFilter::SetRegions(std::span<const TrackedRegion> regions) {
    m_regions.assign(regions.begin(), regions.end());
    Rebuild();
}

bool RoiFilter::IsShown(const TrackedRegion& region) const {
    const RegionPlace& frame = m_reference.place;
    return !region.drop && region.place.center_x >= frame.center_x - frame.width / 2 &&
           region.place.center_x <= frame.center_x + frame.width / 2 &&
           region.place.center_y >= frame.center_y - frame.height / 2 &&
           region.place.center_y <= frame.center_y + frame.height / 2;
}

void RoiFilter::Rebuild() {
    m_output.clear();
    if (m_reference.place.width <= 0 || m_reference.place.height <= 0 || m_reference.b == 0) return;
    const auto shown = std::ranges::count_if(m_regions, [this](const auto& region) { return IsShown(region); });
    for (const TrackedRegion& region : m_regions) {
        if (IsShown(region) && (region.keep || shown <= kMaxWithoutKeep)) {
            m_output.push_back(RelateToReference(m_reference, region.place));
        }
    }
}

}  // namespace torva
