#include "CKivMFCaptureRun.h"

#include "KivLog.h"
#include "KivMFPlatform.h"
#include "KivProcessState.h"
#include "MjpgDecode.h"
#include "mferror.h"

namespace torva {

namespace {

constexpr uint32_t kFirstReadLimit = 5000;  // ms
constexpr const char* kCallback = "CKIVMFVideoCapEngine::KivMFVideoCapEngineCallBack";

// The same type with the image's last row first.
uint32_t TurnOver(uint32_t video_type) {
    switch (video_type) {
        case zel::ZelBGR24:
            return zel::ZelBGR24Flip;
        case zel::ZelBGRA32:
            return zel::ZelBGRA32Flip;
        case zel::ZelABGR32:
            return zel::ZelABGR32Flip;
        default:
            return video_type;
    }
}

}  // namespace

void CKivMFCaptureRun::OnOpened() {
    m_opened_tick = GetTickCount();
    m_opened = true;
}

CKivCaptureWatch::Verdict CKivMFCaptureRun::JudgeStart(KivResult* result) {
    if (!m_opened) return Verdict::kOpen;
    if (m_read_done) {
        *result = JudgeFirstRead(m_read_status);
        return Verdict::kDecided;
    }
    if (GetTickCount() - m_opened_tick <= kFirstReadLimit) return Verdict::kOpen;
    KivLogThis(0, "CKIVMFVideoCapEngine::OnStartTimer, Start Timeout");
    *result = ZEL_E_VIDEO_CAMERA;
    return Verdict::kDecided;
}

// A camera that Media Foundation has lost may still serve the other way, if the host left the choice open.
KivResult CKivMFCaptureRun::JudgeFirstRead(HRESULT status) {
    if (status != MF_E_VIDEO_RECORDING_DEVICE_INVALIDATED) return KivMFResultToCode(status);
    auto& framework = KivGetProcessState().init_cap_framework;
    KivLogThis(2,
               "CKIVMFVideoCapEngine::OnStartTimer handle MF_E_VIDEO_RECORDING_DEVICE_INVALIDATED case, "
               "g_eInitCapFramework=",
               framework.load());
    uint32_t best = KIV_CAP_FRAMEWORK_BEST;
    return framework.compare_exchange_strong(best, KIV_CAP_FRAMEWORK_DSHOW) ? ZEL_E_VIDEO_MF_CAMERA_LOST
                                                                            : ZEL_E_VIDEO_CAMERA;
}

void CKivMFCaptureRun::SetAcceptedMediaType(const KivMFMediaType& type) {
    m_format.video_type = type.video_type;
    m_format.width = type.width;
    m_format.height = type.height;
    m_bottom_up = type.bottom_up;
}

void CKivMFCaptureRun::OnReadDone(HRESULT status) {
    m_read_status = status;
    m_read_done = true;
}

void CKivMFCaptureRun::Transform(const KivMFPicture& picture) {
    const CKivCallGate::Call call(GetGate());
    if (!call || picture.length == 0) return;
    const auto now = static_cast<uint32_t>(KivNowMs());
    m_setup.frames->UpdateIntervals(m_distances.Next(now, picture.time));
    if (!m_setup.frames->IsFrameAccepted()) return;
    KivVideoFormat format = m_format;
    format.timestamp = now;
    const bool bottom_up = picture.pitch != 0 ? picture.pitch < 0 : m_bottom_up;
    if (bottom_up) format.video_type = TurnOver(format.video_type);
    m_dump.Write(format, picture.data, picture.length);
    if (format.video_type == zel::ZelMJPG) {
        DeliverDecoded(picture, format);
    } else {
        DeliverRaw(picture, format);
    }
}

void CKivMFCaptureRun::DeliverDecoded(const KivMFPicture& picture, KivVideoFormat format) {
    const auto sample =
        MjpgDecode(*m_setup.allocator, picture.data, picture.length, "CKivMFVideoSampleGrabber");
    if (!sample) {
        KivLog(0, "CMyVideoSampleGrabber::Transform(), MjpgDecode failed!");
        return;
    }
    format.video_type = zel::ZelI420;
    if (!m_setup.frames->TellChanges(format, *m_setup.sink, GetGate())) return;
    format.timestamp = KivClearRotation(format.timestamp);
    KivSetCameraFormat(*sample, format, kCallback);
    m_setup.frames->Count();
    m_setup.frames->Deliver(*m_setup.deliverers, sample.Get(),
                            "CKIVMFVideoCapEngine::FrameDataIndication(sample)");
}

// Without a consumer the picture doesn't count, so that the camera is soon told to be silent.
void CKivMFCaptureRun::DeliverRaw(const KivMFPicture& picture, const KivVideoFormat& format) {
    if (!KivIsWholePicture(format, picture.length, "CKIVMFVideoCapEngine")) return;
    if (!m_setup.frames->TellChanges(format, *m_setup.sink, GetGate()) ||
        !m_setup.deliverers->HasVideoDeliverer())
        return;
    m_setup.frames->Count();
    KivVideoFormat marked = format;
    marked.timestamp = KivClearRotation(format.timestamp);
    const auto sample =
        KivCopyCameraPicture(*m_setup.allocator, marked, picture.data, picture.length, "CKIVMFVideoCapEngine");
    if (!sample) return;
    m_setup.frames->Deliver(*m_setup.deliverers, sample.Get(), "CKIVMFVideoCapEngine::FrameDataIndication");
}

void CKivMFCaptureRun::OnReadLost(HRESULT status) {
    const CKivCallGate::Call call(GetGate());
    if (!call) return;
    m_setup.sink->Call([&](IKivVideoCapEngineSink& host) {
        KivLog(0, kCallback, ", err=", status);
        if (KivMFResultToCode(status) == ZEL_E_VIDEO_CAMERA_DENIED) host.OnCaptureAccessDenied(m_setup.device);
    });
}

}  // namespace torva
