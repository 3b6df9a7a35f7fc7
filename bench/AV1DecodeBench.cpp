// What the engine adds to the time of dav1d, on which its AV1 decoder rests.

#include <benchmark/benchmark.h>

#include "AV1Judge.h"
#include "AomStreams.h"
#include "KivEncodeParam.h"
#include "KivVideoDecoderFactory.h"
#include "MakeAllocator.h"
#include "SilentDecoderSink.h"

namespace {

using namespace kivtest;
using namespace torva;

// Both benchmarks decode a stream that GetStream encodes once and keeps, one with dav1d alone and
// one through the engine's decoder. An iteration covers the whole stream, and the pictures that
// come out are counted as items, which gives a rate per picture. The decoders live across
// iterations and meet the stream's first key picture again at the start of each round.
constexpr int kPictures = 60;

// 1280x720: a camera, or the same scene in RGB. Each unit behind the prefix that decoders get.
const std::vector<Bytes>& GetStream(bool rgb) {
    static std::vector<Bytes> streams[2];
    std::vector<Bytes>& stream = streams[rgb];
    // The first call for a layout pays for the encoding, before the caller's timed loop; later
    // calls return the kept stream.
    if (!stream.empty()) return stream;
    const AomLayout layout = rgb ? AomLayout::kRgb : AomLayout::k420;
    AomEncoder encoder({.layout = layout, .width = 1280, .height = 720, .bitrate = 2000});
    for (int time = 0; time < kPictures; ++time) {
        const Picture picture = MakePicture(1280, 720, time);
        // Makes three planes from luma alone by shifting each one sideways by its number. The
        // remainder keeps the read inside the row: plane 2 at x = 1279 reads column 1.
        const auto pixel = [&](int plane, int x, int y) { return picture.data[y * 1280 + (x + plane) % 1280]; };
        for (Bytes& unit : rgb ? encoder.Encode(pixel) : encoder.Encode(picture)) {
            // Four bytes that the engine's decoder expects and dav1d doesn't; DecodeWithBareDav1d
            // cuts them off again.
            unit.insert(unit.begin(), {0, 0, 0, 1});
            stream.push_back(std::move(unit));
        }
    }
    return stream;
}

void DecodeWithBareDav1d(benchmark::State& state) {
    const std::vector<Bytes>& stream = GetStream(state.range(0) != 0);
    AV1Judge decoder;
    int64_t pictures = 0;
    for (auto _ : state) {
        for (const Bytes& unit : stream) {
            decoder.Decode(std::span(unit).subspan(4), [&](const Dav1dPicture&) { ++pictures; });
        }
    }
    state.SetItemsProcessed(pictures);
}

void DecodeWithEngine(benchmark::State& state) {
    const std::vector<Bytes>& stream = GetStream(state.range(0) != 0);
    // The sink and the pool are declared before the decoder that holds their addresses, so they
    // are destroyed after it.
    SilentDecoderSink sink;
    const auto pool = MakeAllocator();
    const KivPtr<IKivDecoder> decoder = KivAdopt(KivVideoDecoderFactory::GetInstance()->CreateVideoDecoder(
        static_cast<uint32_t>(state.range(1)), KIV_CODEC_AV1, 0, &sink, pool.Get(), 0));
    int64_t pictures = 0;
    for (auto _ : state) {
        for (const Bytes& unit : stream) {
            // Cleared for each unit, so that a call which yields no picture adds nothing to the
            // count.
            uint8_t picture_out = 0;
            decoder->DecodeFrame(0, unit.data(), static_cast<int32_t>(unit.size()), &picture_out, 1);
            pictures += picture_out;
        }
    }
    state.SetItemsProcessed(pictures);
}

BENCHMARK(DecodeWithBareDav1d)->ArgName("rgb")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);
// Compare a row with the bare row of the same `rgb`. Asking for RGB24 from the 4:2:0 stream
// includes a conversion, which the bare decoder doesn't do.
BENCHMARK(DecodeWithEngine)
    ->ArgNames({"rgb", "video_type"})
    ->Args({0, zel::ZelI420})
    ->Args({0, zel::ZelNV12})
    ->Args({0, zel::ZelRGB24})
    ->Args({1, zel::ZelI420})
    ->Args({1, zel::ZelRGB24})
    ->Unit(benchmark::kMillisecond);

}  // namespace
