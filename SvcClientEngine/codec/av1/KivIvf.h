#pragma once

#include <cstdint>

namespace torva {

// What an IVF file begins with; AV1 players open such dumps. All numbers are little-endian, as on every machine
// that this runs on. Time stamps are in milliseconds.
struct KivIvfHeader {
    char signature[4]{'D', 'K', 'I', 'F'};
    uint16_t version = 0;
    uint16_t header_size = 32;
    char codec[4]{'A', 'V', '0', '1'};
    uint16_t width = 0;  // players take the stream's own size
    uint16_t height = 0;
    uint32_t frame_rate = 1000;
    uint32_t time_scale = 1;
    uint32_t frame_count = 0;
    uint32_t unused = 0;
};
static_assert(sizeof(KivIvfHeader) == 32);

}  // namespace torva
