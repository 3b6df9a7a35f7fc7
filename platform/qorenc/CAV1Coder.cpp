#include "CAV1Coder.h"

#include <aom/aomcx.h>

#include <algorithm>
#include <stdexcept>
#include <string>

namespace {

constexpr int kMinQuantiser = 2;
constexpr int kMaxQuantiser = 58;
constexpr unsigned kCyclicRefresh = 3;
constexpr unsigned kNoCostUpdates = 3;
constexpr double kUsualAhead = 0.3;  // seconds

}  // namespace

CAV1Coder::CAV1Coder(const Format& format, const Rate& rate) : m_format(format), m_rate(rate) {
    Check(aom_codec_enc_config_default(aom_codec_av1_cx(), &m_config, AOM_USAGE_REALTIME));
    m_config.g_w = format.width;
    m_config.g_h = format.height;
    m_config.g_threads = format.threads;
    m_config.g_profile = format.rgb ? 1 : 0;
    m_config.g_timebase = {1, CPictureClock::kSecond};
    m_config.g_lag_in_frames = 0;
    m_config.kf_mode = AOM_KF_DISABLED;
    m_config.rc_end_usage = AOM_CBR;
    m_config.rc_target_bitrate = rate.total;
    m_config.rc_min_quantizer = kMinQuantiser;
    m_config.rc_max_quantizer = kMaxQuantiser;
    // Tighter than libaom's own, by which two layers send a fifth too much for seconds.
    m_config.rc_buf_sz = 600;
    m_config.rc_buf_initial_sz = 400;
    m_config.rc_buf_optimal_sz = 400;
    m_config.rc_undershoot_pct = 50;
    m_config.rc_overshoot_pct = 50;
    // A page of text takes seconds' worth of bits. With pictures left out for that, hardly any would be shown.
    m_config.rc_dropframe_thresh = 0;
    Check(aom_codec_enc_init(&m_codec, aom_codec_av1_cx(), &m_config, 0));
    try {
        SetUp();
    } catch (...) {
        aom_codec_destroy(&m_codec);
        throw;
    }
}

CAV1Coder::~CAV1Coder() {
    aom_codec_destroy(&m_codec);
}

void CAV1Coder::SetUp() {
    Control(AV1E_SET_TUNE_CONTENT, m_format.screen ? AOM_CONTENT_SCREEN : AOM_CONTENT_DEFAULT);
    Control(AV1E_SET_AQ_MODE, kCyclicRefresh);
    Control(AV1E_SET_CDF_UPDATE_MODE, 1);
    Control(AV1E_SET_ENABLE_ORDER_HINT, 0);
    Control(AV1E_SET_ROW_MT, 1);
    // What repeats itself on a page costs less where it is known already, which ends with a tile.
    Control(AV1E_SET_TILE_COLUMNS, m_format.threads > 1 && !m_format.screen ? 1 : 0);  // as a power of two
    // They take a sixth of the time and gain less than 0.1 dB.
    Control(AV1E_SET_COEFF_COST_UPD_FREQ, kNoCostUpdates);
    Control(AV1E_SET_MODE_COST_UPD_FREQ, kNoCostUpdates);
    Control(AV1E_SET_MV_COST_UPD_FREQ, kNoCostUpdates);
    if (m_format.rgb) {
        // By these, and not by the transfer function of sRGB, receivers know such streams.
        Control(AV1E_SET_COLOR_PRIMARIES, AOM_CICP_CP_BT_709);
        Control(AV1E_SET_TRANSFER_CHARACTERISTICS, AOM_CICP_TC_BT_709);
        Control(AV1E_SET_MATRIX_COEFFICIENTS, AOM_CICP_MC_IDENTITY);
        Control(AV1E_SET_COLOR_RANGE, AOM_CR_FULL_RANGE);
    }
    SetLayerRates();
}

void CAV1Coder::Check(aom_codec_err_t result) {
    if (result == AOM_CODEC_OK) return;
    const char* detail = aom_codec_error_detail(&m_codec);
    throw std::runtime_error(std::string(aom_codec_err_to_string(result)) + (detail ? ": " : "") +
                             (detail ? detail : ""));
}

void CAV1Coder::SetRate(const Rate& rate) {
    if (rate == m_rate) return;
    m_rate = rate;
    m_config.rc_target_bitrate = rate.total;
    Check(aom_codec_enc_config_set(&m_codec, &m_config));
    SetLayerRates();
}

