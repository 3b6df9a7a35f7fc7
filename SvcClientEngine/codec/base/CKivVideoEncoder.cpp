#include "CKivVideoEncoder.h"

#include <algorithm>
#include <cstring>

#include "IKivVideoSample.h"
#include "KivEncodeParam.h"
#include "KivLog.h"

namespace torva {
namespace {

template <size_t N>
void CopyText(char (&to)[N], const char (&from)[N]) {
    std::copy_n(from, strnlen(from, N - 1), to);
}

KivOutputBytesInfo BytesInfo(const KivEncodedOutput& output) {
    KivOutputBytesInfo info{};
    info.time_stamp = output.time_stamp;
    info.width = output.width;
    info.height = output.height;
    info.nTotalLen = output.nTotalLen;
    info.stream_index = output.stream_index;
    info.stream_count = output.stream_count;
    info.frame_type = output.frame_type;
    info.vcl = output.vcl;
    info.word32 = output.word164;
    info.temporal_id = output.temporal_id;
    info.average_frame_qp = output.average_frame_qp;
    info.codec_word44 = output.codec_word168;
    info.codec_word48 = output.codec_word172;
    info.scene_change_idr_count = output.scene_change_idr_count;
    info.param_change_idr_count = output.param_change_idr_count;
    info.periodic_idr_count = output.periodic_idr_count;
    info.layer_change_idr_count = output.layer_change_idr_count;
    info.suggested_fps = output.suggested_fps;
    info.suggested_word100 = output.suggested_word180;
    info.codec_word104 = output.codec_word228;
    info.codec_word108 = output.codec_word232;
    info.roi_count = output.roi_count;
    info.roi_area_percent = output.roi_area_percent;
    info.encode_start = output.encode_start;
    info.encode_end = output.encode_end;
    info.avg_encode_ms = output.avg_encode_ms;
    info.peak_encode_ms = output.peak_encode_ms;
    info.hardware_encoded = output.hardware_encoded;
    info.codec_type = output.codec_type;
    info.av1_speed_setting = output.av1_speed_setting;
    CopyText(info.encoder_text, output.encoder_text);
    CopyText(info.encoder_note, output.encoder_note);
    return info;
}

}  // namespace

KivResult CKivVideoEncoder::Init(const KivEncodeParam* param, IKivEncoderSink* sink) {
    if (!param || !sink || !IsValid(*param)) return ZEL_E_INVALIDARG;
    m_pEncoderSink = sink;
    UpdateParamInfo(*param);
    ResetBitrateStatistics();
    return ZEL_S_OK;
}

bool CKivVideoEncoder::IsValid(const KivEncodeParam& param) {
    return param.mode_num >= 0 && param.mode_num <= kMaxEncodeStreams;
}

void CKivVideoEncoder::UpdateParamInfo(const KivEncodeParam& param) {
    m_bHasStreams = param.mode_num > 0;
    m_eCodecType = param.codec_array[0];
}

void CKivVideoEncoder::ResetSinks() {
    m_pEncoderSink = nullptr;
    m_pDataSink = nullptr;
    m_bHasStreams = false;
}

KivResult CKivVideoEncoder::GetCodecType(uint32_t* codec_type) {
    if (!codec_type) return ZEL_E_POINTER;
    *codec_type = m_eCodecType;
    return ZEL_S_OK;
}

KivResult CKivVideoEncoder::SetDataSink(IKivDataSink* sink) {
    m_pDataSink = sink;
    return ZEL_S_OK;
}

KivResult CKivVideoEncoder::EncodeFrame(IKivVideoSample* sample) {
    if (!m_bHasStreams) return ZEL_S_OK;
    if (!sample) return ZEL_E_INVALIDARG;
    KivVideoFormat format{};
    uint8_t* data = nullptr;
    uint32_t length = 0;
    sample->GetVideoFormat(&format);
    sample->GetDataPointer(&data);
    sample->GetDataLength(&length);
    return EncodeRawFrame(&format, data, length);
}

void CKivVideoEncoder::InsertMetadata(uint32_t kind, const KivEncodedOutput& output) {
    if (!m_pDataSink || output.time_stamp == m_uMetadataTimeStamp[kind]) return;
    KivMetadataUnit unit{};
    m_pDataSink->GetMetadataUnit(kind, &output, &unit);
    m_uMetadataTimeStamp[kind] = output.time_stamp;
    if (!m_pDataSink || unit.length == 0) return;  // it may have detached itself

    KivEncodedOutput inserted = output;
    inserted.data_drop_sink = nullptr;
    inserted.bs_buf = unit.data;
    inserted.nal_lengths = &unit.length;
    inserted.nTotalLen = unit.length;
    inserted.nal_count = 1;
    inserted.start_code_len = unit.start_code_len;
    inserted.vcl = 0;
    m_pDataSink->OnOutputData(&inserted);
}

void CKivVideoEncoder::DeliverEncodedFrame(const KivEncodedOutput& output) {
    InsertMetadata(KIV_METADATA_SHARPNESS, output);
    InsertMetadata(KIV_METADATA_SOURCE_INFO, output);
    if (m_pDataSink) m_pDataSink->OnOutputData(&output);
    if (m_pEncoderSink) {
        const KivOutputBytesInfo info = BytesInfo(output);
        m_pEncoderSink->OnEncoderOutputBytesInfo(&info);
    }
}

bool CKivVideoEncoder::SetStrategy(KivVideoStrategies& table, KivVideoStrategy strategy) {
    if (strategy.id == 0) {
        const bool was_used = table[0].id != 0;
        table.fill({});
        return was_used;
    }
    const auto entry = std::find_if(table.begin(), table.end(),
                                    [&](const auto& pair) { return pair.id == 0 || pair.id == strategy.id; });
    if (entry == table.end()) return false;
    if (entry->id != strategy.id || entry->value != strategy.value) {
        KivLog(2, "CKivVideoEncoder::SetOption ENCODER_CONFIG_VIDEO_STRATEGY VideoStrategyId=", strategy.id,
               ",oldValue=", entry->value, ",newValue=", strategy.value);
        *entry = strategy;
    }
    return true;
}

void CKivVideoEncoder::ResetBitrateStatistics() {
    m_uWindowStartMs = 0;
    m_uBytesInWindow = 0;
}

void CKivVideoEncoder::LogEncodedBitrate(uint32_t codec_type, uint32_t now_ms, uint32_t source_type) {
    if (m_uWindowStartMs == 0) m_uWindowStartMs = now_ms;
    const uint32_t elapsed = now_ms - m_uWindowStartMs;
    if (elapsed <= 2000) return;
    const uint64_t rate = uint64_t{m_uBytesInWindow} * 8 / elapsed;
    m_uBytesInWindow = 0;
    m_uWindowStartMs = now_ms;
    KivLogThis(2, "CKivSvcEncoder::m_eCodecType=", codec_type, ", SourceType=", source_type,
               ", bit rate of encoded bit stream is: bit_rate=", rate, "kbps, avg ms=", m_uAvgEncodeMs,
               ", average_frame_qp=", m_uAvgFrameQp);
}

}  // namespace torva
