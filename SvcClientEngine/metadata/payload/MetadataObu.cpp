/*
 * Wraps user data in an AV1 metadata OBU and finds the OBUs of a stream again. The writer measures
 * the size field first, then sizes the buffer once and fills it front to back. The reader hands
 * out a view into the caller's bytes, which must outlive it, and total_size tells where the next
 * OBU begins.
 */
#include "MetadataObu.h"

#include <algorithm>

namespace torva {

namespace {

constexpr uint8_t kExtensionFlag = 0x04;
constexpr uint8_t kHasSizeField = 0x02;

}  // namespace

// Seven bits a byte, lowest first, with the top bit set on all but the last: 300 becomes AC 02.
// Zero still takes one byte.
uint32_t WriteLeb128(uint64_t value, uint8_t* target) {
    uint32_t count = 0;
    do {
        const uint8_t more = value >= 0x80 ? 0x80 : 0;
        if (target) target[count] = static_cast<uint8_t>((value & 0x7F) | more);
        value >>= 7;
        ++count;
    } while (value != 0);
    return count;
}

uint32_t ReadLeb128(std::span<const uint8_t> bytes, uint64_t& value) {
    value = 0;
    const uint32_t limit = static_cast<uint32_t>(std::min<size_t>(bytes.size(), 8));
    for (uint32_t i = 0; i < limit; ++i) {
        value |= static_cast<uint64_t>(bytes[i] & 0x7F) << (7 * i);
        if (!(bytes[i] & 0x80)) return i + 1;
    }
    return 0;
}

int32_t metadata2Obu(std::vector<uint8_t>& unit, MetadataKind kind, std::span<const uint8_t> payload) {
    if (payload.empty()) return -1;
    // Type, identifier, payload and trailing byte: a payload of 10 bytes gives 28, and a unit of
    // 30 with header and size field.
    const uint64_t obu_size = 1 + kMetadataIdentifierSize + payload.size() + 1;
    const uint32_t size_bytes = WriteLeb128(obu_size, nullptr);
    unit.resize(1 + size_bytes + obu_size);
    unit[0] = kObuTypeMetadata << 3 | kHasSizeField;
    WriteLeb128(obu_size, &unit[1]);
    auto out = unit.begin() + 1 + size_bytes;
    *out++ = kMetadataTypeUserData;
    out = std::ranges::copy(GetMetadataIdentifier(kind), out).out;
    *std::ranges::copy(payload, out).out = kObuTrailingBits;
    return 0;
}

bool ReadObu(std::span<const uint8_t> stream, ObuView& obu) {
    if (stream.empty()) return false;
    size_t header = stream[0] & kExtensionFlag ? 2 : 1;
    if (stream.size() < header) return false;
    // Without a size field the OBU reaches to the end of the stream.
    uint64_t size = stream.size() - header;
    if (stream[0] & kHasSizeField) {
        const uint32_t size_bytes = ReadLeb128(stream.subspan(header), size);
        if (size_bytes == 0) return false;
        header += size_bytes;
    }
    // The header is known to fit, so the subtraction can't wrap, while adding a huge coded size to
    // it could.
    if (size > stream.size() - header) return false;
    obu.type = stream[0] >> 3 & 0x0F;
    obu.payload = stream.subspan(header, size);
    obu.total_size = header + size;
    return true;
}

}  // namespace torva
