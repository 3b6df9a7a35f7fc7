#pragma once

// What the libFuzzer target of the H.264 parser runs, and the plain tests with its corpus.

#include <cstdint>
#include <cstdlib>
#include <span>

#include "cobh264.h"

namespace KivFuzz {

// Access units, each behind its length in two bytes.
inline void ParseAccessUnits(CodecDecoder& parser, std::span<const uint8_t> data) {
    while (data.size() > 2) {
        const size_t size = std::min<size_t>(data[0] << 8 | data[1], data.size() - 2);
        CodecParseInfo info{};
        parser.DecodeParser(data.data() + 2, static_cast<int32_t>(size), &info);
        parser.DecodeParser(nullptr, 0, &info);
        const uint8_t* unit = info.nal_units;
        for (int32_t i = 0; i < info.nal_count; ++i) {
            if (unit[3] != 1) std::abort();
            unit += info.nal_lengths[i];
        }
        data = data.subspan(2 + size);
    }
}

}  // namespace KivFuzz
