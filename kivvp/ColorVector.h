/*
 * Converts rows between planar YUV, packed 4:2:2, RGB in several byte orders and RGB565, and
 * joins, splits and swaps bytes, all through the operations of V. Kernels() gathers the functions
 * into one table. Apart from the two swaps, a kernel hands a row narrower than kPixels to the same
 * entry of kNarrow, and otherwise lets ForEachBlock give it the columns to work on. MixRgb and
 * StorePixels make up the way to RGB; LoadPixels and ConvertRgb make up the way back, two rows at
 * a time because they share chroma. Nothing is kept between calls.
 */
#pragma once

#include <utility>

#include "ColorKernels.h"

namespace kivvp {

// The row kernels over a vector type V. Each instruction set's file brings a V of its own, local to that file,
// so that no copy of this code is shared between them. A lane takes 16 neighbouring pixels, and rows end with a
// block that overlaps the one before. `kNarrow` does rows that don't fill a register.
template <class V, const ColorKernels& kNarrow = kColorPlain>
class ColorVector {
public:
    static constexpr ColorKernels Kernels() { return Kernels(std::make_integer_sequence<int, kRgbLayouts>()); }

private:
    // The bytes of one register, so one Load covers this many samples of a plane: 16 with one
    // lane, 32 with two.
    static constexpr int kPixels = 16 * V::kLanes;
    static constexpr uint8_t N = 0x80;  // as an index of ShuffleBytes: a zero

    template <int... kLayouts>
    static constexpr ColorKernels Kernels(std::integer_sequence<int, kLayouts...>) {
        // The entries go by position. RGB layouts come first, then the two 4:2:2 ones and 565, in
        // step with the layout numbers that index kNarrow. There is no kernel from 565 to YUV, so
        // that entry is null and must not be called.
        return {{YuvToRgb<kLayouts>..., YuvTo422<kYUY2>, YuvTo422<kUYVY>, YuvToRgb565},
                YuvToRgbPlanes,
                {RgbToYuv<kLayouts>..., Yuv422ToYuv<kYUY2>, Yuv422ToYuv<kUYVY>, nullptr},
                {RgbToNV12<kLayouts>...},
                {JoinRgb<kLayouts>...},
                {SplitRgb<kLayouts>...},
                SwapRgb24,
                Join,
                Split,
                SwapPairs};
    }

    // Needs a width of at least kPixels, or the last start would be negative. With kPixels 16 and
    // a width of 40 the starts are 0, 16 and 24, so columns 24 to 31 are written twice, with equal
    // results as long as the source hasn't been overwritten in between. Blocks that take chroma
    // from i / 2 also need an even start, and therefore an even width.
    template <typename Block>
    static void ForEachBlock(int width, Block block) {
        int i = 0;
        for (; i + kPixels <= width; i += kPixels) block(i);
        if (i < width) block(width - kPixels);
    }

    // Both of these leave 0 to 255 in each word, so that packing the words to bytes afterwards has
    // nothing to clip.
    static V LowerBytes(V words) { return words & V::Words(0xFF); }
    static V UpperBytes(V words) { return V::template ShiftWords<8>(words); }

    struct Rgb {
        V red;
        V green;
        V blue;
    };

