/*
 * Walks the OBUs of an AV1 unit and passes user data from metadata OBUs to the base parser, which
 * keeps the results. A separate function splits one metadata OBU into type and payload and needs
 * no parser.
 */
#include "BrovAV1ParserContext.h"

#include "MetadataObu.h"

namespace torva {

namespace {
constexpr size_t kStartCodeSize = 4;
constexpr uint8_t kForbiddenBit = 0x80;
}  // namespace

BrovAV1ParserContext::Result BrovAV1ParserContext::ParseMetadataOBU(std::span<const uint8_t> unit) {
    ClearPresence();
    if (unit.size() <= kStartCodeSize) return Empty;
    auto stream = unit.subspan(kStartCodeSize);
    ObuView obu;
    // The first malformed OBU ends the walk, as without its size the next cannot be found; results
    // from earlier ones stay.
    while (!stream.empty() && !(stream[0] & kForbiddenBit) && ReadObu(stream, obu)) {
        if (obu.type == kObuTypeMetadata) ParseMetadata(obu.payload);
        stream = stream.subspan(obu.total_size);
    }
    return Ok;
}

void BrovAV1ParserContext::ParseMetadata(std::span<const uint8_t> payload) {
    // This byte ends the OBU; left in, it would count as user data.
    if (!payload.empty() && payload.back() == kObuTrailingBits) payload = payload.first(payload.size() - 1);
    uint64_t type;
    const uint32_t type_size = ReadLeb128(payload, type);
    if (type_size > 0 && type == kMetadataTypeUserData) ParseUserDataUnregistered(payload.subspan(type_size));
}

KivResult ParseAV1MetadataOBUHeader(std::span<const uint8_t> obu, AV1MetadataHeader& header) {
    ObuView view;
    uint64_t type;
    if (!ReadObu(obu, view)) return ZEL_E_OUTOFMEMORY;
    const uint32_t type_size = ReadLeb128(view.payload, type);
    // A type with nothing behind it is refused, which keeps the header's payload non-empty.
    if (type_size == 0 || type_size == view.payload.size()) return ZEL_E_OUTOFMEMORY;
    header = {static_cast<uint32_t>(type), view.payload.subspan(type_size)};
    return ZEL_S_OK;
}

}  // namespace torva
