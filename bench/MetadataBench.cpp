/*
 * Measures the coding and decoding of a person's mask as a JBIG2 generic region, and the search of
 * an H.264 access unit for SEI. The mask is drawn by formula and the access unit comes from a
 * fixed seed, so every run works on the same input. Decoding gets its stream from the same helper
 * that the encoding benchmark times.
 */
#include <benchmark/benchmark.h>

#include <random>
#include <vector>

#include "BrovH264ParserContext.h"
#include "kiv_libJbig2Dec.h"
#include "kiv_libJbig2Enc.h"

// At 30 masks per second, coding and decoding may each take 2 % of a core: 1500 items per second.

namespace {

constexpr uint32_t kWidth = 640;
constexpr uint32_t kHeight = 360;

std::vector<uint8_t> PersonMask() {
    std::vector<uint8_t> mask(kWidth * kHeight);
    for (int y = 0; y < 360; ++y) {
        for (int x = 0; x < 640; ++x) {
            const int dx = x - 320;
            // Steps from -2 to 2, changing every three rows, and so shifts the outline. In row 120
            // it is -2, which narrows the head from just under 60 pixels either side of the middle
            // to 57.
            const int ragged = y / 3 % 5 - 2;  // hair and sleeves
            const bool head = dx * dx * 16 + (y - 120) * (y - 120) * 9 < 60 * 60 * 16 + ragged * 2000;
            // The circle's centre lies 30 rows below the picture, so only its upper part shows,
            // from about row 200 down.
            const bool body = dx * dx + (y - 390) * (y - 390) < 190 * 190 + ragged * 900;
            mask[y * kWidth + x] = head || body ? 230 : 0;
        }
    }
    return mask;
}

std::vector<uint8_t> CodeMask(kiv_libJbig2Enc& encoder, std::vector<uint8_t>& mask) {
    const kivLjbig2::Bit8Image image{kWidth, kHeight, kWidth, mask.data()};
    // The buffer starts at the size the encoder asks for. The call is given that size and its
    // result cuts the vector down to the coded bytes.
    std::vector<uint8_t> stream(encoder.GetOutBufSize(kWidth, kHeight));
    uint32_t size = static_cast<uint32_t>(stream.size());
    encoder.encodeOneGenericRegion(stream.data(), &size, &image, 100, kivLjbig2::IMAGE_8_BIT, 0, 0);
    stream.resize(size);
    return stream;
}

void EncodeMask(benchmark::State& state) {
    std::vector<uint8_t> mask = PersonMask();
    kiv_libJbig2Enc encoder;
    encoder.init(kWidth, kHeight, 1);
    for (auto _ : state) benchmark::DoNotOptimize(CodeMask(encoder, mask).size());
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(EncodeMask);

void DecodeMask(benchmark::State& state) {
    std::vector<uint8_t> mask = PersonMask();
    kiv_libJbig2Enc encoder;
    encoder.init(kWidth, kHeight, 1);
    const std::vector<uint8_t> stream = CodeMask(encoder, mask);
    kiv_libJbig2Dec decoder;
    decoder.init(kWidth, kHeight, 1);
    // Decoding writes into the mask's own memory, which is free for that since the stream has
    // already been made from it.
    kivLjbig2::Bit8Image image{kWidth, kHeight, kWidth, mask.data()};
    for (auto _ : state) {
        benchmark::DoNotOptimize(decoder.decodeOneGenericRegion(
            stream.data(), static_cast<uint32_t>(stream.size()), &image, kivLjbig2::IMAGE_8_BIT, 0, 0));
    }
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(DecodeMask);

// The search for metadata in a large picture's units, done twice for every received picture.
void ParseAccessUnit(benchmark::State& state) {
    std::mt19937 random(1);
    std::vector<uint8_t> access_unit(200000);
    for (uint8_t& byte : access_unit) byte = static_cast<uint8_t>(random());
    for (size_t i = 2; i < access_unit.size(); ++i) {
        // Setting this bit makes any byte after two zeros at least 4, so the random data can't
        // contain a start code: 0 0 1 becomes 0 0 5.
        if (access_unit[i - 2] == 0 && access_unit[i - 1] == 0) access_unit[i] |= 4;
    }
    // Written after the loop, which would have spoilt this start code. The low five bits of 0x65
    // are 5, an IDR slice, so the whole buffer is one large unit without SEI.
    std::copy_n("\0\0\1\x65", 4, access_unit.begin());
    torva::BrovH264ParserContext parser;
    for (auto _ : state) benchmark::DoNotOptimize(parser.ParseSEI(access_unit));
    state.SetItemsProcessed(state.iterations());
    state.SetBytesProcessed(state.iterations() * access_unit.size());
}
BENCHMARK(ParseAccessUnit);

}  // namespace