    // Even and odd pixels share chroma, so they are mixed apart. Words hold 6 fractional bits; only blue can
    // leave their range, where it is past white anyway. Deals the pixels to the lanes by fours if wanted.
    template <bool kDeal = false>
    static Rgb MixRgb(const uint8_t* y, const uint8_t* u, const uint8_t* v) {
        // Luma and chroma must be dealt alike: four luma bytes and the two U, V pairs that belong
        // to them fill the same double word, so they stay together.
        auto place = [](V a) { return kDeal ? V::DealDoubleWords(a) : a; };
        const V luma = place(V::Load(y));
        // The factor sits in the lower byte of each word for the even pixel and in the upper byte
        // for the odd one, and the other product is 0. Each pixel thus gets a word of its own, at
        // the place of the chroma word it shares.
        const V even = V::SumByteProducts(luma, V::Words(74));
        const V odd = V::SumByteProducts(luma, V::Words(74 << 8));
        // Products take one signed factor, and chroma is one.
        const V chroma = place(JoinChroma(u, v)) ^ V::Bytes(0x80);
        // U is the lower byte of a chroma word and V the upper one, so one call sums both
        // products. The factors are the unsigned side, because blue's 129 wouldn't fit a signed
        // byte.
        auto scale = [&](int uFactor, int vFactor) {
            return V::SumByteProducts(V::Words(uFactor | vFactor << 8), chroma);
        };
        // The saturated sum matters for blue: Y 255 and U 255 give 18870 - 1184 + 16383 = 34069,
        // which would wrap to a negative word and come out black. Held at 32767, it shifts down to
        // 511, and packing clips that to 255.
        auto mix = [&](V color) {
            static constexpr uint8_t kInTurn[16] = {0, 8, 1, 9, 2, 10, 3, 11, 4, 12, 5, 13, 6, 14, 7, 15};
            const V bytes = V::PackWords(V::template ShiftSignedWords<6>(V::AddWordsSaturated(even, color)),
                                         V::template ShiftSignedWords<6>(V::AddWordsSaturated(odd, color)));
            // Packing left the even pixels in the lower half of each lane and the odd ones in the
            // upper half; this puts them back in turn.
            return V::ShuffleBytes(bytes, kInTurn);
        };
        // Luma starts at 16, and that is taken off here once for all three colours. Y 235 with
        // neutral chroma gives 17390 - 1184 = 16206, which is 253 after the shift by 6.
        const V black = V::Words(-74 * 16);
        return {mix(V::AddWords(black, scale(0, 102))), mix(V::SubtractWords(black, scale(25, 52))),
                mix(V::AddWords(black, scale(129, 0)))};
    }

    static V JoinChroma(const uint8_t* u, const uint8_t* v) {
        // U goes to the lower byte and V to the upper one. The bytes don't meet, so the xor works
        // as an or.
        return V::LoadBytesAsWords(u) ^ V::template ShiftWordsUp<8>(V::LoadBytesAsWords(v));
    }

    template <int kLayout>
    static void YuvToRgb(uint8_t* packed, const uint8_t* y, const uint8_t* u, const uint8_t* v, int width) {
        if (width < kPixels) return kNarrow.fromYuv[kLayout](packed, y, u, v, width);
        constexpr int kSize = kRgbOrders[kLayout].size;
        ForEachBlock(width, [&](int i) {
            StorePixels<kLayout>(packed + i * kSize, MixRgb<kSize == 4>(y + i, u + i / 2, v + i / 2));
        });
    }

    // Pixels of four bytes go in whole registers: their samples come dealt to the lanes by fours.
    template <int kLayout>
    static void StorePixels(uint8_t* to, const Rgb& color) {
        constexpr RgbOrder kOrder = kRgbOrders[kLayout];
        // A place in the pixel that no colour claims keeps its zero, so the spare byte of
        // four-byte pixels is written as 0.
        V bytes[4] = {V::Zero(), V::Zero(), V::Zero(), V::Zero()};
        bytes[kOrder.red] = color.red;
        bytes[kOrder.green] = color.green;
        bytes[kOrder.blue] = color.blue;
        // Zipping bytes and then words turns four vectors of single components into pixels:
        // afterwards pixels[k] holds, in each lane, that lane's pixels 4k to 4k + 3.
        const V front[2] = {V::ZipLowBytes(bytes[0], bytes[1]), V::ZipHighBytes(bytes[0], bytes[1])};
        const V back[2] = {V::ZipLowBytes(bytes[2], bytes[3]), V::ZipHighBytes(bytes[2], bytes[3])};
        const V pixels[4] = {V::ZipLowWords(front[0], back[0]), V::ZipHighWords(front[0], back[0]),
                             V::ZipLowWords(front[1], back[1]), V::ZipHighWords(front[1], back[1])};
        if constexpr (kOrder.size == 4) {
            for (int k = 0; k < 4; ++k) pixels[k].Store(to + kPixels * k);
        } else {
            StoreTight(to, pixels);
        }
    }

