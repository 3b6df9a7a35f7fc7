#include <bit>

#include "CodecSession.h"

extern "C" {
#include <x264.h>
}

namespace kivtest {
namespace {

struct Outcome {
    size_t bytes = 0;
    double psnr = 0;  // mean over all pictures
};

// x264 with the same tools and temporal layers, but under its own rate control.
Outcome CodeWithX264(Stream stream, int temporal_layers, int pictures, double bitrate) {
    x264_param_t param;
    x264_param_default_preset(&param, "superfast", "zerolatency");
    param.i_width = stream.width;
    param.i_height = stream.height;
    param.i_fps_num = 30;
    param.i_threads = 1;
    param.b_vfr_input = 0;
    param.i_frame_reference = 1;
    param.i_dpb_size = 16;
    param.i_slice_count = 4;
    param.i_keyint_max = X264_KEYINT_MAX_INFINITE;
    param.i_scenecut_threshold = 0;
    param.i_log_level = X264_LOG_NONE;
    param.rc.i_rc_method = X264_RC_ABR;
    param.rc.i_bitrate = static_cast<int>(bitrate / 1000);
    param.rc.i_vbv_max_bitrate = param.rc.i_bitrate * 6 / 5;
    param.rc.i_vbv_buffer_size = param.rc.i_bitrate / 2;
    x264_param_apply_profile(&param, "baseline");
    x264_t* encoder = x264_encoder_open(&param);

    Outcome outcome;
    Judge judge;
    std::array<int, 4> last_of_layer{};
    for (int time = 0; time < pictures; ++time) {
        const int place = time % (1 << (temporal_layers - 1));
        const int layer = place ? temporal_layers - 1 - std::countr_zero(static_cast<unsigned>(place)) : 0;
        const int reference =
            *std::max_element(last_of_layer.begin(), last_of_layer.begin() + std::max(layer, 1));
        if (reference + 1 < time) x264_encoder_invalidate_reference(encoder, reference + 1);
        last_of_layer[layer] = time;

        Picture source = MakePicture(stream.width, stream.height, time);
        x264_picture_t input;
        x264_picture_init(&input);
        input.i_pts = time;
        input.img = {X264_CSP_I420,
                     3,
                     {stream.width, stream.width / 2, stream.width / 2},
                     {source.Plane(0), source.Plane(1), source.Plane(2)}};
        x264_nal_t* units = nullptr;
        int count = 0;
        x264_picture_t coded;
        const int size = x264_encoder_encode(encoder, &units, &count, &input, &coded);
        outcome.bytes += size;
        outcome.psnr +=
            GetLumaPsnr(*judge.Decode({units->p_payload, units->p_payload + size}), source) / pictures;
    }
    x264_encoder_close(encoder);
    return outcome;
}

using H264Quality = CallTest;

TEST_F(H264Quality, IsNoWorseThanUnderX264sOwnRateControl) {
    const int pictures = PictureCount(60);
    for (const Stream stream : {Stream{320, 180, 200000}, {480, 270, 350000}}) {
        const auto encoder = MakeEncoder(MakeRecord({stream}), m_owner);
        Outcome ours;
        Judge judge;
        for (int time = 0; time < pictures; ++time) {
            const Picture source = MakePicture(stream.width, stream.height, time);
            Encode(*encoder, source, time);
            const std::vector<AccessUnit> units = std::exchange(m_owner.streams[0], {});
            ASSERT_EQ(units.size(), 1u);
            ours.bytes += units[0].bytes.size();
            ours.psnr += GetLumaPsnr(*judge.Decode(units[0].bytes), source) / pictures;
        }
        EXPECT_NEAR(ours.bytes * 240. / pictures, stream.bitrate, stream.bitrate * 0.1);

        // A first run shows how far it misses the bitrate.
        double bitrate = ours.bytes * 240. / pictures;
        bitrate *= static_cast<double>(ours.bytes) / CodeWithX264(stream, 3, pictures, bitrate).bytes;
        const Outcome theirs = CodeWithX264(stream, 3, pictures, bitrate);
        EXPECT_NEAR(theirs.bytes, ours.bytes, ours.bytes * 0.03);
        EXPECT_GT(ours.psnr, theirs.psnr - 0.2);
    }
}

}  // namespace
}  // namespace kivtest
