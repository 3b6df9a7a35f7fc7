// What the AV1 encoder library adds to the time of libaom, on which it rests.

#include <aom/aom_encoder.h>
#include <aom/aomcx.h>
#include <benchmark/benchmark.h>

#include "QorencSession.h"

namespace {

using namespace kivtest;

constexpr int kWidth = 1280;
constexpr int kHeight = 720;
constexpr int kPictures = 60;
constexpr int kDistance = 3000;  // of two pictures, 90000 a second
constexpr int kBitrate = 1500;   // kbit/s

const Picture& GetPicture(int time) {
    static const std::vector<Picture> pictures = [] {
        std::vector<Picture> made;
        for (int i = 0; i < kPictures; ++i) made.push_back(MakePicture(kWidth, kHeight, i));
        return made;
    }();
    return pictures[time % kPictures];
}

void EncodeAV1(benchmark::State& state) {
    const QorencLibrary library;
    QorencEncoder encoder(library);
    encoder.params.num_tl = 1;
    encoder.SetBitrate(kBitrate * 1000);
    GetPicture(0);
    int time = 0;
    for (auto _ : state) {
        encoder.Encode(GetPicture(time), uint64_t{kDistance} * time);
        ++time;
    }
}
BENCHMARK(EncodeAV1)->Unit(benchmark::kMillisecond)->Iterations(300)->UseRealTime();

void EncodeWithBareLibaom(benchmark::State& state) {
    aom_codec_enc_cfg_t config;
    aom_codec_enc_config_default(aom_codec_av1_cx(), &config, AOM_USAGE_REALTIME);
    config.g_w = kWidth;
    config.g_h = kHeight;
    config.g_threads = 2;
    config.g_timebase = {1, 90000};
    config.g_lag_in_frames = 0;
    config.kf_mode = AOM_KF_DISABLED;
    config.rc_end_usage = AOM_CBR;
    config.rc_target_bitrate = kBitrate;
    config.rc_min_quantizer = 2;
    config.rc_max_quantizer = 58;
    config.rc_buf_sz = 600;
    config.rc_buf_initial_sz = config.rc_buf_optimal_sz = 400;
    config.rc_undershoot_pct = config.rc_overshoot_pct = 50;
    config.rc_dropframe_thresh = 0;
    aom_codec_ctx_t codec;
    aom_codec_enc_init(&codec, aom_codec_av1_cx(), &config, 0);
    aom_codec_control(&codec, AOME_SET_CPUUSED, 9);
    aom_codec_control(&codec, AV1E_SET_AQ_MODE, 3);
    aom_codec_control(&codec, AV1E_SET_CDF_UPDATE_MODE, 1);
    aom_codec_control(&codec, AV1E_SET_ENABLE_ORDER_HINT, 0);
    aom_codec_control(&codec, AV1E_SET_ROW_MT, 1);
    aom_codec_control(&codec, AV1E_SET_TILE_COLUMNS, 1);
    GetPicture(0);
    int time = 0;
    for (auto _ : state) {
        aom_image_t image;
        aom_img_wrap(&image, AOM_IMG_FMT_I420, kWidth, kHeight, 1,
                     const_cast<uint8_t*>(GetPicture(time).data.data()));
        aom_codec_encode(&codec, &image, int64_t{kDistance} * time++, kDistance, 0);
        aom_codec_iter_t position = nullptr;
        while (aom_codec_get_cx_data(&codec, &position)) continue;
    }
    aom_codec_destroy(&codec);
}
BENCHMARK(EncodeWithBareLibaom)->Unit(benchmark::kMillisecond)->Iterations(300)->UseRealTime();

}  // namespace
