#include "CMetadataUnits.h"

#include <algorithm>

#include "Obus.h"

namespace {

constexpr size_t kIdentifierSize = 16;
constexpr uint8_t kTrailingBits = 0x80;

}  // namespace

void CMetadataUnits::Add(uint32_t type, std::span<const uint8_t> payload) {
    Unit unit{type, {}, {}};
    if (payload.size() > kIdentifierSize) {
        unit.identifier.assign(payload.begin(), payload.begin() + kIdentifierSize);
    }
    std::vector<uint8_t> content;
    AppendLeb128(type, content);
    content.insert(content.end(), payload.begin(), payload.end());
    content.push_back(kTrailingBits);
    unit.bytes.push_back(kObuMetadata << 3 | kObuHasSize);
    AppendLeb128(content.size(), unit.bytes);
    unit.bytes.insert(unit.bytes.end(), content.begin(), content.end());

    std::erase_if(m_units,
                  [&](const Unit& other) { return other.type == type && other.identifier == unit.identifier; });
    m_units.push_back(std::move(unit));
}
