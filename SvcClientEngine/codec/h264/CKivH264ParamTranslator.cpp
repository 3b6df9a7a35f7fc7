/*
 * Turns a record of wanted streams and the size and rate of the current picture into the parameter
 * block of the H.264 codec. Reset and SetRecord store the record; Translate copies it to m_Fitted
 * and changes just the copy, so nothing fitted to one picture reaches the next. Layers are filled
 * first, then frame rates, presets and slices, which depend on them, and strategies come last
 * because they override the rest. The parameter block itself lives on between translations, so a
 * field that no step writes keeps its earlier value. GetSuggestFPS stores what the codec suggests,
 * for the next Translate to use.
 */
#include "CKivH264ParamTranslator.h"

#include <algorithm>
#include <cstdlib>
#include <span>

#include "KivTurnStreams.h"

namespace torva {
namespace {

constexpr double kSvsHeadroom = 1.4;  // of the maximum over the target
// Hosts make records too: the sums over all layers, with their headroom, must fit the codec's 32 bits.
constexpr int32_t kMaxBitrate = 250'000'000;
// SetRecord turns such a limit into 0, the value that ChooseSlices takes as no limit.
constexpr uint32_t kAnySize = 0x7FFFFFFF;  // or more: some say so that units need no limit

// The lowest frame rate that the codec may suggest, by picture size.
int32_t MinFrameRate(int32_t width, int32_t height) {
    // Sizes are compared by area, not by shape: 640x480 has 307,200 pixels, more than 640x360, so
    // it falls to the 768x432 rung and gets 20.
    struct Rung {
        int32_t width, height, frame_rate;
    };
    static constexpr Rung kRungs[] = {{160, 90, 10},   {320, 180, 20},  {480, 270, 20},  {640, 360, 20},
                                      {768, 432, 20},  {896, 504, 20},  {1024, 576, 20}, {1152, 648, 20},
                                      {1280, 720, 24}, {1920, 1080, 24}};
    const int64_t pixels = int64_t{width} * height;
    // The rungs rise in area, so the first one that is large enough is the closest. Above
    // 1920x1080 the result is 0, which sets no lower limit.
    for (const Rung& rung : kRungs) {
        if (pixels <= rung.width * rung.height) return rung.frame_rate;
    }
    return 0;
}

// Mode 2 is the one that depends on the source: SVS and high-frame-rate sharing get bitrate
// control, other sources the real-time mode. Modes not listed fall back to quality. For ordinary
// sharing the result does not last, since PresetSharing sets its own mode.
int32_t CodecRateMode(int32_t rc_mode, int32_t source_type) {
    switch (rc_mode) {
        case 1:
            return CODEC_RC_OFF;
        case 2:
            return source_type == KIV_SOURCE_SVS || source_type == KIV_SOURCE_SHARE_HIGH_FPS
                       ? CODEC_RC_BITRATE
                       : CODEC_RC_REALTIME;
        case 3:
            return CODEC_RC_BITRATE;
        case 5:
            return CODEC_RC_SCREEN;
        default:
            return CODEC_RC_QUALITY;
    }
}

}  // namespace

// Starts over for a new codec: wipes the whole parameter block, sets the defaults and forgets
// earlier frame rate suggestions.
void CKivH264ParamTranslator::Reset(const KivEncodeParam& record) {
    CodecEncodeParam& codec = m_SvcEncodingParam;
    codec = {};
    codec.svc_kind = record.codec_array[0] == KIV_CODEC_H264_SCALABLE;
    codec.preset2488 = -1;
    codec.preset2492 = 1;
    codec.enable_frame_skip = 1;
    codec.enable_long_term_reference = 1;
    codec.ltr_mark_period = 30;
    codec.background_detection = 1;
    codec.scenechange_detection = 1;
    SetRecord(record);
    // These two must follow SetRecord, which copies the record whole and would overwrite them. A
    // later SetRecord brings in the record's own values.
    m_Record.rc_mode = 2;
    m_Record.padding = 0;
    m_SuggestedFrameRates = {};
    m_bQStarActive = false;
}

// Takes over a record with its values forced into range, so that the later steps can index and add
// without checks of their own.
void CKivH264ParamTranslator::SetRecord(const KivEncodeParam& record) {
    m_Record = record;
    // The mode_num of the record must not exceed kMaxEncodeStreams, since std::clamp needs its
    // bounds in order.
    m_Record.stream_count = std::clamp(record.stream_count, record.mode_num, kMaxEncodeStreams);
    if (record.max_nalu_size >= kAnySize) m_Record.max_nalu_size = 0;
    for (int32_t i = 0; i < kMaxEncodeStreams; ++i) {
        // Negative rates become 0. At the cap a layer with headroom reaches 350,000,000; six of
        // those make 2,100,000,000, which still fits a signed 32-bit sum.
        m_Record.max_target_bitrate[i] = std::clamp(record.max_target_bitrate[i], 0, kMaxBitrate);
        m_Record.max_bitrate[i] = std::clamp(record.max_bitrate[i], 0, kMaxBitrate);
        // TrimVidArray subtracts this count from kMaxStreamVids and copies behind it, so it must
        // not be larger.
        m_Record.vids[i].nNumVids = std::min<uint8_t>(record.vids[i].nNumVids, kMaxStreamVids);
    }
    // Translate does not write every layer field on every path; FillSharingLayers, for one, leaves
    // layer_qp alone. Without this, values made for the old record would show through.
    std::fill(std::begin(m_SvcEncodingParam.layers), std::end(m_SvcEncodingParam.layers), CodecLayerParam{});
}

void CKivH264ParamTranslator::Translate(const KivH264Input& input, const KivH264Options& options,
                                        const KivVideoStrategies& strategies, bool regions_seen) {
    const int32_t source_type = options.m_SourceInfo.nType;
    CodecEncodeParam& codec = m_SvcEncodingParam;

    m_Fitted = m_Record;
    // Must come before any stream is compared with the picture, because the layers are filled from
    // the sizes that this leaves in m_Fitted.
    KivTurnStreams(m_Fitted, {input.width, input.height});
    // Decided early, since both PresetVideo and ApplyVideoStrategy choose QP limits by it.
    codec.m_bSetAdapFpsToCodec =
        options.adaptive_frame_rate && source_type == KIV_SOURCE_VIDEO && !options.m_bDisableQStar;
    codec.enable_crop_pic = 1;
    codec.width = static_cast<int32_t>(input.width);
    codec.height = static_cast<int32_t>(input.height);
    // The fill methods count and add up from here, and the block still holds the results of the
    // last translation.
    codec.spatial_layer_num = 0;
    codec.target_bitrate = 0;
    codec.max_bitrate = 0;
    // Before the layers are filled, because FillLayerRates copies the maximum.
    RaiseMaxBitrates(source_type);

    // Sharing at a high frame rate with a single stream takes the other path, where a stream
    // larger than the picture is left out instead of scaled.
    if (source_type == KIV_SOURCE_SHARE_HIGH_FPS && m_Fitted.mode_num >= 2) {
        FillSharingLayers(input);
    } else {
        FillLayers(input, source_type);
    }
    for (CodecLayerParam& layer : std::span(codec.layers, codec.spatial_layer_num)) {
        // Clearing the lowest bit rounds down: 333 becomes 332.
        layer.width &= ~1;  // chroma has half the size
        layer.height &= ~1;
    }
    // With all codec layers in use, streams of the record beyond them have no layer, so their vids
    // go to the last one. If there are none beyond, this does nothing.
    if (codec.spatial_layer_num == kCodecMaxSpatialLayers) TrimVidArray(kCodecMaxSpatialLayers - 1);
    // The flag stands for CABAC, and the codec has one flag for all layers. One layer with a
    // profile below 100 (High), such as 66 (Baseline), turns it off for the others too.
    codec.iEntropyCodingModeFlag =
        std::all_of(codec.layers, codec.layers + codec.spatial_layer_num,
                    [](const CodecLayerParam& layer) { return layer.uiProfileIdc >= 100; });

    // Goes before the presets: PresetVideo reads the number of temporal layers, and PresetSharing
    // replaces it together with the intra period.
    ChooseFrameRates(input, options);
    codec.padding = m_Fitted.padding;
    codec.rc_mode = CodecRateMode(m_Fitted.rc_mode, source_type);
    if (source_type == KIV_SOURCE_SHARE) {
        PresetSharing(options);
    } else {
        PresetVideo(source_type);
    }
    ChooseSlices(options.m_iMultipleThreadIdc);
    codec.bSimulcastAVC = options.m_bSimulcastAVC;
    if (source_type == KIV_SOURCE_SHARE_HIGH_FPS) codec.scenechange_detection = 0;
    codec.preset2497 = 1;
    codec.denoise_mode = -1;
    TraceRecord();
    TraceResult(source_type);
    // A strategy can set strategy3_switch, which PresetSharing has already read by now, so that
    // one takes effect with the next translation.
    ApplyVideoStrategy(options, strategies, regions_seen);
}

// Makes sure that no maximum lies below its target. For a target of 1,000,000 and a maximum of
// 800,000, SVS gets 1,400,000 and other sources 1,000,000; a maximum at or above the target stays.
void CKivH264ParamTranslator::RaiseMaxBitrates(int32_t source_type) {
    for (int32_t i = 0; i < m_Fitted.mode_num; ++i) {
        const int32_t target = m_Fitted.max_target_bitrate[i];
        if (m_Fitted.max_bitrate[i] >= target) continue;
        m_Fitted.max_bitrate[i] =
            source_type == KIV_SOURCE_SVS ? static_cast<int32_t>(kSvsHeadroom * target) : target;
    }
}

void CKivH264ParamTranslator::FillLayerRates(int32_t stream, int32_t source_type) {
    CodecLayerParam& layer = m_SvcEncodingParam.layers[stream];
    layer.spatial_bitrate = m_Fitted.max_target_bitrate[stream];
    // For SVS the maximum is derived from the target even if the record allows more.
    layer.max_layer_bitrate = source_type == KIV_SOURCE_SVS
                                  ? static_cast<int32_t>(kSvsHeadroom * m_Fitted.max_target_bitrate[stream])
                                  : m_Fitted.max_bitrate[stream];
    // The number holds profile, constraint flags and level, a byte each. 0x64001F gives profile
    // 100 and level 31; the middle byte is not used.
    layer.uiProfileIdc = m_Fitted.uProfileLevelIdc[stream] >> 16 & 0xFF;
    layer.uiLevelIdc = m_Fitted.uProfileLevelIdc[stream] & 0xFF;
}

// High-frame-rate sharing keeps all streams: they shrink with a picture that is smaller than the top one.
void CKivH264ParamTranslator::FillSharingLayers(const KivH264Input& input) {
    // The last coded stream is taken as the largest. At least one is needed for the index below,
    // and Translate comes here with two or more.
    const int32_t count = CodedStreams();
    const uint32_t top_width = m_Fitted.encode_width[count - 1];
    const uint32_t top_height = m_Fitted.encode_height[count - 1];
    // One short side is enough to rescale both, each by its own ratio. With a top stream of
    // 1920x1080 and a picture of 1280x720, a 960x540 stream becomes 640x360 and the top one
    // 1280x720.
    const bool shrink = input.width < top_width || input.height < top_height;
    CodecEncodeParam& codec = m_SvcEncodingParam;
    for (int32_t i = 0; i < count; ++i) {
        uint32_t& width = m_Fitted.encode_width[i];
        uint32_t& height = m_Fitted.encode_height[i];
        if (shrink) {
            // The product is formed in 64 bits so that it cannot overflow, and a top size of 0
            // gives 0 instead of a division by zero.
            width = top_width ? static_cast<uint32_t>(uint64_t{width} * input.width / top_width) : 0;
            height = top_height ? static_cast<uint32_t>(uint64_t{height} * input.height / top_height) : 0;
        }
        CodecLayerParam& layer = codec.layers[i];
        layer.width = static_cast<int32_t>(width);
        layer.height = static_cast<int32_t>(height);
        layer.preset583 = 1;
        layer.preset584 = 1;
        FillLayerRates(i, KIV_SOURCE_SHARE_HIGH_FPS);
        codec.target_bitrate += layer.spatial_bitrate;
        codec.max_bitrate += layer.max_layer_bitrate;
        ++codec.spatial_layer_num;
    }
}

void CKivH264ParamTranslator::FillLayers(const KivH264Input& input, int32_t source_type) {
    // A stream may exceed the picture by up to 32 in either direction and still be coded at its
    // own size: 1280x720 is kept for a picture of 1270x710, but left out for one of 640x360.
    const int64_t tolerance = source_type == KIV_SOURCE_SHARE_HIGH_FPS ? 0 : 32;
    CodecEncodeParam& codec = m_SvcEncodingParam;
    for (int32_t i = 0; i < CodedStreams(); ++i) {
        CodecLayerParam& layer = codec.layers[i];
        // Set before the size check, because LeaveOutFrom uses layer 0 even when its stream does
        // not fit.
        layer.uiProfileIdc = 0;
        layer.uiLevelIdc = 0;
        layer.slice_mode = CODEC_SLICE_SINGLE;
        layer.slice_count = 1;
        // The sizes are unsigned; without the 64-bit type, a stream smaller than the picture would
        // wrap around to a huge difference.
        if (int64_t{m_Fitted.encode_width[i]} - input.width > tolerance ||
            int64_t{m_Fitted.encode_height[i]} - input.height > tolerance) {
            // Ends the loop at the first stream that does not fit, so the streams must be ordered
            // from small to large.
            LeaveOutFrom(i, input, source_type);
            return;
        }
        layer.preset583 = 1;
        layer.preset584 = 1;
        layer.width = static_cast<int32_t>(m_Fitted.encode_width[i]);
        layer.height = static_cast<int32_t>(m_Fitted.encode_height[i]);
        layer.layer_qp = m_Fitted.layer_qp[i];
        layer.min_qp = m_Fitted.min_qp[i];
        layer.max_qp = m_Fitted.max_qp[i];
        FillLayerRates(i, source_type);
        codec.target_bitrate += layer.spatial_bitrate;
        codec.max_bitrate += layer.max_layer_bitrate;
        ++codec.spatial_layer_num;
    }
}

// The picture is too small for this stream. The one below serves its receivers too, at a third more bitrate;
// the smallest stream takes the picture's own size.
void CKivH264ParamTranslator::LeaveOutFrom(int32_t stream, const KivH264Input& input, int32_t source_type) {
    CodecEncodeParam& codec = m_SvcEncodingParam;
    // No smaller stream can take over here, so this layer is used after all, and the sum is set
    // rather than added to.
    if (stream == 0) {
        CodecLayerParam& layer = codec.layers[0];
        layer.width = static_cast<int32_t>(input.width);
        layer.height = static_cast<int32_t>(input.height);
        FillLayerRates(0, source_type);
        codec.target_bitrate = layer.spatial_bitrate;
        codec.spatial_layer_num = 1;
    } else {
        // The last layer that FillLayers completed. From 900,000 it goes up by 300,000 to
        // 1,200,000; its maximum becomes 1,680,000 for SVS and rises by the same 300,000
        // otherwise.
        CodecLayerParam& layer = codec.layers[stream - 1];
        const int32_t more = layer.spatial_bitrate / 3;
        codec.target_bitrate += more;
        layer.spatial_bitrate += more;
        layer.max_layer_bitrate = source_type == KIV_SOURCE_SVS
                                      ? static_cast<int32_t>(kSvsHeadroom * layer.spatial_bitrate)
                                      : layer.max_layer_bitrate + more;
    }
    KivLog(1,
           "CKivH264SvcEncoder::UpdateEncodeParam, capture smaller than subscription which is not expected! "
           "capture width is ",
           input.width, ", capture height is ", input.height, ",  target encoding width is ",
           m_Fitted.encode_width[stream], ", target encoding height is ", m_Fitted.encode_height[stream]);
    // Stream 0 has no stream below it, and index -1 would lie before the array.
    if (stream > 0) TrimVidArray(stream - 1);
}

// Gives the receivers of all larger streams to this one.
void CKivH264ParamTranslator::TrimVidArray(int32_t stream) {
    KivStreamVids& kept = m_Fitted.vids[stream];
    for (int32_t i = stream + 1; i < m_Fitted.mode_num; ++i) {
        const KivStreamVids& other = m_Fitted.vids[i];
        // Takes no more than there is room for: with two places free and three vids offered, two
        // are copied and the third is reported in the log. SetRecord has limited the counts, so
        // the room is not negative.
        const int32_t taken = std::min<int32_t>(other.nNumVids, kMaxStreamVids - kept.nNumVids);
        std::copy_n(other.aVidArray, taken, kept.aVidArray + kept.nNumVids);
        kept.nNumVids += taken;
        if (taken < other.nNumVids) {
            KivLog(0,
                   "CKivH264SvcEncoder::TrimVidArray, vid num exceeds largest allowed per stream! some vids "
                   "are not assigned! current mode_num is ",
                   m_Fitted.mode_num, ", current width is ", m_Fitted.encode_width[i], ", current height is ",
                   m_Fitted.encode_height[i]);
            // The kept stream is full now, so the streams after this one are not looked at.
            return;
        }
    }
}

// The highest rate that a coded stream asks for. Where the codec suggested a lower one, the streams take it for
// this translation.
float CKivH264ParamTranslator::ApplySuggestions(int32_t source_type) {
    float highest = 0;
    for (int32_t i = 0; i < m_SvcEncodingParam.spatial_layer_num; ++i) {
        float& frame_rate = m_Fitted.encode_frame_rate[i];
        const int32_t suggested = m_SuggestedFrameRates[i];
        const CodecLayerParam& layer = m_SvcEncodingParam.layers[i];
        // One flag covers all layers, while the suggested rates are stored for each.
        if (m_bQStarActive) {
            const int32_t lowest = MinFrameRate(layer.width, layer.height);
            // A suggestion below the limit is dropped, not raised to it: at 1280x720 the limit is
            // 24, so a suggested 20 leaves the stream at its own rate.
            if (suggested < lowest) {
                KivLog(2, "CKivH264SvcEncoder::UpdateEncodeParam(), QStar ineffective for ",
                       m_Fitted.encode_width[i], "x", m_Fitted.encode_height[i], ": suggested fps ", suggested,
                       " < min limit ", lowest, ",", m_Speaker);
            } else {
                if (suggested < frame_rate) {
                    KivLog(2, "CKivH264SvcEncoder::UpdateEncodeParam(), QStar effective for ",
                           m_Fitted.encode_width[i], "x", m_Fitted.encode_height[i], ": adjust fps from ",
                           frame_rate, " to ", suggested, KivSourceTag(source_type), ",", m_Speaker);
                }
                // A suggestion can lower the rate but not raise it, and the result stays within 1
                // to 30: a stream at 60 with 40 suggested gets 30.
                frame_rate = std::clamp(std::min(frame_rate, static_cast<float>(suggested)), 1.0f, 30.0f);
            }
        }
        highest = std::max(highest, frame_rate);
    }
    return highest;
}

// Settles the overall rate, the number of temporal layers and the intra period, in this order,
// since each depends on the one before.
void CKivH264ParamTranslator::ChooseFrameRates(const KivH264Input& input, const KivH264Options& options) {
    CodecEncodeParam& codec = m_SvcEncodingParam;
    const int32_t source_type = options.m_SourceInfo.nType;

    const float required = ApplySuggestions(source_type);
    // Encoding cannot run faster than capture: with 15 captured and 30 required, the codec gets
    // 15.
    const float actual = std::min(input.frame_rate, required);
    if (input.frame_rate < required) {
        KivLog(2,
               "CKivH264SvcEncoder::UpdateEncodeParam(), fps downgrade due to capture_fps lower than "
               "require_encode_fps, capture_fps",
               input.frame_rate, ", require_encode_fps = ", required, KivSourceTag(source_type), ",",
               m_Speaker);
    }
    if (actual < 15) {
        KivLog(2, "CKivH264SvcEncoder::UpdateEncodeParam() actual_encode_fps = ", actual,
               ", capture_fps = ", input.frame_rate, ", require_encode_fps = ", required, ",",
               KivSourceTag(source_type), ",", m_Speaker);
    }
    // GetSuggestFPS measures the codec's next suggestion against this whole number.
    m_iActualFrameRate = static_cast<int32_t>(actual);
    codec.frame_rate = actual;

    // Three temporal layers need more than 18 frames per second and no simulcast. A number set in
    // the options goes first, whatever the rate.
    codec.temporal_layer_num = actual > 18.0f && !options.m_bSimulcastAVC ? 3 : 2;
    if (options.m_uTemporalLayerNum != 0) codec.temporal_layer_num = ForcedTemporalLayers(options);
    codec.preset2476 = 7;
    // The period doubles with each temporal layer, 320 for two and 640 for three, and so stays a
    // multiple of the temporal pattern, which is 2 or 4 pictures long.
    codec.uiIntraPeriod = m_Fitted.enable_periodic_intra ? 160u << (codec.temporal_layer_num - 1) : 0;
    ChooseLayerFrameRates();
}

// A layer that wants less than the full rate gets the next one that leaving out temporal layers gives.
void CKivH264ParamTranslator::ChooseLayerFrameRates() {
    CodecEncodeParam& codec = m_SvcEncodingParam;
    // From the top down, because a layer may take over the rate of the next larger one.
    for (int32_t i = codec.spatial_layer_num - 1; i >= 0; --i) {
        const float wanted = m_Fitted.encode_frame_rate[i] <= 0.1f ? 1.0f : m_Fitted.encode_frame_rate[i];
        float frame_rate = codec.frame_rate;
        // Each temporal layer left out halves the rate. From 30 with three layers, a wanted 10
        // gives 15 and then 7.5; with two layers it stops at 15, above what was wanted.
        for (int32_t t = 1; t < codec.temporal_layer_num && frame_rate > wanted; ++t) frame_rate /= 2;
        // Less than one frame per second is not passed on, except for the top layer, which has no
        // larger one to follow.
        if (frame_rate < 1.0f && i < codec.spatial_layer_num - 1) frame_rate = codec.layers[i + 1].frame_rate;
        codec.layers[i].frame_rate = frame_rate;
    }
}

void CKivH264ParamTranslator::PresetSharing(const KivH264Options& options) {
    CodecEncodeParam& codec = m_SvcEncodingParam;
    codec.iUsageType = 1;
    // Replaces the period from ChooseFrameRates, which was based on another number of temporal
    // layers.
    codec.uiIntraPeriod = m_Fitted.enable_periodic_intra ? 640 : 0;
    codec.temporal_layer_num = 1;
    codec.ltr_ref_num = 4;
    // Sharing takes just the value 1 as on, while PresetVideo accepts anything but 0.
    codec.enable_long_term_reference = m_Fitted.enable_long_term_reference == 1;
    codec.preset2564 = 1;
    codec.preset2544 = 0;
    codec.preset2548 = -3;
    codec.preset2552 = -3;
    codec.rc_mode = CODEC_RC_SCREEN;
    m_bFilter = false;
    // Strategy 4 turns long-term references on even if the record has them off.
    if (options.as_strategy == 4) {
        codec.temporal_layer_num = 4;
        codec.enable_long_term_reference = 1;
    } else if (options.as_strategy == 2) {
        codec.rc_mode = CODEC_RC_REALTIME;
    }
    // Left by ApplyVideoStrategy in an earlier translation. It outranks the rate mode chosen
    // above.
    if (codec.strategy3_switch == 1) codec.rc_mode = CODEC_RC_REALTIME;
    // Comes last, so the number in the options also wins over the four layers of strategy 4.
    if (options.m_uTemporalLayerNum != 0) codec.temporal_layer_num = ForcedTemporalLayers(options);
}

void CKivH264ParamTranslator::PresetVideo(int32_t source_type) {
    CodecEncodeParam& codec = m_SvcEncodingParam;
    codec.iUsageType = 0;
    codec.enable_long_term_reference = m_Fitted.enable_long_term_reference != 0;
    if (codec.enable_long_term_reference) codec.ltr_ref_num = 2;
    m_bFilter = true;
    if (source_type == KIV_SOURCE_SVS) codec.enable_frame_skip = 1;
    // The limits set here replace those that FillLayers copied from the record; other source types
    // keep the record's.
    for (int32_t i = 0; i < CodedStreams(); ++i) {
        CodecLayerParam& layer = codec.layers[i];
        const bool small = int64_t{layer.width} * layer.height <= 640 * 360;
        switch (source_type) {
            case KIV_SOURCE_SVS:
                layer.max_qp = 36;
                layer.min_qp = 26;
                break;
            case KIV_SOURCE_VIDEO:
                layer.max_qp = 35;
                // A lower minimum lets the codec spend more bits on a picture. It is 18 with three
                // temporal layers, or with an adaptive rate for a layer of up to 230,400 pixels,
                // and 22 otherwise.
                layer.min_qp = codec.temporal_layer_num == 3 || (codec.m_bSetAdapFpsToCodec && small) ? 18 : 22;
                break;
            case KIV_SOURCE_SHARE_HIGH_FPS:
                layer.max_qp = 38;
                layer.min_qp = 22;
                break;
            default:
                break;
        }
    }
}

// The largest stream decides the number of threads.
void CKivH264ParamTranslator::ChooseSlices(uint16_t threads) {
    CodecEncodeParam& codec = m_SvcEncodingParam;
    codec.max_nalu_size = m_Fitted.max_nalu_size;
    for (int32_t i = 0; i < CodedStreams(); ++i) {
        CodecLayerParam& layer = codec.layers[i];
        // Each pass sets the thread count anew, so the last layer decides. It stays at 1 unless
        // that layer is cut into a fixed number of slices.
        codec.iMultipleThreadIdc = 1;
        if (m_Fitted.max_nalu_size != 0) {
            layer.slice_mode = CODEC_SLICE_SIZE;
            // A size limit goes before the other modes, whatever the height of the layer.
            layer.max_nalu_size = m_Fitted.max_nalu_size;
        } else if (layer.height < 128) {
            layer.slice_mode = CODEC_SLICE_SINGLE;
        } else {
            layer.slice_mode = CODEC_SLICE_COUNT;
            // From a height of 128 on there are at least 8 rows of macroblocks, two for each
            // slice.
            layer.slice_count = 4;
            codec.iMultipleThreadIdc = threads;
        }
    }
}

// Goes through the list in order, so a later entry overrides an earlier one that sets the same
// field.
void CKivH264ParamTranslator::ApplyVideoStrategy(const KivH264Options& options,
                                                 const KivVideoStrategies& strategies, bool regions_seen) {
    CodecEncodeParam& codec = m_SvcEncodingParam;
    const int32_t source_type = options.m_SourceInfo.nType;
    const auto filled = std::span(codec.layers, codec.spatial_layer_num);
    // Can reach past the filled layers when streams were left out. The lower bound of 0 keeps a
    // negative count from becoming a huge span.
    const auto coded = std::span(codec.layers, std::max(CodedStreams(), 0));
    // A list that starts with id 0 clears what strategies of earlier translations left in the
    // parameter block.
    if (strategies[0].id == 0) {
        codec.preset2476 = 7;
        codec.overall_max_qp = 0;
        codec.strategy3_switch = 0;
    }
    for (const KivVideoStrategy& strategy : strategies) {
        const auto value = static_cast<int32_t>(strategy.value);
        switch (strategy.id) {
            case KIV_STRATEGY_CLEAR_ALL:
                // Ends the whole list, so entries after this one have no effect.
                return;
            case KIV_STRATEGY_BASE_LAYER_SHARE:
                // With another number of temporal layers, the 7 from ChooseFrameRates stays.
                if (codec.temporal_layer_num == 2) codec.preset2476 = value;
                break;
            case KIV_STRATEGY_MAX_QP:
                // Applies to camera video without an adaptive rate and without seen regions. A
                // value of 24 is ignored, 25 is taken.
                if (codec.m_bSetAdapFpsToCodec || source_type != KIV_SOURCE_VIDEO || value <= 24 ||
                    regions_seen)
                    break;
                codec.overall_max_qp = value;
                for (CodecLayerParam& layer : coded) layer.max_qp = value;
                break;
            case KIV_STRATEGY_REALTIME_SHARE:
                codec.strategy3_switch = value == 1;
                break;
            case KIV_STRATEGY_SHARE_QUALITY:
                if (source_type != KIV_SOURCE_SHARE) break;
                // A fixed QP needs rate control off, or the codec would choose its own.
                if (value == KIV_SHARE_FIXED_QP) {
                    codec.rc_mode = CODEC_RC_OFF;
                    for (CodecLayerParam& layer : filled) layer.layer_qp = 4;
                } else if (value == KIV_SHARE_HIGH_FIDELITY || value == KIV_SHARE_NORMAL) {
                    codec.overall_min_qp = value == KIV_SHARE_HIGH_FIDELITY ? 4 : 26;
                    for (CodecLayerParam& layer : filled) layer.min_qp = codec.overall_min_qp;
                }
                break;
            case KIV_STRATEGY_IMAGE_QUALITY_PREFER:
                for (size_t i = 0; i < coded.size(); ++i) {
                    if (!codec.m_bSetAdapFpsToCodec || int64_t{coded[i].width} * coded[i].height > 320 * 180)
                        continue;
                    // The cap keeps the result between 9 and 19: a preference of 3 gives 16, and
                    // 10 or more gives 9.
                    const uint32_t preference = std::min(strategy.value, 10u);
                    coded[i].min_qp = static_cast<int32_t>(19 - preference);
                    KivLog(2, "CKivH264SvcEncoder::ApplyVideoStrategy, IMAGE_QUALITY_PREFER = ", preference,
                           ", at layer ", i, ",", m_Speaker);
                }
                break;
            case KIV_STRATEGY_ADAPTIVE_RESOLUTION:
                codec.adaptive_resolution =
                    value != 0 && source_type == KIV_SOURCE_VIDEO && !options.m_bDisableQStar;
                break;
            default:
                break;
        }
    }
}

// Returns true if the next Translate should consider the suggestion. The layer is used as an index
// unchecked, so it must be a valid one.
bool CKivH264ParamTranslator::GetSuggestFPS(const CodecFrameRateSuggestion& suggestion, int32_t layer) {
    // Differences below 3 are ignored: at 30, a suggested 28 does not count but 27 does. The flag
    // is set either way, so a suggestion that does not count also switches off earlier ones.
    m_bQStarActive = suggestion.valid != 0 && suggestion.frame_rate != 0 &&
                     std::abs(int64_t{suggestion.frame_rate} - m_iActualFrameRate) >= 3;
    if (!m_bQStarActive) return false;
    m_SuggestedFrameRates[layer] = suggestion.frame_rate;
    KivLog(2,
           "CKivH264SvcEncoder::GetSuggestFPS, Frame rate from codec side suggestion = ", suggestion.frame_rate,
           ", when res = ", m_Fitted.encode_width[0], "x", m_Fitted.encode_height[0], ",", m_Speaker);
    return true;
}

}  // namespace torva
