#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "CpuFeatures.h"

namespace kivvp {

// What becomes of each value of a byte.
using ByteTable = std::array<uint8_t, 256>;

// A plane of bytes, its rows `stride` apart.
struct BytePlane {
    uint8_t* bytes;
    ptrdiff_t stride;
};

// Both planes have `width` bytes a row; they may be one and the same.
void MapBytes(BytePlane from, BytePlane to, int32_t width, int32_t height, const ByteTable& table,
              uint32_t features = KivCPUFeatureDetect());

using MapRow = void (*)(const uint8_t* from, uint8_t* to, int32_t count, const uint8_t* table);
void MapRowPlain(const uint8_t* from, uint8_t* to, int32_t count, const uint8_t* table);
void MapRowAvx2(const uint8_t* from, uint8_t* to, int32_t count, const uint8_t* table);

}  // namespace kivvp
