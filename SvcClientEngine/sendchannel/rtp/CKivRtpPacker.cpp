#include "CKivRtpPacker.h"

#include <algorithm>
#include <bitset>
#include <string>

#include "CKivDataDumpManager.h"
#include "ContentInfo.h"
#include "KivLog.h"
#include "KoTime.h"
#include "MetadataObu.h"
#include "SeiUnit.h"

namespace torva {
namespace {

constexpr uint32_t kNoCodec = 0x10000000;
constexpr uint32_t kSharpnessEvery = 31;  // pictures
constexpr uint64_t kDumpMs = 5000;        // of a limited dump

bool IsH264(const KivEncodedOutput& output) {
    return output.codec_type == KIV_CODEC_H264 || output.codec_type == KIV_CODEC_H264_SCALABLE;
}

bool IsIntra(const KivEncodedOutput& output) {
    return output.frame_type == KIV_FRAME_IDR || output.frame_type == KIV_FRAME_I;
}

void LogDuplicates(const uint8_t* vids, uint32_t count) {
    std::bitset<256> seen;
    for (uint32_t i = 0; i < count; ++i) {
        if (!seen[vids[i]]) {
            seen.set(vids[i]);
            continue;
        }
        std::string list;
        for (uint32_t k = 0; k < count; ++k) {
            list += "[" + std::to_string(k) + ":" + std::to_string(vids[k]) + "], ";
        }
        KivLogEvery(30, 1, "CKivRtpPacker::OnOutputData Duplicated VID found. Number of VID is ", count,
                    ", duplicated VID is ", vids[i], ", vidArray is ", list);
    }
}

}  // namespace

KivRtpCodec ConvertCodeType(uint32_t codec_type) {
    switch (codec_type) {
        case KIV_CODEC_H264:
            return KIV_RTP_H264;
        case KIV_CODEC_H264_SCALABLE:
            return KIV_RTP_H264_SCALABLE;
        case KIV_CODEC_AV1:
            return KIV_RTP_AV1;
        default:
            if (codec_type != 2 && codec_type != kNoCodec) {
                KivLog(1, "ConvertCodeType: Unsupported codec type = ", codec_type);
            }
            return KIV_RTP_NO_CODEC;
    }
}

CKivRtpPacker::CKivRtpPacker() {
    m_unit.reserve(64);
}

CKivRtpPacker::~CKivRtpPacker() {
    for (Dump& dump : m_dumps) CKivDataDumpManager::CloseDataDumpFile(&dump.file);
}

KivResult CKivRtpPacker::OnOutputData(const KivEncodedOutput* output) {
    if (!m_sink) return ZEL_E_POINTER;
    if (output->nal_count < 0) return ZEL_E_INVALIDARG;

    std::array<uint8_t, 255> vids{};
    const uint32_t vid_count = std::min<uint32_t>(output->vid_count, sizeof(output->vids));
    std::copy_n(output->vids, vid_count, vids.begin());
    LogDuplicates(vids.data(), vid_count);

    const bool key_frame = output->frame_type == KIV_FRAME_IDR;
    const bool turned = m_rotation_in_time_stamp;
    KivEncodedUnit record{};
    record.kind = 2;
    record.time_stamp = output->time_stamp;
    record.rtp_time_stamp = output->time_stamp * 90;
    record.codec = ConvertCodeType(output->codec_type);
    record.vid_count = static_cast<uint8_t>(vid_count);
    record.vids = vids.data();
    record.width = output->width;
    record.height = output->height;
    record.spare_flag = output->spare_flag;
    record.resolution_idx = output->resolution_idx;
    record.frame_idc = output->frame_idc;
    record.disposable = output->nal_ref_idc == 0;
    record.key_picture = key_frame || output->av1_key_picture;
    record.priority = static_cast<uint8_t>(output->priority);
    record.key_frame = key_frame ? 1 : output->frame_idc == 8 ? 3 : 0;
    record.spatial_id = static_cast<uint8_t>(output->spatial_id);
    record.temporal_id = static_cast<uint8_t>(output->temporal_id);
    record.max_temporal_id = static_cast<uint8_t>(output->max_temporal_id);
    record.max_spatial_id = static_cast<uint8_t>(output->max_spatial_id);
    record.has_rotation = turned;
    record.rotation = turned ? output->time_stamp & 3 : 0;
    record.frame_num = output->frame_num;
    record.frame_counter2 = output->frame_counter2;

    const uint8_t* unit = output->bs_buf;
    for (int32_t i = 0; i < output->nal_count; unit += output->nal_lengths[i++]) {
        const uint32_t length = output->nal_lengths[i];
        if (length < output->start_code_len) continue;
        if (m_max_payload_size != 0 && length > m_max_payload_size) ++m_oversize_count;
        DumpUnit(*output, unit, length);
        record.marker = output->vcl == 1 && i + 1 == output->nal_count;
        record.marker_value = !record.marker ? 0 : output->tu_last ? 3 : 1;
        record.length = length - output->start_code_len;
        record.data = unit + output->start_code_len;
        m_sink->SendMediaData(&record);
    }
    return ZEL_S_OK;
}

KivResult CKivRtpPacker::GetMetadataUnit(uint32_t kind, const KivEncodedOutput* output, KivMetadataUnit* unit) {
    if (!output || !unit) return ZEL_S_OK;
    if (kind != KIV_METADATA_SHARPNESS && kind != KIV_METADATA_SOURCE_INFO) return ZEL_S_OK;
    unit->length = 0;
    if (output->stream_index >= m_told.size()) return ZEL_S_OK;
    Told& told = m_told[output->stream_index];
    if (kind == KIV_METADATA_SHARPNESS) {
        if (IsH264(*output)) GetSharpnessUnit(*output, told, *unit);
    } else if (IsH264(*output) || output->codec_type == KIV_CODEC_AV1) {
        MediaSourceInfoMetaData(*output, told, *unit);
    }
    return ZEL_S_OK;
}

void CKivRtpPacker::GetSharpnessUnit(const KivEncodedOutput& output, Told& told, KivMetadataUnit& unit) {
    const uint32_t sharpness = m_iSharpnessValue;
    const bool changed = told.sharpness != sharpness;
    if (++told.pictures_since < kSharpnessEvery && !changed && !IsIntra(output)) return;
    if (metadata2Nal(m_unit, SEI_CONTENT_INFO, EncodeContentInfo(static_cast<uint8_t>(sharpness))) != 0) return;
    unit = {m_unit.data(), static_cast<uint32_t>(m_unit.size()), 4};
    if (changed || output.frame_type == KIV_FRAME_IDR) {
        KivLogThis(2, "CKivRtpPacker::GetOption m_iSharpnessValue = ", sharpness);
    }
    told.pictures_since = 0;
    told.sharpness = sharpness;
}

void CKivRtpPacker::MediaSourceInfoMetaData(const KivEncodedOutput& output, Told& told, KivMetadataUnit& unit) {
    if (told.source_info == m_source_info && !IsIntra(output)) return;
    const auto payload = superresmeta_encode(m_source_info);
    const bool h264 = IsH264(output);
    const int32_t result = h264 ? metadata2Nal(m_unit, SEI_MEDIA_SOURCE_INFO, payload)
                                : metadata2Obu(m_unit, SEI_MEDIA_SOURCE_INFO, payload);
    if (result != 0) {
        KivLogThis(0, "CKivRtpPacker::MediaSourceInfoMetaData, ", h264 ? "metadata2Nal" : "metadata2Obu",
                   " failed");
        return;
    }
    unit = {m_unit.data(), static_cast<uint32_t>(m_unit.size()), h264 ? 4u : 0u};
    told.source_info = m_source_info;
}

void CKivRtpPacker::DumpUnit(const KivEncodedOutput& output, const uint8_t* unit, uint32_t length) {
    if (!CKivDataDumpManager::IsDataDumpFlagSet(KIV_DUMP_ENCODED_TO_RTP)) return;
    if (m_stack_codec == KIV_RTP_AV1 || output.stream_index >= m_dumps.size()) return;
    Dump& dump = m_dumps[output.stream_index];
    const uint64_t now = KivNowMs();
    if (!dump.file && dump.opened == 0) {
        dump.opened = now;
        const std::string name = "Encode2RTP_layer" + std::to_string(output.stream_index);
        if (CKivDataDumpManager::OpenDataDumpFile(name, &dump.file) != ZEL_S_OK) {
            KivLogThis(0,
                       "CKivRtpPacker::OnOutputData open data dump file fail, index = ", output.stream_index);
        }
    }
    if (!dump.file) return;
    const uint32_t info[]{m_stack_codec,      output.time_stamp,      output.stream_count, output.stream_index,
                          output.width,       output.height,          output.nal_ref_idc,  output.spatial_id,
                          output.temporal_id, output.max_temporal_id, output.frame_type,   output.frame_idc,
                          output.priority,    output.lowest_priority};
    static constexpr uint8_t kStartCode[]{0, 0, 0, 1};
    if (output.start_code_len == 0) CKivDataDumpManager::WriteDataDump(dump.file.get(), kStartCode, 4);
    const KivDumpBlob blob{sizeof(info), info};
    CKivDataDumpManager::WriteDataDump(dump.file.get(), unit, length, {&blob, 1});
    if (CKivDataDumpManager::IsDataDumpFlagSet(KIV_DUMP_LIMITED) && now - dump.opened > kDumpMs) {
        CKivDataDumpManager::ClearDataDumpFlag(KIV_DUMP_ENCODED_TO_RTP);
        CKivDataDumpManager::CloseDataDumpFile(&dump.file);
        dump = {};
    }
}

}  // namespace torva
