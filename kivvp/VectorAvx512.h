#pragma once

// For kernel files compiled for AVX-512 only.

#include <immintrin.h>

#include <cstdint>

namespace {

// Bytes, words or double words side by side. Zip and Pack work within lanes of 16 bytes, so that a Pack undoes
// a Zip; Join keeps the order of the whole register.
struct V {
    static constexpr int32_t kLanes = 4;
    __m512i v;

    static V Load(const void* from) { return {_mm512_loadu_si512(from)}; }
    // Lane i comes from `distance` * i bytes further on.
    static V LoadLanes(const void* from, int32_t distance) {
        const auto* const bytes = static_cast<const uint8_t*>(from);
        return Join(bytes, bytes + distance, bytes + 2 * distance, bytes + 3 * distance);
    }
    static V Zero() { return {_mm512_setzero_si512()}; }
    static V Bytes(int value) { return {_mm512_set1_epi8(static_cast<char>(value))}; }
    static V Words(int value) { return {_mm512_set1_epi16(static_cast<short>(value))}; }
    static V DoubleWords(int value) { return {_mm512_set1_epi32(value)}; }
    void Store(void* to) const { _mm512_storeu_si512(to, v); }

    // Samples from windows of the row, as words. Of the two bytes for each the first is its place, the other
    // 128.
    static constexpr int32_t kWindow = 64;
    static V PickWords(const uint8_t* row, const uint32_t* windows, int32_t half, const uint8_t* places) {
        V window = Load(row + windows[0]);
        if (windows[half] != windows[0]) [[unlikely]]
            window = Load(row + windows[half]);
        return {_mm512_maskz_permutexvar_epi8(0x5555555555555555, Load(places).v, window.v)};
    }

    friend V operator&(V a, V b) { return {_mm512_and_si512(a.v, b.v)}; }
    friend V operator^(V a, V b) { return {_mm512_xor_si512(a.v, b.v)}; }
    static V AverageBytes(V a, V b) { return {_mm512_avg_epu8(a.v, b.v)}; }
    static V AverageWords(V a, V b) { return {_mm512_avg_epu16(a.v, b.v)}; }
    static V ZipLowBytes(V a, V b) { return {_mm512_unpacklo_epi8(a.v, b.v)}; }
    static V ZipHighBytes(V a, V b) { return {_mm512_unpackhi_epi8(a.v, b.v)}; }
    static V ZipLowWords(V a, V b) { return {_mm512_unpacklo_epi16(a.v, b.v)}; }
    static V ZipHighWords(V a, V b) { return {_mm512_unpackhi_epi16(a.v, b.v)}; }
    static V PackWords(V a, V b) { return {_mm512_packus_epi16(a.v, b.v)}; }
    static V PackSignedWords(V a, V b) { return {_mm512_packs_epi16(a.v, b.v)}; }
    static V PackDoubleWords(V a, V b) { return {_mm512_packs_epi32(a.v, b.v)}; }
    static V AddBytes(V a, V b) { return {_mm512_add_epi8(a.v, b.v)}; }
    static V AddWords(V a, V b) { return {_mm512_add_epi16(a.v, b.v)}; }
    static V SubtractWords(V a, V b) { return {_mm512_sub_epi16(a.v, b.v)}; }
    static V AddDoubleWords(V a, V b) { return {_mm512_add_epi32(a.v, b.v)}; }
    static V SubtractDoubleWords(V a, V b) { return {_mm512_sub_epi32(a.v, b.v)}; }
    static V MultiplyWords(V a, V b) { return {_mm512_mullo_epi16(a.v, b.v)}; }
    static V MultiplyWordsHigh(V a, V b) { return {_mm512_mulhi_epu16(a.v, b.v)}; }
    static V SumWordProducts(V a, V b) { return {_mm512_madd_epi16(a.v, b.v)}; }
    static V AddWordProducts(V sum, V a, V b) { return {_mm512_dpwssd_epi32(sum.v, a.v, b.v)}; }
    // Unsigned bytes of `a` times signed ones of `b`.
    static V SumByteProducts(V a, V b) { return {_mm512_maddubs_epi16(a.v, b.v)}; }
    template <int kBits>
    static V ShiftWords(V a) {
        return {_mm512_srli_epi16(a.v, kBits)};
    }
    template <int kBits>
    static V ShiftDoubleWords(V a) {
        return {_mm512_srli_epi32(a.v, kBits)};
    }
    template <int kBits>
    static V ShiftSignedDoubleWords(V a) {
        return {_mm512_srai_epi32(a.v, kBits)};
    }
    // The lower word of each double word, sign extended.
    static V LowerWords(V a) { return {_mm512_srai_epi32(_mm512_slli_epi32(a.v, 16), 16)}; }

