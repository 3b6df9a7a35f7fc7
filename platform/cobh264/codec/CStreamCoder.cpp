#include "CStreamCoder.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "FrameNumbers.h"
#include "Levels.h"
#include "NalUnits.h"
#include "ParameterSets.h"

namespace {

constexpr PictureChange kAllNew = {1, 1, 1, true};
constexpr int32_t kRegionOffset = -4;
constexpr int64_t kLongestPause = 10000;  // milliseconds that rate control hears of
// What packers and receivers can tell a unit's importance by.
constexpr uint8_t kRefIdcBase = 2;
constexpr uint8_t kRefIdcUpper = 1;
// Up to three temporal layers need them, and so they come and go without a new encoder.
constexpr int32_t kLeastReferences = 4;
constexpr int32_t kCameraSearch = 16;  // pixels
constexpr int32_t kScreenSearch = 64;
constexpr int32_t kScreenDeblocking = -3;
constexpr int32_t kLongerNumber = 3;  // bytes that a longer frame number may take in a slice, escapes included

const char* GetProfileName(int32_t profile) {
    return profile >= 100 ? "high" : profile >= 77 ? "main" : "baseline";
}

void WriteError(void* trace, int, const char* format, va_list values) {
    static_cast<const CTrace*>(trace)->WriteList(CTrace::kError, format, values);
}

// What changes without a new encoder.
void SetTools(x264_param_t& param, const StreamSettings& settings) {
    param.i_slice_count = settings.slices.size ? 0 : settings.slices.count;
    param.i_slice_max_size = settings.slices.size ? std::max(settings.slices.size - kLongerNumber, 1) : 0;
    const bool screen = settings.rate.screen;
    // Letters are found wherever they moved, and keep their edges.
    param.analyse.i_me_method = screen ? X264_ME_UMH : X264_ME_DIA;
    param.analyse.i_me_range = screen ? kScreenSearch : kCameraSearch;
    param.analyse.inter =
        screen ? param.analyse.inter | X264_ANALYSE_PSUB16x16 : param.analyse.inter & ~X264_ANALYSE_PSUB16x16;
    param.i_deblocking_filter_alphac0 = param.i_deblocking_filter_beta = screen ? kScreenDeblocking : 0;
}

// Finer quantisers where there is little contrast. Letters have much.
float ChooseAdaptiveQuant(const StreamSettings& settings) {
    if (settings.rate.screen) return 0.01f;  // regions need some
    return settings.format.adaptive_quant ? 1.0f : 0.5f;
}

std::span<const uint8_t> GetPayload(const x264_nal_t& unit) {
    return std::span(unit.p_payload, unit.i_payload).subspan(kStartCode.size());
}

void UnescapeInto(std::vector<uint8_t>& plain, std::span<const uint8_t> unit) {
    plain.resize(unit.size());
    plain.resize(Unescape(unit, plain).size());
}

}  // namespace

void StreamSettings::ChooseLevel(int32_t asked) {
    references.needed = std::max(1 << (rate.temporal_layers - 1), kLeastReferences);
    references.allowed = ChooseReferences(asked, format.width, format.height, references.needed);
    references.wanted = recovery ? references.allowed : references.needed;
    level =
        ::ChooseLevel(asked, {format.width, format.height, references.allowed, rate.frame_rate, rate.bitrate});
}

bool CStreamCoder::Configure(const StreamSettings& settings, KeyReason reason_to_start) {
    const StreamSettings old = std::exchange(m_settings, settings);
    m_rateControl.SetTarget(settings.rate);
    if (NeedsEncoder(old)) {
        const bool was_open = IsOpen();
        if (!Open()) return false;
        m_keyReason = was_open ? KeyReason::ParameterChange : reason_to_start;
        return true;
    }
    if (old.level != settings.level) WriteParameterSets();
    const bool other_content = old.rate.screen != settings.rate.screen;
    if (other_content) ResetRateControl();
    return (old.slices == settings.slices && !other_content) || ApplyTools();
}

bool CStreamCoder::NeedsEncoder(const StreamSettings& old) const {
    return !m_encoder || !(old.format == m_settings.format) || m_references < m_settings.references.needed ||
           m_references > m_settings.references.allowed;
}

