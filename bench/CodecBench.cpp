// What the engine and the H.264 codec library add to the time of the encoder and decoder that they rest on, and
// whether they allocate memory for pixels while a stream runs.

#include <benchmark/benchmark.h>

#include <atomic>
#include <memory>
#include <random>
#include <vector>

#include "AllocationCount.h"
#include "CKivEncoderCreateParam.h"
#include "CSvcDecoder.h"
#include "CSvcEncoder.h"
#include "IKivVideoSample.h"
#include "KivEncodeParam.h"
#include "KivEncoderOption.h"
#include "KivVideoDecoderFactory.h"
#include "KivVideoEncoderFactory.h"
#include "MakeAllocator.h"
#include "SilentDecoderSink.h"

namespace {

using namespace torva;

// Tells how often a running stream took memory for pixels.
class AllocationCount {
public:
    explicit AllocationCount(benchmark::State& state) : m_state(state) {}
    // The counter is written when the object goes out of scope. It must therefore be made after
    // the warm-up and destroyed before the codec is, or the memory of starting and stopping would
    // be counted.
    ~AllocationCount() {
        m_state.counters["pixel_allocations"] = static_cast<double>(GetLargeAllocationCount() - m_before);
    }

private:
    benchmark::State& m_state;
    const uint64_t m_before = GetLargeAllocationCount();
};

// Size, pictures and quantiser are shared by all rows, so that the engine, the codec library and
// the bare codecs get the same work.
constexpr int kWidth = 1280;
constexpr int kHeight = 720;
constexpr int kPictures = 60;
constexpr int kQuantiser = 28;

using Bytes = std::vector<uint8_t>;

// Blocks of noise that pan.
const std::vector<Bytes>& GetPictures() {
    static const std::vector<Bytes> pictures = [] {
        // A fixed seed, so every run sees the same pictures.
        std::minstd_rand random(1);
        Bytes texture(256 * 256);
        for (uint8_t& value : texture) value = static_cast<uint8_t>(random() % 200);
        // 128 is neutral chroma, and the loop below writes only luma, so the pictures are grey.
        std::vector<Bytes> made(kPictures, Bytes(kWidth * kHeight * 3 / 2, 128));
        for (int time = 0; time < kPictures; ++time) {
            for (int i = 0; i < kWidth * kHeight; ++i) {
                // Each texture value covers 12x12 pixels, and the view moves by two columns and
                // one row per picture. The largest index is (1279 + 118) / 12 = 116, well within
                // the 256 of the texture.
                const int x = (i % kWidth + time * 2) / 12;
                const int y = (i / kWidth + time) / 12;
                // Adds 0 to 3 of fresh noise, so that blocks never match the last picture exactly.
                // The most is 199 + 3 = 202, which fits a byte.
                made[time][i] =
                    static_cast<uint8_t>(texture[(y & 255) * 256 + (x & 255)] + (random() >> 8 & 3));
            }
        }
        return made;
    }();
    return pictures;
}

// V starts at 5/4 of the luma size, behind U's quarter. The cast serves codec interfaces that take
// plain pointers; the pictures are shared by the benchmarks and must not be written.
std::array<uint8_t*, 3> GetPlanes(const Bytes& picture) {
    auto* luma = const_cast<uint8_t*>(picture.data());
    return {luma, luma + kWidth * kHeight, luma + kWidth * kHeight * 5 / 4};
}

std::unique_ptr<CSvcEncoder> MakeEncoder(int layers) {
    CodecEncodeParam param{};
    param.frame_rate = 30;
    param.temporal_layer_num = 1;
    param.spatial_layer_num = layers;
    param.rc_mode = CODEC_RC_OFF;
    for (int i = 0; i < layers; ++i) {
        // Layer 0 is the smallest. Three layers are 320x180, 640x360 and 1280x720; a single one is
        // the full size.
        const int halvings = layers - 1 - i;
        param.layers[i].width = kWidth >> halvings;
        param.layers[i].height = kHeight >> halvings;
        param.layers[i].frame_rate = 30;
        param.layers[i].layer_qp = kQuantiser;
        param.layers[i].slice_mode = CODEC_SLICE_COUNT;
        // Four slices a picture, as in EncodeWithBareX264; another count would change the work and
        // the bits.
        param.layers[i].slice_count = 4;
    }
    auto encoder = std::make_unique<CSvcEncoder>();
    encoder->Open(&param);
    return encoder;
}

// Serves as both kinds of sink and throws everything away, so no consumer's time is measured. It
// has to outlive the encoder it is given to.
class QuietOwner final : public IKivDataSink, public IKivEncoderSink {
public:
    KivResult OnOutputData(const KivEncodedOutput*) override { return ZEL_S_OK; }
    KivResult GetMetadataUnit(uint32_t, const KivEncodedOutput*, KivMetadataUnit*) override { return ZEL_S_OK; }
    void OnEncodeParamChanged(uint32_t, uint32_t, float, uint32_t, uint32_t, float) override {}
    void OnCaptureFrameRateChanged(float) override {}
    void OnEncoderOutputBytesInfo(const KivOutputBytesInfo*) override {}
    void OnEncoderIDRFrame(uint32_t, uint32_t) override {}
    void OnEncodeContentChanged(uint32_t, uint32_t) override {}
};

// One sample for each picture, as a camera delivers them.
std::vector<KivPtr<IKivVideoSample>> MakeSamples(IKivVideoSampleAllocator& allocator, uint32_t video_type) {
    std::vector<KivPtr<IKivVideoSample>> samples(kPictures);
    const KivVideoFormat format{video_type, kWidth, kHeight, 30, 0, 0, 0};
    for (int i = 0; i < kPictures; ++i) {
        allocator.GetSample(&format, samples[i].Out(), false);
        uint8_t* data = nullptr;
        samples[i]->GetDataPointer(&data);
        // The same bytes serve as I420 and NV12: luma comes first in both, and the chroma is 128
        // throughout, so its arrangement makes no difference. The sample needs to hold 1382400
        // bytes without row padding.
        std::ranges::copy(GetPictures()[i], data);
    }
    return samples;
}

// The multi encoder, as a send channel uses it, with streams that halve from the top. One temporal layer and a
// fixed quantiser: the encoders inside do the same as the bare one.
void EncodeWithEngine(benchmark::State& state) {
    KivEncodeParam record{};
    record.mode_num = record.stream_count = static_cast<int32_t>(state.range(1));
    record.rc_mode = 1;
    for (int i = 0; i < record.mode_num; ++i) {
        // The same halving as in MakeEncoder, with the full size as the last stream.
        const int halvings = record.mode_num - 1 - i;
        record.stream_index[i] = i;
        record.encode_width[i] = kWidth >> halvings;
        record.encode_height[i] = kHeight >> halvings;
        record.encode_frame_rate[i] = 30;
        record.layer_qp[i] = kQuantiser;
        // The profile goes into the upper 16 bits and the level into the lower ones. 66 is H.264's
        // Baseline and 31 its level 3.1, whose limit 1280x720 at 30 pictures a second just
        // reaches.
        record.uProfileLevelIdc[i] = 66 << 16 | 31;
    }
    QuietOwner owner;
    const CKivEncoderCreateParam software_only{};
    uint32_t ware_type = KIV_ENCODER_MULTI_SIMUL;
    IKivEncoder* encoder =
        KivVideoEncoderFactory::GetInstance()->CreateVideoEncoder(&record, &ware_type, &owner, &software_only);
    encoder->SetDataSink(&owner);
    encoder->SetEncodeParam(&record);
    const uint32_t temporal_layers = 1;
    const uint32_t realtime = 1;  // no picture is left out for its time
    // The options are set before the first picture, so that the warm-up already runs as the timed
    // part does.
    encoder->SetOption(ENCDOER_CONFIG_TEMPORAL_LAYER_NUM, &temporal_layers);
    encoder->SetOption(ENCODER_CONFIG_REALTIME_APP, &realtime);

    const auto allocator = kivtest::MakeAllocator();
    const auto samples = MakeSamples(*allocator, static_cast<uint32_t>(state.range(0)));
    // One full round before counting, so that buffers which are allocated once and kept don't show
    // up as allocations of a running stream.
    for (int i = 0; i < kPictures; ++i) encoder->EncodeFrame(samples[i].Get());
    size_t time = 0;
    {
        // The braces end the count before the encoder is released.
        const AllocationCount count(state);
        for (auto _ : state) encoder->EncodeFrame(samples[time++ % kPictures].Get());
    }
    // The encoder goes back to the factory that made it, while `owner` still exists.
    KivVideoEncoderFactory::GetInstance()->ReleaseVideoEncoder(&encoder);
}
BENCHMARK(EncodeWithEngine)
    ->ArgNames({"type", "streams"})
    ->ArgsProduct({{zel::ZelI420, zel::ZelNV12}, {1, 3}})
    ->Unit(benchmark::kMillisecond)
    ->Iterations(300);

void EncodeH264(benchmark::State& state) {
    const auto encoder = MakeEncoder(static_cast<int>(state.range(0)));
    const auto output = std::make_unique<CodecFrameBSInfo>();
    const std::vector<Bytes>& pictures = GetPictures();
    int time = 0;
    for (auto _ : state) {
        // The picture is chosen before time++ below moves on, so both use the same number. The
        // stamps are 0, 33, 66, 100 milliseconds.
        const auto [y, u, v] = GetPlanes(pictures[time % kPictures]);
        const CodecSourcePicture source = {
            CODEC_FORMAT_I420, {kWidth, kWidth / 2, kWidth / 2, 0}, {y, u, v, nullptr}, kWidth, kHeight,
            time++ * 1000 / 30};
        encoder->EncodePicture(&source, output.get());
    }
}
BENCHMARK(EncodeH264)->Arg(1)->Arg(2)->Arg(3)->Unit(benchmark::kMillisecond)->Iterations(300);

void EncodeWithBareX264(benchmark::State& state) {
    x264_param_t param;
    // The zerolatency tuning switches off lookahead and B-pictures, so each call returns the
    // picture it was given.
    x264_param_default_preset(&param, "superfast", "zerolatency");
    param.i_width = kWidth;
    param.i_height = kHeight;
    // One thread, so that the time of a call is all the work it causes.
    param.i_threads = 1;
    // No key picture follows the first, so none disturbs the later iterations.
    param.i_keyint_max = X264_KEYINT_MAX_INFINITE;
    param.i_frame_reference = 1;
    param.i_dpb_size = 16;
    param.i_scenecut_threshold = 0;
    param.i_slice_count = 4;
    param.i_log_level = X264_LOG_NONE;
    param.rc.i_rc_method = X264_RC_CRF;
    param.rc.f_aq_strength = 0.01f;
    // Comes after the other settings, because it switches off whatever Baseline doesn't allow,
    // such as CABAC.
    x264_param_apply_profile(&param, "baseline");
    x264_t* encoder = x264_encoder_open(&param);
    const std::vector<Bytes>& pictures = GetPictures();
    x264_picture_t picture;
    x264_picture_init(&picture);
    // x264 takes the quantiser plus one, since 0 leaves the choice to its rate control. 29 forces
    // 28 for each picture.
    picture.i_qpplus1 = kQuantiser + 1;
    picture.img = {X264_CSP_I420, 3, {kWidth, kWidth / 2, kWidth / 2}, {}};
    for (auto _ : state) {
        // Only pointers are copied, not pixels. i_pts also chooses the picture and rises with each
        // call, as x264 wants increasing times.
        std::ranges::copy(GetPlanes(pictures[picture.i_pts++ % kPictures]), picture.img.plane);
        x264_nal_t* units;
        int count;
        x264_picture_t coded;
        x264_encoder_encode(encoder, &units, &count, &picture, &coded);
    }
    x264_encoder_close(encoder);
}
BENCHMARK(EncodeWithBareX264)->Unit(benchmark::kMillisecond)->Iterations(300);

const std::vector<Bytes>& GetStream() {
    static const std::vector<Bytes> stream = [] {
        // One layer, so that both the engine's decoder and the bare one read a plain H.264 stream.
        const auto encoder = MakeEncoder(1);
        const auto output = std::make_unique<CodecFrameBSInfo>();
        std::vector<Bytes> access_units;
        for (const Bytes& picture : GetPictures()) {
            const auto [y, u, v] = GetPlanes(picture);
            const CodecSourcePicture source = {
                CODEC_FORMAT_I420, {kWidth, kWidth / 2, kWidth / 2, 0}, {y, u, v, nullptr}, kWidth, kHeight, 0};
            encoder->EncodePicture(&source, output.get());
            // One entry for each picture, whatever the encoder returns, so indexing by time %
            // kPictures always stays in range.
            Bytes& access_unit = access_units.emplace_back();
            for (const CodecLayerBSInfo& group : std::span(output->layers, output->layer_count)) {
                const uint8_t* unit = group.bs_buf;
                // The units of a group lie back to back. The step adds the length of the unit just
                // copied and then moves i: lengths 10 and 20 are read at offsets 0 and 10.
                for (int i = 0; i < group.nal_count; unit += group.nal_lengths[i++]) {
                    access_unit.insert(access_unit.end(), unit, unit + group.nal_lengths[i]);
                }
            }
        }
        return access_units;
    }();
    return stream;
}

void DecodeWithEngine(benchmark::State& state) {
    kivtest::SilentDecoderSink sink;
    const auto allocator = kivtest::MakeAllocator();
    const KivPtr<IKivDecoder> decoder = KivAdopt(KivVideoDecoderFactory::GetInstance()->CreateVideoDecoder(
        zel::ZelI420, KIV_CODEC_H264, 0, &sink, allocator.Get(), 0));
    const std::vector<Bytes>& stream = GetStream();
    size_t time = 0;
    const auto decode = [&] {
        // After 60 units the stream starts again. Its first picture is a key picture, so the
        // running decoder can take it up without a reset.
        const Bytes& access_unit = stream[time++ % kPictures];
        uint8_t picture_out = 0;
        // `time` has already been raised, so the stamps start at 1 and keep rising over the
        // rounds.
        decoder->DecodeFrame(static_cast<uint32_t>(time), access_unit.data(),
                             static_cast<int32_t>(access_unit.size()), &picture_out, 1);
    };
    for (int i = 0; i < kPictures; ++i) decode();
    // Made after the warm-up round and as the last local, so it is destroyed first and doesn't see
    // the decoder's end.
    const AllocationCount count(state);
    for (auto _ : state) decode();
}
BENCHMARK(DecodeWithEngine)->Unit(benchmark::kMillisecond)->Iterations(600);

void DecodeH264(benchmark::State& state) {
    CSvcDecoder decoder;
    CodecDecoderOpenRecord record{};
    record.error_concealment = 7;
    decoder.Open(&record);
    const std::vector<Bytes>& stream = GetStream();
    size_t time = 0;
    for (auto _ : state) {
        const Bytes& access_unit = stream[time++ % kPictures];
        uint8_t* planes[3];
        CodecPictureInfo info{};
        decoder.DecodeFrame2(access_unit.data(), static_cast<int32_t>(access_unit.size()), planes, &info);
        // A second call without data follows each access unit, and both are part of the time of
        // one picture.
        decoder.DecodeFrame2(nullptr, 0, planes, &info);
    }
}
BENCHMARK(DecodeH264)->Unit(benchmark::kMillisecond)->Iterations(600);

void DecodeWithBareLibavcodec(benchmark::State& state) {
    const AVCodec* codec = avcodec_find_decoder(AV_CODEC_ID_H264);
    AVCodecContext* context = avcodec_alloc_context3(codec);
    // One thread together with low delay makes a picture available right after its packet is sent.
    // Threads working on several pictures would hold some back.
    context->thread_count = 1;
    context->flags |= AV_CODEC_FLAG_LOW_DELAY;
    avcodec_open2(context, codec, nullptr);
    AVPacket* packet = av_packet_alloc();
    AVFrame* frame = av_frame_alloc();
    // A copy of its own, because the units are extended below and GetStream's are shared.
    std::vector<Bytes> stream = GetStream();
    // libavcodec may read past the end of its input, so it demands this many zero bytes there;
    // resize fills with zeros.
    for (Bytes& access_unit : stream) access_unit.resize(access_unit.size() + AV_INPUT_BUFFER_PADDING_SIZE);
    size_t time = 0;
    const AllocationCount count(state);
    for (auto _ : state) {
        Bytes& access_unit = stream[time++ % kPictures];
        packet->data = access_unit.data();
        // The padding must not be counted as data. The packet only points into the vector, which
        // keeps ownership.
        packet->size = static_cast<int>(access_unit.size() - AV_INPUT_BUFFER_PADDING_SIZE);
        avcodec_send_packet(context, packet);
        // Receiving first releases what the frame held before, so one frame serves the whole
        // stream.
        avcodec_receive_frame(context, frame);
    }
    av_frame_free(&frame);
    av_packet_free(&packet);
    avcodec_free_context(&context);
}
BENCHMARK(DecodeWithBareLibavcodec)->Unit(benchmark::kMillisecond)->Iterations(600);

}  // namespace