    // Within lanes, by 16 indices; those with the top bit set give 0.
    static V ShuffleBytes(V a, const uint8_t* indices) {
        return {_mm512_shuffle_epi8(a.v, _mm512_broadcast_i32x4(Quarter(indices)))};
    }
    static V AddWordsSaturated(V a, V b) { return {_mm512_adds_epi16(a.v, b.v)}; }
    static V AddNeighbourWords(V a, V b) {
        const V ones = Words(1);
        return PackDoubleWords(SumWordProducts(a, ones), SumWordProducts(b, ones));
    }
    template <int kBits>
    static V ShiftSignedWords(V a) {
        return {_mm512_srai_epi16(a.v, kBits)};
    }
    template <int kBits>
    static V ShiftWordsUp(V a) {
        return {_mm512_slli_epi16(a.v, kBits)};
    }
    static V EvenDoubleWords(V a, V b) { return Select<_MM_SHUFFLE(2, 0, 2, 0)>(a, b); }
    static V OddDoubleWords(V a, V b) { return Select<_MM_SHUFFLE(3, 1, 3, 1)>(a, b); }
    // Double words in turn to each lane.
    static V DealDoubleWords(V a) {
        const __m512i order = _mm512_setr_epi32(0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15);
        return {_mm512_permutexvar_epi32(order, a.v)};
    }
    // And back: double words from each lane in turn.
    static V CollectDoubleWords(V a) { return DealDoubleWords(a); }
    // The upper word of each double word, of `a` and `b` in turn.
    static V UpperWords(V a, V b) {
        return {_mm512_mask_blend_epi16(0xAAAAAAAA, _mm512_srli_epi32(a.v, 16), b.v)};
    }
    // Signed words in 256, rounded.
    static V RoundedShiftWords8(V a) { return {_mm512_mulhrs_epi16(a.v, _mm512_set1_epi16(128))}; }
    // Each byte four times.
    static V LoadFourfold(const void* from) {
        return {_mm512_mullo_epi32(_mm512_cvtepu8_epi32(Quarter(from)), _mm512_set1_epi32(0x01010101))};
    }
    static V LoadBytesAsWords(const void* from) {
        return {_mm512_cvtepu8_epi16(_mm256_loadu_si256(static_cast<const __m256i*>(from)))};
    }
    // Lane i goes `distance` * i bytes further on.
    void StoreLanes(void* to, int32_t distance) const {
        auto* const bytes = static_cast<uint8_t*>(to);
        auto at = [&](int lane) { return reinterpret_cast<__m128i*>(bytes + lane * distance); };
        _mm_storeu_si128(at(0), _mm512_castsi512_si128(v));
        _mm_storeu_si128(at(1), _mm512_extracti32x4_epi32(v, 1));
        _mm_storeu_si128(at(2), _mm512_extracti32x4_epi32(v, 2));
        _mm_storeu_si128(at(3), _mm512_extracti32x4_epi32(v, 3));
    }
    // The lower halves of all lanes, and the upper ones.
    void StoreHalves(void* lower, void* upper) const {
        const __m512i halves = InOrder(v);
        _mm256_storeu_si256(static_cast<__m256i*>(lower), _mm512_castsi512_si256(halves));
        _mm256_storeu_si256(static_cast<__m256i*>(upper), _mm512_extracti64x4_epi64(halves, 1));
    }

    static V JoinWords(V a, V b) { return {InOrder(PackWords(a, b).v)}; }
    static V JoinDoubleWords(V a, V b) { return {InOrder(PackDoubleWords(a, b).v)}; }
    // Stores double words without their fractional bits, as bytes: half a register's worth.
    template <int kFraction>
    static void StoreWhole(V a, V b, void* to) {
        static_assert(kFraction % 8 == 7);  // one more, and whole bytes are left
        static constexpr Bytes64 kPlaces = [] {
            Bytes64 places{};
            for (int i = 0; i < 32; ++i) places.at[i] = static_cast<uint8_t>(4 * i + (kFraction + 1) / 8);
            return places;
        }();
        const __m512i bytes =
            _mm512_permutex2var_epi8(AddDoubleWords(a, a).v, Load(kPlaces.at).v, AddDoubleWords(b, b).v);
        _mm256_storeu_si256(static_cast<__m256i*>(to), _mm512_castsi512_si256(bytes));
    }

private:
    struct alignas(64) Bytes64 {
        uint8_t at[64];
    };
    static __m128i Quarter(const void* from) { return _mm_loadu_si128(static_cast<const __m128i*>(from)); }
    static V Join(const void* a, const void* b, const void* c, const void* d) {
        const __m256i front = _mm256_inserti128_si256(_mm256_castsi128_si256(Quarter(a)), Quarter(b), 1);
        const __m256i back = _mm256_inserti128_si256(_mm256_castsi128_si256(Quarter(c)), Quarter(d), 1);
        return {_mm512_inserti64x4(_mm512_castsi256_si512(front), back, 1)};
    }
    template <int kOrder>
    static V Select(V a, V b) {
        return {
            _mm512_castps_si512(_mm512_shuffle_ps(_mm512_castsi512_ps(a.v), _mm512_castsi512_ps(b.v), kOrder))};
    }
    // Lower halves of lanes first.
    static __m512i InOrder(__m512i a) {
        return _mm512_permutexvar_epi64(_mm512_setr_epi64(0, 2, 4, 6, 1, 3, 5, 7), a);
    }
};

}  // namespace
