#include "CKivWinVideoGestureFilter.h"

#include <cstring>

#include "KivCatchNoMemory.h"
#include "KivLog.h"
#include "KivPictureView.h"
#include "ScalePicture.h"

namespace torva {

KivResult CKivWinVideoGestureFilter::DeliverImage(IKivVideoSample* sample) {
    if (!sample) return ZEL_E_INVALIDARG;
    constexpr uint32_t kInterval = 5;
    const std::lock_guard lock(m_lock);
    if (++m_pictures < kInterval) return ZEL_S_OK;
    m_pictures = 0;
    if (Shrink(sample) && !m_worker->Show(m_small)) {
        KivLogEvery(30, 0, "CKivWinVideoGestureFilter::Invoke() fail, m_pThread is nullptr. [this=", this, "]");
    }
    return ZEL_S_OK;
}

bool CKivWinVideoGestureFilter::Shrink(IKivVideoSample* sample) {
    const KivPictureView picture = KivViewSample(sample);
    if (!m_framework || picture.video_type != zel::ZelI420 || !KivHasPlanes(picture)) return false;
    constexpr uint32_t kSide = KivGestureDetector::kSide;
    const VpPicture luma =
        kivvp::DescribePlane(picture.planes[0], picture.width, picture.height, picture.strides[0]);
    VpPicture small = kivvp::DescribePlane(m_small.data(), kSide, kSide, kSide);
    const int32_t result = kivvp::ScalePicture(*m_framework, luma, small);
    KivEndSampleAccess(sample);
    if (result == kVpOk) return true;
    KivLogThis(0, "process down/up sample failed = ", result);
    return false;
}

KivResult CKivWinVideoGestureFilter::InitConverter() {
    const std::lock_guard lock(m_lock);
    m_framework = nullptr;
    return m_converter.Init(&m_framework) ? ZEL_S_OK : ZEL_E_FAIL;
}

KivResult CKivWinVideoGestureFilter::SetGestureSink(IKivGestureSink* sink) {
    m_worker->SetSink(sink);
    return ZEL_S_OK;
}

KivResult CKivWinVideoGestureFilter::SetStatSink(IKivGestureStatSink* sink) {
    m_worker->SetStatSink(sink);
    return ZEL_S_OK;
}

KivResult CKivWinVideoGestureFilter::SetOption(int32_t option, const void* value, int32_t size) {
    constexpr int32_t kComputeDevice = 29;
    uint32_t device = 0;
    if (!value || option != kComputeDevice || size != sizeof(device)) return ZEL_E_PLATFORM;
    std::memcpy(&device, value, sizeof(device));
    m_worker->SetDevice(device);
    KivLogThis(2, "CKivVideoGestureFilter::SetOption, m_eComputeDeviceKind = ", device, ", ret=", ZEL_S_OK);
    return ZEL_S_OK;
}

KivResult CKivWinVideoGestureFilter::setReportAllGestures(bool all) {
    m_worker->SetReportAll(all);
    return ZEL_S_OK;
}

KivResult CreateGestureFilter(IKivVideoGestureFilter** out) {
    if (!out) return ZEL_E_INVALIDARG;
    *out = nullptr;
    return KivCatchNoMemory(ZEL_E_FAIL, [&] {
        KivPtr<IKivVideoGestureFilter> filter(new CKivWinVideoGestureFilter);
        if (filter->InitConverter() != ZEL_S_OK) return ZEL_E_FAIL;
        *out = filter.Detach();
        return ZEL_S_OK;
    });
}

}  // namespace torva
