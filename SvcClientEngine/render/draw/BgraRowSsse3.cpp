#include <tmmintrin.h>

#include "BgraRow.h"

namespace torva {

// Four pixels at a time, for which 16 bytes are read: the last ones of a row have too few behind them.
void WriteBgraSsse3(const uint8_t* from, uint8_t* to, uint32_t width) {
    const __m128i order = _mm_setr_epi8(0, 1, 2, -1, 3, 4, 5, -1, 6, 7, 8, -1, 9, 10, 11, -1);
    const __m128i opaque = _mm_set1_epi32(static_cast<int>(0xFF000000));
    for (; width >= 6; width -= 4, from += 12, to += 16) {
        const __m128i colors = _mm_loadu_si128(reinterpret_cast<const __m128i*>(from));
        const __m128i pixels = _mm_or_si128(_mm_shuffle_epi8(colors, order), opaque);
        _mm_storeu_si128(reinterpret_cast<__m128i*>(to), pixels);
    }
    WriteBgraPlain(from, to, width);
}

}  // namespace torva
