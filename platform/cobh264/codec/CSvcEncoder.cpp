#include "CSvcEncoder.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "Guard.h"
#include "Microseconds.h"

namespace {

constexpr int32_t kMinRowsPerThread = 64;
constexpr uint32_t kAveragedPictures = 32;
constexpr int32_t kSubSequenceKey = 0;
constexpr int32_t kSubSequenceLayers = 3;  // and the temporal id
constexpr double kLeastFrameRate = 1;
constexpr int32_t kSharpestPage = 16;        // quantiser; nobody sees more
constexpr uint32_t kLargestSlice = 1 << 24;  // bytes; x264 counts them in bits

int32_t GetLimit(int32_t limit, int32_t otherwise) {
    return limit > 0 ? std::min(limit, 51) : otherwise;
}

RateTarget GetRateTarget(const CodecEncodeParam& param, const CodecLayerParam& layer) {
    RateTarget rate;
    rate.bitrate = std::max(layer.spatial_bitrate, 1000);
    rate.max_bitrate = std::max<double>(layer.max_layer_bitrate, rate.bitrate);
    rate.max_qp = std::min(GetLimit(layer.max_qp, 51), GetLimit(param.overall_max_qp, 51));
    rate.screen = param.iUsageType == 1;
    const int32_t min_qp = std::max(layer.min_qp, param.overall_min_qp);
    rate.min_qp = std::min(GetLimit(min_qp, rate.screen ? kSharpestPage : 1), rate.max_qp);
    rate.burst_seconds = param.rc_mode == CODEC_RC_SCREEN ? 1 : param.rc_mode == CODEC_RC_BITRATE ? 0.25 : 0.5;
    rate.may_skip =
        param.enable_frame_skip && (param.rc_mode == CODEC_RC_BITRATE || param.rc_mode == CODEC_RC_REALTIME);
    return rate;
}

StreamSettings GetSettings(const CodecEncodeParam& param, const CodecLayerParam& layer) {
    const bool counted = layer.slice_mode == CODEC_SLICE_COUNT;
    const int32_t slices = counted ? std::clamp(layer.slice_count, 1, layer.height / 16) : 1;
    const bool threads = param.iMultipleThreadIdc > 1 && layer.height >= slices * kMinRowsPerThread;

    StreamSettings settings;
    settings.format.width = layer.width & ~1;
    settings.format.height = layer.height & ~1;
    settings.format.profile = layer.uiProfileIdc;
    settings.format.cabac = param.iEntropyCodingModeFlag != 0;
    settings.format.adaptive_quant = param.adaptive_quant != 0;
    settings.format.threads = threads ? slices : 1;
    settings.slices.count = slices;
    if (layer.slice_mode == CODEC_SLICE_SIZE) {
        settings.slices.size = static_cast<int32_t>(std::min<uint32_t>(layer.max_nalu_size, kLargestSlice));
    }
    if (param.rc_mode == CODEC_RC_OFF) settings.fixed_quantiser = std::clamp(layer.layer_qp, 1, 51);
    settings.recovery = param.enable_long_term_reference != 0;
    settings.rate = GetRateTarget(param, layer);

    const double frame_rate = std::max<double>(param.frame_rate, kLeastFrameRate);
    const double ratio = frame_rate / std::max<double>(layer.frame_rate, kLeastFrameRate);
    const auto halvings =
        std::clamp(static_cast<int32_t>(std::lround(std::log2(ratio))), 0, kMaxTemporalLayers);
    settings.stride = 1 << halvings;
    settings.rate.frame_rate = frame_rate / settings.stride;
    settings.rate.temporal_layers = std::max(param.temporal_layer_num - halvings, 1);
    if (param.uiIntraPeriod) settings.key_interval = std::max<int32_t>(param.uiIntraPeriod >> halvings, 1);
    settings.ChooseLevel(layer.uiLevelIdc);
    return settings;
}

bool IsValid(const CodecEncodeParam& param) {
    if (param.spatial_layer_num < 0 || param.spatial_layer_num > kCodecMaxSpatialLayers) return false;
    if (param.temporal_layer_num < 1 || param.temporal_layer_num > kMaxTemporalLayers) return false;
    return std::all_of(param.layers, param.layers + param.spatial_layer_num, [](const CodecLayerParam& layer) {
        return layer.width >= 16 && layer.height >= 16 && layer.width <= 16384 && layer.height <= 16384;
    });
}

bool IsValid(const CodecSourcePicture& picture) {
    const int32_t chroma = picture.width / 2;
    return picture.format == CODEC_FORMAT_I420 && picture.width >= 2 && picture.height >= 2 &&
           picture.planes[0] && picture.planes[1] && picture.planes[2] && picture.strides[0] >= picture.width &&
           picture.strides[1] >= chroma && picture.strides[2] >= chroma;
}

}  // namespace