    // Leaves out every fourth byte.
    static void StoreTight(uint8_t* to, const V (&pixels)[4]) {
        // A window of 16 indexes slides over this table. It starts at 12 - place, from 0 for place
        // 12 up to 20 for place -8, and so stays within the 36 entries. Each vector shrinks to 12
        // bytes, and the three stores take 12 + 4, 8 + 8 and 4 + 12 of them. The N entries leave
        // zeros where the other side of the xor has its bytes. A lane's 16 pixels make 48 bytes,
        // hence the step from lane to lane.
        static constexpr uint8_t kBytes[36] = {N, N, N,  N,  N,  N,  N, N, N, N, N, N, 0, 1, 2, 4, 5, 6,
                                               8, 9, 10, 12, 13, 14, N, N, N, N, N, N, N, N, N, N, N, N};
        // The 12 bytes that stay, from the given place in their lane on.
        auto moved = [&](int k, int place) { return V::ShuffleBytes(pixels[k], kBytes + 12 - place); };
        (moved(0, 0) ^ moved(1, 12)).StoreLanes(to, 48);
        (moved(1, -4) ^ moved(2, 8)).StoreLanes(to + 16, 48);
        (moved(2, -8) ^ moved(3, 4)).StoreLanes(to + 32, 48);
    }

    static void YuvToRgb565(uint8_t* packed, const uint8_t* y, const uint8_t* u, const uint8_t* v, int width) {
        if (width < kPixels) return kNarrow.fromYuv[kRGB565](packed, y, u, v, width);
        ForEachBlock(width, [&](int i) {
            const Rgb color = MixRgb(y + i, u + i / 2, v + i / 2);
            auto store = [&](V blueRed, V green, int place) {
                // Each word has blue in its lower byte and red in its upper one. The masks keep
                // red in bits 11 to 15, green in 5 to 10 and blue in 0 to 4, so the parts don't
                // meet. Red 255, green 128 and blue 8 give 0xF800 + 0x400 + 1 = 0xFC01.
                const V word = (blueRed & V::Words(0xF800)) ^
                               (V::template ShiftWords<3>(blueRed) & V::Words(0x1F)) ^
                               (V::template ShiftWordsUp<3>(green) & V::Words(0x7E0));
                word.StoreLanes(packed + 2 * i + place, 32);
            };
            // Zipping stays within a lane, so the first and second eight pixels of a lane come
            // from two calls, 16 bytes apart, and the next lane's follow after 32.
            store(V::ZipLowBytes(color.blue, color.red), V::ZipLowBytes(color.green, V::Zero()), 0);
            store(V::ZipHighBytes(color.blue, color.red), V::ZipHighBytes(color.green, V::Zero()), 16);
        });
    }

    static void YuvToRgbPlanes(uint8_t* red, uint8_t* green, uint8_t* blue, const uint8_t* y, const uint8_t* u,
                               const uint8_t* v, int width) {
        if (width < kPixels) return kNarrow.fromYuvToPlanes(red, green, blue, y, u, v, width);
        ForEachBlock(width, [&](int i) {
            // Not dealt: the planes take the pixels in the order in which they were loaded.
            const Rgb color = MixRgb(y + i, u + i / 2, v + i / 2);
            color.red.Store(red + i);
            color.green.Store(green + i);
            color.blue.Store(blue + i);
        });
    }

