#include "CKivAV1EncoderDumps.h"

#include <cstdio>

#include "KivIvf.h"
#include "KivLog.h"
#include "KivPictureView.h"

namespace torva {
namespace {

constexpr uint32_t kCodecOfDumps = 104;  // AV1

}  // namespace

std::string CKivAV1EncoderDumps::MakeName(const char* start) const {
    char name[64];
    std::snprintf(name, sizeof(name), "%s%p", start, m_owner);
    return name;
}

void CKivAV1EncoderDumps::DumpInput(IKivVideoSample* sample) {
    if (!m_input.IsWanted()) return;
    CKivDataDumpFile* const file = m_input.Open(MakeName("AV1EncoderInput_"));
    KivVideoFormat format{};
    sample->GetVideoFormat(&format);
    const uint32_t info[] = {format.video_type, format.timestamp, format.width, format.height};
    const KivDumpBlob blob{sizeof(info), info};
    const KivPictureView picture = KivViewSample(sample);
    for (uint32_t i = 0; i < 3; ++i) {
        const uint32_t halved = i > 0 && format.video_type == zel::ZelI420 ? 1 : 0;
        CKivDataDumpManager::WriteDataDumpRows(file, picture.planes[i], (picture.height + halved) >> halved,
                                               (picture.width + halved) >> halved, picture.strides[i],
                                               i == 0 ? std::span(&blob, 1) : std::span<const KivDumpBlob>());
    }
    m_input.EndPicture();
}

void CKivAV1EncoderDumps::Close() {
    m_input.Close();
    m_output.Close();
    m_begun = nullptr;
}

void CKivAV1EncoderDumps::DumpOutput(const KivEncodedOutput& output) {
    if (!m_output.IsWanted()) {
        m_begun = nullptr;
        return;
    }
    CKivDataDumpFile* const file = m_output.Open(MakeName("OBU2RTP_layer_"));
    if (!file) {
        KivLogEvery(30, 0, "CKivRtpPacker::OnOutputData open data dump file fail");
        return;
    }
    if (m_begun != file) {
        const KivIvfHeader start;
        CKivDataDumpManager::WriteDataDump(file, reinterpret_cast<const uint8_t*>(&start), sizeof(start));
    }
    m_begun = file;

    // The size, then 64 bits of time.
    const uint32_t header[] = {output.nTotalLen, output.time_stamp, 0};
    CKivDataDumpManager::WriteDataDump(file, reinterpret_cast<const uint8_t*>(header), sizeof(header));
    const uint32_t info[] = {kCodecOfDumps,          output.time_stamp,     output.stream_count,
                             output.stream_index,    output.width,          output.height,
                             output.nal_ref_idc,     output.spatial_id,     output.temporal_id,
                             output.max_temporal_id, output.frame_type,     output.frame_idc,
                             output.priority,        output.lowest_priority};
    const KivDumpBlob blob{sizeof(info), info};
    CKivDataDumpManager::WriteDataDump(file, output.bs_buf, output.nTotalLen, {&blob, 1});
    m_output.EndPicture();
}

}  // namespace torva