int32_t CSvcEncoder::Open(const CodecEncodeParam* param) {
    return GuardCall("CodecEncoder::Open", [&]() -> int32_t {
        if (!param) return CODEC_E_INVALID;
        m_seiOnly = param->sei_only != 0;
        const int32_t result = Configure(*param);
        m_open = result == CODEC_OK;
        return result;
    });
}

int32_t CSvcEncoder::Close() {
    return GuardCall("CodecEncoder::Close", [&]() -> int32_t {
        for (Layer& layer : m_layers) layer.coder.Close();
        m_open = false;
        m_started = false;
        return CODEC_OK;
    });
}

int32_t CSvcEncoder::Configure(const CodecEncodeParam& param) {
    m_metadata.AllowMasks(param.immersive_switch != 0);
    if (m_seiOnly) return CODEC_OK;
    if (!IsValid(param)) return CODEC_E_INVALID;
    m_sharedParameterSets = param.svc_kind != 0;
    m_layerCount = param.spatial_layer_num;
    const KeyReason reason = m_started ? KeyReason::LayerChange : KeyReason::Start;
    for (int32_t i = 0; i < kCodecMaxSpatialLayers; ++i) {
        CStreamCoder& coder = m_layers[i].coder;
        if (i >= m_layerCount) {
            coder.Close();
            m_layers[i].coded = false;
            continue;
        }
        const StreamSettings settings = GetSettings(param, param.layers[i]);
        m_trace.Write(
            CTrace::kInfo, "layer %d: %dx%d, %.1f fps, %d temporal layers, %.0f bit/s, quantiser %d to %d", i,
            settings.format.width, settings.format.height, settings.rate.frame_rate,
            settings.rate.temporal_layers, settings.rate.bitrate, settings.rate.min_qp, settings.rate.max_qp);
        if (!coder.Configure(settings, reason)) return CODEC_E_FAILED;
    }
    return CODEC_OK;
}

int32_t CSvcEncoder::EncodePicture(const CodecSourcePicture* picture, CodecFrameBSInfo* output) {
    return GuardCall("CodecEncoder::EncodePicture", [&]() -> int32_t {
        if (!picture || !output || !IsValid(*picture)) return CODEC_E_INVALID;
        if (!m_open || m_seiOnly) return CODEC_E_NOT_OPEN;
        const int64_t start = GetMicroseconds();
        const PictureView source = {{picture->planes[0], picture->planes[1], picture->planes[2]},
                                    {picture->strides[0], picture->strides[1], picture->strides[2]},
                                    picture->width & ~1,
                                    picture->height & ~1};
        if (!EncodeLayers(source, picture->time_stamp)) {
            // What was coded is lost.
            RequestKeyPictures(-1);
            return CODEC_E_FAILED;
        }
        WriteOutput(*output);
        output->time_stamp = picture->time_stamp;
        UpdateStatistics(start, GetMicroseconds());
        return CODEC_OK;
    });
}

bool CSvcEncoder::EncodeLayers(const PictureView& picture, int64_t time_stamp) {
    m_scaler.SetSource(picture);
    const SourceInfo source = {picture.width, picture.height, time_stamp, m_changeMeter.Measure(picture),
                               std::span(m_regions.data(), std::exchange(m_regionCount, 0))};
    for (int32_t i = m_layerCount - 1; i >= 0; --i) {
        Layer& layer = m_layers[i];
        layer.coded = false;
        if (layer.waiting > 0 && !layer.coder.IsKeyPictureDue()) {
            --layer.waiting;
            continue;
        }
        const StreamSettings& settings = layer.coder.Settings();
        const PictureView& scaled = m_scaler.Get(settings.format.width, settings.format.height);
        const CStreamCoder::Result result = layer.coder.Encode(scaled, source, layer.picture);
        if (result == CStreamCoder::Result::Failed) return false;
        layer.coded = result == CStreamCoder::Result::Coded;
        layer.waiting = settings.stride - 1;
    }
    return true;
}