    template <int kLayout>
    static void JoinRgb(uint8_t* packed, const uint8_t* red, const uint8_t* green, const uint8_t* blue,
                        int width) {
        if (width < kPixels) return kNarrow.joinRgb[kLayout](packed, red, green, blue, width);
        constexpr int kSize = kRgbOrders[kLayout].size;
        // Dealt as MixRgb does it, because StorePixels expects four-byte pixels that way.
        auto load = [](const uint8_t* from) {
            return kSize == 4 ? V::DealDoubleWords(V::Load(from)) : V::Load(from);
        };
        ForEachBlock(width, [&](int i) {
            StorePixels<kLayout>(packed + i * kSize, {load(red + i), load(green + i), load(blue + i)});
        });
    }

    // 4 pixels of 4 bytes in each lane, `k` of 4 such vectors. What is packed from them needs
    // CollectDoubleWords.
    template <int kSize>
    static V LoadPixels(const uint8_t* from, int k) {
        if constexpr (kSize == 4) {
            return V::Load(from + kPixels * k);
        } else {
            static constexpr uint8_t kSpread[16] = {0, 1, 2, N, 3, 4, 5, N, 6, 7, 8, N, 9, 10, 11, N};
            static constexpr uint8_t kSpreadLast[16] = {4, 5, 6, N, 7, 8, 9, N, 10, 11, 12, N, 13, 14, 15, N};
            // The last load starts early so as to end with the pixels.
            const uint8_t* const start = from + 12 * V::kLanes * k;
            // Each lane loads 16 bytes though it needs only 12. With one lane the four loads start
            // at 0, 12, 24 and 32; a start at 36 would read 4 bytes past the block's 48.
            // kSpreadLast then skips the 4 bytes that came too early.
            return k < 3 ? V::ShuffleBytes(V::LoadLanes(start, 12), kSpread)
                         : V::ShuffleBytes(V::LoadLanes(start - 4, 12), kSpreadLast);
        }
    }

    template <int kLayout>
    static void SplitRgb(const uint8_t* packed, uint8_t* red, uint8_t* green, uint8_t* blue, int width) {
        if (width < kPixels) return kNarrow.splitRgb[kLayout](packed, red, green, blue, width);
        constexpr RgbOrder kOrder = kRgbOrders[kLayout];
        constexpr uint8_t R = kOrder.red, G = kOrder.green, B = kOrder.blue;
        // Turns the four pixels of a lane into a double word of reds, one of greens, one of blues
        // and one of zeros.
        static constexpr uint8_t kByColor[16] = {R, R + 4, R + 8, R + 12, G, G + 4, G + 8, G + 12,
                                                 B, B + 4, B + 8, B + 12, N, N,     N,     N};
        ForEachBlock(width, [&](int i) {
            V fours[4];
            for (int k = 0; k < 4; ++k) {
                fours[k] = V::ShuffleBytes(LoadPixels<kOrder.size>(packed + i * kOrder.size, k), kByColor);
            }
            // The even double words are reds and blues, the odd ones greens and zeros. A second
            // round below parts red from blue and drops the zeros.
            const V redBlue[2] = {V::EvenDoubleWords(fours[0], fours[1]),
                                  V::EvenDoubleWords(fours[2], fours[3])};
            const V greens[2] = {V::OddDoubleWords(fours[0], fours[1]), V::OddDoubleWords(fours[2], fours[3])};
            // Each lane now holds fours from all four vectors, which aren't neighbours when there
            // are several lanes. Collecting brings them into row order.
            V::CollectDoubleWords(V::EvenDoubleWords(redBlue[0], redBlue[1])).Store(red + i);
            V::CollectDoubleWords(V::EvenDoubleWords(greens[0], greens[1])).Store(green + i);
            V::CollectDoubleWords(V::OddDoubleWords(redBlue[0], redBlue[1])).Store(blue + i);
        });
    }

