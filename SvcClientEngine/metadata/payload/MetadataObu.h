#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "MetadataKind.h"

namespace torva {

constexpr uint32_t kObuTypeMetadata = 5;
constexpr uint32_t kMetadataTypeContent = 6;
constexpr uint32_t kMetadataTypeUserData = 16;  // identifier and payload
constexpr uint8_t kObuTrailingBits = 0x80;      // behind a payload of whole bytes

// Writes a metadata OBU of type 16: 0, or -1 without a payload. `unit` is replaced and keeps its memory.
int32_t metadata2Obu(std::vector<uint8_t>& unit, MetadataKind kind, std::span<const uint8_t> payload);

// The number of bytes of the value; a null target only counts.
uint32_t WriteLeb128(uint64_t value, uint8_t* target);
// The number of bytes read; 0 when none of the first eight ends the value.
uint32_t ReadLeb128(std::span<const uint8_t> bytes, uint64_t& value);

struct ObuView {
    uint32_t type;
    std::span<const uint8_t> payload;
    size_t total_size;  // with its header
};
// The OBU at the start of `stream`; false when it is cut off.
bool ReadObu(std::span<const uint8_t> stream, ObuView& obu);

}  // namespace torva
