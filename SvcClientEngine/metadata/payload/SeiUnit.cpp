/*
 * Builds an H.264 SEI unit with one message of unregistered user data. The start code and the
 * unit's type are put down directly, everything behind them goes through the escaping writer. The
 * packer's variant joins identifier and payload on the stack first.
 */
#include "SeiUnit.h"

#include <algorithm>
#include <array>

#include "EscapingWriter.h"

namespace torva {

namespace {

constexpr uint8_t kNalTypeSei = 6;
constexpr uint8_t kUserDataUnregistered = 5;
constexpr size_t kMaxShortMessage = 254;  // a size of one byte

}  // namespace

void WriteSeiUnit(std::vector<uint8_t>& unit, std::span<const uint8_t> user_data) {
    unit.assign({0, 0, 0, 1, kNalTypeSei});
    EscapingWriter writer(unit);
    writer.Put(kUserDataUnregistered);
    size_t size = user_data.size();
    // Each FF stands for 255 and a smaller byte ends the size: 600 is FF FF 5A, and 255 is FF 00.
    for (; size >= 0xFF; size -= 0xFF) writer.Put(0xFF);
    writer.Put(static_cast<uint8_t>(size));
    for (const uint8_t byte : user_data) writer.Put(byte);
    writer.Put(0x80);
}

int32_t metadata2Nal(std::vector<uint8_t>& unit, MetadataKind kind, std::span<const uint8_t> payload) {
    // The limit also keeps the copies below within the array: 16 + 238 = 254.
    if (payload.empty() || payload.size() > kMaxShortMessage - kMetadataIdentifierSize) return -1;
    std::array<uint8_t, kMaxShortMessage> user_data;
    const auto behind = std::ranges::copy(GetMetadataIdentifier(kind), user_data.begin()).out;
    const auto end = std::ranges::copy(payload, behind).out;
    WriteSeiUnit(unit, {user_data.begin(), end});
    return 0;
}

}  // namespace torva