    // Five pixels in each lane. The next one's first byte is stored with them, wrong until its own turn.
    static void SwapRgb24(uint8_t* swapped, const uint8_t* pixels, int width) {
        static constexpr uint8_t kSwapped[16] = {2, 1, 0, 5, 4, 3, 8, 7, 6, 11, 10, 9, 14, 13, 12, N};
        constexpr int kStep = 5 * V::kLanes;
        int i = 0;
        // Each lane loads and stores 16 bytes but moves on by 15. The strict comparison keeps at
        // least one more pixel in the row, so the extra byte stays inside it. With one lane and a
        // width of 10, the loop does five pixels and leaves five to kNarrow.
        for (; i + kStep < width; i += kStep) {
            V::ShuffleBytes(V::LoadLanes(pixels + 3 * i, 15), kSwapped).StoreLanes(swapped + 3 * i, 15);
        }
        kNarrow.swapRgb24(swapped + 3 * i, pixels + 3 * i, width - i);
    }

    template <int kLayout>
    static void RgbToYuv(const uint8_t* upper, const uint8_t* lower, uint8_t* yUpper, uint8_t* yLower,
                         uint8_t* u, uint8_t* v, int width) {
        if (width < kPixels) return kNarrow.toYuv[kLayout](upper, lower, yUpper, yLower, u, v, width);
        ConvertRgb<kLayout>(upper, lower, yUpper, yLower, width, [=](V pairs, int i) {
            // Brings U to the lower half of each lane and V to the upper half, as StoreHalves
            // needs them for the two planes.
            static constexpr uint8_t kApart[16] = {0, 2, 4, 6, 8, 10, 12, 14, 1, 3, 5, 7, 9, 11, 13, 15};
            V::ShuffleBytes(pairs, kApart).StoreHalves(u + i / 2, v + i / 2);
        });
    }

    template <int kLayout>
    static void RgbToNV12(const uint8_t* upper, const uint8_t* lower, uint8_t* yUpper, uint8_t* yLower,
                          uint8_t* uv, int width) {
        if (width < kPixels) return kNarrow.toNV12[kLayout](upper, lower, yUpper, yLower, uv, width);
        // A U, V pair covers two columns and takes two bytes, so the column is also the offset in
        // uv. An odd one would exchange U and V.
        ConvertRgb<kLayout>(upper, lower, yUpper, yLower, width, [=](V pairs, int i) { pairs.Store(uv + i); });
    }

