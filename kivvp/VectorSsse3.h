#pragma once

// For kernel files compiled with -mssse3 only.

#include <tmmintrin.h>

#include <cstdint>

namespace {

// Bytes, words or double words side by side. Zip and Pack work within lanes of 16 bytes, so that a Pack undoes
// a Zip; Join keeps the order of the whole register.
struct V {
    static constexpr int32_t kLanes = 1;
    __m128i v;

    static V Load(const void* from) { return {_mm_loadu_si128(static_cast<const __m128i*>(from))}; }
    // Lane i comes from `distance` * i bytes further on.
    static V LoadLanes(const void* from, int32_t) { return Load(from); }
    static V Zero() { return {_mm_setzero_si128()}; }
    static V Bytes(int value) { return {_mm_set1_epi8(static_cast<char>(value))}; }
    static V Words(int value) { return {_mm_set1_epi16(static_cast<short>(value))}; }
    static V DoubleWords(int value) { return {_mm_set1_epi32(value)}; }
    void Store(void* to) const { _mm_storeu_si128(static_cast<__m128i*>(to), v); }

    // Samples from windows of the row, as words. Of the two bytes for each the first is its place, the other
    // 128.
    static constexpr int32_t kWindow = 16;
    static V PickWords(const uint8_t* row, const uint32_t* windows, int32_t half, const uint8_t* places) {
        return {_mm_shuffle_epi8(Load(row + windows[half]).v, Load(places).v)};
    }

    friend V operator&(V a, V b) { return {_mm_and_si128(a.v, b.v)}; }
    friend V operator^(V a, V b) { return {_mm_xor_si128(a.v, b.v)}; }
    static V AverageBytes(V a, V b) { return {_mm_avg_epu8(a.v, b.v)}; }
    static V AverageWords(V a, V b) { return {_mm_avg_epu16(a.v, b.v)}; }
    static V ZipLowBytes(V a, V b) { return {_mm_unpacklo_epi8(a.v, b.v)}; }
    static V ZipHighBytes(V a, V b) { return {_mm_unpackhi_epi8(a.v, b.v)}; }
    static V ZipLowWords(V a, V b) { return {_mm_unpacklo_epi16(a.v, b.v)}; }
    static V ZipHighWords(V a, V b) { return {_mm_unpackhi_epi16(a.v, b.v)}; }
    static V PackWords(V a, V b) { return {_mm_packus_epi16(a.v, b.v)}; }
    static V PackSignedWords(V a, V b) { return {_mm_packs_epi16(a.v, b.v)}; }
    static V PackDoubleWords(V a, V b) { return {_mm_packs_epi32(a.v, b.v)}; }
    static V AddBytes(V a, V b) { return {_mm_add_epi8(a.v, b.v)}; }
    static V AddWords(V a, V b) { return {_mm_add_epi16(a.v, b.v)}; }
    static V SubtractWords(V a, V b) { return {_mm_sub_epi16(a.v, b.v)}; }
    static V AddDoubleWords(V a, V b) { return {_mm_add_epi32(a.v, b.v)}; }
    static V SubtractDoubleWords(V a, V b) { return {_mm_sub_epi32(a.v, b.v)}; }
    static V MultiplyWords(V a, V b) { return {_mm_mullo_epi16(a.v, b.v)}; }
    static V MultiplyWordsHigh(V a, V b) { return {_mm_mulhi_epu16(a.v, b.v)}; }
    static V SumWordProducts(V a, V b) { return {_mm_madd_epi16(a.v, b.v)}; }
    static V AddWordProducts(V sum, V a, V b) { return AddDoubleWords(sum, SumWordProducts(a, b)); }
    // Unsigned bytes of `a` times signed ones of `b`.
    static V SumByteProducts(V a, V b) { return {_mm_maddubs_epi16(a.v, b.v)}; }
    template <int kBits>
    static V ShiftWords(V a) {
        return {_mm_srli_epi16(a.v, kBits)};
    }
    template <int kBits>
    static V ShiftDoubleWords(V a) {
        return {_mm_srli_epi32(a.v, kBits)};
    }
    template <int kBits>
    static V ShiftSignedDoubleWords(V a) {
        return {_mm_srai_epi32(a.v, kBits)};
    }
    // The lower word of each double word, sign extended.
    static V LowerWords(V a) { return {_mm_srai_epi32(_mm_slli_epi32(a.v, 16), 16)}; }

    // Within lanes, by 16 indices; those with the top bit set give 0.
    static V ShuffleBytes(V a, const uint8_t* indices) { return {_mm_shuffle_epi8(a.v, Load(indices).v)}; }
    static V AddWordsSaturated(V a, V b) { return {_mm_adds_epi16(a.v, b.v)}; }
    static V AddNeighbourWords(V a, V b) { return {_mm_hadd_epi16(a.v, b.v)}; }
    template <int kBits>
    static V ShiftSignedWords(V a) {
        return {_mm_srai_epi16(a.v, kBits)};
    }
    template <int kBits>
    static V ShiftWordsUp(V a) {
        return {_mm_slli_epi16(a.v, kBits)};
    }
    static V EvenDoubleWords(V a, V b) { return Select<_MM_SHUFFLE(2, 0, 2, 0)>(a, b); }
    static V OddDoubleWords(V a, V b) { return Select<_MM_SHUFFLE(3, 1, 3, 1)>(a, b); }
    // Double words in turn to each lane.
    static V DealDoubleWords(V a) { return a; }
    // And back: double words from each lane in turn.
    static V CollectDoubleWords(V a) { return a; }
    // The upper word of each double word, of `a` and `b` in turn.
    static V UpperWords(V a, V b) { return ShiftDoubleWords<16>(a) ^ (b & DoubleWords(-0x10000)); }
    // Signed words in 256, rounded.
    static V RoundedShiftWords8(V a) { return {_mm_mulhrs_epi16(a.v, _mm_set1_epi16(128))}; }
    static V LoadBytesAsWords(const void* from) {
        return {_mm_unpacklo_epi8(_mm_loadl_epi64(static_cast<const __m128i*>(from)), _mm_setzero_si128())};
    }
    // Lane i goes `distance` * i bytes further on.
    void StoreLanes(void* to, int32_t) const { Store(to); }
    // The lower halves of all lanes, and the upper ones.
    void StoreHalves(void* lower, void* upper) const {
        _mm_storel_epi64(static_cast<__m128i*>(lower), v);
        _mm_storel_epi64(static_cast<__m128i*>(upper), _mm_unpackhi_epi64(v, v));
    }

    static V JoinWords(V a, V b) { return PackWords(a, b); }
    static V JoinDoubleWords(V a, V b) { return PackDoubleWords(a, b); }
    // Stores double words without their fractional bits, as bytes: half a register's worth.
    template <int kFraction>
    static void StoreWhole(V a, V b, void* to) {
        const V words = PackDoubleWords(ShiftDoubleWords<kFraction>(a), ShiftDoubleWords<kFraction>(b));
        _mm_storel_epi64(static_cast<__m128i*>(to), PackWords(words, words).v);
    }

private:
    template <int kOrder>
    static V Select(V a, V b) {
        return {_mm_castps_si128(_mm_shuffle_ps(_mm_castsi128_ps(a.v), _mm_castsi128_ps(b.v), kOrder))};
    }
};

}  // namespace
