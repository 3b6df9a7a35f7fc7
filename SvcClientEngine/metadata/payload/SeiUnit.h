#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "MetadataKind.h"

namespace torva {

constexpr uint32_t kSeiStartCodeLength = 4;

// Writes an SEI unit behind a start code of four bytes, holding one message of user data (identifier and
// payload) of any length. `unit` is replaced and keeps its memory from one call to the next.
void WriteSeiUnit(std::vector<uint8_t>& unit, std::span<const uint8_t> user_data);

// The same for the short payloads of the packer: 0, or -1 without a payload or when it exceeds 238 bytes.
int32_t metadata2Nal(std::vector<uint8_t>& unit, MetadataKind kind, std::span<const uint8_t> payload);

}  // namespace torva
