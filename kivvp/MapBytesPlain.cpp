/*
 * Maps a plane's bytes through a table row by row, with a kernel picked once per call.
 */
#include "MapBytes.h"

namespace kivvp {

void MapRowPlain(const uint8_t* from, uint8_t* to, int32_t count, const uint8_t* table) {
    for (int32_t i = 0; i < count; ++i) to[i] = table[from[i]];
}

void MapBytes(BytePlane from, BytePlane to, int32_t width, int32_t height, const ByteTable& table,
              uint32_t features) {
    const MapRow map = features & kCpuAVX2 ? MapRowAvx2 : MapRowPlain;
    // A negative stride walks upwards, as the offsets are signed.
    for (int32_t y = 0; y < height; ++y) {
        map(from.bytes + y * from.stride, to.bytes + y * to.stride, width, table.data());
    }
}

}  // namespace kivvp