    // `storeChroma` gets U and V in turn, and the column.
    template <int kLayout, typename StoreChroma>
    static void ConvertRgb(const uint8_t* upper, const uint8_t* lower, uint8_t* yUpper, uint8_t* yLower,
                           int width, StoreChroma storeChroma) {
        constexpr RgbOrder kOrder = kRgbOrders[kLayout];
        constexpr int kSize = kOrder.size;

        // Products take one signed factor: samples move down by 128, which takes 220 * 128 from their sum.
        const V signs = V::Bytes(0x80);
        // Each factor goes to the byte where the layout keeps its colour. They are the unsigned
        // side of the product, since 129 doesn't fit a signed byte.
        const V lumaFactors =
            V::DoubleWords(66 << 8 * kOrder.red | 129 << 8 * kOrder.green | 25 << 8 * kOrder.blue);
        // Gives back the 220 * 128 / 256 = 110 lost by moving the samples down, and adds the 16 at
        // which luma starts. White sums to 220 * 127 = 27940, which shifts to 109 and ends as 235;
        // black goes from -110 to 16.
        const V lumaOffset = V::Bytes(220 / 2 + 16);
        auto luma = [&](V a, V b) {
            return V::RoundedShiftWords8(V::AddNeighbourWords(V::SumByteProducts(lumaFactors, a ^ signs),
                                                              V::SumByteProducts(lumaFactors, b ^ signs)));
        };
        // Before the offset the values run from -110 to 109, so they have to be packed as signed
        // bytes.
        auto storeLuma = [&](V a, V b, uint8_t* y) {
            V::CollectDoubleWords(V::AddBytes(V::PackSignedWords(a, b), lumaOffset)).Store(y);
        };

        // Sums over the four pixels of a block: blue, green, red and red again.
        const V ones = V::Bytes(1);
        auto blocks = [&](V above, V below) {
            constexpr uint8_t R = kOrder.red, G = kOrder.green, B = kOrder.blue;
            // Lays the same colour of two neighbouring pixels side by side, so that the product
            // with ones adds them. Together with the row below, a word sums four samples, at most
            // 1020.
            static constexpr uint8_t kPairs[16] = {B,     B + 4,  G,     G + 4,  R,     R + 4,  R,     R + 4,
                                                   B + 8, B + 12, G + 8, G + 12, R + 8, R + 12, R + 8, R + 12};
            return V::AddWords(V::SumByteProducts(V::ShuffleBytes(above, kPairs), ones),
                               V::SumByteProducts(V::ShuffleBytes(below, kPairs), ones));
        };
        // The factors of each chroma sample add up to 0, so that two differences are enough. 64 times as large,
        // they leave the sample in the upper word.
        const V chromaOffset = V::DoubleWords(64 * (512 + 128 * 1024));
        // Takes red less blue and red less green, so red's factor is minus the sum of the other
        // two: -38 for U, from 112 and -74, and 112 for V, from -18 and -94. The offset holds a
        // half for rounding and the middle value 128. A blue block gives 112 * 1020 + 512 + 131072
        // = 245824, and a 1024th of that is 240.
        auto chroma = [&](V redLessOthers, int blue, int green) {
            // The mask keeps a negative lower factor from spilling its sign into the upper word.
            const V factors = V::DoubleWords((64 * -blue & 0xFFFF) | 64 * -green << 16);
            return V::AddDoubleWords(V::SumWordProducts(redLessOthers, factors), chromaOffset);
        };
        ForEachBlock(width, [&](int i) {
            V yAbove[2];
            V yBelow[2];
            V pairs[2];
            // Each round does half of the block's columns, in two vectors for each row.
            for (int k = 0; k < 2; ++k) {
                const V above[2] = {LoadPixels<kSize>(upper + i * kSize, 2 * k),
                                    LoadPixels<kSize>(upper + i * kSize, 2 * k + 1)};
                const V below[2] = {LoadPixels<kSize>(lower + i * kSize, 2 * k),
                                    LoadPixels<kSize>(lower + i * kSize, 2 * k + 1)};
                yAbove[k] = luma(above[0], above[1]);
                yBelow[k] = luma(below[0], below[1]);
                const V sums[2] = {blocks(above[0], below[0]), blocks(above[1], below[1])};
                // Odd double words hold red twice and even ones blue and green, so one subtraction
                // gives both differences.
                const V redLessOthers =
                    V::SubtractWords(V::OddDoubleWords(sums[0], sums[1]), V::EvenDoubleWords(sums[0], sums[1]));
                pairs[k] = V::UpperWords(chroma(redLessOthers, 112, -74), chroma(redLessOthers, -18, -94));
            }
            storeLuma(yAbove[0], yAbove[1], yUpper + i);
            storeLuma(yBelow[0], yBelow[1], yLower + i);
            storeChroma(V::CollectDoubleWords(V::PackWords(pairs[0], pairs[1])), i);
        });
    }

    template <PackedLayout kLayout>
    static void YuvTo422(uint8_t* packed, const uint8_t* y, const uint8_t* u, const uint8_t* v, int width) {
        if (width < kPixels) return kNarrow.fromYuv[kLayout](packed, y, u, v, width);
        ForEachBlock(width, [&](int i) {
            const V luma = V::Load(y + i);
            const V chroma = JoinChroma(u + i / 2, v + i / 2);
            // YUY2 runs Y, U, Y, V and UYVY runs U, Y, V, Y. The chroma already has U and V in
            // turn, so only the order of zipping differs.
            const V& first = kLayout == kYUY2 ? luma : chroma;
            const V& second = kLayout == kYUY2 ? chroma : luma;
            V::ZipLowBytes(first, second).StoreLanes(packed + 2 * i, 32);
            V::ZipHighBytes(first, second).StoreLanes(packed + 2 * i + 16, 32);
        });
    }