void CAV1Coder::SetSpeed(int speed) {
    if (speed == m_speed) return;
    m_speed = speed;
    Control(AOME_SET_CPUUSED, speed);
}

void CAV1Coder::SetLayerRates() {
    if (m_format.temporal_layers < 2) return;
    aom_svc_params_t layers{};
    layers.number_spatial_layers = 1;
    layers.number_temporal_layers = 2;
    layers.scaling_factor_num[0] = layers.scaling_factor_den[0] = 1;
    std::fill_n(layers.min_quantizers, 2, kMinQuantiser);
    std::fill_n(layers.max_quantizers, 2, kMaxQuantiser);
    layers.layer_target_bitrate[0] = static_cast<int>(m_rate.base);
    layers.layer_target_bitrate[1] = static_cast<int>(m_rate.total);
    layers.framerate_factor[0] = 2;
    layers.framerate_factor[1] = 1;
    Control(AV1E_SET_SVC_PARAMS, &layers);
}

// Every picture refers to the last one of the base layer, which alone is kept.
void CAV1Coder::ChooseLayer(uint32_t temporal_id) {
    aom_svc_layer_id_t layer{0, static_cast<int>(temporal_id)};
    Control(AV1E_SET_SVC_LAYER_ID, &layer);
    aom_svc_ref_frame_config_t references{};
    references.reference[0] = 1;
    references.refresh[0] = temporal_id == 0;
    Control(AV1E_SET_SVC_REF_FRAME_CONFIG, &references);
}

aom_image_t CAV1Coder::Wrap(const AV1Picture& picture) const {
    aom_image_t image;
    const aom_img_fmt_t format = m_format.rgb ? AOM_IMG_FMT_I444 : AOM_IMG_FMT_I420;
    if (!aom_img_wrap(&image, format, m_format.width, m_format.height, 1, picture.planes[0])) {
        throw std::runtime_error("no such picture");
    }
    std::copy_n(picture.planes, 3, image.planes);
    image.stride[0] = static_cast<int>(picture.luma_stride);
    image.stride[1] = image.stride[2] = static_cast<int>(picture.chroma_stride);
    return image;
}

CAV1Coder::Coded CAV1Coder::Encode(const AV1Picture& picture, uint64_t time_stamp, bool key,
                                   const Speed& speed) {
    if (key) m_next = 0;
    // libaom never makes up for all that it sent too much, which is up to a third as long as a camera is in the
    // dark. Pages take their bits at once and then rest.
    const double usual = m_rate.total * kUsualAhead;
    m_clock.Advance(time_stamp, m_format.screen ? 1 : usual / std::clamp(m_ahead, usual, 4 * usual));
    Coded coded{};
    coded.number = m_next;
    coded.temporal_id = m_next % m_format.temporal_layers;
    coded.distance = static_cast<uint64_t>(m_clock.GetDistance());
    SetSpeed(coded.temporal_id > 0 ? speed.upper : speed.base);
    if (m_format.temporal_layers > 1) ChooseLayer(coded.temporal_id);

    const aom_image_t image = Wrap(picture);
    Check(aom_codec_encode(&m_codec, &image, m_clock.GetTime(), m_clock.GetLength(),
                           key ? AOM_EFLAG_FORCE_KF : 0));
    aom_codec_iter_t position = nullptr;
    while (const aom_codec_cx_pkt_t* packet = aom_codec_get_cx_data(&m_codec, &position)) {
        if (packet->kind != AOM_CODEC_CX_FRAME_PKT) continue;
        coded.bytes = {static_cast<const uint8_t*>(packet->data.frame.buf), packet->data.frame.sz};
        coded.key = packet->data.frame.flags & AOM_FRAME_IS_KEY;
    }
    const double seconds = static_cast<double>(coded.distance) / CPictureClock::kSecond;
    m_ahead = std::max(m_ahead + static_cast<double>(coded.bytes.size()) / 125 - m_rate.total * seconds, 0.0);
    if (coded.bytes.empty()) return coded;
    int quantiser = 0;
    Control(AOME_GET_LAST_QUANTIZER_64, &quantiser);
    coded.quantiser = static_cast<uint32_t>(quantiser);
    ++m_next;
    return coded;
}
