#pragma once

#include <aom/aom_encoder.h>
#include <aom/aomcx.h>

#include <stdexcept>

#include "MovingPicture.h"

namespace kivtest {

enum class AomLayout { kGrey, k420, k422, k444, kRgb };

struct AomStream {
    AomLayout layout = AomLayout::k420;
    int width = 320;
    int height = 180;
    int bits = 8;
    int temporal_layers = 1;  // or 2: every other picture is left alone by the others
    int bitrate = 500;        // kbit/s
    bool full_range = false;
    bool film_grain = false;  // which viewers leave out
    int look_ahead = 0;       // pictures; those that come later are hidden in earlier ones
};

// The units of one picture, without temporal delimiter, as senders pass them on.
using AomUnits = std::vector<Bytes>;

// A texture that pans, the same for each plane but for its place.
struct PanningPixels {
    int time;
    uint8_t operator()(int plane, int x, int y) const {
        static const Bytes texture = MakeTexture(512);
        const int row = (y + time + plane * 64) & 511, column = (x + time * 2) & 511;
        return static_cast<uint8_t>(16 + texture[row * 512 + column]);
    }
};

// libaom as it is: AV1 streams of every kind that a peer can send.
class AomEncoder {
public:
    explicit AomEncoder(const AomStream& stream) : m_stream(stream) {
        const bool is444 = stream.layout == AomLayout::k444 || stream.layout == AomLayout::kRgb;
        aom_codec_iface_t* const interface = aom_codec_av1_cx();
        aom_codec_enc_cfg_t config;
        const bool realtime = stream.look_ahead == 0;
        aom_codec_enc_config_default(interface, &config,
                                     realtime ? AOM_USAGE_REALTIME : AOM_USAGE_GOOD_QUALITY);
        config.g_w = stream.width;
        config.g_h = stream.height;
        config.g_profile = stream.bits == 12 || stream.layout == AomLayout::k422 ? 2 : is444;
        config.g_bit_depth = static_cast<aom_bit_depth_t>(stream.bits);
        config.g_input_bit_depth = stream.bits;
        config.monochrome = stream.layout == AomLayout::kGrey;
        config.g_threads = 1;
        config.g_lag_in_frames = stream.look_ahead;
        config.g_timebase = {1, 30};
        config.g_error_resilient = 0;
        config.rc_end_usage = realtime ? AOM_CBR : AOM_VBR;
        config.rc_target_bitrate = stream.bitrate;
        config.kf_mode = AOM_KF_DISABLED;
        const aom_codec_flags_t flags = stream.bits > 8 ? AOM_CODEC_USE_HIGHBITDEPTH : 0;
        Check(aom_codec_enc_init(&m_codec, interface, &config, flags));
        Check(aom_codec_control(&m_codec, AOME_SET_CPUUSED, 9));
        Check(aom_codec_control(&m_codec, AV1E_SET_ENABLE_ORDER_HINT, !realtime));
        Check(aom_codec_control(&m_codec, AV1E_SET_COLOR_RANGE, stream.full_range));
        if (stream.film_grain) Check(aom_codec_control(&m_codec, AV1E_SET_FILM_GRAIN_TEST_VECTOR, 1));
        if (is444) {  // the matrix alone tells RGB
            const bool rgb = stream.layout == AomLayout::kRgb;
            Check(aom_codec_control(&m_codec, AV1E_SET_COLOR_PRIMARIES, AOM_CICP_CP_BT_709));
            Check(aom_codec_control(&m_codec, AV1E_SET_TRANSFER_CHARACTERISTICS, AOM_CICP_TC_BT_709));
            Check(aom_codec_control(&m_codec, AV1E_SET_MATRIX_COEFFICIENTS,
                                    rgb ? AOM_CICP_MC_IDENTITY : AOM_CICP_MC_BT_709));
        }
        if (stream.temporal_layers == 2) SetLayers();
        const int format = is444                              ? AOM_IMG_FMT_I444
                           : stream.layout == AomLayout::k422 ? AOM_IMG_FMT_I422
                                                              : AOM_IMG_FMT_I420;
        m_image = aom_img_alloc(
            nullptr, static_cast<aom_img_fmt_t>(format | (stream.bits > 8 ? AOM_IMG_FMT_HIGHBITDEPTH : 0)),
            stream.width, stream.height, 64);
        m_image->monochrome = config.monochrome;
    }
    AomEncoder(const AomEncoder&) = delete;
    AomEncoder& operator=(const AomEncoder&) = delete;
    ~AomEncoder() {
        aom_img_free(m_image);
        aom_codec_destroy(&m_codec);
    }

