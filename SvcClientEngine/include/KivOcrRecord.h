#pragma once

#include <cstddef>
#include <cstdint>

namespace torva {

constexpr uint32_t kKivOcrCountOnly = 0x1000;  // as a request's value: the records stay empty

// A line of text in a picture. All zero: its text is too long for the record.
struct KivOcrRecord {
    char text[512];  // UTF-8, with a final zero
    int32_t left;    // in pixels
    int32_t top;
    int32_t width;
    int32_t height;
    uint32_t kind;  // as the recognition library tells it, as the next one
    uint32_t value;
};
static_assert(sizeof(KivOcrRecord) == 536 && offsetof(KivOcrRecord, left) == 0x200 &&
              offsetof(KivOcrRecord, kind) == 0x210 && offsetof(KivOcrRecord, value) == 0x214);

}  // namespace torva