bool CStreamCoder::Open() {
    const StreamSettings::Format& format = m_settings.format;
    x264_param_t param;
    x264_param_default_preset(&param, "superfast", "zerolatency");
    param.i_width = format.width;
    param.i_height = format.height;
    param.i_csp = X264_CSP_I420;
    param.i_threads = format.threads;
    param.b_vfr_input = 0;
    param.i_sps_id = m_layer;
    param.b_repeat_headers = 0;
    param.b_annexb = 0;  // behind lengths of four bytes, which become start codes: x264 writes short ones
    param.i_frame_reference = 1;
    // Its motion vectors reach no further than every level for this size allows; receivers are told the real
    // one.
    param.i_level_idc = ChooseLevel(0, {format.width, format.height});
    param.i_dpb_size = m_references = m_settings.references.wanted;
    param.i_keyint_max = X264_KEYINT_MAX_INFINITE;
    param.i_scenecut_threshold = 0;
    param.b_cabac = format.cabac;
    param.rc.i_rc_method = X264_RC_CRF;  // every picture comes with its quantiser
    param.rc.i_aq_mode = X264_AQ_VARIANCE;
    param.rc.f_aq_strength = ChooseAdaptiveQuant(m_settings);
    param.i_log_level = X264_LOG_ERROR;
    param.pf_log = WriteError;
    param.p_log_private = const_cast<CTrace*>(&m_trace);
    SetTools(param, m_settings);
    if (x264_param_apply_profile(&param, GetProfileName(format.profile)) < 0) return false;

    m_encoder.reset();  // first, so that two never hold their pictures at the same time
    m_encoder.reset(x264_encoder_open(&param));
    if (!m_encoder || !ReadParameterSets()) {
        m_encoder.reset();
        return false;
    }
    ResetRateControl();
    m_next = 0;
    m_lastKey = -1;
    m_confirmed = -1;
    m_idrPicId = 0;
    m_extraBase = false;
    return true;
}

void CStreamCoder::ResetRateControl() {
    m_rateControl.Reset(int64_t{m_settings.format.width} * m_settings.format.height);
}

bool CStreamCoder::ApplyTools() {
    x264_param_t param;
    x264_encoder_parameters(m_encoder.get(), &param);
    SetTools(param, m_settings);
    return x264_encoder_reconfig(m_encoder.get(), &param) == 0;
}

bool CStreamCoder::ReadParameterSets() {
    x264_nal_t* units = nullptr;
    int count = 0;
    if (x264_encoder_headers(m_encoder.get(), &units, &count) < 0) return false;
    for (const x264_nal_t& unit : std::span(units, count)) {
        const std::span<const uint8_t> payload = GetPayload(unit);
        if (unit.i_type == NAL_PPS) m_pps.assign(payload.begin(), payload.end());
        if (unit.i_type != NAL_SPS) continue;
        UnescapeInto(m_plainUnit, payload);
        m_sps = LengthenFrameNumbers(m_plainUnit);
    }
    WriteParameterSets();
    return true;
}

void CStreamCoder::WriteParameterSets() {
    const SequenceParameterSet sps = ReadSps(m_sps).value();
    m_maxFrameNum = 1 << sps.frame_num_bits;
    // Receivers that get only the lower temporal layers, or lose a picture, must not wait for the missing ones.
    m_sps[sps.gaps_allowed_position / 8] |= 0x80 >> sps.gaps_allowed_position % 8;
    m_sps[3] = static_cast<uint8_t>(m_settings.level);

    m_parameterSets.clear();
    AppendEscaped(m_sps, m_parameterSets);
    m_parameterSetLengths[0] = static_cast<int32_t>(m_parameterSets.size());
    m_parameterSets.insert(m_parameterSets.end(), kStartCode.begin(), kStartCode.end());
    m_parameterSets.insert(m_parameterSets.end(), m_pps.begin(), m_pps.end());
    m_parameterSetLengths[1] = static_cast<int32_t>(m_parameterSets.size()) - m_parameterSetLengths[0];
}

void CStreamCoder::RequestKeyPicture(KeyReason reason) {
    if (m_keyReason == KeyReason::None) m_keyReason = reason;
}

