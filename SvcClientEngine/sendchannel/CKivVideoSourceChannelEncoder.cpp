#include <algorithm>

#include "CKivVideoSourceChannel.h"
#include "KivLog.h"

namespace torva {

void CKivVideoSourceChannel::OnEncodeParamChanged(uint32_t width, uint32_t height, float frame_rate,
                                                  uint32_t width2, uint32_t height2, float frame_rate2) {
    const TopStream top = m_top_stream.Use([&](TopStream& stream) {
        const auto take = [](uint32_t& value, uint32_t larger) {
            if (larger != 0) value = larger;
        };
        take(stream.width, std::max(width, width2));
        take(stream.height, std::max(height, height2));
        take(stream.frame_rate, static_cast<uint32_t>(std::max(frame_rate, frame_rate2)));
        return stream;
    });
    KivLogThis(3, "CKivVideoSourceChannel::OnEncodeParamChanged: m_dwEncodeMaxFps = ", top.frame_rate,
               ", m_dwEncodeMaxWidth = ", top.width, ", m_dwEncodeMaxHeight = ", top.height);
}

void CKivVideoSourceChannel::OnCaptureFrameRateChanged(float frame_rate) {
    m_input_fps = static_cast<uint32_t>(frame_rate);
}

void CKivVideoSourceChannel::OnEncoderOutputBytesInfo(const KivOutputBytesInfo* info) {
    if (info->frame_type == KIV_FRAME_IDR && info->vcl && m_encoder.TakeCreatedMark()) {
        m_requests.SetReasons(m_encoder.GetGiven().mode_num, KIV_KEY_FRAME_UNKNOWN);
    }
    m_statistics.OnEncoderOutput(*info, m_requests);
}

void CKivVideoSourceChannel::OnEncoderIDRFrame(uint32_t stream_index, uint32_t length) {
    m_statistics.OnKeyFrame(stream_index, length, m_requests);
}

void CKivVideoSourceChannel::OnEncodeContentChanged(uint32_t content_type, uint32_t method) {
    m_content.OnEncodeContentChanged(content_type, method);
}

// Only relayed units go to the transport. They come without start codes there.
KivResult CKivVideoSourceChannel::OnOutputData(const KivEncodedOutput* output) {
    if (m_source.output_kind != zel::ZelRelayedUnit) return ZEL_S_OK;
    const KivVideoFormat format{.video_type = zel::ZelRelayedUnit,
                                .width = output->width,
                                .height = output->height,
                                .timestamp = output->time_stamp};
    m_transport.Call([&](IKivVideoTransport& transport) {
        const uint8_t* unit = output->bs_buf;
        for (int32_t i = 0; i < output->nal_count; unit += output->nal_lengths[i++]) {
            const uint32_t length = output->nal_lengths[i];
            const bool last = i + 1 == output->nal_count && output->vcl == 1;
            if (length < output->start_code_len) continue;
            transport.OnEncodedUnit(&format, unit + output->start_code_len, length - output->start_code_len,
                                    last ? uint32_t{KIV_TRANSPORT_END_OF_FRAME} : 0);
        }
    });
    return ZEL_S_OK;
}

KivResult CKivVideoSourceChannel::InputEncodedFrame(IKivEncodedFrame* frame) {
    if (!m_source.started) return ZEL_E_FAIL;
    if (!frame) return ZEL_E_POINTER;
    const auto info = [&](KivEncodedFrameInfo id) { return frame->GetInfo(id); };
    const uint32_t length = frame->length;
    const uint32_t start_code_length = info(KIV_FRAME_INFO_START_CODE_LENGTH);
    if (!frame->data || info(KIV_FRAME_INFO_UNIT_COUNT) != 1 || length < start_code_length)
        return ZEL_E_INVALIDARG;
    KivEncodedOutput output{};
    output.stream_count = info(KIV_FRAME_INFO_STREAM_COUNT);
    output.stream_index = info(KIV_FRAME_INFO_STREAM_INDEX);
    output.width = info(KIV_FRAME_INFO_WIDTH);
    output.height = info(KIV_FRAME_INFO_HEIGHT);
    output.nal_ref_idc = info(KIV_FRAME_INFO_NAL_REF_IDC);
    output.frame_type = info(KIV_FRAME_INFO_FRAME_TYPE);
    output.priority = info(KIV_FRAME_INFO_PRIORITY);
    output.spatial_id = info(KIV_FRAME_INFO_SPATIAL_ID);
    output.temporal_id = info(KIV_FRAME_INFO_TEMPORAL_ID);
    output.max_spatial_id = info(KIV_FRAME_INFO_MAX_SPATIAL_ID);
    output.max_temporal_id = info(KIV_FRAME_INFO_MAX_TEMPORAL_ID);
    output.frame_idc = info(KIV_FRAME_INFO_FRAME_IDC);
    output.start_code_len = start_code_length;
    output.vcl = info(KIV_FRAME_INFO_END_OF_FRAME) != 0;
    output.vid_count =
        static_cast<uint8_t>(std::min<uint32_t>(info(KIV_FRAME_INFO_VID_COUNT), sizeof(output.vids)));
    frame->GetBytes(KIV_FRAME_INFO_VIDS, output.vids, output.vid_count);
    output.time_stamp = frame->GetTimeStamp(0);
    output.bs_buf = frame->data;
    output.nal_lengths = &length;
    output.nal_count = 1;
    output.nTotalLen = length;
    const KivPtr<CKivVideoSourceChannel> self(this);  // the stack may give back the last reference
    const std::lock_guard lock(m_encoder.Lock());
    m_packer.OnOutputData(&output);
    m_statistics.OnFramePassed();
    return ZEL_S_OK;
}

KivResult CKivVideoSourceChannel::QueryMetrics(uint32_t kind, char* buffer, uint32_t size) {
    return kind == 0 ? m_statistics.GetMetricsCommon(buffer, size) : ZEL_S_OK;
}

}  // namespace torva
