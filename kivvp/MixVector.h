#pragma once

#include "MixKernels.h"

namespace kivvp {

// The row kernels over a vector type V, which each instruction set's file brings for itself. `kNarrow` does
// what is left of a row.
template <class V, const MixKernels& kNarrow = kMixPlain>
class MixVector {
public:
    static constexpr MixKernels Kernels() { return {Mix, MixByEvery2nd, MixPixels32}; }

private:
    static constexpr int32_t kBytes = 16 * V::kLanes;

    // `opacityAt(i)` answers those of the bytes from i on. Answers how many bytes are done: the last ones can't
    // overlap others where a picture is mixed in place.
    template <typename OpacityAt>
    static int32_t MixBlocks(const uint8_t* source, const uint8_t* destination, uint8_t* out, int32_t count,
                             OpacityAt opacityAt) {
        const V zero = V::Zero();
        const V whole = V::Words(256);
        auto mix = [&](V s, V d, V a) {
            return V::template ShiftWords<8>(
                V::AddWords(V::MultiplyWords(s, a), V::MultiplyWords(d, V::SubtractWords(whole, a))));
        };
        int32_t i = 0;
        for (; i + kBytes <= count; i += kBytes) {
            const V s = V::Load(source + i), d = V::Load(destination + i), a = opacityAt(i);
            V::PackWords(mix(V::ZipLowBytes(s, zero), V::ZipLowBytes(d, zero), V::ZipLowBytes(a, zero)),
                         mix(V::ZipHighBytes(s, zero), V::ZipHighBytes(d, zero), V::ZipHighBytes(a, zero)))
                .Store(out + i);
        }
        return i;
    }

    static void Mix(const uint8_t* source, const uint8_t* destination, const uint8_t* opacity, uint8_t* out,
                    int32_t count) {
        const int32_t done =
            MixBlocks(source, destination, out, count, [=](int32_t i) { return V::Load(opacity + i); });
        kNarrow.mix(source + done, destination + done, opacity + done, out + done, count - done);
    }

    static void MixByEvery2nd(const uint8_t* source, const uint8_t* destination, const uint8_t* opacity,
                              uint8_t* out, int32_t count) {
        const int32_t done = MixBlocks(source, destination, out, count, [=](int32_t i) {
            const V first = V::Words(0xFF);
            return V::JoinWords(V::Load(opacity + 2 * i) & first, V::Load(opacity + 2 * i + kBytes) & first);
        });
        kNarrow.mixByEvery2nd(source + done, destination + done, opacity + 2 * done, out + done, count - done);
    }

    static void MixPixels32(const uint8_t* source, const uint8_t* destination, const uint8_t* opacity,
                            uint8_t* out, int32_t count) {
        const int32_t done = MixBlocks(source, destination, out, count,
                                       [=](int32_t i) { return V::LoadFourfold(opacity + i / 4); });
        kNarrow.mixPixels32(source + done, destination + done, opacity + done / 4, out + done, count - done);
    }
};

}  // namespace kivvp
