#pragma once

#include <array>
#include <cstdint>

namespace torva {

// Below 50 the content moves, from there on it is sharp, such as text.
struct ContentInfo {
    uint8_t version;  // 4 bits, 1
    uint8_t m_iSharpnessValue;
};

constexpr std::array<uint8_t, 2> EncodeContentInfo(uint8_t sharpness_value) {
    constexpr uint8_t kVersion = 0x10;
    constexpr uint8_t kStopBit = 0x08;
    return {static_cast<uint8_t>(kVersion | sharpness_value >> 4),
            static_cast<uint8_t>(sharpness_value << 4 | kStopBit)};
}

}  // namespace torva
