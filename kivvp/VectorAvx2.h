#pragma once

// For kernel files compiled with -mavx2 only.

#include <immintrin.h>

#include <cstdint>

namespace {

// Bytes, words or double words side by side. Zip and Pack work within lanes of 16 bytes, so that a Pack undoes
// a Zip; Join keeps the order of the whole register.
struct V {
    static constexpr int32_t kLanes = 2;
    __m256i v;

    static V Load(const void* from) { return {_mm256_loadu_si256(static_cast<const __m256i*>(from))}; }
    // Lane i comes from `distance` * i bytes further on.
    static V LoadLanes(const void* from, int32_t distance) {
        return {Join(from, static_cast<const uint8_t*>(from) + distance)};
    }
    static V Zero() { return {_mm256_setzero_si256()}; }
    static V Bytes(int value) { return {_mm256_set1_epi8(static_cast<char>(value))}; }
    static V Words(int value) { return {_mm256_set1_epi16(static_cast<short>(value))}; }
    static V DoubleWords(int value) { return {_mm256_set1_epi32(value)}; }
    void Store(void* to) const { _mm256_storeu_si256(static_cast<__m256i*>(to), v); }

    // Samples from windows of the row, as words. Of the two bytes for each the first is its place, the other
    // 128.
    static constexpr int32_t kWindow = 16;
    static V PickWords(const uint8_t* row, const uint32_t* windows, int32_t half, const uint8_t* places) {
        const uint32_t lower = windows[2 * half], upper = windows[2 * half + 1];
        const V samples = lower == upper ? V{_mm256_broadcastsi128_si256(Half(row + lower))}
                                         : V{Join(row + lower, row + upper)};
        return LookUp(samples, Load(places));
    }

    friend V operator&(V a, V b) { return {_mm256_and_si256(a.v, b.v)}; }
    friend V operator^(V a, V b) { return {_mm256_xor_si256(a.v, b.v)}; }
    static V AverageBytes(V a, V b) { return {_mm256_avg_epu8(a.v, b.v)}; }
    static V AverageWords(V a, V b) { return {_mm256_avg_epu16(a.v, b.v)}; }
    static V ZipLowBytes(V a, V b) { return {_mm256_unpacklo_epi8(a.v, b.v)}; }
    static V ZipHighBytes(V a, V b) { return {_mm256_unpackhi_epi8(a.v, b.v)}; }
    static V ZipLowWords(V a, V b) { return {_mm256_unpacklo_epi16(a.v, b.v)}; }
    static V ZipHighWords(V a, V b) { return {_mm256_unpackhi_epi16(a.v, b.v)}; }
    static V PackWords(V a, V b) { return {_mm256_packus_epi16(a.v, b.v)}; }
    static V PackSignedWords(V a, V b) { return {_mm256_packs_epi16(a.v, b.v)}; }
    static V PackDoubleWords(V a, V b) { return {_mm256_packs_epi32(a.v, b.v)}; }
    static V AddBytes(V a, V b) { return {_mm256_add_epi8(a.v, b.v)}; }
    static V AddWords(V a, V b) { return {_mm256_add_epi16(a.v, b.v)}; }
    static V SubtractWords(V a, V b) { return {_mm256_sub_epi16(a.v, b.v)}; }
    static V AddDoubleWords(V a, V b) { return {_mm256_add_epi32(a.v, b.v)}; }
    static V SubtractDoubleWords(V a, V b) { return {_mm256_sub_epi32(a.v, b.v)}; }
    static V MultiplyWords(V a, V b) { return {_mm256_mullo_epi16(a.v, b.v)}; }
    static V MultiplyWordsHigh(V a, V b) { return {_mm256_mulhi_epu16(a.v, b.v)}; }
    static V SumWordProducts(V a, V b) { return {_mm256_madd_epi16(a.v, b.v)}; }
    static V AddWordProducts(V sum, V a, V b) { return AddDoubleWords(sum, SumWordProducts(a, b)); }
    // Unsigned bytes of `a` times signed ones of `b`.
    static V SumByteProducts(V a, V b) { return {_mm256_maddubs_epi16(a.v, b.v)}; }
    template <int kBits>
    static V ShiftWords(V a) {
        return {_mm256_srli_epi16(a.v, kBits)};
    }
    template <int kBits>
    static V ShiftDoubleWords(V a) {
        return {_mm256_srli_epi32(a.v, kBits)};
    }
    template <int kBits>
    static V ShiftSignedDoubleWords(V a) {
        return {_mm256_srai_epi32(a.v, kBits)};
    }
    // The lower word of each double word, sign extended.
    static V LowerWords(V a) { return {_mm256_srai_epi32(_mm256_slli_epi32(a.v, 16), 16)}; }