    template <PackedLayout kLayout>
    static void Yuv422ToYuv(const uint8_t* upper, const uint8_t* lower, uint8_t* yUpper, uint8_t* yLower,
                            uint8_t* u, uint8_t* v, int width) {
        if (width < kPixels) return kNarrow.toYuv[kLayout](upper, lower, yUpper, yLower, u, v, width);
        auto luma = [](V words) { return kLayout == kYUY2 ? LowerBytes(words) : UpperBytes(words); };
        auto chroma = [](V words) { return kLayout == kYUY2 ? UpperBytes(words) : LowerBytes(words); };
        ForEachBlock(width, [&](int i) {
            const V above[2] = {V::LoadLanes(upper + 2 * i, 32), V::LoadLanes(upper + 2 * i + 16, 32)};
            const V below[2] = {V::LoadLanes(lower + 2 * i, 32), V::LoadLanes(lower + 2 * i + 16, 32)};
            V::PackWords(luma(above[0]), luma(above[1])).Store(yUpper + i);
            V::PackWords(luma(below[0]), luma(below[1])).Store(yLower + i);
            // The two rows share one row of chroma, so theirs is averaged. Luma gets averaged
            // along with it, but is left out when the bytes are picked.
            const V pairs = V::PackWords(chroma(V::AverageBytes(above[0], below[0])),
                                         chroma(V::AverageBytes(above[1], below[1])));
            // Each word of pairs has U below and V above; packing them apart fills the lower
            // halves with U and the upper halves with V.
            V::PackWords(LowerBytes(pairs), UpperBytes(pairs)).StoreHalves(u + i / 2, v + i / 2);
        });
    }

    static void Join(uint8_t* pairs, const uint8_t* first, const uint8_t* second, int count) {
        if (count < kPixels) return kNarrow.join(pairs, first, second, count);
        ForEachBlock(count, [&](int i) {
            const V a = V::Load(first + i);
            const V b = V::Load(second + i);
            V::ZipLowBytes(a, b).StoreLanes(pairs + 2 * i, 32);
            V::ZipHighBytes(a, b).StoreLanes(pairs + 2 * i + 16, 32);
        });
    }

    static void Split(const uint8_t* pairs, uint8_t* first, uint8_t* second, int count) {
        if (count < kPixels) return kNarrow.split(pairs, first, second, count);
        ForEachBlock(count, [&](int i) {
            // Each lane loads its own 32 bytes, 16 neighbouring pairs, so the packed bytes are in
            // row order without collecting.
            const V a = V::LoadLanes(pairs + 2 * i, 32);
            const V b = V::LoadLanes(pairs + 2 * i + 16, 32);
            V::PackWords(LowerBytes(a), LowerBytes(b)).Store(first + i);
            V::PackWords(UpperBytes(a), UpperBytes(b)).Store(second + i);
        });
    }

    // No overlap here: in place it would swap back.
    static void SwapPairs(uint8_t* swapped, const uint8_t* pairs, int count) {
        int i = 0;
        // Half of kPixels pairs fill a register. The rest goes to kNarrow, so short rows need no
        // case of their own.
        for (; i + kPixels / 2 <= count; i += kPixels / 2) {
            const V words = V::Load(pairs + 2 * i);
            (UpperBytes(words) ^ V::template ShiftWordsUp<8>(words)).Store(swapped + 2 * i);
        }
        kNarrow.swapPairs(swapped + 2 * i, pairs + 2 * i, count - i);
    }
};

}  // namespace kivvp
