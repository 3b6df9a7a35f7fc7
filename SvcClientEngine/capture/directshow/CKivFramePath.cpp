#include "CKivFramePath.h"

#include <algorithm>
#include <cstdlib>

#include "DShowTypes.h"
#include "KivLog.h"
#include "KivMediaUtil.h"
#include "VideoRawDataPack.h"

namespace torva {

void CKivFramePath::Init(IKivVideoSampleAllocator* allocator, float frame_rate, bool detach) {
    m_allocator = KivPtr(allocator);
    m_frame_rate = frame_rate;
    m_detach = detach;
}

void CKivFramePath::MVSGCallBack(const MVSGFrameInfo& frame, const CKivCallGate& gate) {
    KivVideoFormat format;
    format.video_type = KivGetVideoType(frame.subtype, frame.height);
    if (format.video_type == zel::ZelVideoTypeNone || format.video_type == zel::ZelMJPG) {
        KivLog(0, "CKivVideoCapEngine::MVSGCallBack() unknown subtype=", KivGuidText(frame.subtype));
        return;
    }
    format.width = frame.width;
    format.height = static_cast<uint32_t>(std::abs(int64_t{frame.height}));
    format.timestamp = frame.timestamp;
    if (!frame.is_decoded && !KivIsWholePicture(format, frame.size, "CKivVideoCapEngine")) return;
    if (!m_frames.TellChanges(format, m_sink, gate)) return;
    if (m_adjusts_time) format.timestamp = AdjustTime(format.timestamp);
    format.timestamp = KivClearRotation(format.timestamp);
    m_frames.Count();
    if (!frame.sample) return FrameDataIndication(frame.data, frame.size, format);
    KivSetCameraFormat(*frame.sample, format, "CKivVideoCapEngine::MVSGCallBack()");
    frame.sample->SetDataLength(frame.size);
    FrameDataIndication(*frame.sample);
}

uint32_t CKivFramePath::AdjustTime(uint32_t timestamp) const {
    uint32_t adjusted = timestamp;
    if (KivAlignTimeToFrameRate(timestamp, m_frame_rate, &adjusted) != ZEL_S_OK) {
        KivLog(0, "CKivVideoCapEngine::MVSGCallBack(), failed to adjust frame time stamp, time_stamp = ",
               timestamp, ", fps = ", m_frame_rate);
        return timestamp;
    }
    KivLog(3, "CKivVideoCapEngine::MVSGCallBack(), adjust frame time stamp, adjusted_time_stamp = ", adjusted,
           ", old_time_stamp = ", timestamp, ", fps = ", m_frame_rate);
    return adjusted;
}

// A picture that lies in the camera's own memory.
void CKivFramePath::FrameDataIndication(const uint8_t* data, uint32_t length, const KivVideoFormat& format) {
    if (!m_deliverers.HasVideoDeliverer()) return;
    const auto sample = KivCopyCameraPicture(*m_allocator, format, data, length, "CKivVideoCapEngine");
    if (!sample) return;
    m_frames.Deliver(m_deliverers, sample.Get(), "CKivVideoCapEngine::FrameDataIndication",
                     ", m_detach=", m_detach);
}

void CKivFramePath::FrameDataIndication(IKivVideoSample& sample) {
    KivVideoFormat format;
    sample.GetVideoFormat(&format);
    if (format.video_type == zel::ZelVideoTypeNone) {
        KivLog(0, "CKivVideoCapEngine::FrameDataIndication(sample2) unknown video format=", format.video_type);
        return;
    }
    if (!m_detach) return DeliverPack(sample, format);
    m_frames.Deliver(m_deliverers, &sample, "CKivVideoCapEngine::FrameDataIndication(sample2)",
                     ", m_detach=", m_detach);
}

void CKivFramePath::DeliverPack(IKivVideoSample& sample, const KivVideoFormat& format) {
    VideoRawDataPack pack;
    pack.format = format;
    sample.GetDataPointer(&pack.planes[0]);
    sample.GetDataLength(&pack.data_length);
    uint32_t planes = 0;
    sample.GetPlaneCount(&planes);
    if (planes == 0) {
        sample.GetPitch(&pack.strides[0]);
        std::fill(pack.planes + 1, std::end(pack.planes), pack.planes[0]);
        std::fill(pack.strides + 1, std::end(pack.strides), pack.strides[0]);
    }
    // Both chroma planes of NV12 are one.
    for (uint32_t i = 0; planes != 0 && i < std::size(pack.planes); ++i) {
        sample.GetPlanePointer(&pack.planes[i], std::min(i, planes - 1));
        sample.GetPlaneStride(&pack.strides[i], std::min(i, planes - 1));
    }
    m_frames.Deliver(m_deliverers, &pack, "CKivVideoCapEngine::FrameDataIndication(sample2)",
                     ", m_detach=", m_detach);
}

}  // namespace torva