    // Within lanes, by 16 indices; those with the top bit set give 0.
    static V ShuffleBytes(V a, const uint8_t* indices) {
        const __m128i lane = _mm_loadu_si128(reinterpret_cast<const __m128i*>(indices));
        return {_mm256_shuffle_epi8(a.v, _mm256_broadcastsi128_si256(lane))};
    }
    // The same with a table in each lane.
    static V LookUp(V table, V indices) { return {_mm256_shuffle_epi8(table.v, indices.v)}; }
    static V SubtractBytes(V a, V b) { return {_mm256_sub_epi8(a.v, b.v)}; }
    // Bytes of `b` where those of `which` have their top bit set, else of `a`.
    static V Choose(V a, V b, V which) { return {_mm256_blendv_epi8(a.v, b.v, which.v)}; }
    static V AddWordsSaturated(V a, V b) { return {_mm256_adds_epi16(a.v, b.v)}; }
    static V AddNeighbourWords(V a, V b) { return {_mm256_hadd_epi16(a.v, b.v)}; }
    template <int kBits>
    static V ShiftSignedWords(V a) {
        return {_mm256_srai_epi16(a.v, kBits)};
    }
    template <int kBits>
    static V ShiftWordsUp(V a) {
        return {_mm256_slli_epi16(a.v, kBits)};
    }
    static V EvenDoubleWords(V a, V b) { return Select<_MM_SHUFFLE(2, 0, 2, 0)>(a, b); }
    static V OddDoubleWords(V a, V b) { return Select<_MM_SHUFFLE(3, 1, 3, 1)>(a, b); }
    // Double words in turn to each lane.
    static V DealDoubleWords(V a) {
        return {_mm256_permutevar8x32_epi32(a.v, _mm256_setr_epi32(0, 2, 4, 6, 1, 3, 5, 7))};
    }
    // And back: double words from each lane in turn.
    static V CollectDoubleWords(V a) {
        return {_mm256_permutevar8x32_epi32(a.v, _mm256_setr_epi32(0, 4, 1, 5, 2, 6, 3, 7))};
    }
    // The upper word of each double word, of `a` and `b` in turn.
    static V UpperWords(V a, V b) { return {_mm256_blend_epi16(_mm256_srli_epi32(a.v, 16), b.v, 0xAA)}; }
    // Signed words in 256, rounded.
    static V RoundedShiftWords8(V a) { return {_mm256_mulhrs_epi16(a.v, _mm256_set1_epi16(128))}; }
    // Each byte four times.
    static V LoadFourfold(const void* from) {
        const __m256i places = _mm256_setr_epi32(0, 0x01010101, 0x02020202, 0x03030303, 0x04040404, 0x05050505,
                                                 0x06060606, 0x07070707);
        return {_mm256_shuffle_epi8(_mm256_broadcastq_epi64(_mm_loadl_epi64(static_cast<const __m128i*>(from))),
                                    places)};
    }
    static V LoadBytesAsWords(const void* from) {
        return {_mm256_cvtepu8_epi16(_mm_loadu_si128(static_cast<const __m128i*>(from)))};
    }
    // Lane i goes `distance` * i bytes further on.
    void StoreLanes(void* to, int32_t distance) const {
        _mm_storeu_si128(static_cast<__m128i*>(to), _mm256_castsi256_si128(v));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(static_cast<uint8_t*>(to) + distance),
                         _mm256_extracti128_si256(v, 1));
    }
    // The lower halves of all lanes, and the upper ones.
    void StoreHalves(void* lower, void* upper) const {
        const __m256i halves = _mm256_permute4x64_epi64(v, kInterleaved);
        _mm_storeu_si128(static_cast<__m128i*>(lower), _mm256_castsi256_si128(halves));
        _mm_storeu_si128(static_cast<__m128i*>(upper), _mm256_extracti128_si256(halves, 1));
    }

    static V JoinWords(V a, V b) { return {_mm256_permute4x64_epi64(PackWords(a, b).v, kInterleaved)}; }
    static V JoinDoubleWords(V a, V b) {
        return {_mm256_permute4x64_epi64(PackDoubleWords(a, b).v, kInterleaved)};
    }
    // Stores double words without their fractional bits, as bytes: half a register's worth.
    template <int kFraction>
    static void StoreWhole(V a, V b, void* to) {
        const V words = PackDoubleWords(ShiftDoubleWords<kFraction>(a), ShiftDoubleWords<kFraction>(b));
        _mm_storeu_si128(static_cast<__m128i*>(to),
                         _mm256_castsi256_si128(CollectDoubleWords(PackWords(words, words)).v));
    }

private:
    static __m128i Half(const void* from) { return _mm_loadu_si128(static_cast<const __m128i*>(from)); }
    static __m256i Join(const void* low, const void* high) {
        return _mm256_inserti128_si256(_mm256_castsi128_si256(Half(low)), Half(high), 1);
    }
    template <int kOrder>
    static V Select(V a, V b) {
        return {
            _mm256_castps_si256(_mm256_shuffle_ps(_mm256_castsi256_ps(a.v), _mm256_castsi256_ps(b.v), kOrder))};
    }
    static constexpr int kInterleaved = _MM_SHUFFLE(3, 1, 2, 0);
};

}  // namespace
