#include "MapBytes.h"
#include "VectorAvx2.h"

namespace kivvp {

// The processor looks up 16 values at a time, by four bits, and finds 0 for negative bytes. So each part of the
// table is kept as its difference from the one before, and a byte collects differences until, 16 less at each
// step, it is negative. That does for half a table; both halves are looked up side by side.
void MapRowAvx2(const uint8_t* from, uint8_t* to, int32_t count, const uint8_t* table) {
    constexpr int kParts = 8;
    V lower[kParts], upper[kParts];
    lower[0] = V::LoadLanes(table, 0);
    upper[0] = V::LoadLanes(table + 128, 0);
    for (int part = 1; part < kParts; ++part) {
        const uint8_t* const values = table + 16 * part;
        lower[part] = V::LoadLanes(values, 0) ^ V::LoadLanes(values - 16, 0);
        upper[part] = V::LoadLanes(values + 128, 0) ^ V::LoadLanes(values + 112, 0);
    }
    const V rest = V::Bytes(0x7f), step = V::Bytes(16);
    int32_t i = 0;
    for (; i + 32 <= count; i += 32) {
        const V bytes = V::Load(from + i);
        V place = bytes & rest;
        V low = V::LookUp(lower[0], place), high = V::LookUp(upper[0], place);
        for (int part = 1; part < kParts; ++part) {
            place = V::SubtractBytes(place, step);
            low = low ^ V::LookUp(lower[part], place);
            high = high ^ V::LookUp(upper[part], place);
        }
        V::Choose(low, high, bytes).Store(to + i);
    }
    MapRowPlain(from + i, to + i, count - i, table);
}

}  // namespace kivvp
