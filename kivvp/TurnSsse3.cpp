/*
 * SSSE3 versions of the transpose and mirror kernels, working on 16 bytes at a time. Sizes that do
 * not fill a register, and 3-byte pixels, are passed on to the plain table. Edges that are not a
 * multiple of the block are covered by a last block moved back over its neighbour, which rewrites
 * the same pixels and so relies on the source being left untouched.
 */
#include "TurnKernels.h"
#include "VectorSsse3.h"

namespace kivvp {
namespace {

// Interleaves whole pixels: for 4 bytes, `low` becomes a0 b0 a1 b1 and `high` a2 b2 a3 b3.
template <int32_t kSize>
void Zip(__m128i a, __m128i b, __m128i& low, __m128i& high) {
    if constexpr (kSize == 1) {
        low = _mm_unpacklo_epi8(a, b);
        high = _mm_unpackhi_epi8(a, b);
    } else if constexpr (kSize == 2) {
        low = _mm_unpacklo_epi16(a, b);
        high = _mm_unpackhi_epi16(a, b);
    } else {
        low = _mm_unpacklo_epi32(a, b);
        high = _mm_unpackhi_epi32(a, b);
    }
}

// Zipping each row of the upper half with its partner of the lower half, once for each halving of the square,
// leaves it transposed.
template <int32_t kSize>
void TransposeSquare(const uint8_t* from, ptrdiff_t fromStride, uint8_t* to, ptrdiff_t toStride) {
    constexpr int32_t kSide = 16 / kSize;
    __m128i rows[kSide];
    for (int32_t i = 0; i < kSide; ++i) rows[i] = V::Load(from + i * fromStride).v;
    // `width` only counts rounds, log2(kSide) of them. For 4-byte rows a, b, c, d the first round
    // starts with a0 c0 a1 c1 and ends with b2 d2 b3 d3; the second makes a0 b0 c0 d0 the first
    // row.
    for (int32_t width = 1; width < kSide; width *= 2) {
        // A second array is needed because the first zip fills places 0 and 1 while row 1 is still
        // to be read.
        __m128i zipped[kSide];
        for (int32_t i = 0; i < kSide / 2; ++i) {
            Zip<kSize>(rows[i], rows[i + kSide / 2], zipped[2 * i], zipped[2 * i + 1]);
        }
        for (int32_t i = 0; i < kSide; ++i) rows[i] = zipped[i];
    }
    for (int32_t i = 0; i < kSide; ++i) V{rows[i]}.Store(to + i * toStride);
}

// Squares at the far edges overlap their neighbours.
template <int32_t kSize>
void Transpose(const uint8_t* from, ptrdiff_t fromStride, uint8_t* to, ptrdiff_t toStride, int32_t width,
               int32_t height) {
    constexpr int32_t kSide = 16 / kSize;
    // Moving a square back from the edge needs at least one full square in both directions.
    if (width < kSide || height < kSide) {
        return kTurnPlain.transpose[kSize - 1](from, fromStride, to, toStride, width, height);
    }
    for (int32_t column = 0; column < width; column += kSide) {
        // With 1-byte pixels and a width of 20, the squares start at columns 0 and 4, not 16, so
        // nothing past the row is touched.
        const int32_t x = column + kSide <= width ? column : width - kSide;
        for (int32_t row = 0; row < height; row += kSide) {
            const int32_t y = row + kSide <= height ? row : height - kSide;
            TransposeSquare<kSize>(from + y * fromStride + x * kSize, fromStride, to + x * toStride + y * kSize,
                                   toStride);
        }
    }
}

template <int32_t kSize>
void Mirror(const uint8_t* from, ptrdiff_t fromStride, uint8_t* to, ptrdiff_t toStride, int32_t width,
            int32_t height) {
    const int32_t rowBytes = width * kSize;
    if (rowBytes < 16) {
        return kTurnPlain.mirror[kSize - 1](from, fromStride, to, toStride, width, height);
    }
    // Shuffle indices that reverse the pixels but keep the bytes inside each: for 4 bytes they run
    // 12 13 14 15 8 9 10 11 and so on. This needs a pixel size that divides 16.
    uint8_t order[16];
    for (int32_t i = 0; i < 16; ++i)
        order[i] = static_cast<uint8_t>(16 - kSize - i / kSize * kSize + i % kSize);
    const __m128i reverse = V::Load(order).v;
    for (int32_t y = 0; y < height; ++y, from += fromStride, to += toStride) {
        // Source blocks are taken backwards from the row's end as `i` advances through the result.
        const uint8_t* const last = from + rowBytes - 16;
        auto move = [&](int32_t i) { V{_mm_shuffle_epi8(V::Load(last - i).v, reverse)}.Store(to + i); };
        int32_t i = 0;
        for (; i + 64 <= rowBytes; i += 64) {
            for (int32_t k = 0; k < 64; k += 16) move(i + k);
        }
        for (; i + 16 <= rowBytes; i += 16) move(i);
        // Covers the remainder: a row of 40 bytes is written at 0, 16 and then 24. When the length
        // is a multiple of 16 this just repeats the last block.
        move(rowBytes - 16);
    }
}

// Three bytes fit no register well.
void Transpose24(const uint8_t* from, ptrdiff_t fromStride, uint8_t* to, ptrdiff_t toStride, int32_t width,
                 int32_t height) {
    kTurnPlain.transpose[2](from, fromStride, to, toStride, width, height);
}

void Mirror24(const uint8_t* from, ptrdiff_t fromStride, uint8_t* to, ptrdiff_t toStride, int32_t width,
              int32_t height) {
    kTurnPlain.mirror[2](from, fromStride, to, toStride, width, height);
}

}  // namespace

constinit const TurnKernels kTurnSsse3{{Transpose<1>, Transpose<2>, Transpose24, Transpose<4>},
                                       {Mirror<1>, Mirror<2>, Mirror24, Mirror<4>}};

}  // namespace kivvp