void CSvcEncoder::AddGroup(CodecFrameBSInfo& output, int32_t index, const UnitGroup& group, bool coded_data) {
    if (group.lengths.empty()) return;
    const CStreamCoder::Picture& picture = m_layers[index].picture;
    const bool key = picture.frame_type == CODEC_FRAME_IDR;
    CodecLayerBSInfo& info = output.layers[output.layer_count++];
    info.temporal_id = static_cast<uint8_t>(picture.temporal_id);
    info.spatial_id = static_cast<uint8_t>(index);
    info.quality_id = 0;
    info.frame_type = picture.frame_type;
    info.layer_type = coded_data;
    info.sub_seq_id = key ? kSubSequenceKey : kSubSequenceLayers + picture.temporal_id;
    info.nal_count = static_cast<int32_t>(group.lengths.size());
    info.nal_lengths = group.lengths.data();
    info.bs_buf = group.data;
    output.frame_size += std::accumulate(group.lengths.begin(), group.lengths.end(), 0);
}

// Parameter sets and metadata never share a group with slices. Those meant for every layer come before all
// slices.
void CSvcEncoder::WriteOutput(CodecFrameBSInfo& output) {
    output.layer_count = 0;
    output.frame_size = 0;
    const auto get_frame_type = [](const Layer& layer) -> int32_t {
        return layer.coded ? layer.picture.frame_type : CODEC_FRAME_SKIPPED;
    };
    // A key picture, if there is one, or else the smallest layer's.
    const auto leader = std::ranges::min_element(m_layers, {}, get_frame_type);
    output.frame_type = get_frame_type(*leader);
    if (!leader->coded) return;

    GatherMetadata();
    if (m_sharedParameterSets) {
        GatherParameterSets();
        // As part of an upper temporal layer they would not reach everybody whom a key picture lets in.
        const auto index = static_cast<int32_t>(leader - m_layers.begin());
        AddGroup(output, index, {m_parameterSets.data(), m_parameterSetLengths}, false);
        AddGroup(output, index, {m_sei.data(), m_seiLengths}, false);
    }
    for (int32_t i = 0; i < m_layerCount; ++i) {
        Layer& layer = m_layers[i];
        if (!layer.coded) continue;
        if (!m_sharedParameterSets) {
            if (layer.picture.frame_type == CODEC_FRAME_IDR) {
                AddGroup(output, i, layer.coder.ParameterSets(), false);
            }
            AddGroup(output, i, {m_sei.data(), m_seiLengths}, false);
        }
        AddGroup(output, i, layer.picture.units, true);
    }
}

void CSvcEncoder::GatherMetadata() {
    m_sei.clear();
    m_seiLengths.clear();
    for (const auto kind : {CMetadataUnits::kRectInfo, CMetadataUnits::kMetaInfo}) {
        const CodecSeiUnit unit = m_metadata.Take(kind);
        if (unit.size == 0) continue;
        m_sei.insert(m_sei.end(), unit.data, unit.data + unit.size);
        m_seiLengths.push_back(static_cast<int32_t>(unit.size));
    }
}

void CSvcEncoder::GatherParameterSets() {
    m_parameterSets.clear();
    m_parameterSetLengths.clear();
    for (Layer& layer : m_layers) {
        if (!layer.coded || layer.picture.frame_type != CODEC_FRAME_IDR) continue;
        const UnitGroup sets = layer.coder.ParameterSets();
        const int32_t size = std::accumulate(sets.lengths.begin(), sets.lengths.end(), 0);
        m_parameterSets.insert(m_parameterSets.end(), sets.data, sets.data + size);
        m_parameterSetLengths.insert(m_parameterSetLengths.end(), sets.lengths.begin(), sets.lengths.end());
    }
}

void CSvcEncoder::UpdateStatistics(int64_t start_us, int64_t end_us) {
    int32_t coded = 0;
    int32_t quantisers = 0;
    for (const Layer& layer : m_layers) {
        if (!layer.coded) continue;
        ++coded;
        quantisers += layer.picture.quantiser;
    }
    if (coded == 0) {
        ++m_statistics.skipped_pictures;
        return;
    }
    m_started = true;
    const float milliseconds = static_cast<float>(end_us - start_us) / 1000;
    const uint32_t pictures = std::min(++m_statistics.coded_pictures, kAveragedPictures);
    m_statistics.average_encode_ms +=
        (milliseconds - m_statistics.average_encode_ms) / static_cast<float>(pictures);
    m_statistics.peak_encode_ms = std::max(m_statistics.peak_encode_ms, milliseconds);
    m_statistics.average_frame_qp = static_cast<uint32_t>(quantisers / coded);
    m_statistics.encode_start_ms = static_cast<uint32_t>(start_us / 1000);
    m_statistics.encode_end_ms = static_cast<uint32_t>(end_us / 1000);
}
