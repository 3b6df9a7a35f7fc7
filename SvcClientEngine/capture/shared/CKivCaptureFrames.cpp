#include "CKivCaptureFrames.h"

#include <algorithm>
#include <cstring>

#include "KivPictureLayout.h"

namespace torva {

namespace {

template <class Value>
KivResult Answer(const Value& answer, void* value, uint32_t size) {
    if (!value || size != sizeof(answer)) return ZEL_E_INVALIDARG;
    std::memcpy(value, &answer, sizeof(answer));
    return ZEL_S_OK;
}

}  // namespace

CKivFrameDistances::Distances CKivFrameDistances::Next(uint32_t now_ms, int64_t sample_time) {
    Distances distances{};
    if (m_begun) {
        distances.arrival = static_cast<int32_t>(now_ms - m_last_arrival);
        distances.sample_time = static_cast<int32_t>((sample_time - m_last_sample_time) / 10000);
    }
    m_begun = true;
    m_last_arrival = now_ms;
    m_last_sample_time = sample_time;
    return distances;
}

void CKivCaptureFrames::ResetIntervals() {
    for (size_t i = 0; i < m_intervals.size(); i += 2) {
        m_intervals[i] = INT32_MAX;
        m_intervals[i + 1] = INT32_MIN;
    }
}

void CKivCaptureFrames::UpdateIntervals(const CKivFrameDistances::Distances& distances) {
    const uint64_t count = GetCount();
    if (count == 0) return;
    if (count % 1800 == 0) ResetIntervals();
    const int32_t values[] = {distances.arrival, distances.sample_time};
    for (size_t i = 0; i < m_intervals.size(); i += 2) {
        const int32_t value = values[i / 2];
        m_intervals[i] = std::min(m_intervals[i].load(), value);
        m_intervals[i + 1] = std::max(m_intervals[i + 1].load(), value);
    }
}

bool CKivCaptureFrames::IsFrameAccepted() {
    return !m_filter || m_filter->CheckFrame(static_cast<uint32_t>(KivNowMs()));
}

// In each of these calls the host may stop the camera or replace its sink.
bool CKivCaptureFrames::TellChanges(const KivVideoFormat& format, CKivHostLink<IKivVideoCapEngineSink>& sink,
                                    const CKivCallGate& gate) {
    sink.Call([&](IKivVideoCapEngineSink& host) {
        bool changed = false;
        const float rate = m_monitor.CalcFps(format.timestamp, &changed);
        if (changed) {
            m_measured_rate = rate;
            KivLog(2, m_caller, ", capture fps change to ", rate);
        }
        const uint64_t size = uint64_t{format.width} << 32 | format.height;
        if (m_size.exchange(size) == size) return;
        KivLog(2, m_caller, ", picture width=", format.width, ",height=", format.height,
               ",type=", format.video_type);
        host.OnPictureSizeChanged(format.width, format.height);
    });
    if (gate.IsClosed()) return false;
    sink.Call([&](IKivVideoCapEngineSink& host) {
        if (m_video_type.exchange(format.video_type) != format.video_type)
            host.OnVideoTypeChanged(format.video_type);
    });
    return !gate.IsClosed();
}

KivResult CKivCaptureFrames::GetOption(uint32_t option, void* value, uint32_t size) const {
    switch (option) {
        case KIV_CAPTURE_OPTION_FRAME_COUNT:
            return Answer(GetCount(), value, size);
        case KIV_CAPTURE_OPTION_INTERVAL_STATS:
            return Answer(
                std::array<int32_t, 4>{m_intervals[0], m_intervals[1], m_intervals[2], m_intervals[3]}, value,
                size);
        case KIV_CAPTURE_OPTION_CAPTURE_FPS:
            return Answer(m_measured_rate.load(), value, size);
        default:
            return ZEL_E_FAIL;
    }
}

bool KivIsWholePicture(const KivVideoFormat& format, uint32_t length, const char* engine) {
    const uint64_t size = KivCalcVideoFrameSize(format);
    if (length >= size) return true;
    KivLogEvery(900, 1, engine, " drops a picture of ", length, " bytes instead of ", size);
    return false;
}

KivPtr<IKivVideoSample> KivCopyCameraPicture(IKivVideoSampleAllocator& allocator, const KivVideoFormat& format,
                                             const uint8_t* data, uint32_t length, const char* engine) {
    KivPtr<IKivVideoSample> sample;
    if (allocator.GetSample(&format, sample.Out(), true) != ZEL_S_OK) {
        KivLogEvery(30, 0, engine, "::FrameDataIndication(), Failed to GetSample on VideoSampleAllocator!");
        return nullptr;
    }
    uint8_t* room = nullptr;
    uint32_t size = 0;
    sample->GetDataPointer(&room);
    sample->GetDataLength(&size);
    if (size < length) {
        KivLogEvery(900, 1, engine, "::FrameDataIndication() Sample buffer size is ", size,
                    ", smaller than iLen ", length);
        length = size;
    }
    std::memcpy(room, data, length);
    sample->SetDataLength(length);
    sample->SetVideoFormat(&format);
    return sample;
}

void KivSetCameraFormat(IKivVideoSample& sample, const KivVideoFormat& format, const char* caller) {
    if (sample.SetVideoFormat(&format) == ZEL_S_OK) return;
    KivVideoFormat own;
    sample.GetVideoFormat(&own);
    own.timestamp = format.timestamp;
    sample.SetVideoFormat(&own);
    KivLogEvery(1800, 1, caller, " actual format width=", own.width, ",height=", own.height,
                ",type=", own.video_type);
}

}  // namespace torva