// The latest picture with this number since the last key picture, or -1.
int64_t CStreamCoder::FindPicture(uint32_t idr_pic_id, int32_t frame_num) const {
    if (m_lastKey < 0 || idr_pic_id != m_idrPicId || frame_num < 0 || frame_num >= m_maxFrameNum) return -1;
    const int64_t last = m_next - 1;
    const int64_t back = (last - m_lastKey - frame_num) & (m_maxFrameNum - 1);
    return last - back >= m_lastKey ? last - back : -1;
}

void CStreamCoder::Confirm(uint32_t idr_pic_id, int32_t frame_num) {
    m_confirmed = std::max(m_confirmed, FindPicture(idr_pic_id, frame_num));
}

void CStreamCoder::Recover(uint32_t idr_pic_id, int32_t frame_num) {
    const int64_t intact =
        frame_num < 0 && idr_pic_id == m_idrPicId ? m_confirmed : FindPicture(idr_pic_id, frame_num);
    const int64_t back = m_next - 1 - intact;
    const uint32_t bases = back < m_references ? m_baseHistory >> back : 0;
    const int64_t base = intact - std::countr_zero(bases);
    // Who missed the picture at which the numbers start again would take the next ones for older and hold them
    // back.
    const auto round = [this](int64_t picture) { return (picture - m_lastKey) / m_maxFrameNum; };
    if (!m_settings.recovery || intact < std::max<int64_t>(m_lastKey, 0) || m_next - base > m_references ||
        round(intact) != round(m_next - 1)) {
        RequestKeyPicture(KeyReason::Request);
        return;
    }
    m_lastOfLayer.fill(-1);
    m_lastOfLayer[0] = base;
    m_extraBase = true;
}

int32_t CStreamCoder::NextTemporalId() const {
    if (m_extraBase) return 0;
    const int32_t layers = m_settings.rate.temporal_layers;
    const auto place = static_cast<uint32_t>(m_next - m_lastKey) % (1u << (layers - 1));
    return place == 0 ? 0 : layers - 1 - std::countr_zero(place);
}

// Makes the encoder refer to the latest picture of the layers below, or of the base layer itself.
void CStreamCoder::LimitReferences(int32_t temporal_id) {
    const auto last =
        *std::max_element(m_lastOfLayer.begin(), m_lastOfLayer.begin() + std::max(temporal_id, 1));
    if (last + 1 < m_next) x264_encoder_invalidate_reference(m_encoder.get(), last + 1);
}

// The quantiser's change for each macroblock of the coded picture.
float* CStreamCoder::RegionOffsets(const SourceInfo& source, int32_t quantiser) {
    const int64_t width = m_settings.format.width;
    const int64_t height = m_settings.format.height;
    const int64_t columns = (width + 15) / 16;
    const int64_t rows = (height + 15) / 16;
    m_regionOffsets.assign(columns * rows, 0);
    // Where the rest cannot get coarser in exchange, finer regions would cost whole pictures. A fixed quantiser
    // may lie outside the limits.
    const float offset = std::min(
        std::max({kRegionOffset, m_settings.rate.min_qp - quantiser, quantiser - m_settings.rate.max_qp}), 0);
    for (const CodecRect& region : source.regions) {
        const int64_t left = region.left * width / source.width / 16;
        const int64_t top = region.top * height / source.height / 16;
        const int64_t right = (int64_t{region.left} + region.width) * width / source.width;
        const int64_t bottom = (int64_t{region.top} + region.height) * height / source.height;
        const int64_t count = std::min((right + 15) / 16, columns) - left;
        for (int64_t row = top; row < std::min((bottom + 15) / 16, rows); ++row) {
            if (count > 0) std::fill_n(&m_regionOffsets[row * columns + left], count, offset);
        }
    }
    return m_regionOffsets.data();
}

