#include "CKivRtpPacker.h"

#include <algorithm>
#include <bitset>
#include <span>
#include <string>

#include "ContentInfo.h"
#include "KivLog.h"
#include "KoTime.h"
#include "MetadataObu.h"
#include "SeiUnit.h"

namespace torva {
namespace {

constexpr uint32_t kUnitKind = 2;
constexpr size_t kVidBufferSize = 255;  // RTP stacks may read all of it
constexpr uint32_t kKeyFrameIdc = 8;
constexpr uint32_t kPicturesWithoutSharpness = 30;

bool IsH264(const KivEncodedOutput& output) {
    return output.codec_type == KIV_CODEC_H264 || output.codec_type == KIV_CODEC_H264_SCALABLE;
}

bool IsIntra(const KivEncodedOutput& output) {
    return output.frame_type == KIV_FRAME_IDR || output.frame_type == KIV_FRAME_I;
}

// Types that encoders may name and no stack carries; any other is worth a line.
bool IsNeverCarried(uint32_t codec_type) {
    return codec_type == 2 || codec_type == 0x10000000;
}

struct VidList {
    std::span<const uint8_t> vids;
};
CKoTextFormator& operator<<(CKoTextFormator& line, VidList list) {
    for (size_t i = 0; i < list.vids.size(); ++i) line << "[" << i << ":" << list.vids[i] << "], ";
    return line;
}

void TraceDuplicates(std::span<const uint8_t> vids) {
    std::bitset<256> seen;
    for (const uint8_t vid : vids) {
        if (seen[vid]) {
            KivLog(1, "CKivRtpPacker::OnOutputData Duplicated VID found. Number of VID is ", vids.size(),
                   ", duplicated VID is ", vid, ", vidArray is ", VidList{vids});
        }
        seen.set(vid);
    }
}

// All that the units of an output have in common.
KivEncodedUnit MakeUnit(const KivEncodedOutput& output) {
    KivEncodedUnit unit{};
    unit.kind = kUnitKind;
    unit.time_stamp = output.time_stamp;
    unit.rtp_time_stamp = output.time_stamp * 90;
    unit.codec = ConvertCodeType(output.codec_type);
    unit.width = output.width;
    unit.height = output.height;
    unit.spare_flag = output.spare_flag;
    unit.resolution_idx = output.resolution_idx;
    unit.frame_idc = output.frame_idc;
    unit.disposable = output.nal_ref_idc == 0;
    unit.key_picture = output.frame_type == KIV_FRAME_IDR || output.av1_key_picture;
    unit.priority = static_cast<uint8_t>(output.priority);
    unit.key_frame = output.frame_type == KIV_FRAME_IDR ? 1 : output.frame_idc == kKeyFrameIdc ? 3 : 0;
    unit.spatial_id = static_cast<uint8_t>(output.spatial_id);
    unit.temporal_id = static_cast<uint8_t>(output.temporal_id);
    unit.max_temporal_id = static_cast<uint8_t>(output.max_temporal_id);
    unit.max_spatial_id = static_cast<uint8_t>(output.max_spatial_id);
    unit.frame_num = output.frame_num;
    unit.frame_counter2 = output.frame_counter2;
    return unit;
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
            return KIV_RTP_NO_CODEC;
    }
}

KivResult CKivRtpPacker::OnOutputData(const KivEncodedOutput* output) {
    if (!m_sink) {
        KivLogEvery(300, 1, "CKivRtpPacker::OnOutputData there is no RTP channel, so nothing is sent");
        return ZEL_E_POINTER;
    }
    if (output->nal_count < 0) return ZEL_E_INVALIDARG;

    KivEncodedUnit unit = MakeUnit(*output);
    if (unit.codec == KIV_RTP_NO_CODEC && !IsNeverCarried(output->codec_type)) {
        KivLog(1, "ConvertCodeType: Unsupported codec type = ", output->codec_type);
    }
    if (m_rotation_in_time_stamp) {
        unit.has_rotation = 1;
        unit.rotation = output->time_stamp & 3;
    }
    std::array<uint8_t, kVidBufferSize> vids{};
    unit.vid_count = std::min<uint8_t>(output->vid_count, kMaxStreamVids);
    std::copy_n(output->vids, unit.vid_count, vids.begin());
    unit.vids = vids.data();
    TraceDuplicates({vids.data(), unit.vid_count});

    // Hosts make outputs too. A unit that is shorter than its start code is left out, and never the marked one.
    const uint32_t start_code = output->start_code_len;
    int32_t count = output->nal_count;
    while (count > 0 && output->nal_lengths[count - 1] < start_code) --count;
    const uint8_t* data = output->bs_buf;
    for (int32_t i = 0; i < count && m_sink; ++i) {
        const uint32_t length = output->nal_lengths[i];
        if (length >= start_code) {
            if (m_max_payload_size != 0 && length > m_max_payload_size) ++m_oversize_count;
            DumpUnit(*output, data, length);
            unit.marker = output->vcl && i == count - 1;
            unit.marker_value = !unit.marker ? 0 : output->tu_last ? 3 : 1;
            unit.length = length - start_code;
            unit.data = data + start_code;
            m_sink->SendMediaData(&unit);
        }
        data += length;
    }
    return ZEL_S_OK;
}

void CKivRtpPacker::DumpUnit(const KivEncodedOutput& output, const uint8_t* unit, uint32_t length) {
    if (m_stack_codec == KIV_RTP_AV1 || output.stream_index >= m_dumps.size()) return;
    CKivDumpStream& dump = m_dumps[output.stream_index];
    if (!dump.IsWanted()) return;
    CKivDataDumpFile* file = dump.Open("Encode2RTP_layer" + std::to_string(output.stream_index));
    if (!file) return;
    const uint32_t info[] = {m_stack_codec,          output.time_stamp,     output.stream_count,
                             output.stream_index,    output.width,          output.height,
                             output.nal_ref_idc,     output.spatial_id,     output.temporal_id,
                             output.max_temporal_id, output.frame_type,     output.frame_idc,
                             output.priority,        output.lowest_priority};
    const KivDumpBlob blob{sizeof(info), info};
    constexpr uint8_t kStartCode[] = {0, 0, 0, 1};
    if (output.start_code_len == 0) CKivDataDumpManager::WriteDataDump(file, kStartCode, sizeof(kStartCode));
    CKivDataDumpManager::WriteDataDump(file, unit, length, {&blob, 1});
    dump.EndPicture();
}

KivResult CKivRtpPacker::GetMetadataUnit(uint32_t kind, const KivEncodedOutput* output, KivMetadataUnit* unit) {
    if (kind > KIV_METADATA_SOURCE_INFO) return ZEL_S_OK;
    *unit = {};
    if (output->stream_index >= m_told.size()) return ZEL_S_OK;
    Told& told = m_told[output->stream_index];
    const bool written =
        kind == KIV_METADATA_SHARPNESS ? WriteSharpness(*output, told) : WriteMediaSource(*output, told);
    if (!written) return ZEL_S_OK;
    *unit = {m_unit.data(), static_cast<uint32_t>(m_unit.size()), IsH264(*output) ? kSeiStartCodeLength : 0};
    return ZEL_S_OK;
}

bool CKivRtpPacker::WriteSharpness(const KivEncodedOutput& output, Told& told) {
    if (!IsH264(output)) return false;
    const uint8_t sharpness = m_sharpness;
    const bool changed = told.sharpness != sharpness;
    if (!changed && !IsIntra(output) && told.pictures_since < kPicturesWithoutSharpness) {
        ++told.pictures_since;
        return false;
    }
    metadata2Nal(m_unit, SEI_CONTENT_INFO, EncodeContentInfo(sharpness));
    told.sharpness = sharpness;
    told.pictures_since = 0;
    if (changed || output.frame_type == KIV_FRAME_IDR) {
        KivLogThis(2, "CKivRtpPacker::GetOption m_iSharpnessValue = ", sharpness);
    }
    return true;
}

bool CKivRtpPacker::WriteMediaSource(const KivEncodedOutput& output, Told& told) {
    if (told.source_info == m_source_info && !IsIntra(output)) return false;
    const auto payload = superresmeta_encode(m_source_info);
    if (IsH264(output)) {
        metadata2Nal(m_unit, SEI_MEDIA_SOURCE_INFO, payload);
    } else if (output.codec_type == KIV_CODEC_AV1) {
        metadata2Obu(m_unit, SEI_MEDIA_SOURCE_INFO, payload);
    } else {
        return false;
    }
    told.source_info = m_source_info;
    return true;
}

}  // namespace torva
