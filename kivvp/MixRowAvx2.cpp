/*
 * Mixes a row 32 bytes at a time in 16-bit words, then leaves the remainder to MixRowPlain.
 */
#include "MixRow.h"
#include "VectorAvx2.h"

namespace kivvp {

void MixRowAvx2(const uint8_t* source, const uint8_t* destination, const uint8_t* opacity, uint8_t* out,
                int32_t count) {
    const V whole = V::Words(256);
    // Both products together reach at most 255 * 256 = 65280, so an unsigned word holds the sum.
    auto mix = [&](V s, V d, V a) {
        return V::ShiftWords<8>(
            V::AddWords(V::MultiplyWords(s, a), V::MultiplyWords(d, V::SubtractWords(whole, a))));
    };
    int32_t i = 0;
    for (; i + 32 <= count; i += 32) {
        const V s = V::Load(source + i), d = V::Load(destination + i), a = V::Load(opacity + i),
                zero = V::Zero();
        V::PackWords(mix(V::ZipLowBytes(s, zero), V::ZipLowBytes(d, zero), V::ZipLowBytes(a, zero)),
                     mix(V::ZipHighBytes(s, zero), V::ZipHighBytes(d, zero), V::ZipHighBytes(a, zero)))
            .Store(out + i);
    }
    // An overlapping last block would mix bytes twice where `out` is an input row.
    MixRowPlain(source + i, destination + i, opacity + i, out + i, count - i);
}

}  // namespace kivvp
