#pragma once

#include <span>

#include "CKivH264SvcParser.h"

namespace torva {

constexpr uint8_t kKivNalSlice = 1;  // of any picture but a key picture
constexpr uint8_t kKivNalSps = 7;
constexpr uint8_t kKivNalPps = 8;

// An access unit as the parser gives it: NAL units back to back, each with its start code.
struct KivAccessUnit {
    std::span<const uint8_t> bytes;
    std::span<const int32_t> lengths;  // of the NAL units
    uint32_t width;                    // of the picture, as the SPS says
    uint32_t height;
    uint32_t time_stamp;

    // Calls take(NAL unit type, unit) for each.
    template <class Take>
    void ForEachUnit(Take take) const {
        size_t begin = 0;
        for (const int32_t length : lengths) {
            const std::span<const uint8_t> unit = bytes.subspan(begin, static_cast<size_t>(length));
            take(CKivH264SvcParser::GetNalTypeAfterStartCode(unit.data(), length), unit);
            begin += unit.size();
        }
    }
};

}  // namespace torva
