#include "Obus.h"

#include <stdexcept>

void AppendLeb128(uint64_t value, std::vector<uint8_t>& bytes) {
    for (; value > 0x7F; value >>= 7) bytes.push_back(static_cast<uint8_t>(value | 0x80));
    bytes.push_back(static_cast<uint8_t>(value));
}

void SplitTemporalUnit(std::span<const uint8_t> bytes, std::vector<AV1Unit>& units) {
    units.clear();
    while (!bytes.empty()) {
        size_t position = bytes[0] & kObuHasExtension ? 2 : 1;
        uint64_t size = 0;
        for (int shift = 0;; shift += 7) {
            if (position >= bytes.size() || shift > 28) throw std::runtime_error("an OBU without a size");
            const uint8_t next = bytes[position++];
            size |= uint64_t{next & 0x7Fu} << shift;
            if (next < 0x80) break;
        }
        size += position;
        if (size > bytes.size()) throw std::runtime_error("an OBU that is cut off");
        units.push_back({static_cast<uint32_t>(size), 0, bytes.data(), 0});
        bytes = bytes.subspan(size);
    }
}
