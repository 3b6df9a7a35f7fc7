/*
 * Helpers for writing expected metadata as readable hexadecimal text and for putting byte strings
 * together.
 */
#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <string_view>
#include <vector>

#include "MetadataKind.h"

using ByteVector = std::vector<uint8_t>;

// Bytes from hexadecimal digits; blanks are left out.
inline ByteVector Hex(std::string_view digits) {
    ByteVector bytes;
    // -1 means that no first digit is waiting. Blanks may even split a pair, but a single digit
    // left at the end is dropped.
    int high = -1;
    for (const char digit : digits) {
        if (digit == ' ') continue;
        // Setting bit 0x20 makes letters lower case, so E and e both give 14. Other characters
        // aren't caught.
        const int value = digit <= '9' ? digit - '0' : (digit | 0x20) - 'a' + 10;
        if (high < 0) {
            high = value;
        } else {
            bytes.push_back(static_cast<uint8_t>(high << 4 | value));
            high = -1;
        }
    }
    return bytes;
}

inline ByteVector Join(std::initializer_list<ByteVector> parts) {
    ByteVector all;
    for (const ByteVector& part : parts) all.insert(all.end(), part.begin(), part.end());
    return all;
}

inline ByteVector UserData(torva::MetadataKind kind, const ByteVector& payload) {
    const auto& identifier = torva::GetMetadataIdentifier(kind);
    return Join({{identifier.begin(), identifier.end()}, payload});
}