    // pixel(plane, x, y) gives 8 bits. RGB streams have green, blue and red as planes 0 to 2.
    template <class Pixel>
    AomUnits Encode(Pixel pixel, bool key_frame = false) {
        for (int plane = 0; plane < 3; ++plane) {
            const int width =
                plane ? (m_stream.width + m_image->x_chroma_shift) >> m_image->x_chroma_shift : m_stream.width;
            const int height = plane ? (m_stream.height + m_image->y_chroma_shift) >> m_image->y_chroma_shift
                                     : m_stream.height;
            for (int y = 0; y < height; ++y) {
                uint8_t* const row = m_image->planes[plane] + y * m_image->stride[plane];
                for (int x = 0; x < width; ++x) {
                    const uint8_t value = pixel(plane, x, y);
                    if (m_stream.bits == 8) {
                        row[x] = value;
                    } else {
                        reinterpret_cast<uint16_t*>(row)[x] =
                            static_cast<uint16_t>(value << (m_stream.bits - 8));
                    }
                }
            }
        }
        if (key_frame) m_since_key_frame = 0;
        if (m_stream.temporal_layers == 2) ChooseLayer(m_since_key_frame % 2);
        ++m_since_key_frame;
        Check(aom_codec_encode(&m_codec, m_image, m_time++, 1, key_frame ? AOM_EFLAG_FORCE_KF : 0));
        AomUnits units;
        aom_codec_iter_t position = nullptr;
        while (const aom_codec_cx_pkt_t* packet = aom_codec_get_cx_data(&m_codec, &position)) {
            if (packet->kind == AOM_CODEC_CX_FRAME_PKT)
                Split(static_cast<const uint8_t*>(packet->data.frame.buf), packet->data.frame.sz, units);
        }
        return units;
    }
    AomUnits Encode(int time, bool key_frame = false) { return Encode(PanningPixels{time}, key_frame); }
    AomUnits Encode(const Picture& picture, bool key_frame = false) {
        const auto pixel = [&](int plane, int x, int y) {
            return picture.Plane(plane)[y * (plane ? picture.width / 2 : picture.width) + x];
        };
        return Encode(pixel, key_frame);
    }

private:
    static void Check(aom_codec_err_t error) {
        if (error != AOM_CODEC_OK) throw std::runtime_error(aom_codec_err_to_string(error));
    }

    void SetLayers() {
        aom_svc_params_t layers{};
        layers.number_spatial_layers = 1;
        layers.number_temporal_layers = 2;
        layers.scaling_factor_num[0] = layers.scaling_factor_den[0] = 1;
        for (int i = 0; i < 2; ++i) {
            layers.max_quantizers[i] = 58;
            layers.min_quantizers[i] = 2;
            layers.layer_target_bitrate[i] = m_stream.bitrate * (i + 2) / 3;
            layers.framerate_factor[i] = 2 - i;
        }
        Check(aom_codec_control(&m_codec, AV1E_SET_SVC_PARAMS, &layers));
    }
    void ChooseLayer(int layer) {
        aom_svc_layer_id_t id{0, layer};
        Check(aom_codec_control(&m_codec, AV1E_SET_SVC_LAYER_ID, &id));
        aom_svc_ref_frame_config_t references{};
        references.reference[0] = 1;
        references.refresh[0] = layer == 0;
        Check(aom_codec_control(&m_codec, AV1E_SET_SVC_REF_FRAME_CONFIG, &references));
    }
    static void Split(const uint8_t* data, size_t size, AomUnits& units) {
        constexpr int kTemporalDelimiter = 2;
        while (size != 0) {
            const size_t header = data[0] & 4 ? 2 : 1;
            size_t length = 0, end = header;
            for (int shift = 0;; shift += 7) {
                length |= size_t{data[end] & 127u} << shift;
                if ((data[end++] & 128) == 0) break;
            }
            end += length;
            if ((data[0] >> 3 & 15) != kTemporalDelimiter) units.emplace_back(data, data + end);
            data += end;
            size -= end;
        }
    }

    const AomStream m_stream;
    aom_codec_ctx_t m_codec{};
    aom_image_t* m_image = nullptr;
    int64_t m_time = 0;
    int m_since_key_frame = 0;
};

}  // namespace kivtest
