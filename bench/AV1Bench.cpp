// What the engine and the AV1 encoder library add to the time of libaom, on which they rest, and how many bits
// shared text takes beside H.264.

#include <aom/aom_encoder.h>
#include <aom/aomcx.h>
#include <benchmark/benchmark.h>

#include "AV1Judge.h"
#include "CodecSession.h"
#include "QorencSession.h"
#include "TextPage.h"

namespace {

using namespace kivtest;

// Three benchmarks push the same cached pictures through the engine, the AV1 library and a raw
// libaom context, one picture per iteration, so that rows of equal content can be compared.
// GetPictures makes the input once and Measure runs one untimed round before the timed loop. The
// last benchmark is about size, not time: CodeText codes and decodes typed pages and returns bits
// and PSNR, and CompareTextWithH264 raises the AV1 bitrate until it brackets the PSNR of H.264,
// then interpolates.
constexpr int kWidth = 1280;
constexpr int kHeight = 720;
constexpr int kPictures = 60;
// 3000 / 90000 is a thirtieth of a second.
constexpr int kDistance = 3000;  // of two pictures, 90000 a second
// The engine and the library are given bits, so they get this times 1000; libaom's own field takes
// kbit.
constexpr int kBitrate = 1500;   // kbit/s

// The order counts: ForEachContent runs from the first value up to a given last one, so a row that
// can't do kCamera stops at kSharedFilm. Those two use the same pictures and differ only in
// encoder settings.
enum Content {
    kTypedPage,
    kSharedFilm,
    kCamera,
};

// Index 0 holds the typed pages and index 1 the moving scene of both other contents. The vectors
// are static, so the returned reference stays valid, and a full vector makes the loop do nothing.
const std::vector<Picture>& GetPictures(int64_t content) {
    static std::vector<Picture> made[2];
    std::vector<Picture>& pictures = made[content != kTypedPage];
    for (int i = static_cast<int>(pictures.size()); i < kPictures; ++i) {
        // Each page has one letter more than the last, 2000 up to 2059. When a benchmark wraps
        // round to picture 0, the text shrinks back at once.
        pictures.push_back(content == kTypedPage ? MakeTextPage(kWidth, kHeight, 2000 + i)
                                                 : MakePicture(kWidth, kHeight, i));
    }
    return pictures;
}

// Of a running stream.
void Measure(benchmark::State& state, const std::function<void()>& encode) {
    // Outside the timed loop, so the costly first key picture isn't measured. The callers'
    // counters run on, and the timed part begins at picture 60 % 60 = 0.
    for (int i = 0; i < kPictures; ++i) encode();
    for (auto _ : state) encode();
}

template <Content last>
void ForEachContent(benchmark::internal::Benchmark* row) {
    row->ArgName("content")->DenseRange(kTypedPage, last);
    // 300 iterations are five rounds of the 60 pictures. CPU time is taken for the whole process
    // because the encoders may work on threads of their own, which the calling thread's time would
    // miss.
    row->Unit(benchmark::kMillisecond)->Iterations(300)->MeasureProcessCPUTime()->UseRealTime();
}

void EncodeWithEngine(benchmark::State& state) {
    EncoderOwner owner;
    // Coded units are dropped as output arrives; otherwise they would pile up over 360 pictures.
    owner.on_output = [&](const KivEncodedOutput&) { owner.streams.clear(); };
    const auto encoder =
        MakeEncoder(MakeRecord({{kWidth, kHeight, kBitrate * 1000, 60}}, KIV_CODEC_AV1), owner);
    SetSource(*encoder, state.range(0) == kCamera ? KIV_SOURCE_VIDEO : KIV_SOURCE_SHARE);
    const auto allocator = MakeAllocator();
    // Pixels are copied into samples before the clock starts. The samples are then used again and
    // again, with only their timestamps rewritten.
    std::vector<KivPtr<IKivVideoSample>> samples;
    for (const Picture& picture : GetPictures(state.range(0))) {
        samples.push_back(MakeSample(*allocator, picture, 0));
    }
    uint32_t time = 0;
    Measure(state, [&] {
        IKivVideoSample& sample = *samples[time % kPictures];
        KivVideoFormat format{};
        sample.GetVideoFormat(&format);
        // The division comes first: 3000 / 90 is 33, so the stamps are 0, 33, 66 milliseconds.
        // They must keep rising although the samples repeat.
        format.timestamp = kDistance / 90 * time++;
        sample.SetVideoFormat(&format);
        encoder->EncodeFrame(&sample);
    });
}
BENCHMARK(EncodeWithEngine)->Apply(ForEachContent<kCamera>);

void EncodeWithLibrary(benchmark::State& state) {
    const QorencLibrary library;
    QorencEncoder encoder(library);
    // Both shared contents replace these two defaults; the camera row keeps them.
    if (state.range(0) != kCamera) {
        encoder.params.num_tl = 1;
        encoder.params.content_setting = 1;
    }
    encoder.SetBitrate(kBitrate * 1000);
    const std::vector<Picture>& pictures = GetPictures(state.range(0));
    int time = 0;
    Measure(state, [&] {
        encoder.Encode(pictures[time % kPictures], uint64_t{kDistance} * time);
        ++time;
    });
}
BENCHMARK(EncodeWithLibrary)->Apply(ForEachContent<kCamera>);

void EncodeWithBareLibaom(benchmark::State& state) {
    aom_codec_enc_cfg_t config;
    aom_codec_enc_config_default(aom_codec_av1_cx(), &config, AOM_USAGE_REALTIME);
    config.g_w = kWidth;
    config.g_h = kHeight;
    config.g_threads = 2;
    config.g_timebase = {1, 90000};
    // Without lookahead each call codes the picture it was given, so an iteration's time belongs
    // to one picture.
    config.g_lag_in_frames = 0;
    // Only the first picture is a key picture, and that one falls into the untimed round.
    config.kf_mode = AOM_KF_DISABLED;
    config.rc_end_usage = AOM_CBR;
    config.rc_target_bitrate = kBitrate;
    config.rc_min_quantizer = 2;
    config.rc_max_quantizer = 58;
    // Buffer sizes are in milliseconds of the target bitrate: 600 ms at 1500 kbit/s are 900 kbit,
    // and the 400 below are 600 kbit.
    config.rc_buf_sz = 600;
    config.rc_buf_initial_sz = config.rc_buf_optimal_sz = 400;
    config.rc_undershoot_pct = config.rc_overshoot_pct = 50;
    // Zero turns dropping off. A dropped picture would count as a very cheap iteration.
    config.rc_dropframe_thresh = 0;
    aom_codec_ctx_t codec;
    aom_codec_enc_init(&codec, aom_codec_av1_cx(), &config, 0);
    aom_codec_control(&codec, AOME_SET_CPUUSED, 8);
    aom_codec_control(&codec, AV1E_SET_TUNE_CONTENT, AOM_CONTENT_SCREEN);
    aom_codec_control(&codec, AV1E_SET_AQ_MODE, 3);
    aom_codec_control(&codec, AV1E_SET_CDF_UPDATE_MODE, 1);
    aom_codec_control(&codec, AV1E_SET_ENABLE_ORDER_HINT, 0);
    aom_codec_control(&codec, AV1E_SET_ROW_MT, 1);
    // The three controls take the same scale, on which 3 turns the cost updates off.
    for (const int costs :
         {AV1E_SET_COEFF_COST_UPD_FREQ, AV1E_SET_MODE_COST_UPD_FREQ, AV1E_SET_MV_COST_UPD_FREQ})
        aom_codec_control(&codec, costs, 3);
    const std::vector<Picture>& pictures = GetPictures(state.range(0));
    int time = 0;
    Measure(state, [&] {
        aom_image_t image;
        // Wraps the pixels without copying them. Alignment 1 means rows without padding, which is
        // how Picture holds its planes. The cast is needed only for the signature, as the encoder
        // just reads.
        aom_img_wrap(&image, AOM_IMG_FMT_I420, kWidth, kHeight, 1,
                     const_cast<uint8_t*>(pictures[time % kPictures].data.data()));
        aom_codec_encode(&codec, &image, int64_t{kDistance} * time++, kDistance, 0);
        // The iterator has to start at null for each picture. Packets are fetched until none is
        // left and then ignored.
        aom_codec_iter_t position = nullptr;
        while (aom_codec_get_cx_data(&codec, &position)) continue;
    });
    aom_codec_destroy(&codec);
}
BENCHMARK(EncodeWithBareLibaom)->Apply(ForEachContent<kSharedFilm>);  // which has no layers

// ---- Text at 1920x1080 ----

struct Quality {
    // A total over all 60 pictures, not a rate.
    double bits;
    double psnr;  // on average of all pictures, also of those that were left out
};

// With soft edges, as fonts are drawn.
Picture MakeSoftPage(int letters) {
    Picture page = MakeTextPage(1920, 1080, letters);
    // The filter reads from this untouched copy. Working in place would mix pixels that are
    // already smoothed into their neighbours.
    const Picture hard = page;
    // Starts at the second luma row and ends before the last one, so that the pixels above and
    // below exist. Chroma stays as it was.
    for (int i = 1920; i < 1920 * 1079; ++i) {
        const uint8_t* at = hard.data.data() + i;
        // The weights 4 + 2 + 2 + 1 + 1 make 10, so the result never exceeds 255. A black pixel
        // among neighbours of 250 becomes (500 + 500 + 250 + 250) / 10 = 150.
        page.data[i] = static_cast<uint8_t>((at[0] * 4 + at[-1] * 2 + at[1] * 2 + at[-1920] + at[1920]) / 10);
    }
    return page;
}

// Two pages that somebody types; the second one follows after 30 pictures.
template <class Decoder>
Quality CodeText(const KivEncodeParam& record, KivVideoSourceType source) {
    EncoderOwner owner;
    const auto encoder = MakeEncoder(record, owner);
    encoder->SetEncodeParam(&record);  // only now with its rate control
    SetSource(*encoder, source);
    const auto allocator = MakeAllocator();
    Decoder decoder;
    // Outlives the loop's turns: if the encoder leaves a picture out, the page is compared with
    // what a viewer would still see.
    Picture shown;
    Quality quality{};
    for (int i = 0; i < kPictures; ++i) {
        // Letters run from 4000 to 4029, then from 6030 to 6059, so picture 30 changes much of the
        // page at once.
        const Picture page = MakeSoftPage((i < 30 ? 4000 : 6000) + i);
        encoder->EncodeFrame(MakeSample(*allocator, page, 100 + i * 34).Get());
        for (const AccessUnit& unit : owner.streams[0]) {
            quality.bits += static_cast<double>(unit.bytes.size()) * 8;
            shown = decoder.Decode(unit.bytes).value_or(Picture());
        }
        // Without this the units of earlier pictures would be counted and decoded again.
        owner.streams.clear();
        quality.psnr += GetLumaPsnr(shown, page) / kPictures;
    }
    return quality;
}

// The share of bits that AV1 takes for the quality of H.264 at a fixed quantiser, which no rate control of its
// betters.
void CompareTextWithH264(benchmark::State& state) {
    for (auto _ : state) {
        KivEncodeParam record = MakeRecord({{1920, 1080, 1000000}});
        record.rc_mode = 1;
        record.layer_qp[0] = static_cast<int32_t>(state.range(0));
        const Quality h264 = CodeText<Judge>(record, KIV_SOURCE_VIDEO);
        Quality below{}, above{};
        // Steps of one half: 50000, 75000, 112500 and so on. Both results start at zero, so at
        // least one trial runs, and `below` keeps the trial before the one that reached the wanted
        // PSNR.
        for (int bitrate = 50000; above.psnr < h264.psnr && bitrate < 100000000; bitrate = bitrate * 3 / 2) {
            below = above;
            above = CodeText<AV1Judge>(MakeRecord({{1920, 1080, bitrate}}, KIV_CODEC_AV1), KIV_SOURCE_SHARE);
        }
        // Linear between the two trials. With 40 dB wanted, 39 below and 41 above, the part is
        // 0.5, and 800 and 1200 kbit give 1000.
        const double part = (h264.psnr - below.psnr) / (above.psnr - below.psnr);
        const double bits = below.bits + (above.bits - below.bits) * part;
        state.counters["psnr"] = h264.psnr;
        state.counters["h264_kbit"] = h264.bits / 1000;
        state.counters["av1_kbit"] = bits / 1000;
        state.counters["share"] = bits / h264.bits;
    }
}
// One iteration is a full search over bitrates; the counters are the result, not the time.
BENCHMARK(CompareTextWithH264)->ArgName("qp")->Arg(20)->Arg(24)->Iterations(1);

}  // namespace
