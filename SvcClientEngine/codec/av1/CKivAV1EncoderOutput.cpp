#include <algorithm>
#include <cstring>
#include <numeric>

#include "CKivAV1Encoder.h"
#include "CKivFecControl.h"
#include "KivSpeaker.h"

// From what the library made to records for the data sink.

namespace torva {
namespace {

constexpr uint32_t kKeyPictureKind = 2;

std::atomic<uint32_t> s_EncodedPictures{0};  // of the process

}  // namespace

void CKivAV1Encoder::OnOutputFrame(void* encoder, const AV1FrameInfo* info) {
    if (info->skipped) {
        KivLog(2, "AV1OutputFrameCallback, skipped = ", info->skipped, ",this=", encoder);
        return;
    }
    KivLogEvery(100, 2, "AV1OutputFrameCallback QP = ", info->qp, ",frametype = ", info->frame_type,
                ", time_stamp = ", info->time_stamp, ", skipped = ", info->skipped,
                ", width = ", info->picture->width, ", height = ", info->picture->height, ",this=", encoder);
}

// False: a key frame was asked for and didn't come.
bool CKivAV1Encoder::OnPictureCoded(const AV1Picture& size, uint32_t time_stamp, bool key_frame) {
    // Made before the first delivery: what a sink sets means the next picture.
    const KivEncodedOutput common = DescribePicture(size.width, size.height, time_stamp);
    const AV1ParamBlock param = m_Param;
    const auto records = m_Output.GetRecords();
    const bool has_key = std::ranges::any_of(
        records, [](const KivAV1Record& record) { return record.frame_type == KIV_FRAME_IDR; });
    if (key_frame && has_key) {
        KivLogThis(2, "CKivAV1Encoder::OnFrameEncoded, IDR request response time_stamp = ", time_stamp);
    }
    // A sink may end the encoder, and with it the records.
    for (size_t i = 0; i < m_Output.GetRecords().size(); ++i) {
        const KivAV1Record& record = m_Output.GetRecords()[i];
        if (record.units.empty()) continue;
        const uint32_t frame_type = record.frame_type;
        const uint32_t frame_num = record.frame_num;
        const uint64_t library_time = record.time_stamp;
        OnFrameEncoded(record, common);
        KivLogEvery(300, 2, "CKivAV1Encoder::EncodeFrame after OnFrameEncoded: frametype = ", frame_type,
                    ",tile_cols ", param.tile_cols, ",tile_rows ", param.tile_rows, ",frame_num ", frame_num,
                    ",target_bitrate_T0 = ", param.target_bitrate[0] / 1000, " kbps",
                    ",m_pEncFrame->width = ", size.width, ",m_pEncFrame->height = ", size.height,
                    ",rgb_input = ", param.rgb_input, ",m_EncStatus = ", 0, ",uiTimeStamp = ", library_time,
                    KivThis{this});
    }
    ++s_EncodedPictures;
    return !key_frame || has_key;
}

// What all records of a picture say.
KivEncodedOutput CKivAV1Encoder::DescribePicture(uint32_t width, uint32_t height, uint32_t time_stamp) {
    const KivEncodeParam& record = m_Translator.FittedRecord();
    KivEncodedOutput output{};
    output.mode_idx = record.mode_idx[0];
    output.stream_count = 1;
    output.stream_index = output.spatial_id = output.max_spatial_id = record.stream_index[0];
    output.width = width;
    output.height = height;
    output.resolution_idx = record.resolution_idx[0];
    output.source_type = m_Options.m_SourceInfo.nType;
    output.codec_type = KIV_CODEC_AV1;
    output.time_stamp = time_stamp;
    output.max_temporal_id = m_Param.num_tl - 1;
    output.lowest_priority = 15;
    output.vcl = 1;
    output.vid_count = record.vids[0].nNumVids;
    std::ranges::copy(record.vids[0].aVidArray, output.vids);
    output.av1_speed_setting = m_Param.speed_setting;
    const char* const text = m_Library.GetText();
    if (std::strlen(text) < sizeof(output.encoder_text)) std::strcpy(output.encoder_text, text);

    const AV1StatsRecord* const statistics = m_Library.GetStatistics();
    if (!statistics) return output;
    output.layer_word196 = statistics->word8;
    output.layer_word216 = statistics->word16 + statistics->word24;
    if (statistics->picture_count == 0) return output;
    m_uPeakEncodeMs = std::max(m_uPeakEncodeMs, static_cast<uint32_t>(statistics->layer_us[0] / 1000));
    m_uAvgFrameQp = statistics->average_qp;
    m_uAvgEncodeMs = static_cast<uint32_t>(statistics->total_us / (statistics->picture_count * 1000));
    output.peak_encode_ms = m_uPeakEncodeMs;
    output.average_frame_qp = m_uAvgFrameQp;
    output.avg_encode_ms = m_uAvgEncodeMs;
    return output;
}

void CKivAV1Encoder::FillOutput(const KivAV1Record& record, KivEncodedOutput& output) {
    output.bs_buf = record.units.data();
    output.nal_lengths = record.lengths.data();
    output.nal_count = static_cast<int32_t>(record.lengths.size());
    output.nTotalLen = static_cast<uint32_t>(record.units.size());
    output.frame_idc = BSInfoToBrovFrameIDC(record);
    output.frame_type = record.frame_type;
    output.nal_ref_idc = record.temporal_id == 0;
    output.temporal_id = record.temporal_id;
    output.frame_num = record.frame_num;
    output.frame_counter2 = record.frame_counter2;
    output.av1_key_picture = output.max_temporal_id > 0 && record.picture_kind == kKeyPictureKind;
    output.tu_last = record.tu_last;

    uint32_t temporal_layers = 1;
    if (!m_pPriorityGenerator) return;
    if (output.source_type == KIV_SOURCE_SHARE) {
        output.priority = m_pPriorityGenerator->GetPriority(&output.frame_idc);
    } else {
        output.priority = m_pPriorityGenerator->GetPriority(0, static_cast<uint8_t>(record.temporal_id), 0);
        m_pPriorityGenerator->GetTemporalLayerNum(0, &temporal_layers);
    }
    output.fec_level = CKivFecControl::GetFecProtectLevel(static_cast<int32_t>(record.temporal_id), 0,
                                                          static_cast<int32_t>(temporal_layers));
}

void CKivAV1Encoder::OnFrameEncoded(const KivAV1Record& record, KivEncodedOutput output) {
    FillOutput(record, output);
    KivLogEvery(1000, 2, "CKivAV1Encoder::OnFrameEncoded() layerMapAll=false,codec type = ", output.source_type,
                ", idx = ", 0, ",nTotalLen = ", output.nTotalLen, " tu_last = ", output.tu_last, KivThis{this});
    m_Dumps.DumpOutput(output);
    m_uBytesInWindow += output.nTotalLen;
    DeliverEncodedFrame(output);
    KivLogEvery(1000, 2,
                "CKivAV1Encoder::OnFrameEncoded: after OnOutputData enc_frame_num = ", s_EncodedPictures.load(),
                ",nTotalLen = ", output.nTotalLen, KivThis{this});
    if (output.frame_type == KIV_FRAME_IDR && m_pEncoderSink) {
        m_pEncoderSink->OnEncoderIDRFrame(output.spatial_id, output.nTotalLen);
    }
    KivLogThis(4, "CKivAV1Encoder encoder total size = ", output.nTotalLen,
               "  time_stamp(ms) = ", output.time_stamp);
}

uint32_t CKivAV1Encoder::BSInfoToBrovFrameIDC(const KivAV1Record& record) const {
    if (record.frame_type == KIV_FRAME_IDR) return 0;
    switch (record.temporal_id) {
        case 0:
        case 1:
        case 2:
        case 3:
        case 4:
            return 16 + record.temporal_id;
        case 8:
            return 32;
        case 9:
            return 255;
        default:
            KivLogThis(0, "CKivAV1Encoder::BSInfoToBrovFrameIDC UNSUPPORTED BROV_FRAME_IDC, uiTemporalId = ",
                       record.temporal_id);
            return 32;
    }
}

}  // namespace torva
