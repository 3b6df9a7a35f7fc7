#include "CKivFecControl.h"
#include "CKivH264SvcEncoder.h"
#include "KivNalHeader.h"

// From what the codec made to records for the data sink.

namespace torva {
namespace {

constexpr uint32_t kStartCodeLength = 4;
constexpr uint32_t kAllLayersTag = 63;

// Parameter sets and SEI of the scalable kind serve every layer.
bool ServesAllLayers(const CodecEncodeParam& codec, uint8_t nal_type) {
    return codec.svc_kind && nal_type >= 6 && nal_type <= 8;
}

}  // namespace

void CKivH264SvcEncoder::OnFrameEncoded(CodecEncoder& codec, uint32_t time_stamp) {
    const KivEncodeParam& record = m_CodedRecord;
    const int32_t layer_num = m_CodedParam.spatial_layer_num;
    m_Output.stream_count = record.is_split_part ? record.stream_count : layer_num;
    // A sink that sets another one means the next picture.
    m_Output.source_type = m_Options.m_SourceInfo.nType;
    uint32_t group_length = 0;  // up to and with the coded picture of a layer
    uint32_t total_length = 0;
    for (int32_t i = 0; i < m_FrameBSInfo.layer_count; ++i) {
        const CodecLayerBSInfo& layer = m_FrameBSInfo.layers[i];
        if (!layer.bs_buf) {
            KivLogEvery(30, 1, "CKivH264SvcEncoder::OnFrameEncoded Layer BS buf is invalid, pInfo->bs_buf=",
                        static_cast<const void*>(layer.bs_buf), ", layer_index = ", i, KivThis{this});
            continue;
        }
        if (layer.bs_buf[0] != 0) {
            KivLogEvery(30, 1, "CKivH264SvcEncoder::OnFrameEncoded WRONG BIT STREAM(pInfo->bs_buf[0] != 0)",
                        KivThis{this});
        }
        m_Output.frame_idc = SubSeqIdToBrovFrameIDC(layer.sub_seq_id);
        m_Output.frame_type = layer.frame_type;
        const uint8_t nal_type = GetNalUnitType(layer.bs_buf + kStartCodeLength);
        if (ServesAllLayers(m_CodedParam, nal_type)) {
            if (nal_type == 7) {
                KivLog(2, "CKivH264SvcEncoder::OnFrameEncoded, SPS NAL, nalType=", nal_type,
                       ", layer_num=", layer_num, ", mode_num=", record.mode_num, ",", m_Speaker);
            } else {
                KivLogThis(3, "CKivH264SvcEncoder::OnFrameEncoded, NAL need send to all layers, nalType=",
                           nal_type, ", layer_num=", layer_num, ", mode_num=", record.mode_num);
            }
            DeliverToAllLayers(codec, time_stamp, layer, i);
        } else {
            FillOutPut(time_stamp, layer);
            KivLogThis(3, "CKivH264SvcEncoder::OnFrameEncoded() layerMapAll=false,codec type = ",
                       m_Options.m_SourceInfo.nType, ", idx = ", i, " nTotalLen = ", m_Output.nTotalLen);
            FillStatistics(codec, layer);
            FillLayerStatistics(codec, layer);
            DeliverEncodedFrame(m_Output);
        }
        group_length += m_Output.nTotalLen;
        if (!m_Output.vcl) continue;
        if (m_Output.frame_type == KIV_FRAME_IDR && m_pEncoderSink) {
            m_pEncoderSink->OnEncoderIDRFrame(m_Output.stream_index, group_length);
            KivLog(2, "CKivH264SvcEncoder::OnFrameEncoded, IDR Frame Encoded, Timestamp=", time_stamp,
                   ",width =", m_Output.width, ",height=", m_Output.height, ",layer=", i,
                   ",layer_len=", group_length, ",", KivSourceTag(m_Options.m_SourceInfo.nType), ",",
                   m_Speaker);
        }
        total_length += group_length;
        group_length = 0;
    }
    m_uBytesInWindow += total_length;
    m_uAvgFrameQp = m_Output.average_frame_qp;
    KivLogThis(4, "CKivH264SvcEncoder encoder total size = ", total_length, "  time_stamp(ms) = ", time_stamp);
}

void CKivH264SvcEncoder::DeliverToAllLayers(CodecEncoder& codec, uint32_t time_stamp, CodecLayerBSInfo layer,
                                            int32_t index) {
    for (int32_t k = 0; k < m_CodedParam.spatial_layer_num; ++k) {
        layer.spatial_id = static_cast<uint8_t>(k);
        FillOutPut(time_stamp, layer);
        KivLogThis(3, "CKivH264SvcEncoder::OnFrameEncoded() layerMapAll=true, codec type = ",
                   m_Options.m_SourceInfo.nType, ", idx = ", index, " nTotalLen = ", m_Output.nTotalLen);
        FillStatistics(codec, layer);
        DeliverEncodedFrame(m_Output);
    }
}

void CKivH264SvcEncoder::FillOutPut(uint32_t time_stamp, const CodecLayerBSInfo& layer) {
    const KivEncodeParam& record = m_CodedRecord;
    const uint32_t stream = layer.spatial_id % kCodecMaxSpatialLayers;
    const CodecLayerParam& size = m_CodedParam.layers[stream];
    const uint8_t* header = layer.bs_buf + kStartCodeLength;
    const bool sharing = m_Output.source_type == KIV_SOURCE_SHARE;

    uint32_t temporal_layers = 1;
    if (sharing) {
        m_Output.priority = m_pPriorityGenerator->GetPriority(&m_Output.frame_idc);
    } else {
        m_Output.priority =
            m_pPriorityGenerator->GetPriority(layer.spatial_id, layer.temporal_id, layer.quality_id);
        m_pPriorityGenerator->GetTemporalLayerNum(layer.spatial_id, &temporal_layers);
    }
    m_Output.lowest_priority = 15;
    m_Output.fec_level = CKivFecControl::GetFecProtectLevel(layer.temporal_id, layer.quality_id,
                                                            static_cast<int32_t>(temporal_layers));
    m_Output.codec_type = record.codec_array[0];
    if (m_Output.codec_type > KIV_CODEC_H264_SCALABLE) {
        KivLog(0, "CKivH264SvcEncoder::FillOutPut(), codec_type and stream are inconsistent, codec_type = ",
               m_Output.codec_type);
    }
    m_Output.time_stamp = time_stamp;
    m_Output.bs_buf = layer.bs_buf;
    m_Output.nal_lengths = reinterpret_cast<const uint32_t*>(layer.nal_lengths);
    m_Output.nal_count = layer.nal_count;
    m_Output.nTotalLen = LayerLength(layer);
    m_Output.start_code_len = kStartCodeLength;
    m_Output.mode_idx = record.mode_idx[stream];
    m_Output.layer_tag = ServesAllLayers(m_CodedParam, GetNalUnitType(header)) ? kAllLayersTag : 0;
    m_Output.nal_ref_idc = GetNalRefIdc(header);
    m_Output.spatial_id = record.stream_index[stream];
    m_Output.temporal_id = layer.temporal_id;
    m_Output.max_temporal_id = std::max<uint32_t>(layer.temporal_id, sharing ? 3 : 2);
    m_Output.max_spatial_id = record.stream_count - 1;
    m_Output.vcl = layer.layer_type == 1;
    m_Output.stream_index = record.is_split_part ? record.stream_index[stream] : layer.spatial_id;
    m_Output.width = size.width;
    m_Output.height = size.height;
    m_Output.vid_count = record.vids[stream].nNumVids;
    std::copy(std::begin(record.vids[stream].aVidArray), std::end(record.vids[stream].aVidArray),
              m_Output.vids);
    m_Output.resolution_idx = record.resolution_idx[stream];
}

void CKivH264SvcEncoder::FillStatistics(CodecEncoder& codec, const CodecLayerBSInfo& layer) {
    CodecEncoderStatistics statistics{};
    codec.GetParam(ENCODER_OPTION_STATISTICS, &statistics);
    m_Output.average_frame_qp = statistics.average_frame_qp;
    m_Output.codec_word168 = statistics.word116;
    m_Output.codec_word172 = statistics.word120;
    m_Output.codec_word228 = statistics.coded_pictures;
    m_Output.codec_word232 = statistics.skipped_pictures;
    m_Output.encode_start = statistics.encode_start_ms;
    m_Output.encode_end = statistics.encode_end_ms;
    m_Output.avg_encode_ms = static_cast<uint32_t>(statistics.average_encode_ms);
    m_Output.peak_encode_ms = static_cast<uint32_t>(statistics.peak_encode_ms);
    m_uAvgEncodeMs = m_Output.avg_encode_ms;
    m_Output.roi_count = std::exchange(m_uRoiCount, 0);
    m_Output.roi_area_percent = m_uRoiAreaPercent;
    m_Output.suggested_fps = m_Translator.SuggestedFrameRate(layer.spatial_id);
}

void CKivH264SvcEncoder::FillLayerStatistics(CodecEncoder& codec, const CodecLayerBSInfo& layer) {
    CodecLayerStatistics statistics{};
    statistics.spatial_id = layer.spatial_id;
    codec.GetParam(ENCODER_OPTION_LAYER_STATISTICS, &statistics);
    m_Output.layer_word196 = statistics.idr_count;
    m_Output.scene_change_idr_count = statistics.scene_change_idr_count;
    m_Output.param_change_idr_count = statistics.param_change_idr_count;
    m_Output.periodic_idr_count = statistics.periodic_idr_count;
    m_Output.layer_word212 = statistics.requested_idr_count;
    m_Output.layer_word216 = statistics.recovery_count;
    m_Output.layer_word220 = statistics.word156;
    m_Output.layer_change_idr_count = statistics.layer_change_idr_count;
}

uint32_t CKivH264SvcEncoder::SubSeqIdToBrovFrameIDC(int32_t sub_seq_id) const {
    static constexpr uint8_t kFrameIdcs[] = {0, 4, 8, 16, 17, 18, 19, 20, 32, 255};
    if (sub_seq_id >= 0 && sub_seq_id < static_cast<int32_t>(std::size(kFrameIdcs)))
        return kFrameIdcs[sub_seq_id];
    KivLog(0, "CKivH264SvcEncoder::SubSeqIdToBrovFrameIDC UNSUPPORTED BROV_FRAME_IDC, iSubSeqId = ", sub_seq_id,
           ",", m_Speaker);
    return 32;
}

KivResult CKivH264SvcEncoder::NotifyDataDropped(uint32_t frame_idc, uint32_t drop_priority, uint32_t drop_size,
                                                uint32_t extra) {
    uint8_t lowest = m_uLowestDropPriority;
    const bool lower = drop_priority < lowest;
    while (drop_priority < lowest &&
           !m_uLowestDropPriority.compare_exchange_weak(lowest, static_cast<uint8_t>(drop_priority))) {
    }
    if (m_bSharing && (lower || drop_priority == 0)) OnDataDropped(frame_idc, drop_priority, drop_size, extra);
    return ZEL_S_OK;
}

KivResult CKivH264SvcEncoder::OnDataDropped(uint32_t frame_idc, uint32_t, uint32_t drop_size, uint32_t) {
    m_Feedback.DataDropped(frame_idc, drop_size);
    return ZEL_S_OK;
}

}  // namespace torva
