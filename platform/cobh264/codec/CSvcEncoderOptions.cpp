#include "CSvcEncoder.h"

#include <algorithm>

#include "Guard.h"

namespace {

constexpr uint32_t kBaseFrameIdc = 16;  // up to here others refer to the picture
constexpr uint32_t kMarkedCleanly = 4;

uint32_t ReadWord(const uint8_t* message, size_t index) {
    const uint8_t* word = message + index * 4;
    return uint32_t{word[0]} << 24 | uint32_t{word[1]} << 16 | uint32_t{word[2]} << 8 | word[3];
}

}  // namespace

int32_t CSvcEncoder::ForceIntraPicture(int32_t idr, int32_t spatial_layer) {
    return GuardCall("CodecEncoder::ForceIntraPicture", [&]() -> int32_t {
        if (!m_open || m_seiOnly) return CODEC_E_NOT_OPEN;
        if (spatial_layer < -1 || spatial_layer >= m_layerCount) return CODEC_E_INVALID;
        if (idr) RequestKeyPictures(spatial_layer);
        return CODEC_OK;
    });
}

void CSvcEncoder::RequestKeyPictures(int32_t spatial_layer) {
    for (int32_t i = 0; i < m_layerCount; ++i) {
        if (spatial_layer == -1 || spatial_layer == i) m_layers[i].coder.RequestKeyPicture(KeyReason::Request);
    }
}

// The messages don't tell the layer. One without losses can refer to older pictures just as well.
void CSvcEncoder::OnFeedback(int32_t option, const uint8_t* message) {
    const uint32_t type = ReadWord(message, 0);
    const uint32_t idr_pic_id = ReadWord(message, 1);
    const auto frame_num = static_cast<int32_t>(ReadWord(message, 2));
    for (int32_t i = 0; i < m_layerCount; ++i) {
        CStreamCoder& coder = m_layers[i].coder;
        if (option == ENCODER_OPTION_LTR_RECOVERY_REQUEST) coder.Recover(idr_pic_id, frame_num);
        if (option == ENCODER_OPTION_LTR_MARKING_FEEDBACK && type == kMarkedCleanly) {
            coder.Confirm(idr_pic_id, frame_num);
        }
    }
}

int32_t CSvcEncoder::SetRegions(CodecROIRecord record) {
    if (record.count > 0 && !record.rects) return CODEC_E_INVALID;
    record.count = std::min(record.count, kCodecMaxRegions);
    if (record.people_focus) {
        m_metadata.SetRegions(record);
    } else {
        m_regionCount = record.count;
        std::copy_n(record.rects, record.count, m_regions.begin());
    }
    return CODEC_OK;
}

int32_t CSvcEncoder::SetParam(int32_t option, const void* value) {
    return GuardCall("CodecEncoder::SetParam",
                     [&] { return value ? ApplyOption(option, value) : CODEC_E_INVALID; });
}

int32_t CSvcEncoder::ApplyOption(int32_t option, const void* value) {
    switch (option) {
        case ENCODER_OPTION_SVC_ENCODE_PARAM:
            return m_open ? Configure(*static_cast<const CodecEncodeParam*>(value)) : CODEC_E_NOT_OPEN;
        case ENCODER_OPTION_DATA_DROPPED: {
            const auto& notice = *static_cast<const CodecDropNotice*>(value);
            if (notice.drop_size > 0 && notice.frame_idc <= kBaseFrameIdc) RequestKeyPictures(-1);
            return CODEC_OK;
        }
        case ENCODER_OPTION_LTR_RECOVERY_REQUEST:
        case ENCODER_OPTION_LTR_MARKING_FEEDBACK:
            OnFeedback(option, static_cast<const uint8_t*>(value));
            return CODEC_OK;
        case ENCODER_OPTION_TRACE_LEVEL:
            m_trace.SetMask(*static_cast<const int32_t*>(value));
            return CODEC_OK;
        case ENCODER_OPTION_TRACE_CALLBACK:
            m_trace.SetCallback(*static_cast<const CodecTraceCallback*>(value));
            return CODEC_OK;
        case ENCODER_OPTION_EXTERNAL_TRACE_SINK:
            m_trace.SetContext(const_cast<void*>(value));
            return CODEC_OK;
        case ENCODER_OPTION_REGIONS:
            return SetRegions(*static_cast<const CodecROIRecord*>(value));
        case ENCODER_OPTION_IMMERSIVE_SWITCH:
            m_metadata.AllowMasks(*static_cast<const uint32_t*>(value) != 0);
            return CODEC_OK;
        case ENCODER_OPTION_IMMERSIVE_RECORD:
            m_metadata.SetImmersive(*static_cast<const CodecImmersiveRecord*>(value));
            return CODEC_OK;
        case ENCODER_OPTION_VIEW_INFO:
            return CODEC_OK;
        default:
            return CODEC_E_INVALID;
    }
}

int32_t CSvcEncoder::GetParam(int32_t option, void* value) {
    return GuardCall("CodecEncoder::GetParam",
                     [&] { return value ? ReadOption(option, value) : CODEC_E_INVALID; });
}

int32_t CSvcEncoder::ReadOption(int32_t option, void* value) {
    switch (option) {
        case ENCODER_OPTION_STATISTICS:
            *static_cast<CodecEncoderStatistics*>(value) = m_statistics;
            return CODEC_OK;
        case ENCODER_OPTION_LAYER_STATISTICS:
            return FillStatistics(*static_cast<CodecLayerStatistics*>(value));
        case ENCODER_OPTION_FRAME_RATE_SUGGESTIONS:
            std::fill_n(static_cast<CodecFrameRateSuggestion*>(value), kCodecMaxSpatialLayers,
                        CodecFrameRateSuggestion{});
            return CODEC_OK;
        case ENCODER_OPTION_RECT_INFO_UNIT:
            *static_cast<CodecSeiUnit*>(value) = m_metadata.Take(CMetadataUnits::kRectInfo);
            return CODEC_OK;
        case ENCODER_OPTION_META_INFO_UNIT:
            *static_cast<CodecSeiUnit*>(value) = m_metadata.Take(CMetadataUnits::kMetaInfo);
            return CODEC_OK;
        case ENCODER_OPTION_VIEW_INFO_UNIT:
            *static_cast<CodecSeiUnit*>(value) = {};
            return CODEC_OK;
        default:
            return CODEC_E_INVALID;
    }
}

int32_t CSvcEncoder::FillStatistics(CodecLayerStatistics& statistics) const {
    if (statistics.spatial_id >= kCodecMaxSpatialLayers) return CODEC_E_INVALID;
    const CStreamCoder& coder = m_layers[statistics.spatial_id].coder;
    statistics.param_change_idr_count = coder.KeyPictures(KeyReason::ParameterChange);
    statistics.layer_change_idr_count = coder.KeyPictures(KeyReason::LayerChange);
    statistics.periodic_idr_count = coder.KeyPictures(KeyReason::Periodic);
    statistics.requested_idr_count = coder.KeyPictures(KeyReason::Request);
    statistics.scene_change_idr_count = 0;
    statistics.idr_count = coder.KeyPictures(KeyReason::Start) + statistics.param_change_idr_count +
                           statistics.layer_change_idr_count + statistics.periodic_idr_count +
                           statistics.requested_idr_count;
    statistics.recovery_count = coder.Recoveries();
    statistics.word156 = 0;
    return CODEC_OK;
}