CStreamCoder::Result CStreamCoder::Encode(const PictureView& picture, const SourceInfo& source,
                                          Picture& output) {
    if (!m_encoder) return Result::Failed;  // new settings could not be met
    const int64_t pause = m_next == 0 ? 0 : source.time_stamp - m_lastTimeStamp;
    m_lastTimeStamp = source.time_stamp;
    m_rateControl.Advance(std::clamp<int64_t>(pause, 0, kLongestPause));
    m_change.touched = std::max(m_change.touched, source.change.touched);
    m_change.changed = std::max(m_change.changed, source.change.changed);
    m_change.novelty = std::max(m_change.novelty, source.change.novelty);
    if (m_settings.key_interval && m_next - m_lastKey >= m_settings.key_interval) {
        RequestKeyPicture(KeyReason::Periodic);
    }
    const bool key = IsKeyPictureDue();
    if (!key && !m_settings.fixed_quantiser && m_rateControl.MustSkip()) return Result::Skipped;

    PictureChange change = std::exchange(m_change, {});
    if (key) change = kAllNew;
    output.temporal_id = key ? 0 : NextTemporalId();
    output.quantiser = m_settings.fixed_quantiser ? m_settings.fixed_quantiser
                                                  : m_rateControl.ChooseQuantiser(output.temporal_id, change);
    if (!key) LimitReferences(output.temporal_id);

    x264_picture_t input;
    x264_picture_init(&input);
    input.i_type = key ? X264_TYPE_IDR : X264_TYPE_P;
    input.i_qpplus1 = output.quantiser + 1;
    input.i_pts = m_next;
    input.img.i_csp = X264_CSP_I420;
    input.img.i_plane = 3;
    for (size_t plane = 0; plane < picture.planes.size(); ++plane) {
        input.img.plane[plane] = const_cast<uint8_t*>(picture.planes[plane]);
        input.img.i_stride[plane] = picture.strides[plane];
    }
    if (!source.regions.empty()) input.prop.quant_offsets = RegionOffsets(source, output.quantiser);

    x264_nal_t* units = nullptr;
    int count = 0;
    x264_picture_t coded;
    output.size = x264_encoder_encode(m_encoder.get(), &units, &count, &input, &coded);
    if (output.size <= 0) return Result::Failed;
    const bool idr = coded.i_type == X264_TYPE_IDR;
    if (idr) output.temporal_id = 0;
    output.frame_type = idr ? CODEC_FRAME_IDR : CODEC_FRAME_P;
    m_rateControl.OnCoded(output.temporal_id, idr ? kAllNew : change, output.quantiser,
                          int64_t{output.size} * 8);
    RememberPicture(idr, output.temporal_id);
    output.units = FinishUnits({units, static_cast<size_t>(count)}, idr, output.temporal_id);
    return Result::Coded;
}

// Start codes in place of lengths, longer frame numbers, and an importance that tells the temporal layers
// apart.
UnitGroup CStreamCoder::FinishUnits(std::span<const x264_nal_t> units, bool idr, int32_t temporal_id) {
    const uint8_t importance = temporal_id == 0 ? kRefIdcBase : kRefIdcUpper;
    const int64_t frame_num = m_next - 1 - m_lastKey;
    m_units.clear();
    m_unitLengths.clear();
    for (const x264_nal_t& unit : units) {
        UnescapeInto(m_plainUnit, GetPayload(unit));
        LengthenFrameNumber(m_plainUnit, static_cast<uint8_t>(frame_num / (m_maxFrameNum >> 8)));
        uint8_t& header = m_plainUnit[0];
        if (!idr) header = static_cast<uint8_t>((header & ~0x60) | importance << 5);
        const size_t begin = m_units.size();
        AppendEscaped(m_plainUnit, m_units);
        m_unitLengths.push_back(static_cast<int32_t>(m_units.size() - begin));
    }
    return {m_units.data(), m_unitLengths};
}

void CStreamCoder::RememberPicture(bool idr, int32_t temporal_id) {
    if (idr) {
        m_idrPicId = m_lastKey < 0 ? 0 : m_idrPicId ^ 1;
        m_lastKey = m_next;
        m_confirmed = -1;
        m_lastOfLayer.fill(-1);
        m_baseHistory = 0;
        // The encoder makes a key picture by itself when it has lost the one to recover from.
        const KeyReason reason = m_keyReason == KeyReason::None ? KeyReason::Request : m_keyReason;
        ++m_keyPictures[static_cast<size_t>(reason)];
        m_keyReason = KeyReason::None;
    } else if (m_extraBase) {
        ++m_recoveries;
    }
    m_extraBase = false;
    m_baseHistory = m_baseHistory << 1 | (temporal_id == 0);
    m_lastOfLayer[temporal_id] = m_next++;
}
