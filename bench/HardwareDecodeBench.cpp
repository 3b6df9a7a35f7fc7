// What the engine adds to the time of a hardware decoder: of the runtime's, and of one that the host brings.

#include <benchmark/benchmark.h>

#include "AllocationCount.h"
#include "CKivIntelHWBase.h"
#include "KivHardware.h"
#include "KivHardwareRuntimes.h"
#include "KivProcessState.h"
#include "KivVideoDecoderFactory.h"
#include "MakeAllocator.h"
#include "SilentDecoderSink.h"
#include "SilentMediaCodec.h"
#include "X264Stream.h"

namespace kivtest {
namespace {

constexpr size_t kPictures = 60;

// Each height is encoded once, on first use, and later benchmarks share the result. The width
// follows from 16:9, so 360 gives 640x360. The reference stays valid because a map doesn't move
// its elements when others are added.
const std::vector<AccessUnit>& GetStream(int64_t height) {
    static std::map<int64_t, std::vector<AccessUnit>> streams;
    std::vector<AccessUnit>& stream = streams[height];
    if (stream.empty())
        stream = EncodeX264(static_cast<int>(height * 16 / 9), static_cast<int>(height), kPictures);
    return stream;
}

// Runs `decode` with one access unit after the other, once through all of them beforehand.
template <class Decode>
void Run(benchmark::State& state, Decode decode) {
    const std::vector<AccessUnit>& stream = GetStream(state.range(0));
    // This round keeps what a decoder does only at its start, such as reading headers and making
    // buffers, out of the time and the counts below.
    for (const AccessUnit& unit : stream) decode(unit);
    size_t time = 0;
    const uint64_t before = GetAllocationCount();
    const uint64_t pixels_before = GetLargeAllocationCount();
    // The index wraps at the stream's end, so 600 iterations are ten rounds of the 60 pictures.
    for (auto _ : state) decode(stream[time++ % kPictures]);
    // This counter is divided by the iterations, while pixel_allocations below is the sum of the
    // whole run.
    state.counters["allocations"] = benchmark::Counter(static_cast<double>(GetAllocationCount() - before),
                                                       benchmark::Counter::kAvgIterations);
    state.counters["pixel_allocations"] = static_cast<double>(GetLargeAllocationCount() - pixels_before);
}

// Both ways through the engine end here; external goes to the factory unchanged. The sink and the
// allocator are declared before the decoder is made and outlive it, as it is released on the last
// line.
void RunEngine(benchmark::State& state, uint8_t external) {
    SilentDecoderSink sink;
    const auto allocator = MakeAllocator();
    KivVideoDecoderFactory& factory = *KivVideoDecoderFactory::GetInstance();
    IKivDecoder* decoder =
        factory.CreateVideoDecoder(zel::ZelI420, KIV_CODEC_H264, 1, &sink, allocator.Get(), external);
    uint32_t hardware = 0;
    decoder->IsHWDecoder(&hardware);
    // After this the timed loop doesn't run, though the round before it still does.
    if (hardware == 0) state.SkipWithError("there is no hardware decoder");
    Run(state, [&](const AccessUnit& unit) {
        uint8_t picture_out = 0;
        decoder->DecodeFrame(unit.time_stamp, unit.bytes.data(), static_cast<int32_t>(unit.bytes.size()),
                             &picture_out, 1);
    });
    factory.ReleaseVideoDecoder(&decoder);
}

// The runtime is installed before KivIntelMediaInit, and RunEngine has released its decoder before
// KivIntelMediaUninit is called.
void DecodeWithEngine(benchmark::State& state) {
    const KivTestScope scope;
    KivTesting::InstallRuntime("libmfxhw64.dll");
    KivIntelMediaInit();
    RunEngine(state, 0);
    KivIntelMediaUninit();
}

// The same calls without the engine.
void DecodeWithRuntime(benchmark::State& state) {
    const KivTestScope scope;
    KivTesting::InstallRuntime("libmfxhw64.dll");
    KivIntelMediaInit();
    {
        // The inner block ends the session's life before KivIntelMediaUninit below.
        CKivIntelHWBase session;
        session.InitSession();
        mfxVideoParam param{};
        // With a depth of 1 the runtime doesn't gather several pictures before it starts, which
        // suits a caller that waits for each one.
        param.AsyncDepth = 1;
        param.IOPattern = MFX_IOPATTERN_OUT_SYSTEM_MEMORY;
        param.mfx.CodecId = MFX_CODEC_AVC;
        // The pictures go to system memory, so the caller has to provide the surfaces and keep
        // their pixels alive until the decoder is closed.
        std::vector<mfxFrameSurface1> surfaces(3);
        std::vector<Bytes> pixels(surfaces.size());
        Run(state, [&](const AccessUnit& unit) {
            mfxBitstream input{};
            input.Data = const_cast<uint8_t*>(unit.bytes.data());
            input.DataLength = input.MaxLength = static_cast<uint32_t>(unit.bytes.size());
            // Tells the decoder that the buffer holds a whole picture, so it needn't wait for the
            // start of the next one.
            input.DataFlag = MFX_BITSTREAM_COMPLETE_FRAME;
            // True only for the first unit, which belongs to the untimed round. The header has to
            // be decoded first, since it supplies the size for the buffers and the parameters for
            // DecoderInit.
            if (pixels[0].empty()) {
                session.DecoderDecodeHeader(&input, &param);
                const mfxFrameInfo& info = param.mfx.FrameInfo;
                for (size_t i = 0; i < surfaces.size(); ++i) {
                    // NV12 takes one and a half bytes per pixel. A frame of 1280x720 needs 1382400
                    // bytes, and its UV plane starts at 921600.
                    pixels[i].resize(size_t{info.Width} * info.Height * 3 / 2);
                    surfaces[i].Info = info;
                    surfaces[i].Data.Pitch = info.Width;
                    surfaces[i].Data.Y = pixels[i].data();
                    surfaces[i].Data.UV = pixels[i].data() + size_t{info.Width} * info.Height;
                }
                session.DecoderInit(&param);
            }
            mfxSyncPoint sync_point = nullptr;
            mfxFrameSurface1* picture = nullptr;
            // The decoder keeps a surface locked while it still needs it, for instance as a
            // reference, so a free one is looked for anew for each unit.
            const auto free =
                std::ranges::find(surfaces, 0, [](const auto& surface) { return surface.Data.Locked; });
            session.DecoderDecodeFrameAsync(&input, &*free, &picture, &sync_point);
            // Waiting here, for up to 6000 milliseconds, puts the decoding itself into the
            // measured time and not just its submission.
            if (session.CoreSyncOperation(sync_point, 6000) != MFX_ERR_NONE) state.SkipWithError("no picture");
        });
        session.DecoderClose();
    }
    KivIntelMediaUninit();
}

// The host's decoder does nothing, so this is the engine's own time.
void FeedHostsDecoder(benchmark::State& state) {
    const KivTestScope scope;
    KivGetProcessState().hw_media_codec_factory = [](const char*, zel::IHWMediaCodec** out,
                                                     zel::IHWMediaCodecSink*) { *out = new SilentMediaCodec; };
    RunEngine(state, 1);
    // The factory is state of the whole process, so it is taken back before another benchmark
    // runs.
    KivGetProcessState().hw_media_codec_factory = nullptr;
}

BENCHMARK(DecodeWithEngine)
    ->ArgName("height")
    ->Arg(360)
    ->Arg(720)
    ->Unit(benchmark::kMicrosecond)
    ->Iterations(600);
BENCHMARK(DecodeWithRuntime)
    ->ArgName("height")
    ->Arg(360)
    ->Arg(720)
    ->Unit(benchmark::kMicrosecond)
    ->Iterations(600);
BENCHMARK(FeedHostsDecoder)
    ->ArgName("height")
    ->Arg(360)
    ->Arg(720)
    ->Unit(benchmark::kMicrosecond)
    ->Iterations(600);

}  // namespace
}  // namespace kivtest
