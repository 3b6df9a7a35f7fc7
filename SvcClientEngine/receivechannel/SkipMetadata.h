#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <span>

namespace torva {

// What comes behind the metadata at the front of an H.264 unit without start code: nothing, or the rest of the
// picture, which some stacks hand over whole.
inline std::span<const uint8_t> SkipMetadata(std::span<const uint8_t> unit) {
    constexpr uint8_t kSei = 6, kDelimiter = 9;
    constexpr uint8_t kStartCode[]{0, 0, 1};
    while (!unit.empty() && ((unit[0] & 0x1F) == kSei || (unit[0] & 0x1F) == kDelimiter)) {
        const auto next = std::search(unit.begin(), unit.end(), std::begin(kStartCode), std::end(kStartCode));
        unit = next == unit.end() ? unit.last(0) : unit.subspan(next - unit.begin() + std::size(kStartCode));
    }
    return unit;
}

}  // namespace torva
