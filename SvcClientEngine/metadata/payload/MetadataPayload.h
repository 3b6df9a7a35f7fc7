#pragma once

#include <cstdint>
#include <vector>

#include "ImmersiveVideoEncDec.h"
#include "cobh264.h"

namespace torva {

// User data ready for an SEI message or an AV1 metadata unit: the identifier and the coded record. The payload
// is replaced, keeps its memory, and is empty when the record cannot be sent.

void PackImmersiveMetadataPayload(immersive::ImmersiveEncDec& codec, const CodecImmersiveRecord& record,
                                  std::vector<uint8_t>& payload);
// The first rectangle is the group, the others are tracked regions; without any the receiver forgets them all.
// `sequence` counts the calls.
void PackRoiMetadataPayload(const CodecROIRecord& regions, uint32_t& sequence, std::vector<uint8_t>& payload);

}  // namespace torva
