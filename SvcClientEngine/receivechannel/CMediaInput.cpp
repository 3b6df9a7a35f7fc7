#include "CMediaInput.h"

#include <span>

#include "KivLog.h"
#include "KivSpeaker.h"
#include "KoTime.h"
#include "MetadataObu.h"
#include "SkipMetadata.h"

namespace torva {
namespace {

constexpr uint8_t kIdrSlice = 5;
constexpr uint8_t kSps = 7;
constexpr uint8_t kScalableSlice = 20;

uint8_t GetType(const KivEncodedUnit& unit) {
    return unit.codec == KIV_RTP_AV1 ? unit.data[0] >> 3 & 0x0F : unit.data[0] & 0x1F;
}

}  // namespace

void CMediaInput::OnKeyFrame(uint32_t rtp_time_stamp) {
    if (m_key_frame == rtp_time_stamp) return;
    m_key_frame = rtp_time_stamp;
    ++m_key_frames;
    m_notifier.OnKeyFrameReceived();
    m_metrics.OnKeyFrameReceived();
    KivLogEvery(10, 2, "[CheckPoint]", m_settings.Tag(),
                "CKivVideoListenChannel::OnRecvMediaData Receivce an IDR Frame and The Total IDR Frame Num is=",
                m_key_frames, ", Current IDR TimeStamp=", rtp_time_stamp, KivThis{this});
}

// Some stacks hand over whole pictures: metadata, parameter sets, slices.
bool CMediaInput::IsH264KeyFrame(const KivEncodedUnit& unit) const {
    const std::span<const uint8_t> picture = SkipMetadata({unit.data, unit.length});
    if (picture.empty()) return false;
    const uint8_t type = picture[0] & 0x1F;
    return type == kIdrSlice || (type == kSps && unit.end_of_frame) ||
           (type == kScalableSlice && picture.size() > 1 && (picture[1] & 0x40) != 0);
}

KivResult CMediaInput::TakeAV1(const KivEncodedUnit& unit, bool* key_frame) {
    *key_frame = unit.key_frame == 1;
    if (GetType(unit) != kObuTypeMetadata) return ZEL_S_OK;
    AV1MetadataHeader header;
    const KivResult result = ParseAV1MetadataOBUHeader({unit.data, unit.length}, header);
    if (result != ZEL_S_OK || header.metadata_type != kMetadataTypeContent) return result;
    const uint8_t content = header.payload[0];
    if (m_content == content) return ZEL_S_OK;
    KivLogEvery(10, 2, "CKivVideoListenChannel::OnRecvMediaData, type changed from ",
                uint32_t{m_content.value_or(200)}, " to ", uint32_t{content}, KivThis{this});
    m_content = content;
    const KivContentType type = content == 0     ? KIV_CONTENT_MOTION
                                : content == 100 ? KIV_CONTENT_TEXT
                                                 : KIV_CONTENT_UNKNOWN;
    m_pictures.OnDecodeContentChange(type, 0, 0);
    return ZEL_S_OK;
}

void CMediaInput::Dump(const KivEncodedUnit& unit, uint16_t sequence_number) {
    if (!m_dump.IsWanted()) return;
    const uint32_t number = sequence_number;
    const uint8_t type = GetType(unit);
    const KivDumpBlob blobs[]{{sizeof(number), &number},
                              {sizeof(unit.rtp_time_stamp), &unit.rtp_time_stamp},
                              {sizeof(unit.codec), &unit.codec},
                              {sizeof(type), &type}};
    std::vector<uint8_t> bytes;
    if (unit.codec != KIV_RTP_AV1) bytes = {0, 0, 0, 1};  // players need it
    bytes.insert(bytes.end(), unit.data, unit.data + unit.length);
    CKivDataDumpManager::WriteDataDump(m_dump.Open("NALToListenchannel"), bytes.data(),
                                       static_cast<uint32_t>(bytes.size()), blobs);
}

KivResult CMediaInput::Take(const KivEncodedUnit& unit, uint16_t sequence_number, KivPacketNode& node) {
    if (!unit.data || unit.length == 0) {
        KivLogEvery(60, 0, "CKivVideoListenChannel::OnRecvMediaData, pData->size is wrong: ", unit.length);
        return ZEL_E_INVALIDARG;
    }
    bool key_frame = false;
    if (unit.codec == KIV_RTP_AV1) {
        if (const KivResult result = TakeAV1(unit, &key_frame); result != ZEL_S_OK) return result;
    } else {
        key_frame = IsH264KeyFrame(unit);
        m_content.reset();
    }
    if (!std::exchange(m_any, true)) {
        KivLogThis(2, "[CheckPoint]", m_settings.Tag(),
                   "CKivVideoListenChannel::OnRecvMediaData First packets received, NAL type = ",
                   uint32_t{GetType(unit)}, ", timestamp=", unit.rtp_time_stamp);
    }
    if (key_frame) OnKeyFrame(unit.rtp_time_stamp);
    m_metrics.OnUnitAccepted();
    m_notifier.OnUnit();
    Dump(unit, sequence_number);

    const uint32_t rotation = unit.has_rotation ? unit.rotation & 3 : 0;
    node.data = unit.data;
    node.length = unit.length;
    node.end_of_frame = unit.end_of_frame != 0;
    node.frame = {.codec = unit.codec,
                  .ssrc = unit.ssrc,
                  .csi = unit.csi ? *unit.csi : 0,
                  .vid = unit.vid_count != 0 && unit.vids ? unit.vids[0] : 0u,
                  .rtp_time_stamp = unit.rtp_time_stamp,
                  .time_stamp = (unit.rtp_time_stamp / 90 & ~3u) | rotation,
                  .ntp_time = unit.time_stamp,
                  .ntp_time_recovered = unit.ntp_time_recovered != 0,
                  .arrival_time = static_cast<uint32_t>(KivNowMs()),
                  .ntp_delta = unit.ntp_delta,
                  .capture_tick = unit.capture_tick,
                  .loss_reason = unit.loss_reason,
                  .temporal_id = unit.temporal_id_valid ? unit.temporal_id : kNoTemporalId,
                  .max_temporal_id = unit.max_temporal_id,
                  .frame_num = unit.frame_num,
                  .sequence_number = sequence_number,
                  .key_frame = key_frame};
    return ZEL_S_OK;
}

}  // namespace torva
