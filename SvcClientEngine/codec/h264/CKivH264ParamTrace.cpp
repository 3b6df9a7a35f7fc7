/*
 * Logs one line for the whole and one for each stream or layer, first of the fitted record, then
 * of the codec parameters. Translate calls both methods once the parameters are filled but before
 * ApplyVideoStrategy, so a value that a strategy changes appears here as it stood before that
 * change. Neither method alters any state.
 */
#include "CKivH264ParamTranslator.h"

// The log lines that show what a translation got and what it made of it.

namespace torva {

// Reads the working copy, so sizes, maximum bitrates and vids show what the fitting made of them,
// not the record as it was set.
void CKivH264ParamTranslator::TraceRecord() const {
    KivLog(2, "CKivH264SvcEncoder::UpdateEncodeParam() input encode parammode_num=", m_Fitted.mode_num,
           ", rc_mode=", m_Fitted.rc_mode);
    for (int32_t i = 0; i < m_Fitted.mode_num; ++i) {
        // The frame rate comes from m_Record because ApplySuggestions may already have lowered the
        // one in m_Fitted.
        KivLog(2, "CKivH264SvcEncoder::UpdateEncodeParam() input encode param: spatial ", i,
               ": encode_width=", m_Fitted.encode_width[i], ", encode_height=", m_Fitted.encode_height[i],
               ", encode_frame_rate=", m_Record.encode_frame_rate[i],
               ", max_target_bitrate=", m_Fitted.max_target_bitrate[i],
               ", max_bitrate=", m_Fitted.max_bitrate[i], ", nNumVids=", m_Fitted.vids[i].nNumVids);
    }
}

void CKivH264ParamTranslator::TraceResult(int32_t source_type) const {
    const CodecEncodeParam& codec = m_SvcEncodingParam;
    KivLog(2, "CKivH264SvcEncoder::UpdateEncodeParam() actual encode param: iUsageType = ", codec.iUsageType,
           ", bSimulcastAVC = ", codec.bSimulcastAVC, ", spatial_layer_num = ", codec.spatial_layer_num,
           ", temporal_layer_num = ", codec.temporal_layer_num, ", frame_rate = ", codec.frame_rate,
           ", target_bitrate = ", codec.target_bitrate,
           ", iEntropyCodingModeFlag = ", codec.iEntropyCodingModeFlag,
           ", m_bSetAdapFpsToCodec = ", codec.m_bSetAdapFpsToCodec, ", denoise_mode =", codec.denoise_mode,
           ", background_detection = ", codec.background_detection, ", adaptive_quant = ", codec.adaptive_quant,
           ", enable_crop_pic = ", codec.enable_crop_pic,
           ", scenechange_detection = ", codec.scenechange_detection,
           ", enable_long_term_reference = ", codec.enable_long_term_reference,
           ", ltr_mark_period = ", codec.ltr_mark_period, ", ltr_ref_num = ", codec.ltr_ref_num,
           ", padding = ", codec.padding, ", rc_mode = ", codec.rc_mode,
           ", enable_frame_skip = ", codec.enable_frame_skip, ", max_bitrate = ", codec.max_bitrate,
           ", max_nalu_size = ", codec.max_nalu_size, ",uiIntraPeriod=", codec.uiIntraPeriod, ",",
           KivSourceTag(source_type), ",", m_Speaker);
    // Runs over the layers that were filled, not over mode_num: streams left out because the
    // picture is too small have no line here, so fewer lines than in TraceRecord can point to that
    // case.
    for (int32_t i = 0; i < codec.spatial_layer_num; ++i) {
        const CodecLayerParam& layer = codec.layers[i];
        KivLog(2, "CKivH264SvcEncoder::UpdateEncodeParam() actual encode param: spatial ", i,
               ": width=", layer.width, ", height=", layer.height, ", frame_rate=", layer.frame_rate,
               ", spatial_bitrate=", layer.spatial_bitrate, ", max_layer_bitrate =", layer.max_layer_bitrate,
               ", uiProfileIdc = ", layer.uiProfileIdc, ", uiLevelIdc = ", layer.uiLevelIdc,
               ", max_nalu_size=", layer.max_nalu_size, ", slice_mode=", layer.slice_mode, ",", m_Speaker);
    }
}

}  // namespace torva
